// PimConvert: between colour representations, and by a caller's matrix.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "core/buffer_operations.h"
#include "core/clip.h"
#include "layers/colour_layer.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

// Copies an image into another one while changing its colours, by a named conversion or by a
// matrix. The conversion word holds either a constant or, with the PIM_MATRIX bit, the identifier
// of a matrix buffer. In check mode brokenRule first returns the rule that a call breaks, if any;
// then convert chooses the layer that does the work. As convert also runs unchecked, it repeats
// some of the tests and throws by itself. The message has the source first, whereas convert and
// the layers take the destination first.
constexpr Failure NoImageRead{47, 4, "the source is no image"};
constexpr Failure NoImageWritten{47, 6, "the destination is no image"};
constexpr Failure NoConversion{41, 3, "there is no such conversion"};
constexpr Failure NoMatrix{35, 3, "the conversion names no matrix"};
constexpr Failure OtherObject{36, 3, "the conversion names an object that is no matrix"};
constexpr Failure BadShape{98, 6, "a colour matrix has 3 or 4 columns and 1 or 3 rows"};
constexpr Failure ThreeBandsEach{37, 3, "source and destination must have three bands"};
constexpr Failure ThreeBandSource{37, 4, "the source must have three bands"};
constexpr Failure ThreeBandDestination{37, 5, "the destination must have three bands"};
constexpr Failure OneBandSource{48, 8, "the source must have one band"};
constexpr Failure OneBandDestination{48, 5, "the destination must have one band"};
constexpr Failure InPlace{46, 3, "source and destination must be different images"};

// Columns lie along X and rows along Y. Each row yields one band, which is why brokenMatrixRule
// compares the rows with the bands of the destination.
bool isColourMatrix(const BufferObject &matrix)
{
    return (matrix.sizeX() == 3 || matrix.sizeX() == 4) && (matrix.sizeY() == 1 || matrix.sizeY() == 3);
}

// Where pixels have a narrower range than their type, they are clamped to it.
void copyIntoRange(BufferObject &destination, BufferObject &source)
{
    const auto [lowest, highest] = destination.valueRange();
    // A range as wide as the type needs no clamping, so a plain copy will do. With a range of 0 to
    // 200 in 8-bit pixels, a 250 is written as 200.
    if (destination.valueRange() == limitsOf(destination.type()))
        copyBuffer(destination, source, Conversion::Nearest);
    else
        clipBuffer(destination, source, Condition::OutOfRange, lowest, highest, lowest, highest);
}

// Each band of the destination gets the same pixels.
void copyIntoEachBand(BufferObject &destination, const BufferObject &source)
{
    // Only this local description is changed to tell of three bands; the source keeps its one
    // band.
    HostBuffer pixels = source.band(0);
    pixels.bands = 3;
    BufferObject thrice(pixels);
    copyIntoRange(destination, thrice);
}

void convert(BufferObject &destination, BufferObject &source, std::uint32_t conversion, ThreadContext &context)
{
    // The default is settled from the band counts before the word is examined further: 3 to 1
    // becomes luminance, 1 to 3 becomes grey copying, and anything else, such as 3 to 3, is a
    // plain copy. That copy returns before the test below, so two bands are no obstacle to it.
    if (conversion == PIM_DEFAULT) {
        if (source.bands() == 3 && destination.bands() == 1)
            conversion = PIM_RGB_TO_LUMINANCE;
        else if (source.bands() == 1 && destination.bands() == 3)
            conversion = PIM_GREY_TO_RGB;
        else
            return copyIntoRange(destination, source);
    }
    if (source.bands() == 2)
        throw ThreeBandSource;
    if ((conversion & PIM_MATRIX) != 0) {
        if (conversion == PIM_MATRIX)
            return; // names none: then nothing is converted
        BufferObject &matrix = CoreBufferFromId(context, conversion & ~PIM_MATRIX);
        // The shape is tested here too, because outside check mode brokenMatrixRule hasn't run.
        if (!isColourMatrix(matrix))
            throw BadShape;
        return ConvertOverPieces(destination, source, matrix);
    }

    switch (conversion) {
    case PIM_RGB_TO_HSL:
    // The last two numbers are the first component to write and how many of them: hue is component
    // 0 and lightness component 2. PIM_RGB_TO_HSL_APART computes the same as PIM_RGB_TO_HSL; it
    // differs in brokenRule, which wants two different images for it.
    case PIM_RGB_TO_HSL_APART: return RgbToHslOverPieces(destination, source, 0, 3);
    case PIM_RGB_TO_HUE: return RgbToHslOverPieces(destination, source, 0, 1);
    case PIM_RGB_TO_LIGHTNESS:
    case PIM_TO_LIGHTNESS: return RgbToHslOverPieces(destination, source, 2, 1);
    case PIM_HSL_TO_RGB: return HslToRgbOverPieces(destination, source);
    case PIM_RGB_TO_LUMINANCE: return RgbToLuminance(destination, source);
    case PIM_GREY_TO_RGB: return copyIntoEachBand(destination, source);
    default: throw NoConversion;
    }
}

const Failure *brokenMatrixRule(const BufferObject &destination, Identifier identifier, ThreadContext &context)
{
    // The order of the tests matters: the object must exist before its kind is read, and must be a
    // matrix before it is used as a buffer.
    Object *const object = findObject(context, identifier);
    if (object == nullptr)
        return &NoMatrix;
    if ((object->kind & MatrixKind) == 0)
        return &OtherObject;
    const BufferObject &matrix = *object->asBuffer();
    if (!isColourMatrix(matrix))
        return &BadShape;
    if (matrix.sizeY() == destination.bands())
        return nullptr;
    // The shape test has left only 1 or 3 rows. Three rows with a one-band destination give
    // ThreeBandDestination, one row with three bands gives OneBandDestination.
    return matrix.sizeY() == 3 ? &ThreeBandDestination : &OneBandDestination;
}

const Failure *brokenRule(const BufferObject &source, const BufferObject &destination, std::uint32_t conversion,
                          ThreadContext &context)
{
    if ((source.kind & ImageKind) == 0)
        return &NoImageRead;
    if ((destination.kind & ImageKind) == 0)
        return &NoImageWritten;
    // This has to come before the switch, as the rest of the word is an identifier and matches no
    // constant there.
    if ((conversion & PIM_MATRIX) != 0)
        return brokenMatrixRule(destination, conversion & ~PIM_MATRIX, context);

    const std::int32_t from = source.bands(), to = destination.bands();
    switch (conversion) {
    case PIM_RGB_TO_HSL_APART:
        if (&source == &destination)
            return &InPlace;
        [[fallthrough]];
    case PIM_RGB_TO_HSL:
    case PIM_HSL_TO_RGB: return from == 3 && to == 3 ? nullptr : &ThreeBandsEach;
    // The source is judged first: from one band to three, the failure is ThreeBandSource, though
    // the destination is wrong as well.
    case PIM_RGB_TO_LUMINANCE: return from != 3 ? &ThreeBandSource : to != 1 ? &OneBandDestination : nullptr;
    case PIM_RGB_TO_HUE:
    case PIM_RGB_TO_LIGHTNESS: return from != 3 ? &ThreeBandSource : nullptr;
    case PIM_GREY_TO_RGB: return from != 1 ? &OneBandSource : to != 3 ? &ThreeBandDestination : nullptr;
    // These two have no rule about bands here. A source of two bands is still refused by convert
    // for PIM_TO_LIGHTNESS.
    case PIM_TO_LIGHTNESS:
    case PIM_DEFAULT: return nullptr;
    default: return &NoConversion;
    }
}

} // namespace

void PimConvert(CoreIdentifier source, CoreIdentifier destination, uint32_t conversion)
{
    // Any buffer may come along: the server half tells which one is no image.
    CallMessage("PimConvert", 0x800C05, PimConvertUnpack)
        .object(BufferKinds, source)
        .object(BufferKinds, destination)
        .value(conversion)
        .run();
}

void PimConvertUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking())
        throwIf(brokenRule(served.buffer(0), served.buffer(1), served.word(2), served.context()));
    convert(served.buffer(1), served.buffer(0), served.word(2), served.context());
}
