// Mirroring of images.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Writes the source upside down (PIM_FLIP_TOP_BOTTOM) or every row from right to left (PIM_FLIP_LEFT_RIGHT; then both
// pieces have one type). They may be the same pixels.
void DispatchFlip(const HostBuffer &destination, const HostBuffer &source, std::int32_t operation);

} // namespace pelx::pim
