// The responses of recursive filters to a single pixel, sampled as kernels for a convolution.
#pragma once

#include "core/kernel_view.h"
#include "filters/responses.h"

namespace pelx::pim {

// How many rows and columns a kernel of so many bits needs: an odd number from 3 on. Beyond them all weights would be
// 0.
std::int32_t sampledSide(FilterFamily family, Response response, double smoothness, int bits);

// A square kernel with its centre in the middle. Integer weights are as large as their type allows, and the factor
// brings sums back. Throws std::bad_alloc.
KernelView sampleResponse(FilterFamily family, Response response, double smoothness, std::int32_t side, PixelType type);

} // namespace pelx::pim
