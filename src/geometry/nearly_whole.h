// Numbers that would be whole but for the rounding of what they were computed from.
#pragma once

#include <cmath>

namespace pelx::pim {

// Whether a value lies within 2^bits units of its own last place from a whole number. Of those below 0.5 only 0 does.
inline bool isNearlyWhole(double value, int bits)
{
    const double whole = std::round(value);
    if (whole == 0 || value == whole)
        return value == whole;
    const double tolerance = std::ldexp(1.0, std::ilogb(value) - 52 + bits), distance = std::fabs(value - whole);
    return std::fabs(value) < std::fabs(whole) ? distance <= tolerance : distance < tolerance;
}

inline double snapToWhole(double value, int bits) { return isNearlyWhole(value, bits) ? std::round(value) : value; }

} // namespace pelx::pim
