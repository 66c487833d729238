// What the smoothness of a recursive filter, 0 to 100, means to its two families.
#pragma once

namespace pelx::pim {

// The first order weighs a pixel at distance n with b^n: from 0.135 at smoothness 0 to 0.9 at 100.
double ShenDecayFromSmoothness(double smoothness);

// The second order weighs it with (alpha n + 1) e^(-alpha n): from 4 to 0.21.
double DericheAlphaFromSmoothness(double smoothness);

} // namespace pelx::pim
