// Watersheds.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Divides the source into basins. `control` is the completed word of PimWatershed; with PIM_WATERSHED_FILL_SOURCE the
// source is written, too. The images have 8 or 16 bits.
void DispatchWatershed(const HostBuffer &destination, const HostBuffer &source, const HostBuffer *marker,
                       std::int32_t variation, std::int32_t control);

} // namespace pelx::pim
