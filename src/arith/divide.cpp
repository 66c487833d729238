// Divisions of images by images, of constants by images, and with a dividend that is shifted left before.
#include "arith/arith.h"
#include "arith/constant_operand.h"
#include "core/processor_tier.h"

#include "core/pixel_formulas.h"

#include <cstring>

namespace pelx::pim {

namespace {

// What comes before the division.
struct Unchanged {
    // Number is the type in which divide computes, not the type of the pixels.
    template <class Number>
    Number operator()(Number dividend) const
    {
        return dividend;
    }
};
struct Shifted {
    // The factor depends on the depth of the whole image, not on that of the piece, so the pieces
    // of one image are shifted alike.
    explicit Shifted(const HostBuffer &destination) : factor(destination.wholeDepth == 32 ? 0x10000 : 0x100) {}

    template <class Number>
    Number operator()(Number dividend) const
    {
        // A multiplication serves float numbers as well, which have no shift operator. In an 8-bit
        // image, 3 divided by 2 becomes 768 / 2 = 384, of which the low bits, 128, are kept.
        return dividend * static_cast<Number>(factor);
    }

    int factor;
};

// destination = prepare(dividend) / divisor, computed in numbers of type N. A divisor of 0 gives all ones, or -1.0, but
// in the SSE tier 0, or what float numbers give.
template <class D, class N, class Dividend, class Divisor, class Prepare>
void divide(const HostBuffer &destination, Dividend dividend, Divisor divisor, Prepare prepare, Tier tier)
{
    // Here the tier is more than a record: it decides what a divisor of 0 gives. Callers must pass
    // the tier that is to be reported, or results and record disagree.
    const bool portable = tier == Tier::Portable;
    const D byZero = static_cast<D>(portable ? -1 : 0);
    forEachPixel<D>(
        destination,
        [=](auto a, auto b) {
            // Only the dividend is prepared, and only after it has been converted to N: shifted in
            // its own type, an 8-bit pixel would lose all its bits.
            const N x = prepare(static_cast<N>(a)), y = static_cast<N>(b);
            // In the SSE tier a float divisor of 0 goes into the division and gives an infinity,
            // or NaN for 0 / 0. Integers must not be divided by 0 at all, so the divisor is
            // replaced by 1 and the quotient by byZero.
            if constexpr (std::is_floating_point_v<D>)
                return portable && y == 0 ? byZero : x / y;
            else
                return y == 0 ? byZero : Divide::apply<D>(x, y == 0 ? N{1} : y);
        },
        dividend, divisor);
    recordTier(tier);
}

template <class Prepare>
void divideImages(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor, Prepare prepare,
                  Tier tier)
{
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class A, class B> {
            // 32-bit integers of different signs are divided as unsigned ones.
            using Dividend = std::conditional_t<widest<A, B> == 4, Common<A, B>, A>;
            using Divisor = std::conditional_t<widest<A, B> == 4, Common<A, B>, B>;
            // N comes from the original types A and B, while the rows are read as Dividend and
            // Divisor. Beside an unsigned 32-bit image, a signed -1 is read as 4294967295.
            divide<D, Divide::Number<A, B>>(destination, rowsOf<Dividend>(dividend), rowsOf<Divisor>(divisor), prepare,
                                            tier);
        },
        destination.type, dividend.type, divisor.type);
}

// The common case, unsigned 8-bit images. Four pixels stay in one 32-bit number, where shifts reach them: to widen and
// pack them takes longer than to divide.
void divideBytes(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor, Tier tier)
{
    // This must agree with byZero in divide, which computes the last columns of the same rows.
    const std::uint32_t byZero = tier == Tier::Portable ? 0xFF : 0;
    // A row of 10 pixels has 8 in whole words and a rest of 2.
    const std::int32_t rest = destination.sizeX % 4, inWords = destination.sizeX - rest;
    for (std::int32_t row = 0; row < destination.sizeY; ++row) {
        std::byte *const result = rowsOf<std::byte>(destination).row(row);
        const std::byte *const a = rowsOf<std::byte>(dividend).row(row), *const b = rowsOf<std::byte>(divisor).row(row);
        VECTORISE
        for (std::int32_t x = 0; x < inWords; x += 4) {
            std::uint32_t dividends = 0, divisors = 0, quotients = 0;
            // memcpy allows a + x to have any alignment.
            std::memcpy(&dividends, a + x, 4);
            std::memcpy(&divisors, b + x, 4);
            // The same shift takes out both operands and puts the quotient back, so each result
            // lands at the place of its pixels in either byte order.
            for (int shift = 0; shift < 32; shift += 8) {
                const int above = dividends >> shift & 0xFF, below = divisors >> shift & 0xFF;
                // The float quotient is cut toward zero: 200 / 7 is about 28.57 and gives 28.
                // Float is precise enough for bytes, since a quotient that isn't whole lies at
                // least 1/255 below the next whole number. The 1 in place of a 0 only keeps the
                // division valid; the next line discards its result.
                const int quotient =
                    static_cast<int>(static_cast<float>(above) / static_cast<float>(std::max(below, 1)));
                quotients |= (below == 0 ? byZero : static_cast<std::uint32_t>(quotient)) << shift;
            }
            std::memcpy(result + x, &quotients, 4);
        }
    }
    const auto lastColumns = [=](const HostBuffer &piece) { return piece.part(inWords, 0, rest, piece.sizeY); };
    // This call is needed even when no columns are left: the tier is recorded in divide, not in
    // the loop above.
    divideImages(lastColumns(destination), lastColumns(dividend), lastColumns(divisor), Unchanged{}, tier);
}

template <class Prepare>
void divideConstant(const HostBuffer &destination, double constant, const HostBuffer &source, Prepare prepare,
                    Tier tier)
{
    // From here on the type of operands.pixels counts, not that of source: it may have become
    // unsigned.
    const ImageBesideConstant operands = besideConstant(source, destination, constant);
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class S> {
            using N = Divide::Number<S>;
            // The constant is the dividend, so prepare acts on it and not on the pixels.
            divide<D, N>(destination, Constant<N>{static_cast<N>(operands.constant)}, rowsOf<S>(operands.pixels),
                         prepare, tier);
        },
        destination.type, operands.pixels.type);
}

// The SSE tier divides float images whose rows start at multiples of 16 bytes. It asks less than those of other
// operations: neither the attributes nor the destination count.
Tier chooseDivisionTier(const HostBuffer &destination, std::initializer_list<const HostBuffer *> sources,
                        bool hasKernel)
{
    const bool aligned = !isFloat(destination.type) || std::ranges::all_of(sources, [](const HostBuffer *source) {
        return source->pitchBytes % 16 == 0;
    });
    // The width matters to results, too. Where the other conditions hold, a divisor of 0 gives 0
    // in a piece 9 pixels wide, but all ones, or -1.0, in one of 8.
    return hasKernel && aligned && destination.sizeX > 8 && destination.system->capabilities.sse ? Tier::Extended
                                                                                                 : Tier::Portable;
}

} // namespace

void DispatchDivImages(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor)
{
    // Signed integers and 32-bit ones stay portable.
    const bool hasKernel = isFloat(destination.type) || (destination.depth() < 32 && !isSigned(destination.type));
    const Tier tier = chooseDivisionTier(destination, {&dividend, &divisor}, hasKernel);
    if (destination.type == PixelType::U8 && dividend.type == PixelType::U8 && divisor.type == PixelType::U8)
        divideBytes(destination, dividend, divisor, tier);
    else
        divideImages(destination, dividend, divisor, Unchanged{}, tier);
}

void DispatchDivImagesShifted(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor)
{
    // The shifted forms are portable on any processor, so a divisor of 0 gives all ones, or -1.0.
    divideImages(destination, dividend, divisor, Shifted(destination), Tier::Portable);
}

void DispatchDivConstByImage(const HostBuffer &destination, double constant, const HostBuffer &source)
{
    // Integer destinations stay portable here, even the unsigned ones for which DispatchDivImages
    // may take the SSE tier.
    divideConstant(destination, constant, source, Unchanged{},
                   chooseDivisionTier(destination, {&source}, isFloat(destination.type)));
}

void DispatchDivConstByImageShifted(const HostBuffer &destination, double constant, const HostBuffer &source)
{
    divideConstant(destination, constant, source, Shifted(destination), Tier::Portable);
}

void DispatchDivImageByConstShifted(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    const ImageBesideConstant operands = besideConstant(source, destination, constant);
    visitStores(
        Conversion::Wrap,
        [&]<Conversion, class D, class S> {
            using N = Divide::Number<S>;
            // The constant is the divisor here, and the pixels are shifted. If the constant is 0
            // after narrowing, the whole destination is filled with the value for a divisor of 0.
            divide<D, N>(destination, rowsOf<S>(operands.pixels), Constant<N>{static_cast<N>(operands.constant)},
                         Shifted(destination), Tier::Portable);
        },
        destination.type, operands.pixels.type);
}

} // namespace pelx::pim
