// Labelling of one piece.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// The highest label that an image can hold without repeating one. Signed images hold labels as unsigned ones do, bit
// for bit; single precision counts to 2^24; and the next label must still be a signed 32-bit number.
constexpr std::int32_t highestLabel(PixelType type)
{
    return isFloat(type) ? 1 << 24 : depthOf(type) < 32 ? (1 << depthOf(type)) - 1 : 0x7FFFFFFE;
}

// Gives every connected region of the source its own label, in the order of the regions' first pixels. The counter, one
// signed 32-bit pixel, holds the first label, and afterwards the next one. Regions for which no label is left share the
// highest; the counter is then above it. The control word is that of PimLabel. The source may be packed.
void DispatchLabel(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &counter,
                   std::int32_t control);

} // namespace pelx::pim
