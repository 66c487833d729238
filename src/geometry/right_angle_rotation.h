// Rotations by quarter turns: no position needs to be computed for a pixel of its own.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Counter-clockwise. The destination's pixel (0, 0) comes from (x, y). Nothing around the source is read. Throws
// std::bad_alloc before it writes.
void rotateByQuarters(const HostBuffer &destination, const HostBuffer &source, int quarters, double x, double y,
                      std::int32_t interpolationMode);

} // namespace pelx::pim
