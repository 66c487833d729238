// The automatic threshold.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// The value that separates the dark pixels of an image with one band from the bright ones.
double AutoThreshold(BufferObject &plane);

} // namespace pelx::pim
