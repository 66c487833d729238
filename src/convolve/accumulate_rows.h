// Sums of weighted pixels, for runs of neighbouring outputs in one row. The type of the sums is chosen so that every
// result fits; integers may wrap around on the way.
#pragma once

#include "convolve/kernel_view.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace pelx::pim {

constexpr std::int32_t RunLength = 1024; // the sums of a run stay in the fastest cache

// The pixels under a run: those of its first output start at the corner.
struct RunSource {
    const std::byte *corner;
    std::ptrdiff_t pitchBytes;

    template <class S>
    const S *under(const Tap &tap) const
    {
        return reinterpret_cast<const S *>(corner + tap.row * pitchBytes) + tap.column;
    }
};

template <class Sum, class Pixel>
constexpr Sum plusProduct(Sum sum, Pixel pixel, Sum weight)
{
    if constexpr (std::is_floating_point_v<Sum>)
        return sum + static_cast<Sum>(pixel) * weight;
    else // unsigned numbers may wrap around
        return static_cast<Sum>(static_cast<std::uint32_t>(sum) +
                                static_cast<std::uint32_t>(pixel) * static_cast<std::uint32_t>(weight));
}

// Adds the products of so many taps to the sums, in their order.
template <std::size_t Taps, class Sum, class S>
void addTaps(Sum *sums, std::int32_t count, const RunSource &source, const Tap *taps)
{
    [&]<std::size_t... k>(std::index_sequence<k...>)
    {
        const S *const pixels[] = {source.under<S>(taps[k])...};
        const Sum weights[] = {narrowConstant<Sum>(taps[k].weight)...};
#pragma GCC ivdep
        for (std::int32_t x = 0; x < count; ++x) {
            Sum sum = sums[x];
            ((sum = plusProduct(sum, pixels[k][x], weights[k])), ...);
            sums[x] = sum;
        }
    }
    (std::make_index_sequence<Taps>{});
}

// The same for unsigned 8-bit pixels and sums that fit 16 bits, twice as fast: pixels are read in pairs, as words. With
// a word = first + 256 x second, the sums of second are those of word >> 8, and the sums of first what is left of the
// words' own. Results stand in another order: of pixels 0, 2, 4 ..., then of 1, 3, 5 ..., then of a last single one.
template <std::size_t Taps>
void addTapsInPairs(std::uint16_t *sums, std::int32_t count, const RunSource &source, const Tap *taps)
{
    const std::int32_t half = count / 2;
    std::uint16_t *const even = sums, *const odd = sums + half;
    [&]<std::size_t... k>(std::index_sequence<k...>)
    {
        const std::uint8_t *const pixels[] = {source.under<std::uint8_t>(taps[k])...};
        const std::uint16_t weights[] = {narrowConstant<std::uint16_t>(taps[k].weight)...};
#pragma GCC ivdep
        for (std::int32_t x = 0; x < half; ++x) {
            std::uint16_t words = 0, seconds = 0;
            const auto add = [&](const std::uint8_t *pixel, std::uint16_t weight) {
                std::uint16_t word;
                std::memcpy(&word, pixel + 2 * x, sizeof word);
                words = plusProduct(words, word, weight);
                seconds = plusProduct(seconds, word >> 8, weight);
            };
            (add(pixels[k], weights[k]), ...);
            even[x] = static_cast<std::uint16_t>(even[x] + words - (seconds << 8));
            odd[x] = static_cast<std::uint16_t>(odd[x] + seconds);
        }
    }
    (std::make_index_sequence<Taps>{});
    if (count % 2 != 0)
        addTaps<Taps, std::uint16_t, std::uint8_t>(sums + count - 1, 1, {source.corner + count - 1, source.pitchBytes},
                                                   taps);
}

// Calls add<n>(taps) for all taps, as many at once as pays.
template <class Add>
void inBatches(std::span<const Tap> taps, Add add)
{
    for (; taps.size() >= 8; taps = taps.subspan(8))
        add.template operator()<8>(taps.data());
    for (; taps.size() >= 3; taps = taps.subspan(3))
        add.template operator()<3>(taps.data());
    for (const Tap &tap : taps)
        add.template operator()<1>(&tap);
}

template <class Sum, class S>
void sumProducts(Sum *sums, std::int32_t count, const RunSource &source, std::span<const Tap> taps)
{
    std::fill_n(sums, count, Sum{});
    inBatches(taps, [&]<std::size_t n>(const Tap *batch) { addTaps<n, Sum, S>(sums, count, source, batch); });
}

inline void sumProductsInPairs(std::int16_t *sums, std::int32_t count, const RunSource &source,
                               std::span<const Tap> taps)
{
    std::fill_n(sums, count, 0);
    inBatches(taps, [&]<std::size_t n>(const Tap *batch) {
        addTapsInPairs<n>(reinterpret_cast<std::uint16_t *>(sums), count, source, batch);
    });
}

// Sums of pairs that need 32 bits: as many taps as 16 bits can take are added up there first. No weight may be above
// `MostInPairs` in magnitude.
constexpr std::int32_t MostInPairs = 65535 / 255;

inline void sumProductsInPairs(std::int32_t *sums, std::int32_t count, const RunSource &source,
                               std::span<const Tap> taps)
{
    std::fill_n(sums, count, 0);
    while (!taps.empty()) {
        std::int32_t magnitude = 0, lowest = 0;
        std::size_t group = 0;
        for (; group < taps.size(); ++group) {
            const auto weight = static_cast<std::int32_t>(taps[group].weight);
            magnitude += std::abs(weight);
            if (magnitude > MostInPairs)
                break;
            lowest += 255 * std::min(weight, 0);
        }
        // Counted from the lowest possible one, the sums are numbers from 0 to 65535.
        std::uint16_t partial[RunLength];
        std::fill_n(partial, count, static_cast<std::uint16_t>(-lowest));
        inBatches(taps.first(group),
                  [&]<std::size_t n>(const Tap *batch) { addTapsInPairs<n>(partial, count, source, batch); });
        for (std::int32_t x = 0; x < count; ++x)
            sums[x] += partial[x] + lowest;
        taps = taps.subspan(group);
    }
}

} // namespace pelx::pim
