// The usual watershed: floods an image level by level, with a queue for each.
#pragma once

#include "segmentation/basin_output.h"

namespace pelx::pim {

// Levels and markers come as 16-bit words, the marker as null when there is none. `control` is the word of
// PimWatershed, `labelDepth` the bits of a label. With PIM_WATERSHED_FILL_SOURCE the levels are raised to those at
// which a basin reached them.
Basins floodByLevels(const HostBuffer &levels, const HostBuffer *marker, std::int32_t variation, std::uint32_t control,
                     int labelDepth);

} // namespace pelx::pim
