// Second derivatives of an image, combined at each pixel: how much it curves there, and along which line. Recursive
// filters use the Laplacian; no exported operation gives the others.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Null where a result isn't wanted. For derivatives of type S16 the orientation is U8 and the others are S16; for
// floats all are floats.
struct CurvatureOutputs {
    const HostBuffer *laplacian = nullptr;   // xx + yy
    const HostBuffer *pairAngle = nullptr;   // of the point (xx, yy), 256 units a turn; of floats only
    const HostBuffer *curvature = nullptr;   // the largest one of all directions, times 32
    const HostBuffer *orientation = nullptr; // the line along which it is found, from 0 to 128
    bool squared = false;                    // of the curvature: a 32nd of its square, with its sign
};

// One band of each. `xy` is needed for the last two results only. Returns false when it can't give all of them.
bool combineSecondDerivatives(const CurvatureOutputs &outputs, const HostBuffer &xx, const HostBuffer &yy,
                              const HostBuffer *xy);

} // namespace pelx::pim
