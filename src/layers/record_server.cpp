// The receiving side of kernel-level records.
#include "layers/record_server.h"

#include "core/buffer_operations.h"

#include <algorithm>

namespace pelx::pim {

namespace {

// Image minus constant may arrive as the public call (operands, destination, operation word).
constexpr std::uint32_t PublicArithmetic = 0x800822;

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
    if (record.functionCode == PublicArithmetic)
        subtractConstant(*record[2].piece, *record[0].piece, record[1].number, Saturation::Off);
    else if (std::ranges::none_of(servers, [&](auto serves) { return serves(record); }))
        throw Failure{3, 0, "a processing system doesn't know an operation that it was sent"};
}

} // namespace pelx::pim
