// Sums of weighted pixels, for runs of neighbouring outputs in one row. The type of the sums is chosen so that every
// result fits; integers may wrap around on the way.
#pragma once

#include "core/kernel_view.h"
#include "core/vectorise.h"

#include <span>

#if defined(__AVX2__)
#include <immintrin.h>
#endif

namespace pelx::pim {

constexpr std::int32_t LineLength = RunLength + 1024; // holds a run and what most kernels reach beyond it

template <class Sum, class Pixel>
constexpr Sum plusProduct(Sum sum, Pixel pixel, Sum weight)
{
    if constexpr (std::is_floating_point_v<Sum>)
        return sum + static_cast<Sum>(pixel) * weight;
    else // unsigned numbers may wrap around
        return static_cast<Sum>(static_cast<std::uint32_t>(sum) +
                                static_cast<std::uint32_t>(pixel) * static_cast<std::uint32_t>(weight));
}

#if defined(__AVX2__)
// Several taps for unsigned 8-bit pixels, with weights from -128 to 127, and sums that fit 16 bits. One instruction
// multiplies and adds the pixels of two taps, which the compiler doesn't find by itself: it halves the time. Returns
// how many sums are done; the last few are left.
template <std::size_t Taps, bool Start>
std::int32_t addBytes(std::int16_t *sums, std::int32_t count, const RunSource &source, const Tap *taps)
{
    constexpr std::size_t pairs = (Taps + 1) / 2; // the last tap may have a partner that weighs nothing
    const auto weightOf = [=](std::size_t k) { return k < Taps ? static_cast<std::int32_t>(taps[k].weight) : 0; };
    const std::uint8_t *pixels[2 * pairs];
    __m256i weights[pairs];
    for (std::size_t k = 0; k < 2 * pairs; ++k)
        pixels[k] = source.under<std::uint8_t>(taps[std::min(k, Taps - 1)]);
    for (std::size_t k = 0; k < pairs; ++k)
        weights[k] = _mm256_set1_epi16(static_cast<std::int16_t>((weightOf(2 * k) & 0xFF) + 256 * weightOf(2 * k + 1)));
    std::int32_t x = 0;
    for (; x + 32 <= count; x += 32) {
        __m256i low = _mm256_setzero_si256(), high = low;
        for (std::size_t k = 0; k < pairs; ++k) {
            __m256i a = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(pixels[2 * k] + x));
            __m256i b = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(pixels[2 * k + 1] + x));
            asm("" : "+x"(a), "+x"(b)); // keeps the compiler from reading them twice
            low = _mm256_add_epi16(low, _mm256_maddubs_epi16(_mm256_unpacklo_epi8(a, b), weights[k]));
            high = _mm256_add_epi16(high, _mm256_maddubs_epi16(_mm256_unpackhi_epi8(a, b), weights[k]));
        }
        // The halves of both lie crosswise.
        const auto add = [](std::int16_t *to, __m256i sum) {
            __m256i *const place = reinterpret_cast<__m256i *>(to);
            _mm256_storeu_si256(place, Start ? sum : _mm256_add_epi16(_mm256_loadu_si256(place), sum));
        };
        add(sums + x, _mm256_permute2x128_si256(low, high, 0x20));
        add(sums + x + 16, _mm256_permute2x128_si256(low, high, 0x31));
    }
    return x;
}
#endif

// Adds the products of so many taps to the sums, in their order, or starts the sums with them.
template <std::size_t Taps, bool Start, class Sum, class S>
void addTaps(Sum *sums, std::int32_t count, const RunSource &source, const Tap *taps)
{
    std::int32_t done = 0;
#if defined(__AVX2__)
    if constexpr (Taps > 1 && std::is_same_v<Sum, std::int16_t> && std::is_same_v<S, std::uint8_t>)
        done = addBytes<Taps, Start>(sums, count, source, taps);
#endif
    const S *pixels[Taps];
    Sum weights[Taps];
    for (std::size_t k = 0; k < Taps; ++k) {
        pixels[k] = source.under<S>(taps[k]);
        weights[k] = narrowConstant<Sum>(taps[k].weight);
    }
    VECTORISE
    for (std::int32_t x = done; x < count; ++x) {
        Sum sum = Start ? Sum{} : sums[x];
#pragma GCC unroll 8
        for (std::size_t k = 0; k < Taps; ++k)
            sum = plusProduct(sum, pixels[k][x], weights[k]);
        sums[x] = sum;
    }
}

// The sums of the products of all taps, in their order. Eight at once pay best: the others come first.
template <class Sum, class S, std::size_t first = 1>
void sumProducts(Sum *sums, std::int32_t count, const RunSource &source, std::span<const Tap> taps)
{
    if constexpr (first < 8)
        if (taps.size() % 8 != first)
            return sumProducts<Sum, S, first + 1>(sums, count, source, taps);
    if (taps.empty())
        return static_cast<void>(std::fill_n(sums, count, Sum{}));
    addTaps<first, true, Sum, S>(sums, count, source, taps.data());
    for (std::size_t k = first; k < taps.size(); k += 8)
        addTaps<8, false, Sum, S>(sums, count, source, taps.data() + k);
}

// Adds a row to the sums before it.
template <class Sum, class Number>
void addRow(Sum *sums, const Sum *before, const Number *row, std::int32_t count)
{
    VECTORISE
    for (std::int32_t x = 0; x < count; ++x)
        sums[x] = static_cast<Sum>(before[x] + static_cast<Sum>(row[x]));
}

// The sums of unsigned 8-bit pixels that need 32 bits: as many taps as 16 bits can take are added up there first, which
// is much faster. Weights are numbers from -128 to 127.
inline void sumByGroups(std::int32_t *sums, std::int32_t count, const RunSource &source, std::span<const Tap> taps)
{
    std::fill_n(sums, count, 0);
    while (!taps.empty()) {
        double lowest = 0, highest = 0;
        std::size_t group = 0;
        for (; group < taps.size(); ++group) {
            (taps[group].weight < 0 ? lowest : highest) += taps[group].weight;
            if (lowest < -128 || highest > 128)
                break;
        }
        alignas(64) std::int16_t partial[LineLength];
        sumProducts<std::int16_t, std::uint8_t>(partial, count, source, taps.first(group));
        addRow(sums, sums, partial, count);
        taps = taps.subspan(group);
    }
}

// The sum of every number and its neighbours to the right, so many in all, at least 2: of two sums of half as many, and
// of one more number where they are odd. Both arrays have room for as many sums as numbers.
template <class Sum>
void sumNeighbours(Sum *sums, Sum *halves, const Sum *numbers, std::int32_t count, std::int32_t neighbours)
{
    const std::int32_t half = neighbours / 2;
    if (half > 1)
        sumNeighbours(halves, sums, numbers, count + neighbours - half, half);
    const Sum *const parts = half > 1 ? halves : numbers;
    if (neighbours % 2 == 0) {
        VECTORISE
        for (std::int32_t x = 0; x < count; ++x)
            sums[x] = static_cast<Sum>(parts[x] + parts[x + half]);
    } else {
        VECTORISE
        for (std::int32_t x = 0; x < count; ++x)
            sums[x] = static_cast<Sum>(parts[x] + parts[x + half] + numbers[x + 2 * half]);
    }
}

} // namespace pelx::pim
