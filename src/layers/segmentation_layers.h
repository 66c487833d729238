// The elementary operations of segmentation on whole buffers. Each needs a band in one piece.
#pragma once

#include "layers/layer.h"
#include "segmentation/distance.h"

namespace pelx::pim {

// The last word says which passes of the map to make: always 7, all of them.
inline constexpr PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t> DistanceOverPieces{
    0x80100E, {{Shown::Unpacked, Shown::Own}, true}, Conversion::Wrap, DispatchDistance, {1, 0, 2, 3}};

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
inline bool serveSegmentationRecord(const CallObject &record) { return serveOneOf(record, DistanceOverPieces); }

} // namespace pelx::pim
