// The Fourier transform of images of any pixel types, and back.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// In a control word, beside the words of PimTransform: phases lie from -90 to below 270 degrees, not from -180 to 180.
constexpr std::int32_t PhasesFromMinus90 = 0x2000;

// Throws a failure unless both sides are powers of two.
void requireFourierSides(const HostBuffer &image);

// The real and the imaginary part of the result, and those of the source. A missing part of the source is 0, and one of
// the result isn't wanted. Any source may be any result.
void DispatchFft(const HostBuffer *re, const HostBuffer *im, const HostBuffer &sourceRe, const HostBuffer *sourceIm,
                 std::int32_t control);

} // namespace pelx::pim
