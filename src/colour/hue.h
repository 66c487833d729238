// Colours as hue, saturation and lightness, and back.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Pixels count as fractions of the highest value of their range (those of float images as they are), cut to 0 .. 1. A
// hue is a part of a full turn; integer images hold it in steps of a turn / (highest value + 1). Both images hold all
// bands and are equally large; they may be the same.

// Writes hue, saturation and lightness, or those of them from `first` on, as many as `count` and as there are bands.
void RgbToHsl(const HostBuffer &destination, const HostBuffer &source, std::int32_t first, std::int32_t count);
void HslToRgb(const HostBuffer &destination, const HostBuffer &source);

} // namespace pelx::pim
