// Translation by fractions of a pixel: a convolution with one or two elements in each direction.
#pragma once

#include "core/kernel_view.h"

namespace pelx::pim {

// A displacement along one axis, rounded to the nearest sixteenth of a pixel: whole - sixteenths / 16.
struct Shift {
    std::int32_t whole = 0;
    std::int32_t sixteenths = 0; // 0 to 15

    explicit Shift(double displacement);

    std::int32_t taps() const { return sixteenths == 0 ? 1 : 2; }
};

// Moves an image: its pixel (x, y) goes to (x + shift). Values between pixels are interpolated.
KernelView InterpolationKernel(const Shift &x, const Shift &y);

// Computes every pixel of the destination as the source's value at (x - displacementX, y - displacementY). The source
// must be readable there and share no memory with the destination.
void TranslateDriver(const HostBuffer &destination, const HostBuffer &source, double displacementX,
                     double displacementY);

} // namespace pelx::pim
