// Translation of whole buffers.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

// The source's pixel (x, y) goes to (x + displacementX, y + displacementY). Values between pixels are interpolated.
// Where no source pixel comes, the destination keeps its pixels, or is cleared with 0x80 in the mode. With that bit,
// 0x40000 or 0x40000000 nothing around the source is read.
void TranslateOverPieces(BufferObject &destination, BufferObject &source, double displacementX, double displacementY,
                         std::int32_t mode);

// Runs a record of this operation on the pieces that it carries; false when the code is another's.
bool serveTranslationRecord(const CallObject &record);

} // namespace pelx::pim
