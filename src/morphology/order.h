// The order of pixels: the highest and the lowest one, also among floats of which some are missing.
#pragma once

#include "core/host_buffer.h"
#include "core/pixel_loop.h"

namespace pelx::pim {

// What stays of two pixels: the second one only when it is better. Packed pixels are compared 32 at a time. The best
// one of many starts where none is worse.
struct Highest {
    template <class T>
    static constexpr T start = std::is_floating_point_v<T> ? -std::numeric_limits<T>::infinity()
                                                           : std::numeric_limits<T>::lowest();
    template <class T>
    static constexpr T of(T best, T pixel)
    {
        return pixel > best ? pixel : best;
    }
    static constexpr std::uint32_t ofBits(std::uint32_t a, std::uint32_t b) { return a | b; }
};
struct Lowest {
    template <class T>
    static constexpr T start = std::is_floating_point_v<T> ? std::numeric_limits<T>::infinity()
                                                           : std::numeric_limits<T>::max();
    template <class T>
    static constexpr T of(T best, T pixel)
    {
        return pixel < best ? pixel : best;
    }
    static constexpr std::uint32_t ofBits(std::uint32_t a, std::uint32_t b) { return a & b; }
};

// The same where pixels may be missing: a NaN takes no part, and stays only where there is nothing else.
template <class Extreme>
struct OfNumbers {
    template <class T>
    static constexpr T start = std::numeric_limits<T>::quiet_NaN();
    template <class T>
    static constexpr T of(T best, T pixel)
    {
        const T better = Extreme::of(best, pixel); // found before the choice, or the compiler vectorises neither
        return best == best ? better : pixel;
    }
};

inline bool hasMissingPixels(const HostBuffer &piece)
{
    std::uint32_t missing = 0; // as wide as the pixels: then the compiler vectorises it
    for (std::int32_t y = 0; isFloat(piece.type) && y < piece.sizeY && missing == 0; ++y) {
        const float *const pixels = rowsOf<float>(piece).row(y);
        for (std::int32_t x = 0; x < piece.sizeX; ++x)
            missing += pixels[x] != pixels[x];
    }
    return missing != 0;
}

// Calls visitor.operator()<Order, T>() with the type of the pixels, and the order that serves them. Since it may be
// four times slower, that of numbers serves only where a pixel is missing.
template <class Extreme, class Visitor>
void visitOrder(const HostBuffer &piece, const Visitor &visitor)
{
    if (hasMissingPixels(piece))
        visitor.template operator()<OfNumbers<Extreme>, float>();
    else
        visitPixelType(piece.type, [&]<class T> { visitor.template operator()<Extreme, T>(); });
}

} // namespace pelx::pim
