// The dispatchers of measurement. Each measures one piece of an image and adds to what the result holds; the pieces of
// one image come one after another. No dispatcher touches memory beside its result, however short that is.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

void DispatchHistogram(const HostBuffer &histogram, const HostBuffer &source);

} // namespace pelx::pim
