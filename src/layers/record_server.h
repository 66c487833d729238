// The receiving side of kernel-level records: what a further system does with the work that layer B sends it.
#pragma once

#include "core/call.h"

namespace pelx::pim {

void ServeKernelRecord(const CallObject &record);

} // namespace pelx::pim
