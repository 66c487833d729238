// Other forms of a spectrum: magnitudes and phases, and a scale on which it can be looked at. All work in place.
#pragma once

#include "transform/line_transform.h"

namespace pelx::pim {

// How many bits of an integer spectrum lie behind the point, so that the fractions of such an image's spectrum survive.
inline int fractionBits(const HostBuffer &image, const HostBuffer &spectrum)
{
    if (isFloat(spectrum.type) || image.wholeDepth == 32)
        return 0;
    return image.wholeDepth < 16 ? 9 : spectrum.wholeDepth == 16 ? 3 : 7;
}

// In degrees: from -180 to 180, or from -90 to below 270.
enum class PhaseRange : std::uint8_t { Signed, FromMinus90 };

// Magnitudes into the real parts, phases into the imaginary ones; what isn't asked for stays. The phase of 0 is 0.
void toPolar(const ComplexPlanes &spectrum, bool magnitudes, bool phases, PhaseRange range);
void fromPolar(const ComplexPlanes &spectrum);

// Logarithms of 1 + x, from 0 to 255 for the largest value. Values that have none become 0.
void scaleForDisplay(const HostBuffer &plane);

} // namespace pelx::pim
