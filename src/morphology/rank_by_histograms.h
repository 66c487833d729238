// The rank filter of bytes under rectangles, in the same time for any size.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// A result is the pixel of a rank, from 1 on, among all of a rectangle that starts at the same place of the source. The
// source has a row and a column less than both sizes together. Throws std::bad_alloc before it writes.
void rankByHistograms(const HostBuffer &destination, const HostBuffer &source, std::size_t rank);

} // namespace pelx::pim
