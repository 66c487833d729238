// The angle of a vector, in a form that the compiler vectorises: std::atan2 takes five times as long.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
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
    const double small = ax < ay ? ax : ay, large = ax < ay ? ay : ax; // both come out as no number if one is none
    const double t = small / std::max(large, std::numeric_limits<double>::min()), square = t * t;
    // Even and odd terms apart: the processor works on both at once.
    const double fourth = square * square;
    double even = c[12], odd = c[11];
    for (int k = 10; k > 0; k -= 2) {
        even = even * fourth + c[k];
        odd = odd * fourth + c[k - 1];
    }
    const double sum = even * fourth + c[0] + odd * square;
    // It is added to the nearest axis or subtracted from it: the sign as a bit takes the compiler half the time.
    constexpr std::uint64_t signBit = std::uint64_t{1} << 63;
    const auto bitsOf = [](double value) { return std::bit_cast<std::uint64_t>(value); };
    const std::uint64_t steep = ax < ay ? signBit : 0;
    const std::uint64_t sign = (bitsOf(x) ^ steep) & signBit;
    const double axis = ax < ay ? std::numbers::pi / 2 : x < 0 ? std::numbers::pi : 0.0;
    const double positive = axis + std::bit_cast<double>(bitsOf(t * sum) ^ sign);
    return std::copysign(positive, y);
}

} // namespace pelx::pim
