// Measurements of whole images. Each replaces what its result held.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"

namespace pelx::pim {

void HistogramOverPieces(BufferObject &histogram, BufferObject &source);
// See CountScaledPixels. The histogram lives on the host.
void ScaledHistogramOverPieces(BufferObject &histogram, BufferObject &source, double scale, double offset);
void CountDifferenceOverPieces(BufferObject &count, BufferObject &a, BufferObject &b);
void ProjectOverPieces(BufferObject &projection, BufferObject &source, std::int32_t angle);
// `mask` is null unless the condition asks for one.
void StatOverPieces(BufferObject &statistics, BufferObject &source, BufferObject *mask, std::int32_t selector,
                    std::int32_t condition, double low, double high);
void LocateEventOverPieces(BufferObject &events, BufferObject &source, std::int32_t condition, double low, double high);

// Writes one row of the destinations, of which `intensities` may be null; see DispatchLocatePeak1d.
void LocatePeak1dOverPieces(BufferObject &positions, BufferObject *intensities, BufferObject &source,
                            std::int32_t destinationRow, std::int32_t width, double contrast, std::int32_t control);

} // namespace pelx::pim
