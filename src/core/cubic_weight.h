// Cubic convolution: how much a pixel counts for a position near it.
#pragma once

namespace pelx {

// The weight of a pixel at a distance of at most 1, and at one from 1 to 2; at 1 both are 0. The four weights of a
// position add up to 1.
constexpr double cubicWeightNear(double distance) { return (distance - 2) * distance * distance + 1; }
constexpr double cubicWeightFar(double distance) { return 4 - ((distance - 5) * distance + 8) * distance; }

constexpr double cubicWeight(double distance)
{
    return distance <= 1 ? cubicWeightNear(distance) : cubicWeightFar(distance);
}

} // namespace pelx
