// A piece of a buffer: a rectangle of pixels of one band, as kernels see it.
#pragma once

#include "core/pixel_type.h"
#include "core/system.h"

#include <cstddef>

namespace pelx {

constexpr std::uint32_t SimdAllowed = 0x8000; // attribute of every buffer whose pixels the SIMD tiers may touch

struct HostBuffer {
    SystemObject *system = nullptr;
    std::byte *address = nullptr; // of pixel (0, 0); of packed 1-bit pixels the 32-bit word that holds it
    std::ptrdiff_t pitchBytes = 0;
    std::int32_t sizeX = 0;
    std::int32_t sizeY = 0;
    PixelType type = PixelType::U8;
    std::uint8_t bitOffset = 0;  // of packed 1-bit pixels: the bit of that word
    std::uint8_t wholeDepth = 8; // depth of the buffer that this piece stands for; the piece may be converted
    std::uint32_t attributes = SimdAllowed;

    int depth() const { return depthOf(type); }

    // The rectangle of this piece that starts at (x, y).
    HostBuffer part(std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height) const
    {
        HostBuffer result = *this;
        const std::ptrdiff_t bits = bitOffset + std::ptrdiff_t{x} * depth();
        result.address += y * pitchBytes + (type == PixelType::Binary ? bits / 32 * 4 : bits / 8);
        result.bitOffset = type == PixelType::Binary ? static_cast<std::uint8_t>(bits % 32) : 0;
        result.sizeX = width;
        result.sizeY = height;
        return result;
    }
};

// True when a pixel of one piece shares memory with a pixel of the other.
bool overlap(const HostBuffer &a, const HostBuffer &b);

// True when both pieces are the same pixels, read the same way: then a point operation may run in place.
inline bool samePixels(const HostBuffer &a, const HostBuffer &b)
{
    return a.address == b.address && a.bitOffset == b.bitOffset && a.pitchBytes == b.pitchBytes && a.type == b.type;
}

} // namespace pelx
