// What becomes of the sums of a run on their way into the destination: division, absolute value, clamping.
#pragma once

#include "convolve/accumulate_rows.h"
#include "core/pixel_loop.h"

#include <bit>

namespace pelx::pim {

enum class Rounding : std::uint8_t {
    Down,       // a division by a power of two, done as a shift
    TowardZero, // any other division of integers
    Single      // to single precision: a float image takes part
};

struct Finish {
    std::int64_t factor = 1; // sums are divided by it; at least 1
    Rounding rounding = Rounding::TowardZero;
    bool absolute = false;
    bool clamp = false; // to the destination's range; otherwise results wrap around
};

template <class Sum, class Shift>
void multiplyAndShift(Sum *sums, std::int32_t count, Sum multiplier, Shift shift, Sum upward)
{
    constexpr int bits = 8 * sizeof(Sum);
    using Product = std::conditional_t<bits == 16, std::int32_t, std::int64_t>;
#pragma GCC ivdep
    for (std::int32_t x = 0; x < count; ++x) {
        const Sum sum = sums[x];
        const Sum high = static_cast<Sum>(static_cast<Product>(sum) * multiplier >> bits);
        sums[x] = static_cast<Sum>((static_cast<Sum>(high + sum) >> shift) + ((sum >> (bits - 1)) & upward));
    }
}

// Exact quotients of integers without a divider: a multiplication, of which the upper half counts, and a shift. They
// hold for every sum but the lowest value of the type.
template <class Sum>
void divideRun(Sum *sums, std::int32_t count, const Finish &finish)
{
    constexpr int bits = 8 * sizeof(Sum);
    const bool down = finish.rounding == Rounding::Down;
    const auto factor = static_cast<std::uint64_t>(std::min(finish.factor, std::int64_t{1} << (bits - 1)));
    const int shift = std::min(static_cast<int>(std::bit_width(down ? factor : factor - 1)) - 1, bits - 1);
    // The true multiplier has one bit more than fits: adding the sum to the upper half makes up for it. So a shift
    // alone is a multiplier of 0.
    const auto multiplier = static_cast<Sum>(down ? 0 : (std::uint64_t{1} << (bits + shift)) / factor + 1);
    const Sum upward = !down; // other quotients of negative sums come out one too low
    if constexpr (bits == 16) // only a constant shift is done in 16-bit lanes
        [&]<int... constant>(std::integer_sequence<int, constant...>)
        {
            const auto run = [&](auto by) { multiplyAndShift(sums, count, multiplier, by, upward); };
            ((shift == constant ? run(std::integral_constant<int, constant>{}) : void()), ...);
        }
    (std::make_integer_sequence<int, bits>{});
    else multiplyAndShift(sums, count, multiplier, shift, upward);
}

inline void divideRun(double *sums, std::int32_t count, const Finish &finish)
{
    for (std::int32_t x = 0; x < count; ++x)
        sums[x] /= static_cast<double>(finish.factor);
    if (finish.rounding == Rounding::Down)
        for (std::int32_t x = 0; x < count; ++x)
            sums[x] = std::floor(sums[x]);
}

// Divides the sums, takes their magnitudes where that is asked for, and writes them.
template <class D, class Sum>
void finishRun(D *pixels, Sum *sums, std::int32_t count, const Finish &finish)
{
    if constexpr (std::is_floating_point_v<D> && std::is_integral_v<Sum>) {
        double real[RunLength];
        std::copy_n(sums, count, real);
        return finishRun(pixels, real, count, finish);
    } else {
        if (finish.factor != 1)
            divideRun(sums, count, finish);
        if constexpr (std::is_floating_point_v<Sum>)
            if (finish.rounding == Rounding::Single)
                for (std::int32_t x = 0; x < count; ++x)
                    sums[x] = static_cast<float>(sums[x]);
        if (finish.absolute)
            for (std::int32_t x = 0; x < count; ++x)
                sums[x] = static_cast<Sum>(sums[x] < 0 ? -sums[x] : sums[x]);
        if (finish.clamp)
            std::transform(sums, sums + count, pixels, Clamp::store<D, Sum>);
        else
            std::transform(sums, sums + count, pixels, Wrap::store<D, Sum>);
    }
}

} // namespace pelx::pim
