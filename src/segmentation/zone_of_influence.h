// Zones of influence.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Numbers the connected groups of pixels where the source isn't 0, and gives every pixel the number of the group that
// is nearest, where steps to the side and to corners count alike.
void DispatchZoneOfInfluence(const HostBuffer &destination, const HostBuffer &source);

} // namespace pelx::pim
