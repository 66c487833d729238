// PimRank.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "core/buffer_operations.h"
#include "layers/morphology_layers.h"

#include <memory>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadRank{6, 1, "there is no such rank"};
constexpr Failure BadMode{6, 1, "the mode is neither PIM_GREY nor PIM_BINARY"};
constexpr Failure BadCentre{6, 1, "the centre of the element lies outside it"};

// The predefined element that a word names, without the flags for the border; or 0.
std::uint32_t predefinedElement(std::uint32_t word)
{
    word &= ~(PIM_INSIDE | PIM_ANY_BORDER);
    return word == PIM_SQUARE_3 || word == PIM_CROSS_3 || word == PIM_SQUARE_5 ? word : 0;
}

// Every pixel of the area that the images share, in the bands that both have, becomes 0 or all ones.
void binarize(BufferObject &destination, const BufferObject &source)
{
    const CommonArea area{&destination, &source};
    for (std::int32_t band = 0; band < area.bands; ++band) {
        BufferObject results(destination, band, 0, 0, area.sizeX, area.sizeY);
        copyBuffer(results, results, Conversion::Truth);
    }
}

} // namespace

void PimRank(CoreIdentifier source, CoreIdentifier destination, uint32_t element, int32_t rank, uint32_t mode)
{
    if (mode == PIM_DEFAULT)
        mode = PIM_GREY;
    CallMessage message("PimRank", 0x2800E09, PimRankUnpack);
    message.image(source).image(destination);
    if (predefinedElement(element) != 0)
        message.value(element);
    else
        message.object(StructuringElementKind, element);
    message.value(rank).value(mode).run();
}

void PimRankUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t word = served.word(2), mode = served.word(4), predefined = predefinedElement(word);
    const std::int32_t rank = served.integer(3);
    if (served.checking() && rank < 1)
        throw BadRank;
    if (served.checking() && mode != PIM_GREY && mode != PIM_BINARY)
        throw BadMode;
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    if (predefined == PIM_SQUARE_3 && rank == 1)
        return Erode3x3OverPieces(destination, source, 1, served.integer(4));
    if (predefined == PIM_SQUARE_3 && rank == 9)
        return Dilate3x3OverPieces(destination, source, 1, served.integer(4));

    const std::unique_ptr<BufferObject> element = // with its settings of now
        predefined != 0 ? nullptr : std::make_unique<BufferObject>(served.buffer(2).allBands());
    if (element != nullptr && !element->kernelAttributes().centreInside(element->sizeX(), element->sizeY()))
        throw BadCentre;
    const std::int32_t elementWord = predefined != 0 ? served.integer(2) : 0;
    // Among 0s and 1s the number of ones tells a rank, and faster. With other elements and borders the modes differ.
    const bool counts = isBinary(source.type()) && isBinary(destination.type()) && word == predefined && rank > 0;
    if ((mode & PIM_GREY) == 0 || counts)
        return BinaryRankOverPieces(destination, source, element.get(), rank, elementWord);
    RankOverPieces(destination, source, element.get(), rank, elementWord);
    if ((mode & PIM_BINARY) != 0) // only unchecked calls ask for both
        binarize(destination, source);
}
