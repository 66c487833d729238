// Erosion and dilation with 3 x 3 pixels.
#include "morphology/erosion.h"

#include "core/buffer_object.h"
#include "core/packed_bits.h"
#include "core/pixel_copy.h"
#include "morphology/order.h"

#include <cstring>

namespace pelx::pim {

namespace {

// A pass gives every pixel the best of itself and its eight neighbours at a distance. It returns false when it knows
// that no pixel has changed. `work` is memory for a few rows.
using Pass = bool (*)(const HostBuffer &destination, const HostBuffer &source, std::int32_t distance, std::byte *work);

// The row that stands for row y: the nearest one that there is.
std::int32_t nearestRow(const HostBuffer &source, std::int32_t y)
{
    return std::clamp(y, -source.around.top, source.sizeY - 1 + source.around.bottom);
}

template <class Best, class T>
bool passOverNumbers(const HostBuffer &destination, const HostBuffer &source, std::int32_t distance, std::byte *work)
{
    const std::int32_t sizeX = destination.sizeX, side = std::min(distance, sizeX - 1);
    T *const line = reinterpret_cast<T *>(work), *const middle = line + side;
    const auto pixels = rowsOf<T>(source), results = rowsOf<T>(destination);
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const T *const above = pixels.row(nearestRow(source, y - distance)), *const own = pixels.row(y),
                       *const below = pixels.row(nearestRow(source, y + distance));
#pragma GCC ivdep
        for (std::int32_t x = 0; x < sizeX; ++x)
            middle[x] = Best::of(Best::of(own[x], above[x]), below[x]);
        std::fill_n(line, side, middle[0]);
        std::fill_n(middle + sizeX, side, middle[sizeX - 1]);
        T *const result = results.row(y);
        const T *const right = middle + side;
#pragma GCC ivdep
        for (std::int32_t x = 0; x < sizeX; ++x)
            result[x] = Best::of(Best::of(middle[x], line[x]), right[x]);
    }
    return true;
}

template <class Best>
bool passOverBits(const HostBuffer &destination, const HostBuffer &source, std::int32_t distance, std::byte *work)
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
    return true;
}

// --- Floats whose order matters: the direct neighbours, row after row, compared with the best of those before ---

// So many results in a row, from the neighbours that there are. Their number is known to the compiler: that makes it
// four times as fast.
template <class Best, std::int32_t Rows, std::int32_t Columns>
void bestInOrder(float *result, const float *const *rows, std::int32_t column, std::int32_t count)
{
    constexpr std::int32_t pixels = Rows * Columns;
    const float *first[Rows];
    for (std::int32_t row = 0; row < Rows; ++row)
        first[row] = rows[row] + column;
#pragma GCC ivdep
    for (std::int32_t x = 0; x < count; ++x) {
        const auto pixel = [&](std::int32_t k) { return first[k / Columns][x + k % Columns]; };
        float best = pixel(0);
        if constexpr (pixels > 1) {
            best = Best::of(pixel(1), best);
#pragma GCC unroll 9
            for (std::int32_t k = 2; k < pixels; ++k)
                best = Best::of(best, pixel(k));
        }
        result[x] = best;
    }
}

template <class Best, std::int32_t Rows>
void rowInOrder(float *result, const float *const *rows, std::int32_t sizeX)
{
    if (sizeX == 1)
        return bestInOrder<Best, Rows, 1>(result, rows, 0, 1);
    bestInOrder<Best, Rows, 2>(result, rows, 0, 1);
    bestInOrder<Best, Rows, 3>(result + 1, rows, 0, sizeX - 2);
    bestInOrder<Best, Rows, 2>(result + sizeX - 1, rows, sizeX - 2, 1);
}

template <class Best>
bool passInOrder(const HostBuffer &destination, const HostBuffer &source, std::int32_t, std::byte *)
{
    constexpr decltype(&rowInOrder<Best, 1>) byRows[] = {rowInOrder<Best, 1>, rowInOrder<Best, 2>, rowInOrder<Best, 3>};
    const auto pixels = rowsOf<float>(source), results = rowsOf<float>(destination);
    const std::int32_t sizeX = destination.sizeX;
    bool changed = false;
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const std::int32_t first = nearestRow(source, y - 1), last = nearestRow(source, y + 1);
        const float *const rows[] = {pixels.row(first), pixels.row(std::min(first + 1, last)), pixels.row(last)};
        byRows[last - first](results.row(y), rows, sizeX);
        changed |= std::memcmp(results.row(y), pixels.row(y), static_cast<std::size_t>(sizeX) * sizeof(float)) != 0;
    }
    return changed;
}

// --- Several passes, strip by strip ---

// Once every pixel has seen r steps far, a pass may look 2 r + 1 steps further. What lies between two passes stays in
// the cache: a strip, and as many rows above and below it as the later passes need.
void runPasses(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations, Pass pass, bool single)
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
            distance = single ? 1 : std::min(2 * done + 1, iterations - done);
            const std::int32_t left = iterations - done - distance; // for the passes after this one
            const Margins needed{0, std::min(left, from.around.top), 0, std::min(left, from.around.bottom)};
            HostBuffer to = target;
            if (left > 0) {
                to = between[0].piece.part(0, needed.top, sizeX, target.sizeY);
                to.around = needed;
                std::swap(between[0], between[1]);
            }
            const bool changed = pass(to.grown(needed), from.grown(needed), distance, work.get());
            from = to;
            if (!changed && left > 0) {
                copyPixels(target, from);
                break;
            }
        }
    }
}

template <class Best>
void iterate(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations)
{
    const HostBuffer rows =
        source.grown({0, std::min(iterations, source.around.top), 0, std::min(iterations, source.around.bottom)});
    const bool inOrder = orderMatters(rows);
    if (!inOrder) // by then every pixel has seen the whole image
        iterations = std::min(iterations, std::max(rows.sizeX, rows.sizeY) - 1);
    if (iterations <= 0)
        return copyPixels(destination, source);
    const Pass pass = isBinary(source.type) ? passOverBits<Best>
                      : inOrder
                          ? passInOrder<Best>
                          : visitPixelType(source.type, []<class T>() -> Pass { return passOverNumbers<Best, T>; });
    runPasses(destination, source, iterations, pass, inOrder);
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
