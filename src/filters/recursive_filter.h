// Recursive filters of images: an operation combines an image's smoothed form and its derivatives.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Whether there is an operation with this number: 0x80100000 and one of those from PIM_SMOOTHED to PIM_DXY, or
// DefaultMarker, which smooths.
bool isFilterOperation(std::int32_t operation);

// Filter all bands that both images have; the images are equally large, at least 3 x 3. Operation and smoothness are
// those of the kernel buffer's settings when the operation is 0. The result is written when all else is done, so it may
// be the source, and a lack of memory (std::bad_alloc) leaves it as it was.
void ShenFilterEntry(const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
                     std::int32_t operation, std::int32_t smoothness); // first order
void DericheFilterEntry(const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
                        std::int32_t operation, std::int32_t smoothness); // second order

} // namespace pelx::pim
