// Edge detection on whole images.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// Bits of the control word beside those of PimEdgeDetect: what isn't wanted. The first one counts first.
constexpr std::uint32_t NoAngle = 0x1, NoMagnitude = 0x2;

// The magnitudes and the angles of the source's edges; null where there is no image for them. Images that `control`
// excludes stay as they are.
void EdgeDetectOverPieces(BufferObject *magnitude, BufferObject *angle, BufferObject &source, std::int32_t control,
                          std::int32_t threshold);

} // namespace pelx::pim
