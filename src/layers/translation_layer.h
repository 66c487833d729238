// Translation of whole buffers.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// The source's pixel (x, y) goes to (x + displacementX, y + displacementY). Values between pixels are interpolated.
// Where no source pixel comes, the destination keeps its pixels, or is cleared with PIM_CLEAR_OUTSIDE in the mode. With
// that, PIM_INSIDE or PIM_ANY_BORDER nothing around the source is read.
void TranslateOverPieces(BufferObject &destination, BufferObject &source, double displacementX, double displacementY,
                         std::int32_t mode);

} // namespace pelx::pim
