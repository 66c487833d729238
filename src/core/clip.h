// Replacement of the pixels that meet a condition.
#pragma once

#include "core/buffer_object.h"
#include "core/pixel_condition.h"

namespace pelx {

// Pixels of the source that meet the condition become writeLow, but above the range of Condition::OutOfRange writeHigh;
// all others are copied. Everything is rounded and clamped to the destination's type.
void clipBuffer(BufferObject &destination, BufferObject &source, Condition condition, double low, double high,
                double writeLow, double writeHigh);

} // namespace pelx
