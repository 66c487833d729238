// PimMorphic: morphology with a structuring element.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/morphology_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadOperation{41, 4, "there is no such operation"};
constexpr Failure BadCount{41, 5, "the number of iterations is below 0"};
constexpr Failure BadArea{41, 5, "the area is below 1"};
constexpr Failure BadMode{41, 6, "the mode is neither PIM_GREY nor PIM_BINARY"};
constexpr Failure NeedsBuffer{35, 3, "this operation needs a structuring element in a buffer"};
constexpr Failure NeedsWord{35, 3, "area filters take PIM_SQUARE_3 or PIM_CROSS_3"};
constexpr Failure BadCentre{6, 1, "the centre of the element lies outside it"};

constexpr bool isPredefined(std::uint32_t element)
{
    return element == PIM_SQUARE_3 || element == PIM_CROSS_3 || element == PIM_SQUARE_5;
}
constexpr bool isAreaFilter(std::int32_t operation)
{
    return operation == PIM_MORPHIC_AREA_OPEN || operation == PIM_MORPHIC_AREA_CLOSE;
}

} // namespace

void PimMorphic(CoreIdentifier source, CoreIdentifier destination, uint32_t element, int32_t operation, int32_t count,
                uint32_t mode)
{
    if (mode == PIM_DEFAULT)
        mode = PIM_GREY;
    CallMessage message("PimMorphic", 0x2801011, PimMorphicUnpack);
    message.image(source).image(destination);
    if (isPredefined(element))
        message.value(element);
    else
        message.object(StructuringElementKind, element);
    message.value(operation).value(count).value(mode).run();
}

void PimMorphicUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::int32_t operation = served.integer(3), count = served.integer(4), mode = served.integer(5);
    if (served.checking()) {
        if (operation < PIM_MORPHIC_ERODE || operation > PIM_MORPHIC_AREA_CLOSE)
            throw BadOperation;
        if (count < isAreaFilter(operation))
            throw isAreaFilter(operation) ? BadArea : BadCount;
        if ((served.word(5) & (PIM_GREY | PIM_BINARY)) == 0)
            throw BadMode;
        if (isAreaFilter(operation) && (!isPredefined(served.word(2)) || served.word(2) == PIM_SQUARE_5))
            throw NeedsWord;
        if (!isAreaFilter(operation) && isPredefined(served.word(2)))
            throw NeedsBuffer;
    }
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    if (isAreaFilter(operation)) {
        const auto filter = operation == PIM_MORPHIC_AREA_OPEN ? AreaOpenOverPieces : AreaCloseOverPieces;
        return filter(destination, source, nullptr, count, mode, served.integer(2));
    }
    BufferObject element(served.buffer(2).allBands()); // with its settings of now
    if (!element.kernelAttributes().centreInside(element.sizeX(), element.sizeY()))
        throw BadCentre;
    switch (operation) {
    case PIM_MORPHIC_ERODE: return ErodeStructElemOverPieces(destination, source, element, count, mode);
    case PIM_MORPHIC_DILATE: return DilateStructElemOverPieces(destination, source, element, count, mode);
    case PIM_MORPHIC_THIN: return ThinStructElemOverPieces(destination, source, element, count, mode);
    case PIM_MORPHIC_THICK: return ThickStructElemOverPieces(destination, source, element, count, mode);
    case PIM_HIT_OR_MISS: return StructElemMatchOverPieces(destination, source, element, mode | MatchesAll, 0);
    case PIM_MATCH: return StructElemMatchOverPieces(destination, source, element, mode, 0);
    default: throw BadOperation;
    }
}
