// Minimum and maximum of images and with a constant, and absolute values.
#include "arith/arith.h"
#include "arith/constant_operand.h"
#include "core/processor_tier.h"

#include "core/pixel_copy.h"
#include "core/pixel_formulas.h"

namespace pelx::pim {

namespace {

// Integers of one sign may take either integer tier at any width, and floats the SSE tier. Unlike
// in sums, neither clamping nor narrowing plays a part.
Tier chooseComparisonTier(const HostBuffer &destination, std::span<const HostBuffer *const> sources)
{
    const OperandFacts facts(destination, sources);
    const bool integers = facts.sameSign && !facts.isFloat;
    return chooseTier(destination, sources, {.mmxExt = integers, .sse = facts.isFloat, .mmx = integers});
}

template <class Formula>
void compareImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    const HostBuffer *const sources[] = {&a, &b};
    const Tier tier = chooseComparisonTier(destination, sources);
    combineImages<Formula>(destination, a, b, Conversion::Wrap);
    recordTier(tier);
}

// Integers take a constant that lies between the lowest and the highest pixel of the source.
template <class Formula>
void compareWithConstant(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    const HostBuffer *const sources[] = {&source};
    const Tier tier = chooseComparisonTier(destination, sources);
    visitStores(
        Conversion::Wrap,
        [&]<Conversion storing, class D, class S> {
            // The constant is converted to the type of the source's pixels, so that both sides are
            // compared in one type. For integers it must fit S, as converting a double that is out
            // of range is undefined; the callers deal with such limits before.
            forEachPixel<D>(
                destination, [](S value, S c) { return Formula::template apply<storing, D>(value, c); },
                rowsOf<S>(source), Constant<S>{static_cast<S>(constant)});
        },
        destination.type, source.type);
    recordTier(tier);
}

} // namespace

void DispatchMinImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    compareImages<Minimum>(destination, a, b);
}

void DispatchMaxImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    compareImages<Maximum>(destination, a, b);
}

void DispatchMinConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    // The limit has been narrowed to the destination's type, and pixels may read the source as
    // unsigned. The code below must use these two, not the parameters.
    const auto [pixels, limit] = besideConstant(source, destination, constant);
    const bool integers = !isFloat(pixels.type); // floats can be infinite, or no numbers
    // A limit at or beyond the end of the pixel type's range settles the result without comparing.
    // For unsigned 8-bit pixels, 255 changes nothing and 0 fills the destination with 0. The limit
    // itself is filled in, as it can lie below the range: -5 in a signed destination is less than
    // any unsigned pixel.
    if (integers && limit >= highestValue(pixels.type))
        copyPixels(destination, pixels);
    else if (integers && limit <= lowestValue(pixels.type))
        fillPixels(destination, limit);
    else
        compareWithConstant<Minimum>(destination, pixels, limit);
}

void DispatchMaxConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    const auto [pixels, limit] = besideConstant(source, destination, constant);
    const bool integers = !isFloat(pixels.type); // floats can be infinite, or no numbers
    // The ends change roles against DispatchMinConst: for unsigned 8-bit pixels, 0 copies the
    // source and 255 fills the destination with 255.
    if (integers && limit <= lowestValue(pixels.type))
        copyPixels(destination, pixels);
    else if (integers && limit >= highestValue(pixels.type))
        fillPixels(destination, limit);
    else
        compareWithConstant<Maximum>(destination, pixels, limit);
}

void DispatchAbsImage(const HostBuffer &destination, const HostBuffer &source)
{
    // Unsigned pixels are their own absolute values.
    if (!isSigned(source.type) && !isFloat(source.type))
        return copyPixels(destination, source);
    const HostBuffer *const sources[] = {&source};
    const Tier tier = chooseTier(destination, sources, {.mmxExt = isSigned(source.type), .mmx = isSigned(source.type)},
                                 {.extended = 8});
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class S> {
            forEachPixel<D>(
                destination,
                [](S value) {
                    // Integers are negated as unsigned numbers, because the lowest 32-bit integer
                    // has no positive counterpart and would overflow. A signed 8-bit -128 becomes
                    // 128, which an unsigned 8-bit destination holds, while a signed one stores
                    // -128 again. A float NaN fails the comparison, is negated and stays NaN.
                    if constexpr (std::is_floating_point_v<S>)
                        return value >= 0 ? value : -value; // keeps -0.0
                    else
                        return static_cast<D>(value < 0 ? 0u - static_cast<std::uint32_t>(value)
                                                        : static_cast<std::uint32_t>(value));
                },
                rowsOf<S>(source));
        },
        destination.type, source.type);
    recordTier(tier);
}

} // namespace pelx::pim
