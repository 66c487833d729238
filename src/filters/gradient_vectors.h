// Gradients as vectors: the magnitude and the angle of two images that hold their X and Y components.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Null where a result isn't wanted. A squared magnitude is a 64th of the squared length, of three bands a 128th.
struct GradientOutputs {
    const HostBuffer *magnitude, *angle;
    bool squared = false;
};

// The users differ in how 16-bit steps round, and in the scale of one band of floats: filters get 16 times the length
// there, like everywhere else, transforms the length itself.
enum class GradientUse : std::uint8_t { Filter, Transform };

// x and y are both S16, for a U16 magnitude and a U8 angle, or all are floats. Angles have 256 units a turn,
// counter-clockwise from the direction of x, with y pointing down. Results have one band; three bands of x and y are
// taken together, and their angle is an orientation, from 0 to 128.
void combineGradients(const GradientOutputs &outputs, const HostBuffer &x, const HostBuffer &y, GradientUse use);

} // namespace pelx::pim
