// Recursive filters of the second order. Pixels at distance n weigh (alpha n + 1) e^(-alpha n).
#pragma once

#include "filters/responses.h"

namespace pelx::pim {

// First derivatives are 4 times as large as those of the image, second ones twice. Throws std::bad_alloc.
void secondOrderResponse(const HostBuffer &result, const HostBuffer &source, double smoothness, Response response,
                         Arithmetic arithmetic);

} // namespace pelx::pim
