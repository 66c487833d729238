// The images that recursive filters are made of: a smoothed one and its derivatives.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

enum class FilterFamily : std::uint8_t { FirstOrder, SecondOrder };
enum class Response : std::uint8_t { Smooth, X, Y, XX, YY, XY };

// Results are rounded in different ways.
enum class Arithmetic : std::uint8_t {
    Floats,   // floats into floats
    Portable, // 8 bits into signed 16 bits
    Mmx       // the same, for images from 16 x 16 on
};

struct RecursiveFilter {
    FilterFamily family;
    double smoothness; // 0 to 100

    // A kernel buffer that asks for a convolution with sampled weights, or null, and what then lies around the image,
    // if its settings ask for a constant.
    const HostBuffer *sampledFor = nullptr;
    double overscanValue = 0;
};

// One band. The source has 8 bits or is a float image, the result is a new work plane: a float one of a float source,
// else one of 8 bits for Smooth, of signed 16 bits for the others. Returns how wide the frame of pixels is that have no
// result and keep their 0. Throws std::bad_alloc.
Margins computeResponse(const HostBuffer &result, const HostBuffer &source, const RecursiveFilter &filter,
                        Response response);

} // namespace pelx::pim
