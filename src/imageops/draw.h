// Drawing of graphs.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Draws a row of the positions, unsigned numbers of 8 or 16 bits, as marks of `size` pixels; see PimDraw for the words
// `operation` and `format`. The marks take the colours of the same row of `colours`, if there is one, else `colour`.
// The destination may be one of these images. `row` must lie inside them.
void DispatchDraw(const HostBuffer &destination, const HostBuffer &positions, const HostBuffer *colours,
                  std::int32_t operation, double colour, std::int32_t size, std::int32_t row, std::int32_t format);

} // namespace pelx::pim
