// The cosine transform of images: in blocks of 8 x 8 pixels, as image codecs do, or of a whole image.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// `type` is PIM_DCT, or 3 for a whole image; one whose sides aren't multiples of 8 is transformed as a whole in any
// case. Throws a failure for what can't be transformed.
void DispatchDct(const HostBuffer &destination, const HostBuffer &source, std::int32_t type, std::int32_t control);

} // namespace pelx::pim
