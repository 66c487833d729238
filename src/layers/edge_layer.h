// Edge detection on whole images.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

// The magnitudes and the angles of the source's edges; null: not wanted, and one of both is. `control` holds words of
// PimEdgeDetect.
void EdgeDetectOverPieces(BufferObject *magnitude, BufferObject *angle, BufferObject &source, std::int32_t control,
                          std::int32_t threshold);

bool serveEdgeRecord(const CallObject &record);

} // namespace pelx::pim
