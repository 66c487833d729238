// Thresholds that follow the light.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// The settings of a threshold context; see PIM_THRESHOLD_MIN_CONTRAST and those after it. Any numbers are safe.
struct LocalThreshold {
    std::int32_t minContrast, startHalfSize, maxHalfSize, percent, steps;
};

// Compares each pixel of an unsigned 8-bit source with a threshold of its own.
void DispatchThreshold(const HostBuffer &destination, const HostBuffer &source, const LocalThreshold *settings);

} // namespace pelx::pim
