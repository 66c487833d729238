// A piece of a buffer: a rectangle of pixels of one band, or of all, as kernels see it.
#pragma once

#include "core/pixel_type.h"
#include "core/system.h"

#include <cstddef>

namespace pelx {

struct KernelAttributes;

// Numbers of pixels beyond the sides of a rectangle.
struct Margins {
    std::int32_t left = 0, top = 0, right = 0, bottom = 0;

    std::int32_t across() const { return left + right; }
    std::int32_t down() const { return top + bottom; }
};

struct HostBuffer {
    SystemObject *system = nullptr;
    std::byte *address = nullptr; // of pixel (0, 0); of packed 1-bit pixels the 32-bit word that holds it
    std::ptrdiff_t pitchBytes = 0;
    std::int32_t sizeX = 0;
    std::int32_t sizeY = 0;
    PixelType type = PixelType::U8;
    std::uint8_t bitOffset = 0;  // of packed 1-bit pixels: the bit of that word
    std::uint8_t wholeDepth = 8; // depth of the buffer that this piece stands for; the piece may be converted
    std::uint32_t kind = 0;      // of that buffer
    ValueRange range{0, 255};    // what the pixels of that buffer lie in: at first the limits of its type
    std::int32_t wholeSizeX = 0; // width of the images' common area, with a border that is skipped
    Margins around;              // of a part of a larger image: the pixels that lie beyond it and may be read, too
    const KernelAttributes *kernelAttributes = nullptr; // how a kernel buffer is applied
    std::int32_t bands = 1;
    std::ptrdiff_t bandBytes = 0; // from one band to the next

    int depth() const { return depthOf(type); }

    HostBuffer band(std::int32_t index) const
    {
        HostBuffer result = *this;
        result.address += index * bandBytes;
        result.bands = 1;
        return result;
    }

    // The rectangle that starts at (x, y) and lies inside this piece, or around it as far as there are pixels.
    HostBuffer part(std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height) const
    {
        HostBuffer result = *this;
        const std::ptrdiff_t bits = bitOffset + std::ptrdiff_t{x} * depth();
        // Shifts, not divisions: they round down left of the piece, too.
        result.address += y * pitchBytes + (type == PixelType::Binary ? (bits >> 5) * 4 : bits >> 3);
        result.bitOffset = type == PixelType::Binary ? static_cast<std::uint8_t>(bits & 31) : 0;
        result.sizeX = width;
        result.sizeY = height;
        result.around = {around.left + x, around.top + y, around.right + sizeX - x - width,
                         around.bottom + sizeY - y - height};
        return result;
    }

    // This piece and what lies around it.
    HostBuffer grown(const Margins &by) const
    {
        return part(-by.left, -by.top, sizeX + by.across(), sizeY + by.down());
    }
};

// A piece over pixels that lie anywhere else, in rows that start so many pixels apart; 0: without gaps. Where they are
// const, the piece may only be read.
template <class T>
HostBuffer pieceOver(T *pixels, std::int32_t sizeX, std::int32_t sizeY = 1, std::int32_t stride = 0)
{
    using Pixel = std::remove_const_t<T>;
    HostBuffer piece;
    piece.address = reinterpret_cast<std::byte *>(const_cast<Pixel *>(pixels));
    piece.pitchBytes = (stride != 0 ? stride : sizeX) * std::ptrdiff_t{sizeof(T)};
    piece.sizeX = sizeX;
    piece.sizeY = sizeY;
    piece.type = PixelTypeOf<Pixel>;
    return piece;
}

// True when a pixel of one piece shares memory with a pixel of the other.
bool overlap(const HostBuffer &a, const HostBuffer &b);

// True when both pieces are the same pixels, read the same way: then a point operation may run in place.
inline bool samePixels(const HostBuffer &a, const HostBuffer &b)
{
    return a.address == b.address && a.bitOffset == b.bitOffset && a.pitchBytes == b.pitchBytes && a.type == b.type;
}

} // namespace pelx
