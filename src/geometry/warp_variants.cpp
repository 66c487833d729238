// Warps that do more with a value than to store it, and the same mappings the other way round.
#include "geometry/warp_variants.h"

#include "core/pixel_loop.h"

#include <algorithm>
#include <cmath>

namespace pelx::pim {

namespace {

// Warps pixel by pixel, with sums, counts, slopes and extents on the side, and spreads pixels the
// other way, into the places where a mapping puts them. A Mapping, made from tables or a matrix,
// yields a fixed-point position for each pixel. In a warp that position is first tested against
// the source; then a value is sampled into a temporary, stored or added, and recorded in the
// extras. Spreading splits a value among four pixels or gives it whole to the nearest. Both leave
// out positions that find no pixel.
template <class T>
T &pixelOf(const HostBuffer &piece, std::int32_t x, std::int32_t y)
{
    return rowsOf<T>(piece).row(y)[x];
}

// Whether there is a pixel, or one so near.
bool holds(const HostBuffer &image, std::int32_t x, std::int32_t y, const Margins &beside = {})
{
    // The upper bounds are exclusive: with a width of 10 and margins of 2 on the left and 0 on the
    // right, x may run from -2 to 9.
    const Margins &around = image.around;
    return x >= -around.left - beside.left && x < image.sizeX + around.right + beside.right &&
           y >= -around.top - beside.top && y < image.sizeY + around.bottom + beside.bottom;
}

template <class T>
void add(T &pixel, T value)
{
    // Unsigned numbers wrap without undefined behaviour, and the cast keeps the low bits: in 8
    // bits, 250 + 10 gives 4.
    if constexpr (std::is_integral_v<T>)
        pixel = static_cast<T>(static_cast<std::uint32_t>(pixel) + static_cast<std::uint32_t>(value));
    else
        pixel += value;
}

// The 2 x 2 pixels around a position, with 0 for those that the source doesn't have.
template <class T>
struct Block {
    Block(const HostBuffer &source, std::int32_t left, std::int32_t top)
    {
        // Goes through the pixels in rows: top left, top right, bottom left, bottom right. Each is
        // tested by itself, and one that is missing keeps the 0 of the array's initializer.
        for (std::int32_t k = 0; k < 4; ++k)
            if (holds(source, left + k % 2, top + k / 2))
                pixels[k] = pixelOf<T>(source, left + k % 2, top + k / 2);
    }

    // Of the surface between them, at a position with these weights of the right and the lower pixels.
    template <class Weight>
    std::array<Weight, 2> slopes(Weight right, Weight down, Weight one) const
    {
        // Each slope mixes two differences by the weight of the other axis. For pixels 10, 30 over
        // 20, 80 and weights 0.25 and 0.25 of 1, the slope along x is 0.75 * 20 + 0.25 * 60 = 30
        // and along y 0.75 * 10 + 0.25 * 50 = 20.
        const auto [topLeft, topRight, bottomLeft, bottomRight] = pixels;
        return {(one - down) * (topRight - topLeft) + down * (bottomRight - bottomLeft),
                (one - right) * (bottomLeft - topLeft) + right * (bottomRight - topRight)};
    }

    T pixels[4] = {};
};

// Both slopes at a position, into the pixel (x, y) of two images.
template <class T>
void storeSlopes(const WarpExtras &extras, std::int32_t x, std::int32_t y, const Block<T> &block,
                 const FixedPositions &at)
{
    const HostBuffer *const images[] = {extras.slopesX, extras.slopesY};
    // The images may differ in pixel type, so the type is looked up for each axis.
    for (std::size_t axis = 0; axis < 2; ++axis)
        visitPixelType(images[axis]->type, [&]<class S> {
            S &slope = pixelOf<S>(*images[axis], x, y);
            if constexpr (sizeof(T) < 4) {
                // The slopes carry the weights' fraction bits; shifting by one bit more halves
                // them. Adding `half` first rounds to the nearest number and ties upwards: a slope
                // of 3 is stored as 2, and -3 as -1.
                const int bits = at.weightBits + (extras.wholeSlopes ? 0 : 1);
                const std::int64_t one = std::int64_t{1} << at.weightBits, half = std::int64_t{1} << bits >> 1;
                const auto slopes = block.template slopes<std::int64_t>(at.weight(*at.x), at.weight(*at.y), one);
                slope = toPixel<Conversion::Clamp, S>((slopes[axis] + half) >> bits);
            } else {
                const auto slopes = block.template slopes<double>(at.fraction(*at.x), at.fraction(*at.y), 1);
                slope = toPixel<Conversion::Nearest, S>(slopes[axis] / (extras.wholeSlopes ? 1 : 2));
            }
        });
}

// Adds the shares of a value to the four pixels around a position, the first of which is (left, top).
template <class T>
void addShares(const HostBuffer &image, std::int32_t left, std::int32_t top, T value, const FixedPositions &at)
{
    // The four weights add up to `one` even when `both` has been rounded, since it is added twice
    // and taken away twice. With 14 bits, 8192 and 4096 give 2048 for `both` and the weights 6144,
    // 6144, 2048 and 2048.
    const auto shares = [&](auto right, auto down, auto one, auto product, auto share) {
        const auto both = product(right * down);
        add(pixelOf<T>(image, left, top), share(one - right - down + both));
        add(pixelOf<T>(image, left + 1, top), share(right - both));
        add(pixelOf<T>(image, left, top + 1), share(down - both));
        add(pixelOf<T>(image, left + 1, top + 1), share(both));
    };
    if constexpr (sizeof(T) < 4) {
        const std::int32_t one = 1 << at.weightBits;
        // Each share is rounded on its own, so the four can differ a little from the value in sum.
        // 32 bits are enough for the product: 16384 * 65535 is below 2^31.
        const auto scaled = [&](std::int32_t number) { return (number + one / 2) >> at.weightBits; };
        shares(at.weight(*at.x), at.weight(*at.y), one, scaled,
               [&](std::int32_t weight) { return static_cast<T>(scaled(weight * value)); });
    } else {
        shares(
            at.fraction(*at.x), at.fraction(*at.y), 1.0, [](double both) { return both; },
            [&](double weight) { return toPixel<Conversion::Nearest, T>(weight * value); });
    }
}

} // namespace

Mapping mappingOf(const HostBuffer &tableX, const HostBuffer &tableY, int bits)
{
    const auto entry = [](const HostBuffer &table, std::int32_t x, std::int32_t y) {
        return table.depth() == 16 ? pixelOf<std::int16_t>(table, x, y) : pixelOf<std::int32_t>(table, x, y);
    };
    // The tables are read at each call and not beforehand, so their pixels must stay in place
    // while the mapping is in use.
    return {[=](std::int32_t x, std::int32_t y) -> Mapping::Position {
                return {entry(tableX, x, y), entry(tableY, x, y)};
            },
            bits, 14};
}

Mapping mappingOf(const std::array<std::array<double, 3>, 2> &matrix, int bits)
{
    // The start of a row and the step along it are rounded separately, and then the rounded step
    // is multiplied. With 4 bits, a step of 0.3 becomes 5 sixteenths, so x = 10 lies 50 sixteenths
    // along, not 48. Rounding each exact position instead would change the pixels.
    const auto rounded = [=](double pixels) { return std::llround(std::ldexp(pixels, bits)); };
    const auto along = [=](const std::array<double, 3> &line, std::int32_t x, std::int32_t y) {
        return static_cast<std::int32_t>(rounded(y * line[1] + line[2]) + x * rounded(line[0]));
    };
    return {[=](std::int32_t x, std::int32_t y) -> Mapping::Position {
                return {along(matrix[0], x, y), along(matrix[1], x, y)};
            },
            bits, std::min(bits, 14)};
}

void warp(const HostBuffer &destination, const HostBuffer &source, const Mapping &mapping, Interpolation interpolation,
          const WarpExtras &extras)
{
    const Sampler sampler(source);
    // Without fraction bits there is nothing to interpolate. This has to precede the next line, so
    // that such warps store no slopes either.
    if (mapping.bits == 0)
        interpolation = Interpolation::Nearest;
    const bool slopes = interpolation == Interpolation::Bilinear && extras.slopesX != nullptr;
    // Reset before the early return, so that the caller finds -1 everywhere when nothing is
    // written.
    if (extras.extent != nullptr) {
        const std::vector<std::int32_t> none(static_cast<std::size_t>(destination.sizeY), -1);
        *extras.extent = {-1, -1, none, none};
    }
    if (interpolation == Interpolation::None)
        return;

    // Lets take(pixel) find a value, and does with it what is asked for.
    const auto write = [&](std::int32_t x, std::int32_t y, auto take) {
        // The value starts as 0 and is stored whether or not `take` finds anything, so callers
        // must first make sure that the position has a pixel.
        visitPixelType(destination.type, [&]<class T> {
            T value{};
            take(pieceOver(&value, 1));
            T &pixel = pixelOf<T>(destination, x, y);
            if (extras.added)
                add(pixel, value);
            else
                pixel = value;
        });
        // The count wraps from 255 to 0.
        if (extras.counts != nullptr)
            ++pixelOf<std::uint8_t>(*extras.counts, x, y);
        if (extras.extent != nullptr) {
            auto &[firstRow, lastRow, firstColumns, lastColumns] = *extras.extent;
            const auto row = static_cast<std::size_t>(y);
            // Relies on the loops below going upwards: the first hit fills what is still -1, and
            // every later one moves the last row and column on.
            firstRow = firstRow < 0 ? y : firstRow;
            lastRow = y;
            firstColumns[row] = firstColumns[row] < 0 ? x : firstColumns[row];
            lastColumns[row] = x;
        }
    };

    for (std::int32_t y = 0; y < destination.sizeY; ++y)
        for (std::int32_t x = 0; x < destination.sizeX; ++x) {
            const Mapping::Position position = mapping.position(x, y);
            const FixedPositions at{&position.x, &position.y, mapping.bits, mapping.weightBits};
            if (slopes) {
                const std::int32_t left = at.cell(position.x), top = at.cell(position.y);
                // Blocks may lie partly or wholly outside the source here. Farther away, the
                // pixel, its slopes, its count and the extent all stay as they are.
                if (!holds(source, left, top, {2, 2, 1, 1}))
                    continue;
                visitPixelType(source.type, [&]<class T> {
                    Block<T> block(source, left, top);
                    // Makes the position relative to the block. With 4 bits, 37 is cell 2 and
                    // fraction 5, and -3 is cell -1 and fraction 13, so fractions are never
                    // negative.
                    const auto right = static_cast<std::int32_t>(static_cast<std::uint32_t>(position.x) & at.mask());
                    const auto down = static_cast<std::int32_t>(static_cast<std::uint32_t>(position.y) & at.mask());
                    const FixedPositions inBlock{&right, &down, mapping.bits, mapping.weightBits};
                    write(x, y, [&](const HostBuffer &pixel) {
                        // The block serves as a source of its own that has all four pixels.
                        // Sampling the real source would take the nearest pixel at its edge,
                        // instead of mixing in the zeros from which the slopes come too.
                        Sampler(pieceOver(block.pixels, 2, 2)).bilinear(pixel, inBlock);
                    });
                    storeSlopes(extras, x, y, block, inBlock);
                });
            } else if (holds(source, at.nearest(position.x), at.nearest(position.y))) {
                write(x, y, [&](const HostBuffer &pixel) { sampler.sample(interpolation, pixel, at); });
            }
        }
}

void spread(const HostBuffer &image, const HostBuffer &values, const Mapping &mapping, Interpolation interpolation)
{
    visitPixelType(image.type, [&]<class T> {
        for (std::int32_t y = 0; y < values.sizeY; ++y)
            for (std::int32_t x = 0; x < values.sizeX; ++x) {
                // Brought into the image's pixel type first, so shares and sums are worked out in
                // that type.
                T value{};
                copyPixels(pieceOver(&value, 1), values.part(x, y, 1, 1));
                const Mapping::Position position = mapping.position(x, y);
                const FixedPositions at{&position.x, &position.y, mapping.bits, mapping.weightBits};
                const std::int32_t left = at.cell(position.x), top = at.cell(position.y);
                // If two opposite corners are there, so are the other two. Otherwise, and for
                // every other interpolation, even None, the whole value goes to the nearest pixel,
                // if there is one.
                if (interpolation == Interpolation::Bilinear && holds(image, left, top) &&
                    holds(image, left + 1, top + 1))
                    addShares(image, left, top, value, at);
                else if (holds(image, at.nearest(position.x), at.nearest(position.y)))
                    add(pixelOf<T>(image, at.nearest(position.x), at.nearest(position.y)), value);
            }
    });
}

} // namespace pelx::pim
