// Distance maps.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Writes into each pixel the length of the shortest way inside the image to a pixel where the source is 0. The metric
// is one of those of PimDistance.
void DispatchDistance(const HostBuffer &destination, const HostBuffer &source, std::int32_t metric);

} // namespace pelx::pim
