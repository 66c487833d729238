// The magnitude-and-angle transform: two images hold the X and Y components of vectors.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// All pieces have the same size, and come with all their bands; results may be sources, too. Three bands of vectors are
// taken together for results of one band, other numbers band by band. Throws std::bad_alloc before it writes.
void TransformMagnitudeAngleEntry(const HostBuffer &magnitude, const HostBuffer &angle, const HostBuffer &x,
                                  const HostBuffer &y);

} // namespace pelx::pim
