// How a constant meets the pixels of an image in comparisons and divisions.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// An image and a constant as they meet.
struct ImageBesideConstant {
    HostBuffer pixels;
    double constant;
};

// The constant becomes what a pixel of the destination's type holds. 32-bit integers of different signs meet as
// unsigned ones: then the source is read as such, too.
inline ImageBesideConstant besideConstant(const HostBuffer &source, const HostBuffer &destination, double constant)
{
    ImageBesideConstant result{source, narrowConstant(destination.type, constant)};
    if (isInteger32(source.type) && source.type != destination.type) {
        result.pixels.type = PixelType::U32;
        result.constant = narrowConstant(PixelType::U32, result.constant);
    }
    return result;
}

} // namespace pelx::pim
