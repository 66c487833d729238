// The elementary operations of segmentation on whole buffers. Each needs a band in one piece.
#pragma once

#include "layers/layer.h"
#include "segmentation/distance.h"
#include "segmentation/local_threshold.h"
#include "segmentation/watershed.h"
#include "segmentation/zone_of_influence.h"

namespace pelx::pim {

constexpr std::uint32_t AllPasses = 7;
inline constexpr PieceLayer<BufferObject &, BufferObject &, std::int32_t> DistanceOverPieces{
    0x80100E, {{Shown::Unpacked, Shown::Own}, true}, Conversion::Wrap, DispatchDistance, {1, 0, 2, always(AllPasses)}};

inline constexpr PieceLayer<BufferObject &, BufferObject &, std::int32_t> ZoneOfInfluenceOverPieces{
    0x801010, {{Shown::Unpacked, Shown::Own}, true}, Conversion::Wrap, leading<DispatchZoneOfInfluence>, {1, 0, 2}};

// The source is unsigned and has 8 bits.
inline constexpr PieceLayer<BufferObject &, BufferObject &, const LocalThreshold *> ThresholdOverPieces{
    0x801014,
    {{Shown::Own, Shown::Own}, true},
    Conversion::Wrap,
    DispatchThreshold,
    {2, 1, 0, always(0), always(DefaultMarker)}};

// `marker` may be null, `control` is the completed word of PimWatershed.
void WatershedOverPieces(BufferObject &destination, BufferObject &source, BufferObject *marker, std::int32_t variation,
                         std::uint32_t control);

} // namespace pelx::pim
