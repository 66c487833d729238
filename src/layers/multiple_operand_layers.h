// The elementary operations with several operands on whole buffers. Each writes the common area of its buffers and
// marks the destination as changed. `operation` clamps results to the destination's range when it holds the bit 0x2000;
// further systems get `flag` as it is.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

void WeightedSumImagesOverPieces(BufferObject &destination, BufferObject &a, double weightA, BufferObject &b,
                                 double weightB, double divisor, std::int32_t operation, std::int32_t flag);
void ScaleOffsetImageOverPieces(BufferObject &destination, BufferObject &source, double scale, double offset,
                                double divisor, std::int32_t operation, std::int32_t flag);
void BlendImagesPow2OverPieces(BufferObject &destination, BufferObject &a, double divisor, BufferObject &b,
                               std::int32_t operation, std::int32_t flag);
void DiffTimesImageOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b, BufferObject &c,
                              double divisor, std::int32_t operation, std::int32_t flag);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveMultipleOperandRecord(const CallObject &record);

} // namespace pelx::pim
