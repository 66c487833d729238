// The order of pixels: the highest and the lowest one, and whether it shows in which order floats are compared.
#pragma once

#include "core/host_buffer.h"
#include "core/pixel_loop.h"

#include <bit>

namespace pelx::pim {

// What stays of two pixels: the second one only when it is better. Packed pixels are compared 32 at a time. The best
// one of many starts at a limit of the type; for floats that is a finite one, and a NaN never takes part.
struct Highest {
    template <class T>
    static constexpr T start = std::numeric_limits<T>::lowest();
    template <class T>
    static constexpr T of(T best, T pixel)
    {
        return pixel > best ? pixel : best;
    }
    static constexpr std::uint32_t ofBits(std::uint32_t a, std::uint32_t b) { return a | b; }
};
struct Lowest {
    template <class T>
    static constexpr T start = std::numeric_limits<T>::max();
    template <class T>
    static constexpr T of(T best, T pixel)
    {
        return pixel < best ? pixel : best;
    }
    static constexpr std::uint32_t ofBits(std::uint32_t a, std::uint32_t b) { return a & b; }
};

// Whether it shows in which order pixels are compared. It does beside a NaN, which is neither less nor greater, and a
// negative zero, which equals the positive one. Without them floats can take the faster ways of the integers.
inline bool orderMatters(const HostBuffer &piece)
{
    if (!isFloat(piece.type))
        return false;
    constexpr std::uint32_t sign = 0x80000000, infinity = 0x7F800000;
    std::uint32_t found = 0;
    for (std::int32_t y = 0; y < piece.sizeY && found == 0; ++y) {
        const float *const pixels = rowsOf<float>(piece).row(y);
        for (std::int32_t x = 0; x < piece.sizeX; ++x) {
            const auto bits = std::bit_cast<std::uint32_t>(pixels[x]);
            found |= static_cast<std::uint32_t>(bits == sign) | static_cast<std::uint32_t>((bits & ~sign) > infinity);
        }
    }
    return found != 0;
}

} // namespace pelx::pim
