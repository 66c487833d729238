// The angle of a vector, in a form that the compiler vectorises: std::atan2 takes five times as long.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace pelx::pim {

// For angles in real numbers with 256 units a turn: 128 / pi, but pi has single precision.
constexpr double UnitsPerRadian = 128 / static_cast<double>(std::numbers::pi_v<float>);

// What std::atan2(y, x) gives, to 1e-11 radians.
inline double angleOf(double x, double y)
{
    // atan(t) = t (c[0] + c[1] t^2 + c[2] t^4 + ...) for t in 0 .. 1
    constexpr double c[] = {0.999999999988738125,   -0.333333329516572161,  0.199999783362170838,
                            -0.142852256081602097,  0.111053067324244643,   -0.0904917909372057728,
                            0.0749526237809969631,  -0.0602219638793743267, 0.0436465894428166734,
                            -0.0260059959776086194, 0.0114276332773755939,  -0.00319542524073639458,
                            0.000419227860112728953};
    const double ax = std::fabs(x), ay = std::fabs(y);
    const bool steep = ax < ay;
    const double t = (steep ? ax : ay) / std::max(steep ? ay : ax, std::numeric_limits<double>::min());
    double sum = 0;
    for (int k = std::size(c) - 1; k >= 0; --k)
        sum = sum * (t * t) + c[k];
    const double octant = t * sum;
    const double quadrant = steep ? std::numbers::pi / 2 - octant : octant;
    return std::copysign(x < 0 ? std::numbers::pi - quadrant : quadrant, y);
}

} // namespace pelx::pim
