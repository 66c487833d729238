// Rotations and warps of whole images.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// Turns the source by an angle from 0 to 360 degrees, counter-clockwise, around a point that goes to another one of the
// destination. A coordinate of DefaultMarker stands for the middle of its image; one that is whole but for 0.001 is
// whole.
void RotateOverPieces(BufferObject &destination, BufferObject &source, double angle, double sourceX, double sourceY,
                      double destinationX, double destinationY, std::int32_t mode);

// With PIM_TABLES or PIM_FIXED_TABLES by the tables `first` and `second`; else by the matrix `first`, and `second` is
// null.
void WarpOverPieces(BufferObject &destination, BufferObject &source, BufferObject &first, BufferObject *second,
                    std::int32_t warpMode, std::int32_t interpolationMode);

void PolarTransformOverPieces(BufferObject &destination, BufferObject &source, double centreX, double centreY,
                              double startRadius, double endRadius, double startAngle, double endAngle,
                              std::int32_t direction, std::int32_t interpolationMode);

} // namespace pelx::pim
