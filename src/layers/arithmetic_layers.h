// The elementary operations of arithmetic and logic on whole buffers. Each writes the common area of its buffers and
// marks the destination as changed. `saturation` is 0x2000 to clamp results to the destination's range, else 0.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

void RunAddImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation);
void RunSubImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation);
void RunAbsDiffImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation);
void RunMulImages(BufferObject &destination, BufferObject &a, BufferObject &b, std::int32_t saturation);
void RunAddConst(BufferObject &destination, BufferObject &source, double constant, std::int32_t saturation);
void SubConstOverPieces(BufferObject &destination, BufferObject &source, double constant, std::int32_t saturation);
void ConstMinusImageOverPieces(BufferObject &destination, double constant, BufferObject &source,
                               std::int32_t saturation);

void AbsImageOverPieces(BufferObject &destination, BufferObject &source);

// The shifted divisions shift the dividend left before: by 16 bits for a 32-bit destination, by 8 for others.
void DivImagesOverPieces(BufferObject &destination, BufferObject &dividend, BufferObject &divisor);
void DivImagesShiftedOverPieces(BufferObject &destination, BufferObject &dividend, BufferObject &divisor);
void DivConstByImageOverPieces(BufferObject &destination, double constant, BufferObject &source);
void DivConstByImageShiftedOverPieces(BufferObject &destination, double constant, BufferObject &source);
void DivImageByConstShiftedOverPieces(BufferObject &destination, BufferObject &source, double constant);

void MinImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void MaxImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void MinConstOverPieces(BufferObject &destination, BufferObject &source, double constant);
void MaxConstOverPieces(BufferObject &destination, BufferObject &source, double constant);

void AndImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void OrImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void XorImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void NandImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void NorImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void XnorImagesOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b);
void OrConstOverPieces(BufferObject &destination, BufferObject &source, double constant);
void XorConstOverPieces(BufferObject &destination, BufferObject &source, double constant);
void NandConstOverPieces(BufferObject &destination, BufferObject &source, double constant);
void NorConstOverPieces(BufferObject &destination, BufferObject &source, double constant);
void XnorConstOverPieces(BufferObject &destination, BufferObject &source, double constant);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveArithmeticRecord(const CallObject &record);

} // namespace pelx::pim
