// Recursive filters as convolutions with their sampled responses.
#pragma once

#include "filters/responses.h"

namespace pelx::pim {

// Like computeResponse, for a filter that a kernel buffer bounds.
Margins convolveWithResponse(const HostBuffer &result, const HostBuffer &source, const RecursiveFilter &filter,
                             Response response);

} // namespace pelx::pim
