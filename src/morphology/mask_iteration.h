// Thickening and thinning of figures, by eight masks of 3 x 3 pixels or by two tables for packed pixels.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// An iteration applies all masks or both tables. So many of them run, or until one changes nothing; PIM_UNTIL_STABLE
// alone waits for that. Both pieces have the same type; packed ones are for the tables. All around the images is dark,
// but bright for thinning by the masks. Below 3 x 3 pixels integer images stay as they are.
void ThickDriver(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations);
void ThinDriver(const HostBuffer &destination, const HostBuffer &source, std::int32_t iterations);

} // namespace pelx::pim
