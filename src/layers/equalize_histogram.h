// Histogram equalisation of whole buffers.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// The arguments of PimHistogramEqualize behind its images.
struct Equalization {
    std::int32_t type;
    double alpha, min, max;
};

// Writes the remapped source into an image, or the table that remaps it into a look-up table.
void EqualizeHistogram(BufferObject &destination, BufferObject &source, const Equalization &wanted);

} // namespace pelx::pim
