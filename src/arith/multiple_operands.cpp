// Weighted sums, scale and offset, blends, and differences times an image, each divided by a power of two.
//
// A result is the exact value of its formula, rounded to an integer, then wrapped or clamped. Only whether a negative
// one is rounded down or toward zero depends on more: on the processor tier, and on the size of the constants.
#include "arith/arith.h"
#include "core/processor_tier.h"

#include "core/pixel_formulas.h"

#include <cmath>

namespace pelx::pim {

namespace {

__extension__ using Int128 = __int128;
__extension__ using UnsignedInt128 = unsigned __int128;

// How the results of a formula become pixels.
struct Ending {
    Ending(const HostBuffer &destination, double divisor, Saturation saturation)
        : clamp(storingBy(saturation) == Conversion::Clamp), integers(!isFloat(destination.type)),
          reciprocal(1 / divisor)
    {
        int exponent = 0;
        if (!integers)
            return;
        if (std::frexp(divisor, &exponent) != 0.5) {
            if (clamp && std::isfinite(divisor))
                unusual = std::trunc(divisor);
            return;
        }
        shift = std::max(exponent - 1, 0);
        factor = std::ldexp(1, std::clamp(1 - exponent, 0, 40)); // more gives the same: 0 or too much for a pixel
    }

    // A constant of the formula. Integer images take its integer part.
    double constant(double value) const
    {
        constexpr double limit = 0x1p80; // beyond it nothing changes, either
        if (!integers)
            return value;
        return std::isnan(value) ? 0 : std::clamp(std::trunc(value) * factor, -limit, limit);
    }

    bool clamp;
    bool towardZero = false; // else negative results are rounded down
    bool integers;
    double reciprocal; // of the divisor, for float images
    // Integers are multiplied by the factor, then divided by 2^shift; one of the two has no effect.
    double factor = 1;
    int shift = 0;
    // A divisor that is no power of two, which only unchecked calls can have; 0 for all others. Only clamped results
    // are divided by it.
    double unusual = 0;
};

template <class S, class Lane>
PixelRows<S> operandOf(const HostBuffer &source)
{
    return rowsOf<S>(source);
}
template <class S, class Lane>
Constant<Lane> operandOf(double constant)
{
    return {static_cast<Lane>(constant)};
}

// destination = formula(operands...) with that ending, computed in numbers up to `highest`. The limits of the clamp are
// variables: beside the rest they cost little, and one loop serves both signs of the destination, wrapping or clamped.
template <class D, class S, class Lane, class Formula, class... Operands>
void computeIn(Lane highest, const HostBuffer &destination, const Ending &ending, Formula formula,
               const Operands &...operands)
{
    const Lane allOnes = highest;
    Lane lowest = -highest;
    if (ending.clamp) {
        lowest = static_cast<Lane>(lowestValue(destination.type));
        highest = static_cast<Lane>(highestValue(destination.type));
    }
    const auto divide = [&] {
        if constexpr (std::is_floating_point_v<Lane>) {
            return [factor = ending.reciprocal, divisor = ending.unusual](Lane value) {
                return divisor != 0 ? value / divisor : value * factor;
            };
        } else {
            constexpr int bits = 8 * sizeof(Lane) - 1;
            const int shift = std::min(ending.shift, bits);
            const Lane belowZero = ending.towardZero ? allOnes >> (bits - shift) : 0;
            return [=](Lane value) { return (value + (value >> bits & belowZero)) >> shift; };
        }
    }();
    forEachPixel<D>(
        destination,
        [=](auto... operand) {
            const Lane result = divide(formula(static_cast<Lane>(operand)...));
            return toPixel<Conversion::Wrap, D>(std::min(std::max(result, lowest), highest));
        },
        operandOf<S, Lane>(operands)...);
}

// The same in the narrowest integers that hold the formula's largest result. An operand is a constant or an image; all
// images are equally deep, and the sources have one type.
template <class Formula, class... Operands>
void compute(const HostBuffer &destination, const Ending &ending, PixelType sourceType, double largest, Formula formula,
             const Operands &...operands)
{
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class S> {
            const auto in = [&](auto highest) { computeIn<D, S>(highest, destination, ending, formula, operands...); };
            if constexpr (sizeof(D) != sizeof(S))
                return;
            else if (std::is_floating_point_v<S> || ending.unusual != 0)
                in(HUGE_VAL);
            else if (sizeof(S) < 4 && largest < 0x1p31)
                in(std::numeric_limits<std::int32_t>::max());
            else if (sizeof(S) > 1 && largest < 0x1p63)
                in(std::numeric_limits<std::int64_t>::max());
            else
                in(static_cast<Int128>(~UnsignedInt128{0} >> 1));
        },
        destination.type, sourceType);
}

double largestMagnitude(PixelType type) { return std::max(-lowestValue(type), highestValue(type)); }

// (a x weightA + b x weightB) x factor / 2^16 in unsigned 16-bit numbers, the sum being cut at `highest`; b is an image
// or the constant 1. The compiler has a vector instruction for the upper half of a product, but none for a shift by a
// variable; it finds it only when the numbers arrive with 16 bits, so that this function must not be inlined.
template <class B>
[[gnu::noinline]] void averageBytes(const HostBuffer &destination, const HostBuffer &a, std::uint16_t weightA,
                                    const B &b, std::int32_t weightB, std::uint16_t highest, std::uint16_t factor)
{
    // Where a constant is subtracted, a x weightA counts at least as much: sums below 0 become 0.
    const auto least = static_cast<std::uint16_t>(std::is_same_v<B, double> ? std::max(-weightB, 0) : 0);
    forEachPixel<std::uint8_t>(
        destination,
        [=, weightB = static_cast<std::uint16_t>(weightB)](std::uint8_t x, std::uint8_t y) {
            const std::uint16_t product = std::max(static_cast<std::uint16_t>(x * weightA), least);
            const std::uint16_t sum = std::min(static_cast<std::uint16_t>(product + y * weightB), highest);
            return static_cast<std::uint8_t>(std::uint32_t{sum} * factor >> 16);
        },
        rowsOf<std::uint8_t>(a), operandOf<std::uint8_t, std::uint8_t>(b));
}

// b is an image like a, or the constant 1.
template <class B>
void weightedSum(const HostBuffer &destination, const Ending &ending, const HostBuffer &a, double weightA, const B &b,
                 double weightB)
{
    constexpr bool isConstant = std::is_same_v<B, double>;
    const double highestPixel = largestMagnitude(a.type);
    const double largest = highestPixel * std::fabs(weightA) + (isConstant ? 1 : highestPixel) * std::fabs(weightB);
    const bool allBytes = destination.type == PixelType::U8 && a.type == PixelType::U8;
    const bool addsUp = weightA >= 0 && (weightB >= 0 || (isConstant && ending.clamp)); // or sums below 0 become 0
    if (allBytes && addsUp && largest < 0x1p16 && ending.shift > 0 && ending.shift <= 16) {
        const int highest = ending.clamp ? std::min((256 << ending.shift) - 1, 0xFFFF) : 0xFFFF;
        return averageBytes(destination, a, static_cast<std::uint16_t>(weightA), b, static_cast<std::int32_t>(weightB),
                            static_cast<std::uint16_t>(highest), static_cast<std::uint16_t>(0x10000 >> ending.shift));
    }
    compute(
        destination, ending, a.type, largest, [](auto x, auto wx, auto y, auto wy) { return x * wx + y * wy; }, a,
        weightA, b, weightB);
}

// The MMX tier serves 8- and 16-bit images of one type. In place it needs rows of whole groups of 8 bytes, unless it
// reads each group before it writes the one beside it.
Tier chooseMultipleTier(const HostBuffer &destination, std::span<const HostBuffer *const> sources,
                        bool readsAhead = false)
{
    bool fits = destination.depth() < 32 && destination.wholeDepth == destination.depth(), inPlace = false;
    for (const HostBuffer *source : sources) {
        fits &= source->type == destination.type && source->wholeDepth == source->depth();
        inPlace |= source->address == destination.address;
    }
    const bool wholeGroups = std::int64_t{destination.sizeX} * destination.depth() % 64 == 0;
    return chooseTier(destination, sources, {.mmx = fits && (!inPlace || wholeGroups || readsAhead)});
}

// Sums round toward zero in general. The MMX tier rounds them down, and so do wrapping ones of narrow images as long as
// the weights are moderate.
bool sumsTowardZero(const HostBuffer &destination, const Ending &ending, Tier tier, double weight)
{
    const int depth = destination.wholeDepth;
    const bool moderate = depth == 8 ? weight <= 8388607 : depth == 16 && weight < 32767;
    return tier != Tier::Mmx && (ending.clamp || !moderate);
}

} // namespace

void DispatchWeightedSumImages(const HostBuffer &destination, const HostBuffer &a, double weightA, const HostBuffer &b,
                               double weightB, double divisor, Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const Tier tier = chooseMultipleTier(destination, sources);
    Ending ending(destination, divisor, saturation);
    ending.towardZero = sumsTowardZero(destination, ending, tier, std::max(weightA, weightB));
    weightedSum(destination, ending, a, ending.constant(weightA), b, ending.constant(weightB));
    recordTier(tier);
}

void DispatchScaleOffsetImage(const HostBuffer &destination, const HostBuffer &source, double scale, double offset,
                              double divisor, Saturation saturation)
{
    const HostBuffer *const sources[] = {&source};
    const Tier tier = chooseMultipleTier(destination, sources);
    Ending ending(destination, divisor, saturation);
    ending.towardZero = sumsTowardZero(destination, ending, tier, scale);
    weightedSum(destination, ending, source, ending.constant(scale), 1.0, ending.constant(offset));
    recordTier(tier);
}

void DispatchBlendImagesPow2(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, double divisor,
                             Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const Tier tier = chooseMultipleTier(destination, sources, true);
    Ending ending(destination, divisor, saturation);
    if (ending.integers) {
        // b + (a - b) / 2^shift = (a + (2^shift - 1) x b) / 2^shift. From 2^40 up the quotient is always 0 or -1.
        ending.shift = std::min(ending.shift, 40);
        ending.unusual = 0;
        ending.towardZero = ending.clamp && destination.wholeDepth == 32;
        weightedSum(destination, ending, a, ending.factor, b, std::ldexp(1, ending.shift) - ending.factor);
    } else {
        const double share = std::exchange(ending.reciprocal, 1);
        computeIn<float, float>(
            HUGE_VAL, destination, ending, [](double x, double y, double part) { return y + (x - y) * part; }, a, b,
            share);
    }
    recordTier(tier);
}

void DispatchDiffTimesImage(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b,
                            const HostBuffer &c, double divisor, Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b, &c};
    const Tier tier = chooseMultipleTier(destination, sources);
    Ending ending(destination, divisor, saturation);
    ending.towardZero = ending.clamp && tier != Tier::Mmx;
    const double largest = (highestValue(a.type) - lowestValue(a.type)) * largestMagnitude(a.type) * ending.factor;
    compute(
        destination, ending, a.type, largest, [](auto x, auto y, auto z, auto factor) { return (x - y) * z * factor; },
        a, b, c, ending.factor);
    recordTier(tier);
}

} // namespace pelx::pim
