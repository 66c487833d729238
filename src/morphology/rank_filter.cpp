// The rank filter, for runs of neighbouring pixels at once.
#include "morphology/rank_filter.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "morphology/element_operations.h"
#include "morphology/order.h"
#include "morphology/rank_by_histograms.h"
#include "morphology/window.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

namespace {

// Finds the results of a run. The pixels under its first one are those under the taps.
template <class T>
using Select = void (*)(T *results, std::int32_t length, const RunSource &source, std::span<const Tap> taps);

// --- 5 or 9 entries, and the median of 25: exchanges that the compiler knows all ---

template <class T>
void sortPair(T &low, T &high)
{
    const T lower = high < low ? high : low, higher = high > low ? high : low;
    low = lower;
    high = higher;
}

// Pixel x of what has so many values below it and so many above it. Those that may still be it lie in `values`; the
// others join them one by one, so that all fit into the processor's registers.
template <std::size_t below, std::size_t above, class T>
[[gnu::always_inline]] inline T select(T *values, const T *const *joining, std::int32_t x)
{
    constexpr std::size_t count = std::max(below, above) + 2;
    if constexpr (below == 0 || above == 0) {
        T best = values[0];
#pragma GCC unroll 32
        for (std::size_t k = 1; k + 1 < count; ++k)
            best = below == 0 ? std::min(best, values[k]) : std::max(best, values[k]);
        return best;
    } else {
        // Neither the lowest nor the highest of so many can be it: they go to the first two places and drop out.
        values[count - 1] = joining[0][x];
        sortPair(values[0], values[1]);
#pragma GCC unroll 32
        for (std::size_t k = 2; k + 1 < count; k += 2) {
            sortPair(values[k], values[k + 1]);
            sortPair(values[0], values[k]);
            sortPair(values[k + 1], values[1]);
        }
        if constexpr (count % 2 != 0) {
            sortPair(values[0], values[count - 1]);
            sortPair(values[count - 1], values[1]);
        }
        return select<below - 1, above - 1>(values + 2, joining + 1, x);
    }
}

template <class T, std::size_t below, std::size_t above>
void selectByExchanges(T *results, std::int32_t length, const RunSource &source, std::span<const Tap> taps)
{
    constexpr std::size_t first = std::max(below, above) + 1;
    const T *pixels[below + 1 + above];
    std::ranges::transform(taps, pixels, [&](const Tap &tap) { return source.under<T>(tap); });
    VECTORISE
    for (std::int32_t x = 0; x < length; ++x) {
        T values[below + 2 + above];
#pragma GCC unroll 32
        for (std::size_t k = 0; k < first; ++k)
            values[k] = pixels[k][x];
        results[x] = select<below, above>(values, pixels + first, x);
    }
}

// Null where there is no such function. The rank is neither the first nor the last one.
template <class T>
Select<T> findExchanges(std::size_t entries, std::size_t rank)
{
    const auto anyRank = [rank]<std::size_t... k>(std::index_sequence<k...>)->Select<T>
    {
        constexpr Select<T> functions[] = {selectByExchanges<T, k + 1, sizeof...(k) - k>...};
        return functions[rank - 2];
    };
    return entries == 5                  ? anyRank(std::make_index_sequence<3>{})
           : entries == 9                ? anyRank(std::make_index_sequence<7>{})
           : entries == 25 && rank == 13 ? selectByExchanges<T, 12, 12>
                                         : nullptr;
}

// --- Any number of entries, integers: bit by bit, from the highest ---

// Counts the pixels below the limits, of several taps at once. Not inlined: inside another loop the compiler wouldn't
// vectorise it.
template <std::size_t Taps, class Count, class T>
[[gnu::noinline]] void countBelow(Count *counts, const T *limits, std::int32_t length, const RunSource &source,
                                  const Tap *taps)
{
    const T *pixels[Taps];
    for (std::size_t k = 0; k < Taps; ++k)
        pixels[k] = source.under<T>(taps[k]);
    VECTORISE
    for (std::int32_t x = 0; x < length; ++x) {
        Count count = counts[x];
        for (std::size_t k = 0; k < Taps; ++k)
            count = static_cast<Count>(count + (pixels[k][x] < limits[x]));
        counts[x] = count;
    }
}

// A result is the highest number that has fewer than `rank` pixels below it. `Count` holds the number of taps.
template <class Count, class T>
void selectByBits(T *results, std::int32_t length, const RunSource &source, std::span<const Tap> taps, std::size_t rank)
{
    alignas(64) Count counts[RunLength];
    alignas(64) T limits[RunLength], best[RunLength]; // results may lie where the pixels are
    std::fill_n(best, length, std::numeric_limits<T>::min());
    for (int bit = 8 * sizeof(T) - 1; bit >= 0; --bit) {
        for (std::int32_t x = 0; x < length; ++x)
            limits[x] = static_cast<T>(static_cast<std::uint32_t>(best[x]) + (1u << bit));
        std::fill_n(counts, length, Count{0});
        std::size_t done = 0;
        for (; done + 4 <= taps.size(); done += 4)
            countBelow<4>(counts, limits, length, source, &taps[done]);
        for (; done < taps.size(); ++done)
            countBelow<1>(counts, limits, length, source, &taps[done]);
        for (std::int32_t x = 0; x < length; ++x) {
            const T limit = limits[x], before = best[x]; // by clang, a choice between two places stays scalar
            best[x] = counts[x] < static_cast<Count>(rank) ? limit : before;
        }
    }
    std::copy_n(best, length, results);
}

template <class T>
void rankNumbers(const HostBuffer &destination, const HostBuffer &corner, std::span<const Tap> taps, std::size_t rank)
{
    const auto forRuns = [&](auto find) {
        const auto findRun = [&](std::int32_t x, std::int32_t y, std::int32_t length, const RunSource &run) {
            find(rowsOf<T>(destination).row(y) + x, length, run, taps);
        };
        forEachRun(destination, corner, findRun, 4); // a single pixel takes long
    };
    const auto byBits = [&]<class Count> {
        forRuns([rank](T *results, std::int32_t length, const RunSource &run, std::span<const Tap> under) {
            selectByBits<Count>(results, length, run, under, rank);
        });
    };
    if (const Select<T> select = findExchanges<T>(taps.size(), rank))
        forRuns(select);
    else if constexpr (std::is_integral_v<T>) {
        if (sizeof(T) == 1 && taps.size() < 256)
            byBits.template operator()<std::uint8_t>();
        else if (sizeof(T) <= 2 && taps.size() < 65536)
            byBits.template operator()<std::uint16_t>();
        else
            byBits.template operator()<std::uint32_t>();
    }
}

// --- Floats: as integers of the same order, unless exchanges serve them ---

// Both the integer for the bits of a float and the bits for the integer.
std::int32_t reordered(std::int32_t bits) { return bits < 0 ? bits ^ std::numeric_limits<std::int32_t>::max() : bits; }

void rankFloats(const HostBuffer &destination, const HostBuffer &corner, std::span<const Tap> taps, std::size_t rank)
{
    // A NaN goes to the end that is farther from the rank. The first and the last integer are the bits of one, too.
    using Limits = std::numeric_limits<std::int32_t>;
    const std::int32_t missing = 2 * rank > taps.size() + 1 ? Limits::min() : Limits::max();
    const auto toInteger = [=](float pixel) {
        const std::int32_t integer = reordered(std::bit_cast<std::int32_t>(pixel));
        return pixel == pixel ? integer : missing;
    };
    const std::int32_t below = corner.sizeY - destination.sizeY; // the rows that a result needs besides the first one
    const std::int32_t height = std::min(std::max(64, below), destination.sizeY);
    const WorkPiece strip = makeWorkPiece(*destination.system, corner.sizeX, height + below, PixelType::S32);
    for (std::int32_t y = 0; y < destination.sizeY; y += height) {
        const HostBuffer results = destination.part(0, y, destination.sizeX, std::min(height, destination.sizeY - y));
        const HostBuffer integers = strip.piece.part(0, 0, corner.sizeX, results.sizeY + below);
        forEachPixel<std::int32_t>(integers, toInteger,
                                   rowsOf<float>(corner.part(0, y, integers.sizeX, integers.sizeY)));
        rankNumbers<std::int32_t>(results, integers, taps, rank);
        forEachPixel<std::int32_t>(results, reordered, rowsOf<std::int32_t>(results));
    }
}

} // namespace

KernelView PredefinedElement(std::int32_t word)
{
    const std::uint32_t code = static_cast<std::uint32_t>(word) & ~(PIM_INSIDE | PIM_ANY_BORDER);
    KernelView element;
    element.sizeX = element.sizeY = code == PIM_SQUARE_5 ? 5 : 3;
    element.centreX = element.centreY = element.sizeX / 2;
    for (std::int32_t y = 0; y < element.sizeY; ++y)
        for (std::int32_t x = 0; x < element.sizeX; ++x)
            if (code != PIM_CROSS_3 || x == element.centreX || y == element.centreY)
                element.taps.push_back({x, y, 1});
    return element;
}

void DispatchRank(const HostBuffer &destination, const HostBuffer &source, const HostBuffer *element, std::int32_t rank,
                  std::int32_t word)
{
    const KernelView view = element != nullptr ? KernelView(*element, CORE_DONT_CARE) : PredefinedElement(word);
    const std::size_t entries = view.taps.size();
    if (entries == 0)
        return copyPixels(destination, source);
    const std::size_t place = rank == PIM_MEDIAN ? (entries + 1) / 2
                              : rank < 0         ? entries
                                                 : std::clamp<std::size_t>(static_cast<std::size_t>(rank), 1, entries);
    if (place == 1)
        return lowestUnder(destination, source, view);
    if (place == entries)
        return highestUnder(destination, source, view);
    const HostBuffer corner = cornerOf(source, view);
    if (view.isComplete() && entries >= 12 * 12 && depthOf(destination.type) == 8) // fewer are faster bit by bit
        return rankByHistograms(destination, corner, place);
    if (isFloat(destination.type) && (findExchanges<float>(entries, place) == nullptr || hasMissingPixels(corner)))
        rankFloats(destination, corner, view.taps, place);
    else
        visitPixelType(destination.type, [&]<class T> { rankNumbers<T>(destination, corner, view.taps, place); });
}

} // namespace pelx::pim
