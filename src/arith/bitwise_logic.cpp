// AND, OR and XOR and their complements, between images and with a constant, also on packed 1-bit pixels.
#include "arith/arith.h"
#include "core/processor_tier.h"

#include "core/packed_bits.h"
#include "core/pixel_formulas.h"
#include "core/thread_context.h"

namespace pelx::pim {

namespace {

// The formulas work on 32-bit words, so one type serves both a single widened pixel and a whole
// word of packed 1-bit pixels.
struct And {
    constexpr std::uint32_t operator()(std::uint32_t a, std::uint32_t b) const { return a & b; }
};
struct Or {
    constexpr std::uint32_t operator()(std::uint32_t a, std::uint32_t b) const { return a | b; }
};
struct Xor {
    constexpr std::uint32_t operator()(std::uint32_t a, std::uint32_t b) const { return a ^ b; }
};

// XOR with one of these inverts every bit of a result, or none.
constexpr std::uint32_t Plain = 0, Inverted = ~0u;

// The tier is only recorded by the callers; it doesn't choose their loop.
Tier chooseLogicTier(const HostBuffer &destination, std::span<const HostBuffer *const> sources)
{
    const OperandFacts facts(destination, sources);
    const bool mmx = facts.oneWidth || facts.sameSign;
    // An 8-bit destination is enough for mmxExt, even if the operands differ in both width and
    // sign.
    return chooseTier(destination, sources, {.mmxExt = mmx || destination.depth() == 8, .mmx = mmx});
}

// Both callers need this before visitStores: their loops are left out for floating-point
// destinations, so without the exception such a call would return with nothing written. Packed
// 1-bit images have left by then.
void refuseFloat(const HostBuffer &destination)
{
    if (isFloat(destination.type))
        throw Failure{44, 2, "a float image can't take part in a logic operation"};
}

// destination = (a formula b) XOR inversion; each operand is widened by its own sign before.
template <class Formula>
void logicOfImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, std::uint32_t inversion)
{
    // The casts extend signed pixels by their sign and unsigned ones by zeros, which shows when
    // the destination is wider. A signed 8-bit -1 XOR 0 gives 0xFFFF in a 16-bit destination, an
    // unsigned 255 gives 0x00FF.
    const auto bits = [inversion](auto x, auto y) {
        return Formula{}(static_cast<std::uint32_t>(x), static_cast<std::uint32_t>(y)) ^ inversion;
    };
    // Packed pixels need no widening, so the same lambda takes them a word at a time. This path
    // leaves before the recordTier below.
    if (isBinary(destination.type))
        return forEachBitWord(destination, bits, a, b);
    refuseFloat(destination);
    const HostBuffer *const sources[] = {&a, &b};
    const Tier tier = chooseLogicTier(destination, sources);
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class A, class B> {
            // The lambda is also instantiated for floating-point D, where the body must stay
            // empty; refuseFloat has thrown before it could run.
            if constexpr (std::is_integral_v<D>)
                forEachPixel<D>(
                    destination, [bits](A x, B y) { return static_cast<D>(bits(x, y)); }, rowsOf<A>(a), rowsOf<B>(b));
        },
        destination.type, a.type, b.type);
    recordTier(tier);
}

// The same with a constant, cut down to the destination's type; for 1-bit pixels any constant but 0 is a 1.
template <class Formula>
void logicWithConstant(const HostBuffer &destination, const HostBuffer &source, double constant,
                       std::uint32_t inversion)
{
    // The constant is spread over all 32 bits, so that each packed pixel of the word meets the
    // same bit. Even 0.5 counts as a 1 here, since it is compared before any narrowing.
    if (isBinary(destination.type))
        return forEachBitWord(
            destination, [=](std::uint32_t pixels) { return Formula{}(pixels, constant != 0 ? ~0u : 0u) ^ inversion; },
            source);
    refuseFloat(destination);
    const HostBuffer *const sources[] = {&source};
    const Tier tier = chooseLogicTier(destination, sources);
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class S> {
            if constexpr (std::is_integral_v<D>)
                forEachPixel<D>(
                    destination,
                    [inversion](S value, D c) {
                        // Like the pixel, the constant is widened by the sign of its type, here D.
                        // The cast back drops the upper bits that the inversion sets: NOR of 0x0F
                        // and 0x30 is 0xFFFFFFC0 in 32 bits and 0xC0 in an 8-bit pixel.
                        return static_cast<D>(Formula{}(static_cast<std::uint32_t>(value), c) ^ inversion);
                    },
                    rowsOf<S>(source), Constant<D>{narrowConstant<D>(constant)});
        },
        destination.type, source.type);
    recordTier(tier);
}

} // namespace

void DispatchAndImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    logicOfImages<And>(destination, a, b, Plain);
}
void DispatchOrImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    logicOfImages<Or>(destination, a, b, Plain);
}
void DispatchXorImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    logicOfImages<Xor>(destination, a, b, Plain);
}
// The inversion comes after the AND, so a result bit is 0 only where both operands have a 1.
void DispatchNandImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    logicOfImages<And>(destination, a, b, Inverted);
}
void DispatchNorImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    logicOfImages<Or>(destination, a, b, Inverted);
}
// Inverting the XOR sets the bits in which both operands agree.
void DispatchXnorImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b)
{
    logicOfImages<Xor>(destination, a, b, Inverted);
}

void DispatchOrConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    logicWithConstant<Or>(destination, source, constant, Plain);
}
void DispatchXorConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    logicWithConstant<Xor>(destination, source, constant, Plain);
}
// A constant of 0 sets all bits of the destination, whatever the source holds.
void DispatchNandConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    logicWithConstant<And>(destination, source, constant, Inverted);
}
// A constant of 0 leaves just the inversion, which makes this the complement of the source.
void DispatchNorConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    logicWithConstant<Or>(destination, source, constant, Inverted);
}
void DispatchXnorConst(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    logicWithConstant<Xor>(destination, source, constant, Inverted);
}

} // namespace pelx::pim
