// Copying and filling of pixels, with conversion between all pixel types.
#pragma once

#include "core/host_buffer.h"

namespace pelx {

// How a value goes into a pixel that may be too narrow for it.
enum class Conversion : std::uint8_t {
    Wrap,    // keeps the low bits; floats are truncated
    Clamp,   // clamps; floats are truncated
    Nearest, // clamps; floats are rounded to the nearest integer, halves to the even one
    Mask,    // wraps; a 1-bit pixel becomes 0 or all ones
    Truth // 0 stays 0, everything else becomes all ones (1.0 in a float image, 1 in a 1-bit one); between equal types,
          // too
};

// The operand of an elementary operation that says whether its results are clamped: one bit of the words of arithmetic,
// of which any may stand for it.
enum class Saturation : std::int32_t { Off = 0, On = 0x2000 };

constexpr Conversion storingBy(Saturation word)
{
    const bool on = (static_cast<std::int32_t>(word) & static_cast<std::int32_t>(Saturation::On)) != 0;
    return on ? Conversion::Clamp : Conversion::Wrap;
}

// Copies the common area. The pieces must not overlap, unless they are the same pixels.
//
// What a 1-bit pixel means: read as a number it is 0 or 1; read by bitwise operations beside deeper images (Mask) it is
// 0 or all ones. Written with Wrap it is 1 unless the value is 0, so that every mask survives, the -1 of a signed image
// and a 0.3 too. Written with Clamp it is 1 from 1 on, with Nearest where the rounded value is 1 or more.
void copyPixels(const HostBuffer &destination, const HostBuffer &source, Conversion conversion = Conversion::Wrap);

// Every pixel takes the value, truncated and wrapped.
void fillPixels(const HostBuffer &destination, double value);

} // namespace pelx
