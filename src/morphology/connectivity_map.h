// The connectivity map: every pixel of a 1-bit image becomes what a table holds for its 3 x 3 neighbourhood.
#pragma once

#include "core/host_buffer.h"

#include <bitset>

namespace pelx::pim {

// Bits 0 to 7 of an index into the table are the neighbours, counter-clockwise from the right one, bit 8 is the pixel.
// The source is packed, and readable one pixel around the piece. Entries that the table lacks are 0.
void DispatchConnectMap(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &table);

// The same into packed pixels, which must not be the source's. Returns whether any result differs from its pixel in the
// source.
bool mapBits(const HostBuffer &destination, const HostBuffer &source, const std::bitset<512> &table);

} // namespace pelx::pim
