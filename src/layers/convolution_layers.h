// Convolution and the predefined 3x3 filters on whole buffers. Each marks the destination as changed.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

void ConvolveOverPieces(BufferObject &destination, BufferObject &source, BufferObject &kernel);

// With 0x40000 or 0x40000000 among the flags, pixels whose neighbourhood reaches beyond the source are left as they
// are.
void SmoothFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t flags);
void VerticalEdgeFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t flags);
void HorizontalEdgeFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t flags);
void Sharpen4FilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t centre, std::int32_t flags);
void Sharpen8FilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t centre, std::int32_t flags);
void GradientFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t weight, std::int32_t flags);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveConvolutionRecord(const CallObject &record);

} // namespace pelx::pim
