// Measurements of whole images. Each replaces what its result held.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

void HistogramOverPieces(BufferObject &histogram, BufferObject &source);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveMeasurementRecord(const CallObject &record);

} // namespace pelx::pim
