// Convolution with a kernel of any size: every pixel becomes the sum of the source's pixels around it, weighted by the
// kernel's coefficients as they stand (not mirrored) and divided by its factor.
#pragma once

#include "convolve/convolution_pass.h"
#include "core/processor_tier.h"

namespace pelx::pim {

// One convolution of whole images. Everything is decided and allocated before the first pixel is written, so that all
// pieces are computed in the same way.
class Convolution {
public:
    // The pieces stand for the images: they tell types, size and system. Throws std::bad_alloc.
    Convolution(const HostBuffer &destination, const HostBuffer &source, KernelView kernel);

    // Computes every pixel of the destination. The source must be readable as far around as the kernel reaches, and
    // share no memory with the destination. 1-bit images come as integers.
    void operator()(const HostBuffer &destination, const HostBuffer &source);

private:
    std::int32_t centreX_, centreY_;
    Tier tier_;
    ConvolutionPass pass_;
};

// Runs a convolution on single pieces, with the settings of the kernel buffer.
void DispatchConvolve(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &kernel);

} // namespace pelx::pim
