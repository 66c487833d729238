// The elementary operations of arithmetic that treat 1-bit images in their own way.
#include "layers/arithmetic_layers.h"

#include "core/buffer_operations.h"
#include "layers/multiple_operand_layers.h"
#include "layers/record_server.h"
#include "layers/temporary.h"

namespace pelx::pim {

namespace {

// These rows do the numeric work. The functions below choose between them and the bitwise rows of
// the header, and serveArithmeticRecord lists each of them again.
constexpr TwoImagesSaturating addImages{0x800801, Numbers, Conversion::Wrap, DispatchAddImages, {1, 2, 0, 3}};
constexpr TwoImagesSaturating subImages{0x800803, Numbers, Conversion::Wrap, DispatchSubImages, {1, 2, 0, 3}};
constexpr TwoImagesSaturating mulImages{0x800807, Numbers, Conversion::Wrap, DispatchMulImages, {1, 2, 0, 3}};
constexpr TwoImagesSaturating absDiffImages{0x800804, Numbers, Conversion::Wrap, DispatchAbsDiffImages, {1, 2, 0, 3}};
constexpr ImageAndConstSaturating subConst{0x800805, Numbers, Conversion::Wrap, subtractConstant, {1, 2, 0, 3}};
// The same as the public call, which has no place for the saturation.
constexpr ImageAndConstSaturating subConstPublicly{
    0x800822, Numbers, Conversion::Wrap, subtractConstant, {1, 2, 0, always(0x8001)}};
constexpr ConstAndImageSaturating constMinusImage{
    0x800806, Numbers, Conversion::Wrap, DispatchConstMinusImage, {1, 2, 0, 3}};
constexpr ConstAndImage divConstByImage{0x80080C, Numbers, Conversion::Wrap, DispatchDivConstByImage, {1, 2, 0}};

bool oneBit(const BufferObject &buffer) { return isBinary(buffer.type()); }
bool is32(const BufferObject &buffer) { return depthOf(buffer.type()) == 32; }

// A constant beside a 1-bit destination is 0 or 1.
double reducedConstant(const BufferObject &destination, const BufferObject &source, double constant)
{
    // Beside an 8-bit source, 5 and 0.25 both become 1, and 0 stays 0. A 32-bit source keeps the
    // constant as it is, and so does a wider destination.
    return oneBit(destination) && !is32(source) ? constant != 0 : constant;
}

} // namespace

// Without saturation, arithmetic into a 1-bit image is logic: the sum of 1-bit pixels is their OR, the difference their
// XOR, the product their AND.

void RunAddImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation)
{
    if (saturation == Saturation::On || !oneBit(destination) || is32(a) || is32(b))
        return addImages(destination, a, b, saturation);
    // Unsigned numbers have the sum 0 only where both are 0, which is what OR tells. The sum
    // itself could mislead: 200 + 56 = 256 would be 0 in 8 bits.
    if (!isSigned(a.type()) && !isSigned(b.type()))
        return OrImages(PackedBits, destination, a, b);
    if (oneBit(a) || oneBit(b))
        return addImages(destination, a, b, saturation);
    // Signed numbers can cancel out: the sum itself must be seen, in a type that keeps whether it is 0.
    const CommonArea area{&destination, &a, &b};
    // For -5 + 5 the result must be 0, while OR would give 1.
    const auto sum = makeTemporary(destination.system(), area.bands, area.sizeX, area.sizeY, PixelType::S8);
    // Saturation is needed here although the caller asked for none: a sum of 256 would wrap to 0
    // in 8 bits, but stops at 127 and so still counts as not 0.
    addImages(*sum, a, b, Saturation::On);
    copyBuffer(destination, *sum);
}

void RunSubImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation)
{
    // With 1-bit pixels 0 - 1 wraps around to 1 and 1 - 1 is 0, just as XOR has it. With
    // saturation 0 - 1 has to stay 0, so that case goes on to the subtraction.
    if (saturation == Saturation::Off && oneBit(destination) && oneBit(a) && oneBit(b))
        return XorImages(PackedBits, destination, a, b);
    // True for two integer images of which just one is signed. For these the caller's choice of no
    // saturation is overruled if the destination has 1 bit.
    const bool mixedSigns = !isFloat(a.type()) && !isFloat(b.type()) && isSigned(a.type()) != isSigned(b.type());
    if (oneBit(destination) && mixedSigns)
        saturation = Saturation::On; // a negative difference is a 0
    subImages(destination, a, b, saturation);
}

void RunAbsDiffImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation)
{
    if (saturation == Saturation::Off && oneBit(destination) && oneBit(a) && oneBit(b))
        return XorImages(PackedBits, destination, a, b);
    // Cut to 8 bits, a difference of 256 would look like equal pixels; saturated, it is 255. Pairs
    // with a floating-point image keep what the caller chose.
    if (oneBit(destination) && !isFloat(a.type()) && !isFloat(b.type()))
        saturation = Saturation::On; // a difference must not wrap around to 0
    absDiffImages(destination, a, b, saturation);
}

void RunMulImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation)
{
    const int oneBitImages = oneBit(destination) + oneBit(a) + oneBit(b);
    const bool any32 = is32(destination) || is32(a) || is32(b);
    // AND serves a 1-bit destination with any sources below 32 bits, and a wider destination only
    // if both sources have 1 bit. A product is not 0 only where both factors are not 0, and AND
    // keeps this where 2 * 128 = 256 would wrap to 0 in 8 bits.
    if (saturation == Saturation::Off && !any32 && (oneBitImages >= 2 || oneBit(destination)))
        AndImages(PackedBits, destination, a, b);
    else
        mulImages(destination, a, b, saturation);
}

void RunAddConst(BufferObject &destination, BufferObject &source, double constant, Saturation saturation)
{
    // This comes first, as both the logic and the addition below take the reduced constant.
    constant = reducedConstant(destination, source, constant);
    // In 1 bit, 1 + 1 wraps to 0 without saturation, hence XOR, and stays 1 with it, hence OR. A
    // wider unsigned source takes OR either way, since its sum is 0 only if pixel and constant
    // are. Signed and 32-bit sources must really be added.
    if (oneBit(destination) && (oneBit(source) || (!is32(source) && !isSigned(source.type()))))
        return oneBit(source) && saturation == Saturation::Off ? XorConst(PackedBits, destination, source, constant)
                                                               : OrConst(PackedBits, destination, source, constant);
    // The core adds constants itself, on whatever system a piece lives.
    BufferObject *const buffers[] = {&destination, &source};
    // The store at the end of each round brings home what addConstant wrote, so it must follow the
    // addition. The order in `buffers` makes piece 0 the destination.
    for (PieceIterator pieces(Numbers, buffers); pieces.next(); pieces.store(storingBy(saturation)))
        addConstant(pieces[0], pieces[1], constant, saturation);
}

void SubConstOverPieces(BufferObject &destination, BufferObject &source, double constant, Saturation saturation)
{
    constant = reducedConstant(destination, source, constant);
    // Taking 1 from a 1-bit pixel without saturation turns it over, as 0 - 1 wraps to 1; taking 0
    // changes nothing. XOR does both.
    if (saturation == Saturation::Off && oneBit(destination) && oneBit(source))
        return XorConst(PackedBits, destination, source, constant);
    (destination.system().publicCallFlag ? subConstPublicly : subConst)(destination, source, constant, saturation);
}

void ConstMinusImageOverPieces(BufferObject &destination, double constant, BufferObject &source, Saturation saturation)
{
    // For a 1-bit destination and an 8-bit source, a constant of 7 is thus subtracted from as 1.
    constMinusImage(destination, reducedConstant(destination, source, constant), source, saturation);
}

void DivConstByImageOverPieces(BufferObject &destination, double constant, BufferObject &source)
{
    divConstByImage(destination, reducedConstant(destination, source, constant), source);
}

bool serveArithmeticRecord(const CallObject &record)
{
    // The list names rows, not the functions above, so their choice between arithmetic and logic
    // is not made again here. RunAddConst walks its pieces without a row of its own.
    return serveOneOf(record, addImages, subImages, mulImages, constMinusImage, subConst, subConstPublicly,
                      absDiffImages, AbsImageOverPieces, DivImagesOverPieces, DivImagesShiftedOverPieces,
                      divConstByImage, DivConstByImageShiftedOverPieces, DivImageByConstShiftedOverPieces,
                      MinImagesOverPieces, MaxImagesOverPieces, MinConstOverPieces, MaxConstOverPieces, AndImages,
                      OrImages, XorImages, NandImages, NorImages, XnorImages, OrConst, XorConst, NandConst, NorConst,
                      XnorConst, WeightedSumImages, ScaleOffsetImage, BlendImagesPow2, DiffTimesImage);
}

} // namespace pelx::pim
