// The elementary operations of arithmetic and logic, and how they treat 1-bit images.
#include "layers/arithmetic_layers.h"

#include "arith/arith.h"
#include "core/buffer_operations.h"
#include "layers/layer.h"
#include "layers/temporary.h"

namespace pelx::pim {

namespace {

using TwoImages = PieceLayer<BufferObject &, BufferObject &>;
using TwoImagesSaturating = PieceLayer<BufferObject &, BufferObject &, std::int32_t>;
using ImageAndConst = PieceLayer<BufferObject &, double>;
using ImageAndConstSaturating = PieceLayer<BufferObject &, double, std::int32_t>;
using ConstAndImage = PieceLayer<double, BufferObject &>;
using ConstAndImageSaturating = PieceLayer<double, BufferObject &, std::int32_t>;

constexpr WalkRule Numbers = WalkRule::all(Shown::Alike), Bits = WalkRule::all(Shown::AlikeMask),
                   PackedBits = WalkRule::all(Shown::Packed);

//                                         code      pixels   storing           on the host              record
constexpr TwoImagesSaturating addImages{0x800801, Numbers, Store::Saturated, DispatchAddImages, {1, 2, 0, 3}};
constexpr TwoImagesSaturating subImages{0x800803, Numbers, Store::Saturated, DispatchSubImages, {1, 2, 0, 3}};
constexpr TwoImagesSaturating mulImages{0x800807, Numbers, Store::Saturated, DispatchMulImages, {1, 2, 0, 3}};
constexpr ConstAndImageSaturating constMinusImage{
    0x800806, Numbers, Store::Saturated, DispatchConstMinusImage, {1, 2, 0, 3}};

constexpr TwoImagesSaturating absDiffImages{0x800804, Numbers, Store::Saturated, DispatchAbsDiffImages, {1, 2, 0, 3}};
constexpr PieceLayer<BufferObject &> absImage{0x800821, Numbers, Store::Plain, DispatchAbsImage, {1, 0}};

constexpr TwoImages divImages{0x800809, Numbers, Store::Plain, DispatchDivImages, {1, 2, 0}};
constexpr TwoImages divImagesShifted{0x80080A, Numbers, Store::Plain, DispatchDivImagesShifted, {1, 2, 0}};
constexpr ConstAndImage divConstByImage{0x80080C, Numbers, Store::Plain, DispatchDivConstByImage, {1, 2, 0}};
constexpr ConstAndImage divConstByImageShifted{
    0x80080E, Numbers, Store::Plain, DispatchDivConstByImageShifted, {1, 2, 0}};
constexpr ImageAndConst divImageByConstShifted{
    0x80080D, Numbers, Store::Plain, DispatchDivImageByConstShifted, {1, 2, 0}};

constexpr TwoImages minImages{0x80081B, Numbers, Store::Plain, DispatchMinImages, {1, 2, 0}};
constexpr TwoImages maxImages{0x80081D, Numbers, Store::Plain, DispatchMaxImages, {1, 2, 0}};
constexpr ImageAndConst minConst{0x80081C, Numbers, Store::Plain, DispatchMinConst, {1, 2, 0}};
constexpr ImageAndConst maxConst{0x80081E, Numbers, Store::Plain, DispatchMaxConst, {1, 2, 0}};

constexpr TwoImages andImages{0x80080F, Bits, Store::Plain, DispatchAndImages, {1, 2, 0}};
constexpr TwoImages orImages{0x800813, Bits, Store::Plain, DispatchOrImages, {1, 2, 0}};
constexpr TwoImages xorImages{0x800815, Bits, Store::Plain, DispatchXorImages, {1, 2, 0}};
constexpr TwoImages nandImages{0x800811, Bits, Store::Plain, DispatchNandImages, {1, 2, 0}};
constexpr TwoImages norImages{0x800817, Bits, Store::Plain, DispatchNorImages, {1, 2, 0}};
constexpr TwoImages xnorImages{0x800819, Bits, Store::Plain, DispatchXnorImages, {1, 2, 0}};

constexpr ImageAndConst orConst{0x800814, Bits, Store::Plain, DispatchOrConst, {1, 2, 0}};
constexpr ImageAndConst xorConst{0x800816, Bits, Store::Plain, DispatchXorConst, {1, 2, 0}};
constexpr ImageAndConst nandConst{0x800812, Bits, Store::Plain, DispatchNandConst, {1, 2, 0}};
constexpr ImageAndConst norConst{0x800818, Bits, Store::Plain, DispatchNorConst, {1, 2, 0}};
constexpr ImageAndConst xnorConst{0x80081A, Bits, Store::Plain, DispatchXnorConst, {1, 2, 0}};

void subConstOnHost(const HostBuffer &destination, const HostBuffer &source, double constant, std::int32_t saturation)
{
    subtractConstant(destination, source, constant, saturation == ArithSaturationFlag);
}
constexpr ImageAndConstSaturating subConst{0x800805, Numbers, Store::Saturated, subConstOnHost, {1, 2, 0, 3}};

bool oneBit(const BufferObject &buffer) { return isBinary(buffer.type()); }
bool is32(const BufferObject &buffer) { return depthOf(buffer.type()) == 32; }

// With two 1-bit images among the three a bitwise operation works on packed pixels; a single one is widened.
const WalkRule &logicRule(const BufferObject &destination, const BufferObject &a, const BufferObject &b)
{
    return oneBit(destination) + oneBit(a) + oneBit(b) >= 2 ? PackedBits : Bits;
}

// A constant beside a 1-bit destination is 0 or 1.
double reducedConstant(const BufferObject &destination, const BufferObject &source, double constant)
{
    return oneBit(destination) && !is32(source) ? constant != 0 : constant;
}

} // namespace

// Without saturation, arithmetic into a 1-bit image is logic: the sum of 1-bit pixels is their OR, the difference their
// XOR, the product their AND.

void RunAddImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation)
{
    if (saturation == ArithSaturationFlag || !oneBit(destination) || is32(a) || is32(b))
        return addImages.overPieces(destination, a, b, saturation);
    if (!isSigned(a.type()) && !isSigned(b.type()))
        return orImages.overPieces(PackedBits, destination, a, b);
    if (oneBit(a) || oneBit(b))
        return addImages.overPieces(destination, a, b, saturation);
    // Signed numbers can cancel out: the sum itself must be seen, in a type that keeps whether it is 0.
    const auto sum =
        makeTemporary(destination.system(), destination.bands(), std::min({a.sizeX(), b.sizeX(), destination.sizeX()}),
                      std::min({a.sizeY(), b.sizeY(), destination.sizeY()}), PixelType::S8);
    addImages.overPieces(*sum, a, b, ArithSaturationFlag);
    copyBuffer(destination, *sum);
}

void RunSubImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation)
{
    if (saturation != ArithSaturationFlag && oneBit(destination) && oneBit(a) && oneBit(b))
        return xorImages.overPieces(PackedBits, destination, a, b);
    const bool mixedSigns = !isFloat(a.type()) && !isFloat(b.type()) && isSigned(a.type()) != isSigned(b.type());
    if (oneBit(destination) && mixedSigns)
        saturation = ArithSaturationFlag; // a negative difference is a 0
    subImages.overPieces(destination, a, b, saturation);
}

void RunAbsDiffImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation)
{
    if (saturation != ArithSaturationFlag && oneBit(destination) && oneBit(a) && oneBit(b))
        return xorImages.overPieces(PackedBits, destination, a, b);
    if (oneBit(destination))
        saturation = ArithSaturationFlag; // a difference must not wrap around to 0
    absDiffImages.overPieces(destination, a, b, saturation);
}

void RunMulImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation)
{
    const int oneBitImages = oneBit(destination) + oneBit(a) + oneBit(b);
    const bool any32 = is32(destination) || is32(a) || is32(b);
    if (saturation != ArithSaturationFlag && !any32 && (oneBitImages >= 2 || oneBit(destination)))
        andImages.overPieces(PackedBits, destination, a, b);
    else
        mulImages.overPieces(destination, a, b, saturation);
}

void RunAddConst(BufferObject &destination, BufferObject &source, double constant, std::int32_t saturation)
{
    constant = reducedConstant(destination, source, constant);
    if (oneBit(destination) && (oneBit(source) || (!is32(source) && !isSigned(source.type()))))
        return oneBit(source) && saturation != ArithSaturationFlag ? XorConstOverPieces(destination, source, constant)
                                                                   : OrConstOverPieces(destination, source, constant);
    // The core adds constants itself, on whatever system a piece lives.
    const bool clamp = saturation == ArithSaturationFlag;
    BufferObject *const buffers[] = {&destination, &source};
    for (PieceIterator pieces(Numbers, buffers); pieces.next(); pieces.store(clamp))
        addConstant(pieces[0], pieces[1], constant, clamp);
    destination.markModified();
}

void SubConstOverPieces(BufferObject &destination, BufferObject &source, double constant, std::int32_t saturation)
{
    constant = reducedConstant(destination, source, constant);
    if (saturation != ArithSaturationFlag && oneBit(destination) && oneBit(source))
        return XorConstOverPieces(destination, source, constant);
    if (!destination.system().publicCallFlag)
        return subConst.overPieces(destination, source, constant, saturation);
    // Such a system takes the public call, which has no place for the saturation word.
    constexpr std::uint32_t publicCode = 0x800822;
    constexpr std::int32_t imageMinusConstant = 0x8001;
    BufferObject *const buffers[] = {&destination, &source};
    for (PieceIterator pieces(Numbers, buffers); pieces.next(); pieces.store(saturation == ArithSaturationFlag)) {
        CallObject call;
        call.functionCode = publicCode;
        call.context = &currentThread();
        call.add(Argument::of(&pieces[1]));
        call.add(Argument::of(constant));
        call.add(Argument::of(&pieces[0]));
        call.add(Argument::of(imageMinusConstant));
        destination.system().receive(call);
    }
    destination.markModified();
}

void ConstMinusImageOverPieces(BufferObject &destination, double constant, BufferObject &source,
                               std::int32_t saturation)
{
    constMinusImage.overPieces(destination, reducedConstant(destination, source, constant), source, saturation);
}

void AbsImageOverPieces(BufferObject &destination, BufferObject &source) { absImage.overPieces(destination, source); }

void DivImagesOverPieces(BufferObject &destination, BufferObject &dividend, BufferObject &divisor)
{
    divImages.overPieces(destination, dividend, divisor);
}
void DivImagesShiftedOverPieces(BufferObject &destination, BufferObject &dividend, BufferObject &divisor)
{
    divImagesShifted.overPieces(destination, dividend, divisor);
}
void DivConstByImageOverPieces(BufferObject &destination, double constant, BufferObject &source)
{
    divConstByImage.overPieces(destination, reducedConstant(destination, source, constant), source);
}
void DivConstByImageShiftedOverPieces(BufferObject &destination, double constant, BufferObject &source)
{
    divConstByImageShifted.overPieces(destination, constant, source);
}
void DivImageByConstShiftedOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    divImageByConstShifted.overPieces(destination, source, constant);
}

void MinImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    minImages.overPieces(destination, a, b);
}
void MaxImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    maxImages.overPieces(destination, a, b);
}
void MinConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    minConst.overPieces(destination, source, constant);
}
void MaxConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    maxConst.overPieces(destination, source, constant);
}

void AndImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    andImages.overPieces(logicRule(destination, a, b), destination, a, b);
}
void OrImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    orImages.overPieces(logicRule(destination, a, b), destination, a, b);
}
void XorImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    xorImages.overPieces(logicRule(destination, a, b), destination, a, b);
}
void NandImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    nandImages.overPieces(logicRule(destination, a, b), destination, a, b);
}
void NorImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    norImages.overPieces(logicRule(destination, a, b), destination, a, b);
}
void XnorImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    xnorImages.overPieces(logicRule(destination, a, b), destination, a, b);
}

void OrConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    orConst.overPieces(bitwiseRule(destination), destination, source, constant);
}
void XorConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    xorConst.overPieces(bitwiseRule(destination), destination, source, constant);
}
void NandConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    nandConst.overPieces(bitwiseRule(destination), destination, source, constant);
}
void NorConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    norConst.overPieces(bitwiseRule(destination), destination, source, constant);
}
void XnorConstOverPieces(BufferObject &destination, BufferObject &source, double constant)
{
    xnorConst.overPieces(bitwiseRule(destination), destination, source, constant);
}

bool serveArithmeticRecord(const CallObject &record)
{
    return serveOneOf(record, addImages, subImages, mulImages, constMinusImage, subConst, absDiffImages, absImage,
                      divImages, divImagesShifted, divConstByImage, divConstByImageShifted, divImageByConstShifted,
                      minImages, maxImages, minConst, maxConst, andImages, orImages, xorImages, nandImages, norImages,
                      xnorImages, orConst, xorConst, nandConst, norConst, xnorConst);
}

} // namespace pelx::pim
