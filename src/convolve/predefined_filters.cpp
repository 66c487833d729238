// The predefined 3x3 filters on pieces.
#include "convolve/predefined_filters.h"

#include "arith/processor_tier.h"
#include "convolve/filter3x3.h"

namespace pelx::pim {

namespace {

constexpr std::size_t TileBytes = 4096; // of one row of sums: all that are needed at once stay in the fastest cache

// The sums of a row of the source, from `pixels` on.
template <bool pairs, class Sum, class S, class Filter>
void sumAcross(const Filter &filter, const S *pixels, std::int32_t count, Sum *first, Sum *second)
{
    const auto sum = [&](std::int32_t x, Sum left, Sum here, Sum right) {
        const RowSums<Sum> sums = filter.across(left, here, right);
        first[x] = sums.first;
        if constexpr (Filter::TwoSums)
            second[x] = sums.second;
    };
    const std::int32_t half = pairs ? count / 2 : 0;
#pragma GCC ivdep
    for (std::int32_t x = 0; x < half; ++x) {
        std::uint16_t before, here, after;
        std::memcpy(&before, pixels + 2 * x - 1, sizeof before);
        std::memcpy(&here, pixels + 2 * x, sizeof here);
        std::memcpy(&after, pixels + 2 * x + 1, sizeof after);
        sum(x, before & 0xFF, here & 0xFF, here >> 8);
        sum(half + x, here & 0xFF, here >> 8, after >> 8);
    }
#pragma GCC ivdep
    for (std::int32_t x = 2 * half; x < count; ++x)
        sum(x, static_cast<Sum>(pixels[x - 1]), static_cast<Sum>(pixels[x]), static_cast<Sum>(pixels[x + 1]));
}

template <class Sum, class D, class S, class Filter>
void filterPiece(const HostBuffer &destination, const HostBuffer &source, const Filter &filter)
{
    constexpr bool pairs = std::is_same_v<S, std::uint8_t> && std::is_same_v<Sum, std::uint16_t>;
    constexpr std::int32_t tile = TileBytes / sizeof(Sum);
    Sum first[3][tile], second[Filter::TwoSums ? 3 : 1][tile];

    for (std::int32_t left = 0; left < destination.sizeX; left += tile) {
        const std::int32_t count = std::min(tile, destination.sizeX - left);
        const auto slot = [](std::int32_t y) { return (y + 3) % 3; };
        const auto across = [&](std::int32_t y) {
            sumAcross<pairs>(filter, rowsOf<const S>(source).row(y) + left, count, first[slot(y)],
                             second[Filter::TwoSums ? slot(y) : 0]);
        };
        across(-1);
        across(0);
        for (std::int32_t y = 0; y < destination.sizeY; ++y) {
            across(y + 1);
            const auto rowAt = [&](std::int32_t row) {
                return [a = first[slot(row)], b = second[Filter::TwoSums ? slot(row) : 0]](std::int32_t x) {
                    return RowSums<Sum>{a[x], Filter::TwoSums ? b[x] : Sum{0}};
                };
            };
            const auto above = rowAt(y - 1), here = rowAt(y), below = rowAt(y + 1);
            using Store = std::conditional_t<std::is_floating_point_v<D>, Wrap, Clamp>;
            storeRun<pairs, Store>(rowsOf<D>(destination).row(y) + left, count, [=](std::int32_t x) {
                return filter.template down<S>(above(x), here(x), below(x));
            });
        }
    }
}

// Chooses the sums: 16 bits hold those of 8-bit pixels, unless the filter has large weights.
template <class Filter>
void runFilter(const HostBuffer &destination, const HostBuffer &source, const Filter &filter, bool smallWeights = true)
{
    visitOneKind(
        [&]<class D, class S> {
            if constexpr (std::is_floating_point_v<S>)
                return filterPiece<double, D, S>(destination, source, filter);
            if constexpr (sizeof(S) == 1)
                if (smallWeights)
                    return filterPiece<std::uint16_t, D, S>(destination, source, filter);
            if constexpr (std::is_integral_v<S>)
                filterPiece<std::uint32_t, D, S>(destination, source, filter);
        },
        destination.type, source.type);
}

// The SIMD tiers take 8-bit images of a least width.
void noteTier(const HostBuffer &destination, const HostBuffer &source, bool extended, std::int32_t width)
{
    const bool bytes = destination.depth() == 8 && source.depth() == 8;
    const HostBuffer *const sources[] = {&source};
    recordTier(chooseTier(destination, sources, {.mmxExt = bytes && extended, .mmx = bytes},
                          {.extended = width, .mmx = width}));
}

} // namespace

void DispatchSmoothFilter(const HostBuffer &destination, const HostBuffer &source)
{
    runFilter(destination, source, Smoothing{});
    noteTier(destination, source, true, 16);
}

void DispatchVerticalEdgeFilter(const HostBuffer &destination, const HostBuffer &source)
{
    runFilter(destination, source, VerticalEdge{});
    noteTier(destination, source, false, 16);
}

void DispatchHorizontalEdgeFilter(const HostBuffer &destination, const HostBuffer &source)
{
    runFilter(destination, source, HorizontalEdge{});
    noteTier(destination, source, false, 16);
}

void DispatchSharpen4Filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t centre)
{
    runFilter(destination, source, Laplacian4{centre});
    noteTier(destination, source, true, 9);
}

void DispatchSharpen8Filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t centre)
{
    runFilter(destination, source, Laplacian8{centre});
    noteTier(destination, source, true, 9);
}

void DispatchGradientFilter(const HostBuffer &destination, const HostBuffer &source, std::int32_t weight)
{
    // Both differences together reach 2 x (weight + 2) x 255.
    runFilter(destination, source, GradientMagnitude{weight}, weight >= 0 && weight <= 62);
    noteTier(destination, source, true, 9);
}

} // namespace pelx::pim
