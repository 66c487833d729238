// Cubic convolution: how much a pixel counts for a position near it.
#pragma once

namespace pelx {

// The weight of a pixel at a distance from 0 to 2; the four weights of a position add up to 1.
constexpr double cubicWeight(double distance)
{
    const double d = distance;
    return d <= 1 ? (d - 2) * d * d + 1 : 4 - ((d - 5) * d + 8) * d;
}

} // namespace pelx
