// Erosion and dilation with 3 x 3 pixels, any number of times: every pixel becomes the darkest or the brightest one
// that is so many steps away at most.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Both pieces have the same type. Of the source's surroundings the rows above and below take part, as far as there are
// any; left and right of it there is nothing. Pieces in binary mode are packed.
void DispatchErode3x3(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations);
void DispatchDilate3x3(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations);

} // namespace pelx::pim
