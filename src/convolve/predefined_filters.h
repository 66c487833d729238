// The dispatchers of the predefined 3x3 filters. Each computes every pixel of its destination piece; the source must be
// readable one pixel around it and share no memory with the destination. Both come in one kind.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

void DispatchSmoothFilter(const HostBuffer &destination, const HostBuffer &source);
void DispatchVerticalEdgeFilter(const HostBuffer &destination, const HostBuffer &source);
void DispatchHorizontalEdgeFilter(const HostBuffer &destination, const HostBuffer &source);
void DispatchSharpen4Filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t centre);
void DispatchSharpen8Filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t centre);
void DispatchGradientFilter(const HostBuffer &destination, const HostBuffer &source, std::int32_t weight);

} // namespace pelx::pim
