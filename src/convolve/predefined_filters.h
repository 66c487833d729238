// The dispatchers of the predefined 3x3 filters. Each computes every pixel of its destination piece; the source must be
// readable one pixel around it and share no memory with the destination. Both come in one kind. The flags travel in
// records, but the walk over the pieces has dealt with them.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

void DispatchSmoothFilter(const HostBuffer &destination, const HostBuffer &source, std::int32_t flags = 0);
void DispatchVerticalEdgeFilter(const HostBuffer &destination, const HostBuffer &source, std::int32_t flags = 0);
void DispatchHorizontalEdgeFilter(const HostBuffer &destination, const HostBuffer &source, std::int32_t flags = 0);
void DispatchSharpen4Filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t centre,
                            std::int32_t flags = 0);
void DispatchSharpen8Filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t centre,
                            std::int32_t flags = 0);
void DispatchGradientFilter(const HostBuffer &destination, const HostBuffer &source, std::int32_t weight,
                            std::int32_t flags = 0);

} // namespace pelx::pim
