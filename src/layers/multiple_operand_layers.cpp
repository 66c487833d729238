// The elementary operations with several operands.
#include "layers/multiple_operand_layers.h"

#include "arith/arith.h"
#include "layers/layer.h"

namespace pelx::pim {

namespace {

// One rule serves all four layers below, so a change here alters the walk of each of them.
constexpr WalkRule OneType = WalkRule::all(Shown::Uniform);

using Word = std::int32_t;

// Each entry of the last list names the overPieces argument that fills the next parameter of the
// dispatch function, counted from 0 for the destination. {1, 2, 3, 4, 5, 0, 6, 7} therefore passes
// a, weightA, b, weightB and divisor, then the destination, then operation and flag.
constexpr PieceLayer<BufferObject &, double, BufferObject &, double, double, Word, Word> weightedSum{
    0x800A04, OneType, Store::Saturated, DispatchWeightedSumImages, {1, 2, 3, 4, 5, 0, 6, 7}};
constexpr PieceLayer<BufferObject &, double, double, double, Word, Word> scaleOffset{
    0x800A03, OneType, Store::Saturated, DispatchScaleOffsetImage, {1, 2, 3, 4, 0, 5, 6}};
// Here the divisor is argument 3 but goes second, between a and b: {1, 3, 2, 0, 4, 5} gives a,
// divisor, b, destination, operation, flag.
constexpr PieceLayer<BufferObject &, BufferObject &, double, Word, Word> blend{
    0x800A02, OneType, Store::Saturated, DispatchBlendImagesPow2, {1, 3, 2, 0, 4, 5}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, double, Word, Word> diffTimes{
    0x800A01, OneType, Store::Saturated, DispatchDiffTimesImage, {1, 2, 3, 4, 0, 5, 6}};

} // namespace

void WeightedSumImagesOverPieces(BufferObject &destination, BufferObject &a, double weightA, BufferObject &b,
                                 double weightB, double divisor, std::int32_t operation, std::int32_t flag)
{
    weightedSum.overPieces(destination, a, weightA, b, weightB, divisor, operation, flag);
}

void ScaleOffsetImageOverPieces(BufferObject &destination, BufferObject &source, double scale, double offset,
                                double divisor, std::int32_t operation, std::int32_t flag)
{
    scaleOffset.overPieces(destination, source, scale, offset, divisor, operation, flag);
}

void BlendImagesPow2OverPieces(BufferObject &destination, BufferObject &a, double divisor, BufferObject &b,
                               std::int32_t operation, std::int32_t flag)
{
    // The layer takes both images before the divisor, unlike this function's own parameters, and
    // its list restores the order.
    blend.overPieces(destination, a, b, divisor, operation, flag);
}

void DiffTimesImageOverPieces(BufferObject &destination, BufferObject &a, BufferObject &b, BufferObject &c,
                              double divisor, std::int32_t operation, std::int32_t flag)
{
    diffTimes.overPieces(destination, a, b, c, divisor, operation, flag);
}

bool serveMultipleOperandRecord(const CallObject &record)
{
    // A layer that is left out of this list never gets its records run from here.
    return serveOneOf(record, weightedSum, scaleOffset, blend, diffTimes);
}

} // namespace pelx::pim
