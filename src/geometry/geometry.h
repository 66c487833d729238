// The kernels that move pixels to other places: each finds, for every pixel of the destination, where it comes from in
// the source, and takes the value there.
//
// Around a source piece lie pixels that are read, too, as its `around` tells. With PIM_CLEAR_OUTSIDE in the
// interpolation word the destination becomes 0 first; pixels that find nothing in the source stay as they are.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// By tables of signed 16- or 32-bit numbers: entry (x, y) of both tells where the destination's pixel (x, y) comes
// from.
void DispatchLutWarp(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &tableX,
                     const HostBuffer &tableY, std::int32_t warpMode, std::int32_t interpolationMode);

// Into a strip whose rows are circles around the centre, from the end radius on, and whose columns are rays, from the
// start angle on; or back. Angles are degrees.
void DispatchPolarTransform(const HostBuffer &destination, const HostBuffer &source, double centreX, double centreY,
                            double startRadius, double endRadius, double startAngle, double endAngle,
                            std::int32_t direction, std::int32_t interpolationMode);

// By a matrix of 3 columns and 2 or 3 rows, as floats, which leads from the destination's pixels to the source's. One
// that has no inverse is refused, and the destination stays as it is.
void DispatchMatrixWarp(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix,
                        std::int32_t interpolationMode);

// By an angle in degrees, counter-clockwise; the source's centre goes to the destination's.
void RotateDriver(const HostBuffer &destination, const HostBuffer &source, double angle, double sourceX, double sourceY,
                  double destinationX, double destinationY, std::int32_t interpolationMode);

// What each of them reads of the source and around it: a part that may be too large by some pixels, never too small.
HostBuffer readByLutWarp(const HostBuffer &source, const HostBuffer &tableX, const HostBuffer &tableY,
                         std::int32_t warpMode);
HostBuffer readByPolarTransform(const HostBuffer &destination, const HostBuffer &source, double centreX, double centreY,
                                double startRadius, double endRadius, double startAngle, double endAngle,
                                std::int32_t direction);
HostBuffer readByMatrixWarp(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix);
HostBuffer readByRotation(const HostBuffer &destination, const HostBuffer &source, double angle, double sourceX,
                          double sourceY, double destinationX, double destinationY);

} // namespace pelx::pim
