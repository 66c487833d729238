// The other watershed: each level is flooded in layers, so that basins grow at the same pace.
#pragma once

#include "segmentation/basin_output.h"

#include <optional>

namespace pelx::pim {

// The arguments are those of floodByLevels. Gives nothing when there are more basins than labels.
std::optional<Basins> floodByImmersion(const WordGrid &levels, const std::optional<WordGrid> &marker,
                                       std::int32_t variation, std::uint32_t control);

} // namespace pelx::pim
