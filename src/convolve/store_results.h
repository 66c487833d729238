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

// How an integer is divided without a divider: by a multiplication, of which the upper half counts, and a shift. The
// quotients are exact for every sum but the lowest value of its type.
template <class Sum>
struct Divider {
    static constexpr int Bits = 8 * sizeof(Sum);

    int shift;
    Sum multiplier; // less 2^Bits, which it would need one more bit for: adding the sum makes up for that
    Sum upward;     // 1 raises the quotients of negative sums, which otherwise are rounded down

    explicit Divider(const Finish &finish)
    {
        const bool down = finish.rounding == Rounding::Down;
        const auto factor = static_cast<std::uint64_t>(std::min(finish.factor, std::int64_t{1} << (Bits - 1)));
        shift = std::min(static_cast<int>(std::bit_width(down ? factor : factor - 1)) - 1, Bits - 1);
        multiplier = static_cast<Sum>(down ? 0 : (std::uint64_t{1} << (Bits + shift)) / factor + 1);
        upward = !down;
    }

    template <class Shift>
    void divide(Sum *sums, std::int32_t count, Shift by) const
    {
        using Product = std::conditional_t<Bits == 16, std::int32_t, std::int64_t>;
        const Sum factor = multiplier, correction = upward;
#pragma GCC ivdep
        for (std::int32_t x = 0; x < count; ++x) {
            const Sum sum = sums[x];
            const Sum high = static_cast<Sum>(static_cast<Product>(sum) * factor >> Bits);
            sums[x] = static_cast<Sum>((static_cast<Sum>(high + sum) >> by) + ((sum >> (Bits - 1)) & correction));
        }
    }

    // Only a constant shift is done in 16-bit lanes: this finds the loop that has it.
    template <int constant = 0>
    void divide(Sum *sums, std::int32_t count) const
    {
        if constexpr (Bits == 32)
            divide(sums, count, shift);
        else if constexpr (constant < Bits)
            shift == constant ? divide(sums, count, std::integral_constant<int, constant>{})
                              : divide<constant + 1>(sums, count);
    }
};

template <class Sum>
void divideRun(Sum *sums, std::int32_t count, const Finish &finish)
{
    Divider<Sum>(finish).divide(sums, count);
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
    if constexpr (std::is_integral_v<Sum>)
        if (finish.rounding == Rounding::Single) {
            double real[RunLength];
            std::copy_n(sums, count, real);
            return finishRun(pixels, real, count, finish);
        }
    if (finish.factor != 1)
        divideRun(sums, count, finish);
    if (finish.rounding == Rounding::Single)
        for (std::int32_t x = 0; x < count; ++x)
            sums[x] = static_cast<Sum>(static_cast<float>(sums[x]));
    if (finish.absolute)
        for (std::int32_t x = 0; x < count; ++x)
            sums[x] = static_cast<Sum>(sums[x] < 0 ? -sums[x] : sums[x]);
    if (finish.clamp)
        std::transform(sums, sums + count, pixels, toPixel<Conversion::Clamp, D, Sum>);
    else
        std::transform(sums, sums + count, pixels, toPixel<Conversion::Wrap, D, Sum>);
}

} // namespace pelx::pim
