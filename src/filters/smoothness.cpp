// The curve from smoothness to the parameters of recursive filters.
#include "filters/smoothness.h"

#include <algorithm>
#include <cmath>

namespace pelx::pim {

double ShenDecayFromSmoothness(double smoothness)
{
    // A line, which a parabola leads to e^-2 below 10.
    const double lowest = std::exp(-2.0), bend = lowest - 0.1;
    const double decay = smoothness < 10
                             ? 0.01 * bend * smoothness * smoothness + (0.008 - 0.2 * bend) * smoothness + lowest
                             : (0.8 * smoothness + 10) * 0.01;
    return std::max(decay, lowest);
}

double DericheAlphaFromSmoothness(double smoothness) { return -2 * std::log(ShenDecayFromSmoothness(smoothness)); }

} // namespace pelx::pim
