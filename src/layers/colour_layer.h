// Colour conversion of whole buffers. Each function writes the common area and marks the destination as changed.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// Through a matrix of 1 or 3 rows of 3 or 4 coefficients.
void ConvertOverPieces(BufferObject &destination, BufferObject &source, BufferObject &matrix);

// From red, green and blue to one grey band, as the eye sees it.
void RgbToLuminance(BufferObject &destination, BufferObject &source);

// From red, green and blue to `count` of hue, saturation and lightness, from the one numbered `first` on; and back.
void RgbToHslOverPieces(BufferObject &destination, BufferObject &source, std::int32_t first, std::int32_t count);
void HslToRgbOverPieces(BufferObject &destination, BufferObject &source);

} // namespace pelx::pim
