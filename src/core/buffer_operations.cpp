// Copies, fills and arithmetic with a constant on whole buffers.
#include "core/buffer_operations.h"

#include "core/packed_bits.h"
#include "core/pixel_formulas.h"

namespace pelx {

namespace {

// Runs work(destination piece, source piece) over two buffers.
template <class Work>
void overPieces(const WalkRule &rule, BufferObject &destination, BufferObject &source, Conversion storing, Work work)
{
    // This order fixes the indices: pieces[0] is the destination's piece, pieces[1] the source's.
    BufferObject *const buffers[] = {&destination, &source};
    // store() is the loop's increment: it runs once work has filled a piece and before next()
    // moves on. If work throws, that piece isn't stored.
    for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(storing))
        work(pieces[0], pieces[1]);
}

constexpr WalkRule Arithmetic = WalkRule::all(Shown::Alike);

// destination = formula(source), for every combination of types that a walk hands out.
template <class Formula>
void transform(const HostBuffer &destination, const HostBuffer &source, Formula formula)
{
    visitOneKind(
        [&]<class D, class S> {
            // D can't be deduced from the argument, so it is passed to the formula explicitly; S
            // follows from the value.
            forEachPixel<D>(
                destination, [formula](S value) { return formula.template operator()<D>(value); }, rowsOf<S>(source));
        },
        destination.type, source.type);
}

// destination = Formula(source, constant), the constant being a pixel of the destination's type.
template <class Formula>
void withConstant(const HostBuffer &destination, const HostBuffer &source, double constant, Saturation saturation)
{
    visitStores(
        storingBy(saturation),
        [&]<Conversion storing, class D, class S> {
            // The constant is narrowed to D once per piece, outside the pixel loop, so every pixel
            // meets the same value.
            forEachPixel<D>(
                destination, [](S value, D c) { return Formula::template apply<storing, D>(value, c); },
                rowsOf<S>(source), Constant<D>{narrowConstant<D>(constant)});
        },
        destination.type, source.type);
}

// Bitwise operations treat a float pixel as the integer that it holds.
template <class T>
using Bits = std::conditional_t<std::is_floating_point_v<T>, std::int32_t, T>;

// One formula serves two layouts: words of packed pixels for a 1-bit destination, single pixels
// for the others. bitwiseRule() chooses by the destination's type as well, so pieces arrive in the
// layout that the branch below expects.
template <class Formula>
void bitwise(BufferObject &destination, BufferObject &source, Formula formula)
{
    overPieces(bitwiseRule(destination), destination, source, Conversion::Wrap,
               [&](const HostBuffer &to, const HostBuffer &from) {
                   if (isBinary(to.type))
                       forEachBitWord(to, formula, from);
                   else
                       transform(to, from, [formula]<class D, class S>(S value) {
                           // In the destination's width: the compiler narrows no complement by itself.
                           using Own = std::make_unsigned_t<Bits<D>>;
                           // For a uint8 pixel of 5, ~ works on a promoted int and gives -6; the
                           // cast to D keeps the low byte, 250. Own is unsigned, so in a 32-bit
                           // float the complement of 5 is 4294967290, rounded to 4294967296, and
                           // not -6.
                           return static_cast<D>(formula(static_cast<Own>(toPixel<Conversion::Wrap, Bits<S>>(value))));
                       });
               });
}

} // namespace

void copyBuffer(BufferObject &destination, BufferObject &source, Conversion conversion)
{
    // The copy itself converts: the source's pixels need no detour through another type.
    if (isBinary(destination.type()))
        conversion = Conversion::Wrap;
    // The requested conversion acts inside copyPixels(), on the source's own pixels; the walk's
    // store() is given Wrap whatever the caller asked for.
    overPieces(WalkRule::all(Shown::Own), destination, source, Conversion::Wrap,
               [&](const HostBuffer &to, const HostBuffer &from) { copyPixels(to, from, conversion); });
}

void fillBuffer(BufferObject &destination, double value)
{
    for (std::int32_t band = 0; band < destination.bands(); ++band)
        fillPixels(destination.band(band), value);
    // Filling the bands directly bypasses the piece walk, so the change is announced here, once,
    // after the last band.
    destination.markModified();
}

void complementBuffer(BufferObject &destination, BufferObject &source)
{
    // The parameter is auto because bitwise() passes packed words as well as unsigned pixels of
    // several widths.
    bitwise(destination, source, [](auto bits) { return ~bits; });
}

void andWithConstant(BufferObject &destination, BufferObject &source, double constant)
{
    // In a packed word each bit is a pixel, so any constant but 0 has to become all ones: a 2 kept
    // as binary 10 would clear every pixel of the word but one.
    const auto bits =
        isBinary(destination.type()) ? (constant != 0 ? ~0u : 0u) : narrowConstant<std::uint32_t>(constant);
    // bitwise() hands over unsigned pixels, so widening to 32 bits adds no sign bits: an int8 -1
    // arrives as 255.
    bitwise(destination, source, [bits](std::uint32_t pixel) { return pixel & bits; });
}

void negateBuffer(BufferObject &destination, BufferObject &source)
{
    overPieces(Arithmetic, destination, source, Conversion::Wrap, [](const HostBuffer &to, const HostBuffer &from) {
        transform(to, from, []<class D, class S>(S value) {
            // Integers are subtracted from 0 as unsigned, which can't overflow: -2147483648 stays
            // itself, and a uint8 1 gives 4294967295, of which the cast keeps 255.
            if constexpr (std::is_floating_point_v<S>)
                return -value;
            else
                return static_cast<D>(0u - static_cast<std::uint32_t>(value));
        });
    });
}

void multiplyByConstant(BufferObject &destination, BufferObject &source, double constant, Saturation saturation)
{
    // The saturation goes to both the pixel formula and the walk's store(), so that the two steps
    // follow the same rule.
    overPieces(
        Arithmetic, destination, source, storingBy(saturation),
        [=](const HostBuffer &to, const HostBuffer &from) { withConstant<Multiply>(to, from, constant, saturation); });
}

void divideByConstant(BufferObject &destination, BufferObject &source, double constant)
{
    overPieces(Arithmetic, destination, source, Conversion::Wrap, [=](const HostBuffer &to, const HostBuffer &from) {
        visitOneKind(
            [&]<class D, class S> {
                const D divisor = narrowConstant<D>(constant);
                // The test comes after narrowing, so a constant that becomes 0 in the
                // destination's type counts as 0 too. The return leaves only the visitor for this
                // piece; the walk still stores it and goes on.
                if (divisor == D{0})
                    return fillPixels(to, -1);
                using Number = Divide::Number<S>;
                // The division runs in the type that Divide picks for the source; the divisor has
                // already been through D, so it carries the destination's precision.
                forEachPixel<D>(
                    to, [](Number value, Number c) { return Divide::apply<D>(value, c); }, rowsOf<S>(from),
                    Constant<Number>{static_cast<Number>(divisor)});
            },
            to.type, from.type);
    });
}

// destination = formula(source as an integer), for every combination of types.
template <class Formula>
void shift(BufferObject &destination, BufferObject &source, Formula formula)
{
    // Bytes are shifted in their own type, which shiftRight() relies on, wider integers in 32 bits
    // of the source's signedness. Where anyFloat holds, both give way to 64-bit integers.
    overPieces(WalkRule::all(Shown::Unpacked), destination, source, Conversion::Wrap,
               [formula](const HostBuffer &to, const HostBuffer &from) {
                   visitPixelType(to.type, [&]<class D> {
                       visitPixelType(from.type, [&]<class S> {
                           using Wide = std::conditional_t<std::is_signed_v<S>, std::int32_t, std::uint32_t>;
                           using Narrow = std::conditional_t<sizeof(S) == 1, S, Wide>;
                           using Integer = std::conditional_t<anyFloat<D, S>, std::int64_t, Narrow>;
                           forEachPixel<D>(
                               to,
                               [formula](S value) {
                                   // Narrowing follows the shift, so high bits can move down into
                                   // a small destination: 4608 >> 8 leaves 18 in a byte, while
                                   // narrowing 4608 first would leave 0.
                                   return static_cast<D>(formula(toPixel<Conversion::Wrap, Integer>(value)));
                               },
                               rowsOf<S>(from));
                       });
                   });
               });
}

// Either way the result wraps: a uint8 200 shifted left by 1 is 400, stored as 144, just as 200 *
// 2 is without saturation.
void shiftLeft(BufferObject &destination, BufferObject &source, std::int32_t bits)
{
    // The compiler has no vector shift by a variable below 32 bits, but it multiplies there.
    if (isNarrow(destination.type()) && isNarrow(source.type()))
        return multiplyByConstant(destination, source, std::ldexp(1, bits), Saturation::Off);
    // From 32 bits on the result is set to 0 explicitly, because C++ leaves a shift by the full
    // width of the type undefined.
    shift(destination, source, [bits](auto value) { return bits < 32 ? value << bits : 0; });
}

void shiftRight(BufferObject &destination, BufferObject &source, std::int32_t bits)
{
    // Nor has it one for bytes: times 2^(8 - bits) they fill 16 bits, which are shifted by a constant.
    const auto factor = static_cast<std::int16_t>(256 >> std::min(bits, 8));
    shift(destination, source, [factor, bits = std::min(bits, 31)]<class T>(T value) {
        // shift() passes a one-byte T only when no float is involved; a byte source with a float
        // destination takes the other branch.
        if constexpr (sizeof(T) == 1) {
            using Twice = std::conditional_t<std::is_signed_v<T>, std::int16_t, std::uint16_t>;
            // For 200 >> 3 the factor is 32: 6400 >> 8 is 25. The extremes still fit Twice: with 0
            // bits the factor is 256, and -128 * 256 is -32768. From 8 bits on the factor is 1,
            // which leaves 0, or -1 for negative pixels.
            return static_cast<Twice>(value * factor) >> 8;
        } else {
            // The type of the value carries the source's sign: -8 >> 1 is -4.
            return value >> bits;
        }
    });
}

// This takes single pieces and does no walk, so fetching them and storing the result are up to the
// caller.
void addConstant(const HostBuffer &destination, const HostBuffer &source, double constant, Saturation saturation)
{
    withConstant<Add>(destination, source, constant, saturation);
}

void subtractConstant(const HostBuffer &destination, const HostBuffer &source, double constant, Saturation saturation)
{
    withConstant<Subtract>(destination, source, constant, saturation);
}

} // namespace pelx
