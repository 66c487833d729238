// The receiving side of kernel-level records.
#include "layers/record_server.h"

#include "core/buffer_operations.h"
#include "layers/arithmetic_layers.h"
#include "layers/colour_layer.h"
#include "layers/convolution_layers.h"
#include "layers/edge_layer.h"
#include "layers/frame_layers.h"
#include "layers/geometry_layers.h"
#include "layers/label_across_pieces.h"
#include "layers/measurement_layers.h"
#include "layers/morphology_layers.h"
#include "layers/multiple_operand_layers.h"
#include "layers/recursive_filter_layers.h"
#include "layers/segmentation_layers.h"
#include "layers/transform_layers.h"
#include "layers/translation_layer.h"

#include <algorithm>

namespace pelx::pim {

namespace {

// Image minus constant may arrive as the public call (operands, destination, operation word).
constexpr std::uint32_t PublicArithmetic = 0x800822;

// Each runs the records of its operations and returns false for all others.
// clang-format off
constexpr bool (*servers[])(const CallObject &) = {
    serveArithmeticRecord,
    serveColourRecord,
    serveConvolutionRecord,
    serveEdgeRecord,
    serveFrameRecord,
    serveGeometryRecord,
    serveLabelRecord,
    serveMeasurementRecord,
    serveMorphologyRecord,
    serveMultipleOperandRecord,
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
        record.context->report({3, 0, "a processing system doesn't know an operation that it was sent"});
}

} // namespace pelx::pim
