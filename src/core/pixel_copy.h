// Copying and filling of pixels, with conversion between all pixel types.
#pragma once

#include "core/host_buffer.h"

namespace pelx {

// How a copy brings a value into a pixel that may be too narrow for it.
enum class Conversion : std::uint8_t {
    Wrap,    // keeps the low bits; floats are truncated
    Clamp,   // clamps; floats are truncated
    Nearest, // clamps; floats are rounded to the nearest integer
    Mask     // wraps; a 1-bit pixel becomes 0 or all ones
};

// Copies the common area. Into packed 1-bit pixels every value but 0 is a 1. The pieces must not overlap, unless they
// are the same pixels.
void copyPixels(const HostBuffer &destination, const HostBuffer &source, Conversion conversion = Conversion::Wrap);

// Every pixel takes the value, truncated and wrapped.
void fillPixels(const HostBuffer &destination, double value);

} // namespace pelx
