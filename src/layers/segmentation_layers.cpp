// The elementary operations of segmentation.
#include "layers/segmentation_layers.h"

#include "layers/record_server.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

namespace {

constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject *, std::int32_t, std::int32_t, std::int32_t>
    watershed{0x80100F,
              {{Shown::Own, Shown::Own, Shown::Own}, true},
              Conversion::Wrap,
              leading<DispatchWatershed>,
              {1, 0, 2, 3, 4, 5}};

} // namespace

void WatershedOverPieces(BufferObject &destination, BufferObject &source, BufferObject *marker, std::int32_t variation,
                         std::uint32_t control)
{
    // A copy, because the layer is a constant and the change below holds for this call only.
    WalkRule rule = watershed.rule;
    // Filling writes to the source as well. It is the second argument, right after the
    // destination, so a count of 2 covers both.
    if ((control & PIM_WATERSHED_FILL_SOURCE) != 0) {
        rule.destinations = 2;
        rule.partly = true; // it is read before
    }
    // The last argument becomes 1 with a marker and 0 without one.
    watershed(rule, destination, source, marker, variation, static_cast<std::int32_t>(control), marker != nullptr);
}

bool serveSegmentationRecord(const CallObject &record)
{
    // The first three layers come from the header and are called directly, while watershed goes
    // through the function above for its rule.
    return serveOneOf(record, DistanceOverPieces, ZoneOfInfluenceOverPieces, ThresholdOverPieces, watershed);
}

} // namespace pelx::pim
