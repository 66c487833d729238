// Colour conversion by a matrix: the loops.
#include "colour/matrix_conversion.h"

#include "colour/pixel_runs.h"
#include "colour/weights.h"
#include "core/pixel_loop.h"

#include <cmath>

namespace pelx::pim {

namespace {

// The limit of a range as such a number, as near as it can hold it.
template <class Number>
Number limitAs(double limit)
{
    using Limits = std::numeric_limits<Number>;
    return static_cast<Number>(std::clamp<double>(limit, Limits::min(), Limits::max()));
}

// Each of the following gives the formula of one row, which makes a result of three pixels.

// 16-bit lanes: the pixels are shifted up, so that the upper half of a product is the term that is needed. That is one
// instruction, and so is the division by a power of two in the end.
auto formulaIn16Bits(const Weights::Row &row, const Weights &weights, const ValueRange &range)
{
    constexpr auto upperHalf = [](std::int16_t a, std::int16_t b) { return static_cast<std::int16_t>(a * b >> 16); };
    const auto weight = [&](std::size_t band) { return static_cast<std::int16_t>(row.k[band] >> Weights::PixelShift); };
    return [=, factor = weights.pixelFactor, k0 = weight(0), k1 = weight(1), k2 = weight(2),
            offset = static_cast<std::int16_t>(row.offset), unit = static_cast<std::int16_t>(1 << (16 - weights.shift)),
            lowest = limitAs<std::int16_t>(range.lowest),
            highest = limitAs<std::int16_t>(range.highest)](std::int16_t a, std::int16_t b, std::int16_t c) {
        const auto term = [=](std::int16_t pixel, std::int16_t k) {
            return upperHalf(static_cast<std::int16_t>(pixel * factor), k);
        };
        const auto sum = static_cast<std::int16_t>(term(a, k0) + term(b, k1) + term(c, k2) + offset);
        return std::max(std::min(upperHalf(sum, unit), highest), lowest);
    };
}

// 32-bit or 64-bit lanes. Partial sums may wrap around.
template <class Lane, class Pixel>
auto formulaInIntegers(const Weights::Row &row, int shift, const ValueRange &range)
{
    using Bits = std::make_unsigned_t<Lane>;
    // Its products fit, with the pixel's sign.
    using Fraction = std::conditional_t<sizeof(Lane) == 8 || std::is_signed_v<Pixel>, Lane, std::uint32_t>;
    struct Factor {
        Bits whole;
        Fraction fraction;

        explicit Factor(std::int64_t k) : whole(static_cast<Bits>(k >> 16)), fraction(static_cast<Fraction>(k & 0xFFFF))
        {
        }
        Bits times(Pixel pixel) const
        {
            return static_cast<Bits>(pixel) * whole + static_cast<Bits>(static_cast<Fraction>(pixel) * fraction >> 16);
        }
    };
    return [k0 = Factor(row.k[0]), k1 = Factor(row.k[1]), k2 = Factor(row.k[2]), offset = static_cast<Bits>(row.offset),
            by = std::min(shift, std::numeric_limits<Lane>::digits), lowest = limitAs<Lane>(range.lowest),
            highest = limitAs<Lane>(range.highest)](Pixel a, Pixel b, Pixel c) {
        const auto sum = static_cast<Lane>(k0.times(a) + k1.times(b) + k2.times(c) + offset);
        return static_cast<std::int32_t>(std::max(std::min(sum >> by, highest), lowest));
    };
}

// Doubles; integers are rounded, halves away from zero.
template <class Pixel, class Result>
auto formulaInDoubles(const Weights::Row &row, const ValueRange &range)
{
    return [m = row.exact, range](Pixel a, Pixel b, Pixel c) {
        const double value = m[0] * a + m[1] * b + m[2] * c + m[3];
        const double rounded = std::is_integral_v<Result> ? value + std::copysign(0.5, value) : value;
        const double clamped = rounded > range.highest  ? range.highest
                               : rounded < range.lowest ? range.lowest
                                                        : rounded;
        return toPixel<Conversion::Wrap, Result>(clamped);
    };
}

// Single precision, in this order; NaN becomes the highest value.
auto formulaInFloats(const Weights::Row &row, const ValueRange &range)
{
    const auto m = [&](std::size_t column) { return static_cast<float>(row.exact[column]); };
    return [m0 = m(0), m1 = m(1), m2 = m(2), offset = m(3), lowest = static_cast<float>(range.lowest),
            highest = static_cast<float>(range.highest)](float a, float b, float c) {
        const float sum = a * m0 + b * m1 + c * m2 + offset;
        const float limited = sum < highest ? sum : highest;
        return limited > lowest ? limited : lowest;
    };
}

} // namespace

void DispatchConvert(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix)
{
    const ValueRange &range = destination.range;
    const Weights weights = chooseWeights(destination, source, matrix, {range, source.range});

    const auto convert = [&]<class Pixel, class Result>(Conversion storing, auto formulaOf) {
        convertRuns<Pixel, Result>(
            destination, source, storing, 0, weights.count,
            [&](const ThreeBands<Pixel> &pixels, ThreeRuns<Result> &results, std::int32_t length) {
                const Pixel *const reds = pixels[0], *const greens = pixels[1], *const blues = pixels[2];
                const auto compute = [&](auto... formula) {
                    for (std::int32_t x = 0; x < length; ++x) {
                        // Read once: for all that the compiler knows, a result may change them.
                        const Pixel red = reds[x], green = greens[x], blue = blues[x];
                        Run<Result> *result = results.data();
                        ((result++->numbers[x] = formula(red, green, blue)), ...);
                    }
                };
                const auto first = formulaOf(weights.rows[0]);
                if (weights.count == 1)
                    compute(first);
                else
                    compute(first, formulaOf(weights.rows[1]), formulaOf(weights.rows[2]));
            });
    };
    // Results of integers come as signed ones with the same bits.
    const auto convertIntegers = [&](auto formulaOf) {
        visitPixelType(source.type, [&]<class Pixel> {
            if constexpr (std::is_integral_v<Pixel>)
                convert.template operator()<Pixel, std::int32_t>(Conversion::Wrap, [&](const Weights::Row &row) {
                    return formulaOf.template operator()<Pixel>(row);
                });
        });
    };

    switch (weights.lanes) {
    case Weights::Lanes::Bits16:
        convert.template operator()<std::uint8_t, std::int16_t>(
            Conversion::Wrap, [&](const Weights::Row &row) { return formulaIn16Bits(row, weights, range); });
        break;
    case Weights::Lanes::Bits32:
        convertIntegers([&]<class Pixel>(const Weights::Row &row) {
            return formulaInIntegers<std::int32_t, Pixel>(row, weights.shift, range);
        });
        break;
    case Weights::Lanes::Bits64:
        convertIntegers([&]<class Pixel>(const Weights::Row &row) {
            return formulaInIntegers<std::int64_t, Pixel>(row, weights.shift, range);
        });
        break;
    case Weights::Lanes::Single:
        convert.template operator()<float, float>(Conversion::Nearest,
                                                  [&](const Weights::Row &row) { return formulaInFloats(row, range); });
        break;
    case Weights::Lanes::Double:
        if (isFloat(destination.type) || isFloat(source.type))
            convert.template operator()<float, float>(Conversion::Nearest, [&](const Weights::Row &row) {
                return formulaInDoubles<float, float>(row, range);
            });
        else
            convertIntegers([&]<class Pixel>(const Weights::Row &row) {
                return formulaInDoubles<Pixel, std::int32_t>(row, range);
            });
    }
    recordTier(weights.tier);
}

} // namespace pelx::pim
