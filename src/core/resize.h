// Scaling of images.
#pragma once

#include "core/buffer_object.h"

namespace pelx {

enum class Resampling : std::int32_t {
    Best = 0x4, // for each axis: Average to shrink it, Bicubic to enlarge it
    Bilinear = 0x8,
    Bicubic = 0x10,
    Average = 0x20, // of the area that a pixel of the result covers
    Nearest = 0x40  // also for everything unknown
};

// Fills the destination, from its top left corner, with the source at another size. Outside it the destination keeps
// its pixels or is cleared. Scaling by 1 copies. Values are rounded and clamped to the destination's type.
void resizeBuffer(BufferObject &destination, BufferObject &source, double scaleX, double scaleY, Resampling resampling,
                  bool clearOutside);

} // namespace pelx
