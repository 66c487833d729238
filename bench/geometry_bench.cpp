// Speed of rotations and warps.
#include "bench.h"

#include <cmath>

namespace {

// Positions in steps of 1/8 pixel that correct a lens by up to 50 pixels.
CoreIdentifier lensTable(bool columns)
{
    return bench::image<std::int16_t>(
        [=](std::int32_t x, std::int32_t y) {
            const double half = bench::Size / 2.0, dx = x - half, dy = y - half;
            // The factor is 1 in the middle and falls with the square of the distance. In a
            // corner, 1448 pixels away, it is 1 - 50 / 1448, which moves the position by 50
            // pixels.
            const double grows = 1 - 50 / (half * std::sqrt(2.0)) * (dx * dx + dy * dy) / (2 * half * half);
            // The factor 8 goes with the 3 fractional bits in PIM_FIXED_TABLES(3). Values stay
            // near 8 * 2048 = 16384 at most, within 16 bits.
            return std::lround(8 * (half + grows * (columns ? dx : dy)));
        },
        CORE_SIGNED_16, CORE_LOOK_UP_TABLE);
}

CoreIdentifier perspective()
{
    const CoreIdentifier matrix = CoreBufAlloc2d(CORE_HOST_SYSTEM, 3, 3, CORE_FLOAT_32, CORE_MATRIX);
    // The last row gives a divisor from 1 at the origin to about 1.31 in the far corner, so it
    // never nears zero. That corner maps to 2052 / 1.31, about 1570, inside the source.
    const float entries[] = {0.9f, 0.1f, 5, 0.05f, 0.95f, 5, 0.0001f, 0.00005f, 1};
    CoreBufPut2d(matrix, entries);
    return matrix;
}

const CoreIdentifier source = bench::randomImage(), result = bench::randomImage();
const CoreIdentifier columns = lensTable(true), rows = lensTable(false), matrix = perspective();
// A window into `result`, so it holds what earlier benchmarks left there.
const CoreIdentifier view = CoreBufChild2d(result, 960, 960, 64, 64);
// It starts at column 960 + 64 = 1024, right beside the view: the two touch in the same parent but
// share no pixel.
const CoreIdentifier neighbour = CoreBufChild2d(result, 1024, 960, 64, 64);

void rotate(double angle, std::uint32_t mode, CoreIdentifier from = source, CoreIdentifier to = result)
{
    PimRotate(from, to, angle, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, mode);
}

// One radian around the lower left corner fills an image.
void polar(std::uint32_t direction)
{
    // At a radius of 2046 an arc of one radian is 2046 pixels long, so the polar form is about as
    // wide as it is high.
    PimPolarTransform(source, result, 0, bench::Size - 1, 0, bench::Size - 2, 0, 180 / 3.14159265, direction,
                      PIM_BILINEAR, nullptr, nullptr);
}

const bool registered[] = {
    bench::inCopies("rotation by 90 degrees", 12, [] { rotate(90, PIM_NEAREST); }),
    bench::inCopies("rotation by 17 degrees, nearest", 47, [] { rotate(17, PIM_NEAREST); }),
    bench::inCopies("rotation by 17 degrees, bilinear", 73, [] { rotate(17, PIM_BILINEAR); }),
    bench::inCopies("rotation by 17 degrees, bicubic", 460, [] { rotate(17, PIM_BICUBIC); }),
    bench::inCopies("rotation by 17 degrees, 64 x 64 pixels into their neighbours", 0.23,
                    [] { rotate(17, PIM_BILINEAR, view, neighbour); }),
    bench::inCopies("perspective, bilinear", 130,
                    [] { PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, PIM_BILINEAR); }),
    bench::inCopies("warp by tables, nearest", 45,
                    [] { PimWarp(source, result, columns, rows, PIM_FIXED_TABLES(3), PIM_NEAREST); }),
    bench::inCopies("warp by tables, bilinear", 78,
                    [] { PimWarp(source, result, columns, rows, PIM_FIXED_TABLES(3), PIM_BILINEAR); }),
    bench::inCopies("into polar form, bilinear", 88, [] { polar(PIM_TO_POLAR); }),
    bench::inCopies("from polar form, bilinear", 345, [] { polar(PIM_FROM_POLAR); }),
};

} // namespace
