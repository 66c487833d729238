// Powers of two.
#include "api/power_of_two.h"

#include <cmath>

namespace pelx::pim {

// Splits the value with frexp, whose mantissa is exactly 0.5 just for powers of two: 8 is 0.5 *
// 2^4, so exponent becomes 3.
std::int32_t ExponentOfPowerOfTwo(double value, std::int32_t &exponent)
{
    int power = 0;
    if (!std::isnormal(value) || std::frexp(value, &power) != 0.5)
        return 0;
    exponent = power - 1;
    return exponent >= 0 ? 1 : -1;
}

std::int32_t IsPowerOfTwo(double value)
{
    std::int32_t exponent = 0;
    return ExponentOfPowerOfTwo(value, exponent);
}

} // namespace pelx::pim
