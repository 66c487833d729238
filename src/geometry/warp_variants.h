// Warps that do more with a value than to store it, and the same mappings the other way round, which spread the pixels
// of one image over another. They work pixel by pixel; no exported operation uses them.
#pragma once

#include "geometry/sampling.h"

#include <array>
#include <functional>
#include <vector>

namespace pelx::pim {

// Where each pixel of an image lies in another one, in steps of 2^-bits.
struct Mapping {
    struct Position {
        std::int32_t x, y;
    };
    std::function<Position(std::int32_t x, std::int32_t y)> position;
    int bits, weightBits;
};
// By tables of signed 16- or 32-bit entries; or by the first two rows of a matrix, in whole steps along each row.
Mapping mappingOf(const HostBuffer &tableX, const HostBuffer &tableY, int bits);
Mapping mappingOf(const std::array<std::array<double, 3>, 2> &matrix, int bits);

// What was written: the first and last row, and in every row the first and last column; -1 where there is none.
struct Extent {
    std::int32_t firstRow, lastRow;
    std::vector<std::int32_t> firstColumns, lastColumns;
};

// What else becomes of the values of a warp. All images are as large as the destination.
struct WarpExtras {
    bool added = false;                 // to the destination's pixels; sums wrap around
    const HostBuffer *counts = nullptr; // 8-bit pixels that count the values

    // Half the slopes of the surface between the pixels of a bilinear warp, along rows and columns, clamped; or the
    // whole ones. With them, pixels beyond the source count as 0, as far as two columns or rows away.
    const HostBuffer *slopesX = nullptr, *slopesY = nullptr;
    bool wholeSlopes = false;

    Extent *extent = nullptr;
};

// Pixels that find nothing in the source, or around it, stay as they are.
void warp(const HostBuffer &destination, const HostBuffer &source, const Mapping &mapping, Interpolation interpolation,
          const WarpExtras &extras);

// Adds every pixel of `values` to the pixel of the image where the mapping puts it; bilinear: a share to each of the
// four around that position. Sums wrap around.
void spread(const HostBuffer &image, const HostBuffer &values, const Mapping &mapping, Interpolation interpolation);

// The value at one position, between the pixels, goes into a piece of one pixel, unless it finds none.
inline void interpolatePixel(const HostBuffer &pixel, const HostBuffer &source, double x, double y)
{
    Sampler(source).bilinear(pixel, RealPositions{&x, &y, 0, true});
}

} // namespace pelx::pim
