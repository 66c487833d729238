// Recursive filters of the first order. Pixels at distance n weigh b^n.
#pragma once

#include "filters/responses.h"

namespace pelx::pim {

// First derivatives are 4 / b times as large as those of the image, XX and YY 2 (1 + 1/b) times, XY (1 + 1/b) / 2b
// times. Throws std::bad_alloc.
void firstOrderResponse(const HostBuffer &result, const HostBuffer &source, double smoothness, Response response,
                        Arithmetic arithmetic);

} // namespace pelx::pim
