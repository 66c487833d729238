// The angles of edges. Each processor tier finds them in a way of its own.
#pragma once

#include "core/processor_tier.h"

namespace pelx::pim {

// Finds the angles of runs of gradients (x, y), which point to where the image gets brighter; y points up. A turn has
// as many units as the angles' type has values, in a float image 360.
struct EdgeAngles {
    Tier tier;
    PixelType type;
    bool fast;     // by tables; the extended tier knows one way only
    bool reserved; // the type's highest value stands for no edge: there are a little fewer units
    bool real;     // of a float image, or for one

    // The SIMD tiers, for 8- and 16-bit images. The low bits of a result are the pixel.
    void operator()(std::uint32_t *angles, const float *x, const float *y, std::int32_t count) const;

    // The portable one. The low bits of the integer are the pixel, or in a float image the number is.
    void operator()(double *angles, const double *x, const double *y, std::int32_t count) const;

private:
    void roundOnce(std::uint32_t *angles, const float *x, const float *y, std::int32_t count) const;
    void lookUp(std::uint32_t *angles, const float *x, const float *y, std::int32_t count) const;
};

} // namespace pelx::pim
