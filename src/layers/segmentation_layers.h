// The elementary operations of segmentation on whole buffers. Each needs a band in one piece.
#pragma once

#include "layers/layer.h"
#include "segmentation/distance.h"
#include "segmentation/local_threshold.h"
#include "segmentation/watershed.h"
#include "segmentation/zone_of_influence.h"

namespace pelx::pim {

// The last word says which passes of the map to make: always 7, all of them.
inline constexpr PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t> DistanceOverPieces{
    0x80100E, {{Shown::Unpacked, Shown::Own}, true}, Conversion::Wrap, leading<DispatchDistance>, {1, 0, 2, 3}};

inline constexpr PieceLayer<BufferObject &, BufferObject &, std::int32_t> ZoneOfInfluenceOverPieces{
    0x801010, {{Shown::Unpacked, Shown::Own}, true}, Conversion::Wrap, leading<DispatchZoneOfInfluence>, {1, 0, 2}};

// The source is unsigned and has 8 bits. The last two words are always 0 and PIM_DEFAULT.
inline constexpr PieceLayer<BufferObject &, BufferObject &, const LocalThreshold *, std::int32_t, std::int32_t>
    ThresholdOverPieces{
        0x801014, {{Shown::Own, Shown::Own}, true}, Conversion::Wrap, leading<DispatchThreshold>, {2, 1, 0, 3, 4}};

// `marker` may be null, `control` is the completed word of PimWatershed.
void WatershedOverPieces(BufferObject &destination, BufferObject &source, BufferObject *marker, std::int32_t variation,
                         std::uint32_t control);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveSegmentationRecord(const CallObject &record);

} // namespace pelx::pim
