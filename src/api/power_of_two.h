// Powers of two among the constants: divisions by them become shifts.
#pragma once

#include <cstdint>

namespace pelx::pim {

// +1 when the value is 1, 2, 4, ...; -1 when it is 0.5, 0.25, ...; 0 when it is no power of two.
std::int32_t IsPowerOfTwo(double value);

// The same, with the exponent where there is one.
std::int32_t ExponentOfPowerOfTwo(double value, std::int32_t &exponent);

} // namespace pelx::pim
