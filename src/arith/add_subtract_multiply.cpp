// Sums, differences and products of images, and a constant minus an image.
#include "arith/arith.h"
#include "core/processor_tier.h"

#include "core/pixel_formulas.h"

namespace pelx::pim {

namespace {

// The tier of a sum or a difference; `sse` tells whether that tier has float images.
Tier chooseSumTier(const HostBuffer &destination, std::span<const HostBuffer *const> sources, Conversion storing,
                   bool sse)
{
    const bool clamp = storing == Conversion::Clamp;
    const OperandFacts facts(destination, sources);
    // 32-bit integers rule out both integer tiers, but only when results are clamped; sums that
    // wrap keep them.
    const bool integers = facts.sameSign && !facts.isFloat, exceeds32 = clamp && facts.integer32;
    // Clamping into a narrower type still allows mmxExt, but not plain mmx.
    return chooseTier(destination, sources,
                      {.mmxExt = integers && !exceeds32,
                       .sse = facts.isFloat && sse,
                       .mmx = integers && !exceeds32 && !(clamp && facts.narrowing)});
}

} // namespace

// The tier is chosen from the operands and recorded after the loop. combineImages doesn't receive
// it, so a change to the choice alters what is recorded, not the pixels.
void DispatchAddImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const Conversion storing = storingBy(saturation);
    // The false means that float sums don't qualify for the SSE tier, whatever the saturation.
    const Tier tier = chooseSumTier(destination, sources, storing, false);
    combineImages<Add>(destination, a, b, storing);
    recordTier(tier);
}

void DispatchSubImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const Conversion storing = storingBy(saturation);
    // Unlike sums, float differences qualify for the SSE tier, as long as they aren't clamped.
    const Tier tier = chooseSumTier(destination, sources, storing, storing == Conversion::Wrap);
    combineImages<Subtract>(destination, a, b, storing);
    recordTier(tier);
}

void DispatchAbsDiffImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b,
                           Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const OperandFacts facts(destination, sources);
    const Conversion storing = storingBy(saturation);
    // The conditions differ from those of chooseSumTier: plain mmx needs wrapping, and no tier is
    // offered for floats.
    const bool clamp = storing == Conversion::Clamp, integers = facts.sameSign && !facts.isFloat;
    const Tier tier = chooseTier(destination, sources,
                                 {.mmxExt = integers && !(clamp && facts.integer32), .mmx = integers && !clamp});
    combineImages<AbsoluteDifference>(destination, a, b, storing);
    recordTier(tier);
}

void DispatchConstMinusImage(const HostBuffer &destination, double constant, const HostBuffer &source,
                             Saturation saturation)
{
    const HostBuffer *const sources[] = {&source};
    const Conversion storing = storingBy(saturation);
    const Tier tier = chooseSumTier(destination, sources, storing, storing == Conversion::Wrap);
    visitStores(
        storing,
        [&]<Conversion rule, class D, class S> {
            // The constant is narrowed to the destination's type before the subtraction, and
            // stands first because the order matters. With unsigned 8-bit pixels, 10 minus a pixel
            // of 20 is stored as 0 when clamped and as 246 when wrapped.
            forEachPixel<D>(
                destination, [](D c, S value) { return Subtract::apply<rule, D>(c, value); },
                Constant<D>{narrowConstant<D>(constant)}, rowsOf<S>(source));
        },
        destination.type, source.type);
    recordTier(tier);
}

void DispatchMulImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Saturation saturation)
{
    const HostBuffer *const sources[] = {&a, &b};
    const OperandFacts facts(destination, sources);
    const Conversion storing = storingBy(saturation);
    const bool clamp = storing == Conversion::Clamp;
    // Products of 32-bit integers get no integer tier even when they wrap, unlike sums.
    const bool integers = facts.sameSign && !facts.isFloat && !facts.integer32;
    // One sign, one width and a signed 8-bit destination together mean that the sources are signed
    // 8-bit, too. This is the one case in which a clamped product may take plain mmx.
    const bool allSigned8 = facts.sameSign && facts.oneWidth && destination.type == PixelType::S8;
    const Tier tier =
        chooseTier(destination, sources,
                   {.mmxExt = integers, .sse = facts.isFloat && !clamp, .mmx = integers && (!clamp || allSigned8)});
    combineImages<Multiply>(destination, a, b, storing);
    recordTier(tier);
}

} // namespace pelx::pim
