// The elementary operations of measurement: the pieces of an image add to one result.
#include "layers/measurement_layers.h"

#include "core/pixel_loop.h"
#include "layers/layer.h"
#include "layers/record_server.h"
#include "measure/measure.h"
#include "measure/result.h"

namespace pelx::pim {

namespace {

// A result stands beside every piece of the images.
constexpr WalkRule OneImage{{Shown::Fixed, Shown::Alike, Shown::Truth}},
    TwoImages{{Shown::Fixed, Shown::AlikeMask, Shown::AlikeMask}},
    TwoBitImages{{Shown::Fixed, Shown::Packed, Shown::Packed}};

// Their own walks choose the rules.
using Word = std::int32_t;
constexpr PieceLayer<BufferObject &, BufferObject &> histogramLayer{
    0x801206, {}, Conversion::Wrap, DispatchHistogram, {1, 0}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &> countDifferenceLayer{
    0x80120A, {}, Conversion::Wrap, SelectCountDifference, {1, 2, 0}};
constexpr PieceLayer<BufferObject &, BufferObject &, Word, Word> projectLayer{
    0x801207, {}, Conversion::Wrap, DispatchProject, {1, 0, 2, 3}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject *, Word, Word, double, double> statLayer{
    0x80120C, {}, Conversion::Wrap, StatDriver, {0, 1, 2, 3, 4, 5, 6}};
constexpr PieceLayer<BufferObject &, BufferObject &, Word, double, double, Word> locateEventLayer{
    0x801209, {}, Conversion::Wrap, DispatchLocateEvent, {1, 0, 2, 3, 4, 5}};

// A search for peaks needs its image whole, and leaves most of its destinations as they are.
constexpr WalkRule IntoRows{
    .shown = {Shown::Fixed, Shown::Fixed, Shown::Own}, .whole = true, .surroundings = {}, .destinations = 2};
constexpr PieceLayer<BufferObject &, BufferObject *, BufferObject &, Word, Word, double, Word> locatePeak1dLayer{
    0x80120F, IntoRows, Conversion::Wrap, DispatchLocatePeak1d, {2, 0, 1, 3, 4, 5, 6}};

// Runs measure(pieces) for every step of a walk whose first buffer is the result. That one is cleared when all memory
// for the walk is there.
template <class Measure>
void measurePieces(const WalkRule &rule, std::span<BufferObject *const> buffers, Measure measure)
{
    PieceIterator pieces(rule, buffers);
    fillPixels(buffers[0]->band(0), 0);
    while (pieces.next())
        measure(pieces);
}

// Copies entries between a result of floats and one of integers of that type.
void convertEntries(HostBuffer to, HostBuffer from, PixelType integers)
{
    (isFloat(from.type) ? to : from).type = integers;
    copyPixels(to, from);
}

// Projections and events come in the numbers of their image, floats or integers. A result of the other kind takes them
// when they are complete: convert(destination, source).
template <class Measure, class Convert>
void measureInNumbersOf(BufferObject &source, BufferObject &result, Measure measure, Convert convert)
{
    if (isFloat(source.type()) == isFloat(result.type()))
        return measure(result);
    const PixelType type = isFloat(source.type()) ? PixelType::F32 : PixelType::U32;
    BufferObject numbers(result.system(), 1, result.sizeX(), 1, type);
    measure(numbers);
    convert(result.band(0), numbers.band(0));
    result.markModified();
}

} // namespace

void HistogramOverPieces(BufferObject &histogram, BufferObject &source)
{
    BufferObject *const buffers[] = {&histogram, &source};
    measurePieces(OneImage, buffers, [](PieceIterator &pieces) { histogramLayer.onPiece(pieces[0], pieces[1]); });
}

void ScaledHistogramOverPieces(BufferObject &histogram, BufferObject &source, double scale, double offset)
{
    BufferObject *const buffers[] = {&histogram, &source};
    measurePieces(OneImage, buffers,
                  [=](PieceIterator &pieces) { CountScaledPixels(pieces[0], pieces[1], scale, offset); });
}

void CountDifferenceOverPieces(BufferObject &count, BufferObject &a, BufferObject &b)
{
    BufferObject *const buffers[] = {&count, &a, &b};
    measurePieces(isBinary(a.type()) && isBinary(b.type()) ? TwoBitImages : TwoImages, buffers,
                  [](PieceIterator &pieces) { countDifferenceLayer.onPiece(pieces[0], pieces[1], pieces[2]); });
}

void ProjectOverPieces(BufferObject &projection, BufferObject &source, std::int32_t angle)
{
    const auto project = [&](BufferObject &sums) {
        BufferObject *const buffers[] = {&sums, &source};
        measurePieces(OneImage, buffers, [angle](PieceIterator &pieces) {
            projectLayer.onPiece(pieces[0], pieces[1], angle, pieces.row());
        });
    };
    measureInNumbersOf(source, projection, project, [&](const HostBuffer &to, const HostBuffer &from) {
        convertEntries(to, from, isSigned(source.type()) ? PixelType::S32 : PixelType::U32);
    });
}

void StatOverPieces(BufferObject &statistics, BufferObject &source, BufferObject *mask, std::int32_t selector,
                    std::int32_t condition, double low, double high)
{
    BufferObject *const buffers[] = {&statistics, &source, mask};
    measurePieces(OneImage, buffers, [&](PieceIterator &pieces) {
        statLayer.onPiece(pieces[0], pieces[1], mask != nullptr ? &pieces[2] : nullptr, selector, condition, low, high);
    });
}

void LocateEventOverPieces(BufferObject &events, BufferObject &source, std::int32_t condition, double low, double high)
{
    const auto locate = [&](BufferObject &found) {
        BufferObject *const buffers[] = {&found, &source};
        measurePieces(OneImage, buffers, [=](PieceIterator &pieces) {
            locateEventLayer.onPiece(pieces[0], pieces[1], condition, low, high, pieces.row());
        });
    };
    measureInNumbersOf(source, events, locate, [&](const HostBuffer &to, const HostBuffer &from) {
        convertEntries(to, from, PixelType::S32); // unused entries hold -1
        if (source.type() != PixelType::U32)
            return;
        const std::int32_t values = 1 + 2 * eventCapacity(from.sizeX), found = *rowsOf<std::int32_t>(from).row(0);
        convertEntries(to.part(values, 0, found, 1), from.part(values, 0, found, 1), PixelType::U32);
    });
}

void LocatePeak1dOverPieces(BufferObject &positions, BufferObject *intensities, BufferObject &source,
                            std::int32_t destinationRow, std::int32_t width, double contrast, std::int32_t control)
{
    locatePeak1dLayer(positions, intensities, source, destinationRow, width, contrast, control);
}

bool serveMeasurementRecord(const CallObject &record)
{
    return serveOneOf(record, histogramLayer, countDifferenceLayer, projectLayer, statLayer, locateEventLayer,
                      locatePeak1dLayer);
}

} // namespace pelx::pim
