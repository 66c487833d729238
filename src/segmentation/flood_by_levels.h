// The usual watershed: floods an image level by level, with a queue for each.
#pragma once

#include "segmentation/basin_output.h"

#include <optional>

namespace pelx::pim {

// `control` is the word of PimWatershed, `labelDepth` the bits of a label. With PIM_WATERSHED_FILL_SOURCE the levels
// are raised to those at which a basin reached them.
Basins floodByLevels(WordGrid &levels, std::optional<WordGrid> marker, std::int32_t variation, std::uint32_t control,
                     int labelDepth);

} // namespace pelx::pim
