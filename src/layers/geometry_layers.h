// Rotations and warps of whole images.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

// With 0x400000 in the warp word by the tables `first` and `second`; else by the matrix `first`, and `second` is null.
void WarpOverPieces(BufferObject &destination, BufferObject &source, BufferObject &first, BufferObject *second,
                    std::int32_t warpMode, std::int32_t interpolationMode);

void PolarTransformOverPieces(BufferObject &destination, BufferObject &source, double centreX, double centreY,
                              double startRadius, double endRadius, double startAngle, double endAngle,
                              std::int32_t direction, std::int32_t interpolationMode);

// Runs a record of these operations on the pieces that it carries; false when the code is another's.
bool serveGeometryRecord(const CallObject &record);

} // namespace pelx::pim
