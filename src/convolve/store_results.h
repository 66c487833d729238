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
    bool clamp = false;     // to the destination's range; otherwise results wrap around
    bool shortSums = false; // all are below 2^22
};

// Hands the formula of a quotient to `apply`. No vector divides integers, so these are multiplied by a number that is a
// little above 1 / factor: that gives the exact quotient, toward zero.
template <class Sum, class Apply>
void divide(const Finish &finish, Apply apply)
{
    const auto real = static_cast<double>(finish.factor);
    if constexpr (std::is_floating_point_v<Sum>) {
        apply([=](Sum sum) { return sum / real; });
        if (finish.rounding == Rounding::Down)
            apply([](Sum sum) { return std::floor(sum); });
    } else if (finish.rounding == Rounding::Down) {
        apply([shift = std::countr_zero(static_cast<std::uint64_t>(finish.factor))](Sum sum) { return sum >> shift; });
    } else if constexpr (sizeof(Sum) == 2) {
        // As an integer, 2^(16 + shift) times as large, that number has 17 bits. The highest one stands for the sum
        // itself, and products of 16 bits do for the others.
        const auto factor = static_cast<std::uint32_t>(std::min<std::int64_t>(finish.factor, 1 << 15));
        const int shift = std::bit_width(factor - 1) - 1;
        const auto part = static_cast<Sum>((1u << (16 + shift)) / factor + 1);
        apply([=](Sum sum) { return (static_cast<Sum>((sum * part >> 16) + sum) >> shift) - (sum >> 15); });
    } else if (finish.shortSums) {
        const float part = std::nextafter(1 / static_cast<float>(real), 1.0f);
        apply([=](Sum sum) { return static_cast<Sum>(static_cast<float>(sum) * part); });
    } else {
        const double part = std::nextafter(1 / real, 1.0);
        apply([=](Sum sum) { return static_cast<Sum>(sum * part); });
    }
}

// Divides the sums, takes their magnitudes where that is asked for, and writes them.
template <class D, class Sum>
void finishRun(D *pixels, const Sum *sums, std::int32_t count, const Finish &finish)
{
    constexpr std::int32_t most = 4096 / sizeof(Sum); // at once, so that they stay in the fastest cache
    for (; count > most; count -= most, pixels += most, sums += most)
        finishRun(pixels, sums, most, finish);
    if constexpr (std::is_integral_v<Sum>)
        if (finish.rounding == Rounding::Single) {
            double real[most];
            std::copy_n(sums, count, real);
            return finishRun(pixels, real, count, finish);
        }
    alignas(64) Sum results[most];
    const auto apply = [&, count](auto formula) {
        const Sum *const from = std::exchange(sums, results);
        VECTORISE
        for (std::int32_t x = 0; x < count; ++x)
            results[x] = static_cast<Sum>(formula(from[x]));
    };
    if (finish.factor != 1)
        divide<Sum>(finish, apply);
    if (finish.rounding == Rounding::Single)
        apply([](Sum sum) { return static_cast<float>(sum); });
    if (finish.absolute)
        apply([](Sum sum) { return sum < 0 ? -sum : sum; });
    if (finish.clamp)
        std::transform(sums, sums + count, pixels, toPixel<Conversion::Clamp, D, Sum>);
    else
        std::transform(sums, sums + count, pixels, toPixel<Conversion::Wrap, D, Sum>);
}

} // namespace pelx::pim
