// How a constant meets the pixels of an image in comparisons and divisions.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// The constant as a pixel of the destination's type holds it. 32-bit integers of different signs meet as unsigned ones:
// then the source is read as such, too.
inline double constantBeside(HostBuffer &source, const HostBuffer &destination, double constant)
{
    constant = narrowConstant(destination.type, constant);
    if (!isInteger32(source.type) || source.type == destination.type)
        return constant;
    source.type = PixelType::U32;
    return narrowConstant(PixelType::U32, constant);
}

} // namespace pelx::pim
