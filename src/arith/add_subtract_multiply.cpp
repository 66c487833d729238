// Sums, differences and products of images, and a constant minus an image.
#include "arith/arith.h"
#include "arith/processor_tier.h"

#include "core/pixel_formulas.h"

namespace pelx::pim {

namespace {

// The tier of a sum or a difference; `sse` tells whether that tier has float images.
Tier chooseSumTier(const HostBuffer &destination, std::span<const HostBuffer *const> sources, bool clamp, bool sse)
{
    const OperandFacts facts(destination, sources);
    const bool integers = facts.sameSign && !facts.isFloat, exceeds32 = clamp && facts.integer32;
    return chooseTier(destination, sources,
                      {.mmxExt = integers && !exceeds32,
                       .sse = facts.isFloat && sse,
                       .mmx = integers && !exceeds32 && !(clamp && facts.narrowing)});
}

} // namespace

void DispatchAddImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, std::int32_t saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const bool clamp = saturation == ArithSaturationFlag;
    const Tier tier = chooseSumTier(destination, sources, clamp, false);
    combineImages<Add>(destination, a, b, clamp);
    recordTier(tier);
}

void DispatchSubImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, std::int32_t saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const bool clamp = saturation == ArithSaturationFlag;
    const Tier tier = chooseSumTier(destination, sources, clamp, !clamp);
    combineImages<Subtract>(destination, a, b, clamp);
    recordTier(tier);
}

void DispatchAbsDiffImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b,
                           std::int32_t saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const OperandFacts facts(destination, sources);
    const bool clamp = saturation == ArithSaturationFlag, integers = facts.sameSign && !facts.isFloat;
    const Tier tier = chooseTier(destination, sources,
                                 {.mmxExt = integers && !(clamp && facts.integer32), .mmx = integers && !clamp});
    combineImages<AbsoluteDifference>(destination, a, b, clamp);
    recordTier(tier);
}

void DispatchConstMinusImage(const HostBuffer &destination, double constant, const HostBuffer &source,
                             std::int32_t saturation)
{
    const HostBuffer *const sources[] = {&source};
    const bool clamp = saturation == ArithSaturationFlag;
    const Tier tier = chooseSumTier(destination, sources, clamp, !clamp);
    visitStores(
        clamp,
        [&]<class Store, class D, class S> {
            forEachPixel<D>(
                destination, [](D c, S value) { return Subtract::apply<Store, D>(c, value); },
                Constant<D>{narrowConstant<D>(constant)}, rowsOf<S>(source));
        },
        destination.type, source.type);
    recordTier(tier);
}

void DispatchMulImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, std::int32_t saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const OperandFacts facts(destination, sources);
    const bool clamp = saturation == ArithSaturationFlag;
    const bool integers = facts.sameSign && !facts.isFloat && !facts.integer32;
    const bool allSigned8 = facts.sameSign && facts.oneWidth && destination.type == PixelType::S8;
    const Tier tier =
        chooseTier(destination, sources,
                   {.mmxExt = integers, .sse = facts.isFloat && !clamp, .mmx = integers && (!clamp || allSigned8)});
    combineImages<Multiply>(destination, a, b, clamp);
    recordTier(tier);
}

} // namespace pelx::pim
