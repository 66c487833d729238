// The predefined 3x3 filters on pieces.
#include "convolve/predefined_filters.h"

#include "convolve/filter3x3.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"

#include <cstring>

namespace pelx::pim {

namespace {

constexpr std::size_t TileBytes = 4096; // of one row of sums: all that are needed at once stay in the fastest cache

// Sums of three rows, of which the oldest gives way to the next one.
template <class Sum, bool needed>
struct RowBuffer {
    // A little apart: rows at a distance of 4096 bytes would compete for the same places in the cache.
    static constexpr std::size_t Apart = 64 / sizeof(Sum);
    alignas(64) Sum sums[3][needed ? TileBytes / sizeof(Sum) + Apart : 1] = {};

    Sum *row(std::int32_t y) { return sums[(y + 3) % 3]; }
};

template <class Sum, class D, class S, class Filter>
void filterPiece(const HostBuffer &destination, const HostBuffer &source, const Filter &filter)
{
    constexpr Conversion storing = std::is_floating_point_v<D> ? Conversion::Wrap : Conversion::Clamp;
    constexpr std::int32_t tile = TileBytes / sizeof(Sum);
    RowBuffer<Sum, true> firsts;
    RowBuffer<Sum, Filter::TwoSums> seconds;

    for (std::int32_t left = 0; left < destination.sizeX; left += tile) {
        const std::int32_t count = std::min(tile, destination.sizeX - left);
        // A row of sums completes the results of the row above it. The first two rows complete nothing yet: what they
        // write goes into the first row of results, which the third one overwrites.
        for (std::int32_t y = -1; y <= destination.sizeY; ++y) {
            const S *const pixels = rowsOf<const S>(source).row(y) + left;
            D *const results = rowsOf<D>(destination).row(std::max(y - 1, 0)) + left;
            const Sum *const first0 = firsts.row(y - 2), *const first1 = firsts.row(y - 1);
            const Sum *const second0 = seconds.row(y - 2), *const second1 = seconds.row(y - 1);
            Sum *const first2 = firsts.row(y), *const second2 = seconds.row(y);
            const auto result = [=](std::int32_t x, Sum before, Sum here, Sum after) {
                const RowSums<Sum> below = filter.across(before, here, after);
                RowSums<Sum> above{first0[x], 0}, middle{first1[x], 0};
                first2[x] = below.first;
                if constexpr (Filter::TwoSums) {
                    above.second = second0[x];
                    middle.second = second1[x];
                    second2[x] = below.second;
                }
                return toPixel<storing, D>(filter.template down<S>(above, middle, below));
            };

            // 8-bit pixels are read and written in pairs, as words: widening them one by one would take longer than all
            // the rest. Where the sums stand: those of the first pixels of all pairs from 0 on, those of the second
            // ones half a tile behind them, and that of a last pixel without a partner behind the tile.
            constexpr std::int32_t secondPixels = tile / 2, lastPixel = tile;
            std::int32_t half = 0;
            if constexpr (std::is_same_v<S, std::uint8_t> && sizeof(D) == 1 && sizeof(Sum) == 2) {
                half = count / 2;
                VECTORISE
                for (std::int32_t x = 0; x < half; ++x) {
                    std::uint16_t before, pair, after;
                    std::memcpy(&before, pixels + 2 * x - 1, sizeof before);
                    std::memcpy(&pair, pixels + 2 * x, sizeof pair);
                    std::memcpy(&after, pixels + 2 * x + 1, sizeof after);
                    const D one = result(x, before & 0xFF, pair & 0xFF, pair >> 8);
                    const D two = result(secondPixels + x, pair & 0xFF, pair >> 8, after >> 8);
                    pair = static_cast<std::uint16_t>(static_cast<std::uint8_t>(one) | static_cast<std::uint8_t>(two)
                                                                                           << 8);
                    std::memcpy(results + 2 * x, &pair, sizeof pair);
                }
            }
            VECTORISE
            for (std::int32_t x = 2 * half; x < count; ++x)
                results[x] = result(half > 0 ? lastPixel : x, static_cast<Sum>(pixels[x - 1]),
                                    static_cast<Sum>(pixels[x]), static_cast<Sum>(pixels[x + 1]));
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
