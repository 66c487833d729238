// Area opening and closing: they remove connected bright or dark specks by their area, whatever their shape.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Opening gives each pixel the highest level at which it belongs to a connected set of at least `area` pixels of that
// level or above; closing is the same with the order turned. Pixels connect across their sides and, unless the
// element's word is that of the 3 x 3 cross, across their corners. An area below 2 copies; for one above the number of
// pixels no level is found, and all become the lowest (highest) value of their type. Packed pixels go to the blob
// module. Both pieces have the same type.
void DispatchAreaOpen(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word);
void DispatchAreaClose(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word);

} // namespace pelx::pim
