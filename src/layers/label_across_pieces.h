// Labelling of whole buffers.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// Labels the regions of every band; the control word is that of PimLabel.
void LabelOverPieces(BufferObject &destination, BufferObject &source, std::int32_t control);

} // namespace pelx::pim
