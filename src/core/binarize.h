// Binarization: a pixel that meets a condition becomes all ones (1.0 in a float image, 1 in a 1-bit one), any other 0.
#pragma once

#include "core/buffer_object.h"
#include "core/pixel_condition.h"

namespace pelx {

// The common area of two pieces. The source must not be packed.
void binarizePixels(const HostBuffer &destination, const HostBuffer &source, Condition condition, double low,
                    double high = 0);

// The common area of two buffers of any types. A 1-bit source counts as 0 and 1.
void binarizeBuffer(BufferObject &destination, BufferObject &source, Condition condition, double low, double high = 0);

} // namespace pelx
