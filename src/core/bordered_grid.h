// Numbers for the positions of an image with a border of one, so that visits to neighbours test no coordinates.
#pragma once

#include "core/host_buffer.h"

#include <limits>
#include <new>

namespace pelx {

struct BorderedGrid {
    std::int32_t sizeX, sizeY; // of the image
    std::int32_t stride;       // from a position to the one below

    // An image too large for such numbers is a lack of memory (std::bad_alloc).
    BorderedGrid(std::int32_t width, std::int32_t height) : sizeX(width), sizeY(height), stride(width + 2)
    {
        if ((std::int64_t{width} + 2) * (std::int64_t{height} + 2) > std::numeric_limits<std::int32_t>::max())
            throw std::bad_alloc();
    }

    std::int32_t at(std::int32_t x, std::int32_t y) const { return (y + 1) * stride + x + 1; }
    std::int32_t positions() const { return stride * (sizeY + 2); } // those of the border, too

    // The image, among numbers for all positions.
    template <class T>
    HostBuffer imageIn(T *numbers) const
    {
        return pieceOver(numbers + at(0, 0), sizeX, sizeY, stride);
    }
};

} // namespace pelx
