// Erosion and dilation with 3 x 3 pixels.
#include "morphology/erosion.h"

#include "core/buffer_object.h"
#include "core/packed_bits.h"
#include "core/pixel_copy.h"
#include "morphology/order.h"

namespace pelx::pim {

namespace {

// A pass gives every pixel the best of itself and its eight neighbours at a distance. `work` is memory for a few rows.
using Pass = void (*)(const HostBuffer &destination, const HostBuffer &source, std::int32_t distance, std::byte *work);

// The row that stands for row y: the nearest one that there is.
std::int32_t nearestRow(const HostBuffer &source, std::int32_t y)
{
    return std::clamp(y, -source.around.top, source.sizeY - 1 + source.around.bottom);
}

template <class Best, class T>
void passOverNumbers(const HostBuffer &destination, const HostBuffer &source, std::int32_t distance, std::byte *work)
{
    const std::int32_t sizeX = destination.sizeX, side = std::min(distance, sizeX - 1);
    T *const line = reinterpret_cast<T *>(work), *const middle = line + side;
    const auto pixels = rowsOf<T>(source), results = rowsOf<T>(destination);
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const T *const above = pixels.row(nearestRow(source, y - distance)), *const own = pixels.row(y),
                       *const below = pixels.row(nearestRow(source, y + distance));
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x)
            middle[x] = Best::of(Best::of(own[x], above[x]), below[x]);
        std::fill_n(line, side, middle[0]);
        std::fill_n(middle + sizeX, side, middle[sizeX - 1]);
        T *const result = results.row(y);
        const T *const right = middle + side;
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x)
            result[x] = Best::of(Best::of(middle[x], line[x]), right[x]);
    }
}

template <class Best>
void passOverBits(const HostBuffer &destination, const HostBuffer &source, std::int32_t distance, std::byte *work)
{
    const std::int32_t count = (destination.sizeX + 31) / 32, side = std::min(distance, destination.sizeX - 1);
    const std::int32_t words = side / 32, bits = side % 32;
    std::uint32_t *const above = reinterpret_cast<std::uint32_t *>(work), *const below = above + count,
                         *const line = below + count, *const middle = line + words + 1;
    const std::int32_t behind = 31 - (destination.sizeX - 1) % 32; // bits of the last word that are no pixels
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        readBits(above, source, nearestRow(source, y - distance));
        readBits(middle, source, y);
        readBits(below, source, nearestRow(source, y + distance));
        for (std::int32_t k = 0; k < count; ++k)
            middle[k] = Best::ofBits(Best::ofBits(middle[k], above[k]), below[k]);
        // The first and the last pixel go on to both sides.
        std::uint32_t &last = middle[count - 1];
        last = static_cast<std::uint32_t>(static_cast<std::int32_t>(last << behind) >> behind);
        std::fill_n(line, words + 1, (middle[0] & 1) != 0 ? ~0u : 0);
        std::fill_n(middle + count, words + 1, last >> 31 != 0 ? ~0u : 0);
        const std::uint32_t *const left = middle - words, *const right = middle + words;
        std::uint32_t *const result = above;
        for (std::int32_t k = 0; k < count; ++k)
            result[k] = Best::ofBits(Best::ofBits(middle[k], left[k] << bits | left[k - 1] >> 1 >> (31 - bits)),
                                     right[k] >> bits | right[k + 1] << 1 << (31 - bits));
        writeBits(destination, y, result);
    }
}

// --- Several passes, strip by strip ---

// Once every pixel has seen r steps far, a pass may look 2 r + 1 steps further. What lies between two passes stays in
// the cache: a strip, and as many rows above and below it as the later passes need.
void runPasses(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations, Pass pass)
{
    constexpr std::ptrdiff_t stripBytes = 64 * 1024;
    const std::int32_t sizeX = destination.sizeX, sizeY = destination.sizeY;
    const std::size_t workBytes =
        std::size_t{6} * static_cast<std::size_t>(sizeX) * static_cast<std::size_t>(destination.depth()) / 8 + 256;
    const std::shared_ptr<std::byte> work = allocatePixels(workBytes);
    std::int32_t strip = sizeY;
    std::array<WorkPiece, 2> between;
    if (iterations > 1) {
        const std::ptrdiff_t rowBytes = std::max<std::ptrdiff_t>(1, std::ptrdiff_t{sizeX} * destination.depth() / 8);
        strip = static_cast<std::int32_t>(std::clamp<std::ptrdiff_t>(
            std::max<std::ptrdiff_t>(stripBytes / rowBytes, std::ptrdiff_t{2} * iterations), 1, sizeY));
        // Where there are rows around the first piece, later ones may have as many on both sides.
        const std::ptrdiff_t beyond = source.around.down() > 0 ? std::ptrdiff_t{2} * iterations : 0;
        const auto rows = std::min(sizeY + beyond, strip + std::ptrdiff_t{2} * iterations);
        for (WorkPiece &image : between)
            image = makeWorkPiece(*destination.system, sizeX, static_cast<std::int32_t>(rows), destination.type);
    }
    for (std::int32_t y = 0; y < sizeY; y += strip) {
        const HostBuffer target = destination.part(0, y, sizeX, std::min(strip, sizeY - y));
        HostBuffer from = source.part(0, y, sizeX, target.sizeY);
        std::int32_t distance = 0;
        for (std::int32_t done = 0; done < iterations; done += distance) {
            distance = std::min(2 * done + 1, iterations - done);
            const std::int32_t left = iterations - done - distance; // for the passes after this one
            const Margins needed{0, std::min(left, from.around.top), 0, std::min(left, from.around.bottom)};
            HostBuffer to = target;
            if (left > 0) {
                to = between[0].piece.part(0, needed.top, sizeX, target.sizeY);
                to.around = needed;
                std::swap(between[0], between[1]);
            }
            pass(to.grown(needed), from.grown(needed), distance, work.get());
            from = to;
        }
    }
}

template <class Best>
void iterate(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations)
{
    const HostBuffer rows =
        source.grown({0, std::min(iterations, source.around.top), 0, std::min(iterations, source.around.bottom)});
    // By then every pixel has seen the whole image.
    iterations = std::min(iterations, std::max(rows.sizeX, rows.sizeY) - 1);
    if (iterations <= 0)
        return copyPixels(destination, source);
    if (isBinary(source.type))
        return runPasses(destination, source, iterations, passOverBits<Best>);
    visitOrder<Best>(
        rows, [&]<class Order, class T> { runPasses(destination, source, iterations, passOverNumbers<Order, T>); });
}

} // namespace

void DispatchErode3x3(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations)
{
    iterate<Lowest>(destination, source, iterations);
}
void DispatchDilate3x3(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations)
{
    iterate<Highest>(destination, source, iterations);
}

} // namespace pelx::pim
