// Thresholds that follow the light.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// The settings of a threshold context in its own order, defaults resolved; see PIM_THRESHOLD_MODE and those after it.
// Any numbers are safe. Those of the second mode only travel to other systems.
struct LocalThreshold {
    std::int32_t mode, minContrast, startHalfSize, maxHalfSize, percent, secondMode, steps;
};

// Compares each pixel of an unsigned 8-bit source with a threshold of its own.
void DispatchThreshold(const HostBuffer &destination, const HostBuffer &source, const LocalThreshold *settings);

} // namespace pelx::pim
