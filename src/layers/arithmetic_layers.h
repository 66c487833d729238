// The elementary operations of arithmetic and logic on whole buffers: rows of a table, which are called like functions,
// and functions where something must be decided first. Each writes the common area of its buffers and marks the
// destination as changed.
#pragma once

#include "arith/arith.h"
#include "layers/layer.h"

namespace pelx::pim {

using TwoImages = PieceLayer<BufferObject &, BufferObject &, BufferObject &>;
using TwoImagesSaturating = PieceLayer<BufferObject &, BufferObject &, BufferObject &, Saturation>;
using OneImage = PieceLayer<BufferObject &, BufferObject &>;
using ImageAndConst = PieceLayer<BufferObject &, BufferObject &, double>;
using ImageAndConstSaturating = PieceLayer<BufferObject &, BufferObject &, double, Saturation>;
using ConstAndImage = PieceLayer<BufferObject &, double, BufferObject &>;
using ConstAndImageSaturating = PieceLayer<BufferObject &, double, BufferObject &, Saturation>;

constexpr WalkRule Numbers = WalkRule::all(Shown::Alike), Bits = WalkRule::all(Shown::AlikeMask),
                   PackedBits = WalkRule::all(Shown::Packed);

// code, how pixels are shown, how results come home, what runs on the host, order of the operands in a record
inline constexpr OneImage AbsImageOverPieces{0x800821, Numbers, Conversion::Wrap, DispatchAbsImage, {1, 0}};

// The shifted divisions shift the dividend left before: by 16 bits for a 32-bit destination, by 8 for others.
inline constexpr TwoImages DivImagesOverPieces{0x800809, Numbers, Conversion::Wrap, DispatchDivImages, {1, 2, 0}};
inline constexpr TwoImages DivImagesShiftedOverPieces{
    0x80080A, Numbers, Conversion::Wrap, DispatchDivImagesShifted, {1, 2, 0}};
inline constexpr ConstAndImage DivConstByImageShiftedOverPieces{
    0x80080E, Numbers, Conversion::Wrap, DispatchDivConstByImageShifted, {1, 2, 0}};
inline constexpr ImageAndConst DivImageByConstShiftedOverPieces{
    0x80080D, Numbers, Conversion::Wrap, DispatchDivImageByConstShifted, {1, 2, 0}};

inline constexpr TwoImages MinImagesOverPieces{0x80081B, Numbers, Conversion::Wrap, DispatchMinImages, {1, 2, 0}};
inline constexpr TwoImages MaxImagesOverPieces{0x80081D, Numbers, Conversion::Wrap, DispatchMaxImages, {1, 2, 0}};
inline constexpr ImageAndConst MinConstOverPieces{0x80081C, Numbers, Conversion::Wrap, DispatchMinConst, {1, 2, 0}};
inline constexpr ImageAndConst MaxConstOverPieces{0x80081E, Numbers, Conversion::Wrap, DispatchMaxConst, {1, 2, 0}};

// Those of bitwise logic are called through the two functions below.
inline constexpr TwoImages AndImages{0x80080F, Bits, Conversion::Wrap, DispatchAndImages, {1, 2, 0}};
inline constexpr TwoImages OrImages{0x800813, Bits, Conversion::Wrap, DispatchOrImages, {1, 2, 0}};
inline constexpr TwoImages XorImages{0x800815, Bits, Conversion::Wrap, DispatchXorImages, {1, 2, 0}};
inline constexpr TwoImages NandImages{0x800811, Bits, Conversion::Wrap, DispatchNandImages, {1, 2, 0}};
inline constexpr TwoImages NorImages{0x800817, Bits, Conversion::Wrap, DispatchNorImages, {1, 2, 0}};
inline constexpr TwoImages XnorImages{0x800819, Bits, Conversion::Wrap, DispatchXnorImages, {1, 2, 0}};
inline constexpr ImageAndConst OrConst{0x800814, Bits, Conversion::Wrap, DispatchOrConst, {1, 2, 0}};
inline constexpr ImageAndConst XorConst{0x800816, Bits, Conversion::Wrap, DispatchXorConst, {1, 2, 0}};
inline constexpr ImageAndConst NandConst{0x800812, Bits, Conversion::Wrap, DispatchNandConst, {1, 2, 0}};
inline constexpr ImageAndConst NorConst{0x800818, Bits, Conversion::Wrap, DispatchNorConst, {1, 2, 0}};
inline constexpr ImageAndConst XnorConst{0x80081A, Bits, Conversion::Wrap, DispatchXnorConst, {1, 2, 0}};

// With two 1-bit images among the three a bitwise operation works on packed pixels; a single one is widened.
template <const TwoImages &Layer>
void LogicOfImages(BufferObject &destination, BufferObject &a, BufferObject &b)
{
    const auto oneBit = [](const BufferObject &buffer) { return isBinary(buffer.type()); };
    Layer(oneBit(destination) + oneBit(a) + oneBit(b) >= 2 ? PackedBits : Bits, destination, a, b);
}
template <const ImageAndConst &Layer>
void LogicWithConst(BufferObject &destination, BufferObject &source, double constant)
{
    Layer(isBinary(destination.type()) ? PackedBits : Bits, destination, source, constant);
}

void RunAddImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation);
void RunSubImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation);
void RunAbsDiffImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation);
void RunMulImages(BufferObject &destination, BufferObject &a, BufferObject &b, Saturation saturation);
void RunAddConst(BufferObject &destination, BufferObject &source, double constant, Saturation saturation);
void SubConstOverPieces(BufferObject &destination, BufferObject &source, double constant, Saturation saturation);
void ConstMinusImageOverPieces(BufferObject &destination, double constant, BufferObject &source, Saturation saturation);
void DivConstByImageOverPieces(BufferObject &destination, double constant, BufferObject &source);

} // namespace pelx::pim
