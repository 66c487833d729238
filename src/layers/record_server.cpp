// The receiving side of kernel-level records.
#include "layers/record_server.h"

#include <algorithm>

namespace pelx::pim {

namespace {

// clang-format off
constexpr RecordServer *servers[] = {
    serveArithmeticRecord,
    serveColourRecord,
    serveConvolutionRecord,
    serveEdgeRecord,
    serveFrameRecord,
    serveGeometryRecord,
    serveLabelRecord,
    serveMeasurementRecord,
    serveMorphologyRecord,
    serveRecursiveFilterRecord,
    serveSegmentationRecord,
    serveTransformRecord,
    serveTranslationRecord,
};
// clang-format on

} // namespace

void ServeKernelRecord(const CallObject &record)
{
    // The predicate does the work itself: the search stops at the first server that returns true,
    // so no later one sees the record. The failure is thrown only once all of them have declined,
    // and an empty list would decline everything.
    if (std::ranges::none_of(servers, [&](auto serves) { return serves(record); }))
        throw Failure{3, 0, "a processing system doesn't know an operation that it was sent"};
}

} // namespace pelx::pim
