// The elementary operations of measurement: the pieces of an image add to one result.
#include "layers/measurement_layers.h"

#include "core/pixel_loop.h"
#include "layers/record_server.h"

#include <cmath>

namespace pelx::pim {

namespace {

// A result stands beside every piece of the images.
constexpr WalkRule OneImage{{Shown::Fixed, Shown::Alike, Shown::Truth}},
    TwoImages{{Shown::Fixed, Shown::AlikeMask, Shown::AlikeMask}},
    TwoBitImages{{Shown::Fixed, Shown::Packed, Shown::Packed}};

// Their own walks choose the rules.
using Word = std::int32_t;
constexpr PieceLayer<BufferObject &, BufferObject &, Word> histogramLayer{
    0x801206, {}, Conversion::Wrap, DispatchHistogram, {1, 0, 2}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &> countDifferenceLayer{
    0x80120A, {}, Conversion::Wrap, SelectCountDifference, {1, 2, 0}};
constexpr PieceLayer<BufferObject &, BufferObject &, Word, Word> projectLayer{
    0x801207, {}, Conversion::Wrap, DispatchProject, {1, 0, 2, 3}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject *, Word, Word, double, double, Word> statLayer{
    0x80120C, {}, Conversion::Wrap, StatDriver, {0, 1, 2, 3, 4, 5, 6, 7}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, BufferObject &, BufferObject &, Word, double,
                     double, Word, Word>
    locateEventLayer{0x801209, {}, Conversion::Wrap, DispatchLocateEvent, {4, 0, 1, 2, 3, 5, 6, 7, 8, 9}};

// Runs measure(pieces, accumulation) for every step of a walk whose first buffer is the result.
template <class Measure>
void measurePieces(const WalkRule &rule, std::span<BufferObject *const> buffers, Measure measure)
{
    Word accumulation = StartsResult;
    for (PieceIterator pieces(rule, buffers); pieces.next(); accumulation = AddsToResult)
        measure(pieces, accumulation);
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
    measurePieces(OneImage, buffers, [](PieceIterator &pieces, Word accumulation) {
        histogramLayer.onPiece(pieces[0], pieces[1], accumulation);
    });
}

void ScaledHistogramOverPieces(BufferObject &histogram, BufferObject &source, double scale, double offset)
{
    BufferObject *const buffers[] = {&histogram, &source};
    measurePieces(OneImage, buffers,
                  [=](PieceIterator &pieces, Word) { CountScaledPixels(pieces[0], pieces[1], scale, offset); });
}

void CountDifferenceOverPieces(BufferObject &count, BufferObject &a, BufferObject &b)
{
    BufferObject *const buffers[] = {&count, &a, &b};
    measurePieces(isBinary(a.type()) && isBinary(b.type()) ? TwoBitImages : TwoImages, buffers,
                  [](PieceIterator &pieces, Word accumulation) {
                      if (accumulation == StartsResult)
                          fillPixels(pieces[0], 0);
                      countDifferenceLayer.onPiece(pieces[0], pieces[1], pieces[2]);
                  });
}

void ProjectOverPieces(BufferObject &projection, BufferObject &source, std::int32_t angle)
{
    const auto project = [&](BufferObject &sums) {
        BufferObject *const buffers[] = {&sums, &source};
        measurePieces(OneImage, buffers, [angle](PieceIterator &pieces, Word accumulation) {
            const HostBuffer &all = pieces[0];
            if (angle == 0)
                return projectLayer.onPiece(all, pieces[1], angle, accumulation);
            // Each strip has rows of its own, and so a part of the result.
            const std::int32_t first = std::min(pieces.row(), all.sizeX);
            projectLayer.onPiece(all.part(first, 0, all.sizeX - first, 1), pieces[1], angle,
                                 pieces.band() == 0 ? StartsResult : AddsToResult);
        });
    };
    measureInNumbersOf(source, projection, project, [&](const HostBuffer &to, const HostBuffer &from) {
        convertEntries(to, from, isSigned(source.type()) ? PixelType::S32 : PixelType::U32);
    });
}

void StatOverPieces(BufferObject &statistics, BufferObject &source, BufferObject *mask, std::int32_t selector,
                    std::int32_t condition, double low, double high)
{
    if (mask != nullptr)
        low = high = 0;
    BufferObject *const buffers[] = {&statistics, &source, mask};
    measurePieces(OneImage, buffers, [&](PieceIterator &pieces, Word accumulation) {
        statLayer.onPiece(pieces[0], pieces[1], mask != nullptr ? &pieces[2] : nullptr, selector, condition, low, high,
                          accumulation);
    });
}

void LocateEventOverPieces(BufferObject &events, BufferObject &source, std::int32_t condition, double low, double high)
{
    std::int32_t total = 0;
    const auto locate = [&](BufferObject &found) {
        const HostBuffer &all = found.band(0);
        const std::int32_t capacity = eventCapacity(all.sizeX);
        HostBuffer count = all.part(0, 0, 1, 1);
        count.type = PixelType::S32; // beside lists of floats, too: floats count to 2^24 only
        // The free entries of a list, or as many of them as are wanted.
        const auto freePart = [&](std::int32_t list, std::int64_t wanted) {
            const auto size = static_cast<std::int32_t>(std::min<std::int64_t>(capacity - total, wanted));
            return all.part(1 + list * capacity + total, 0, size, 1);
        };
        BufferObject *const buffers[] = {&found, &source};
        measurePieces(OneImage, buffers, [&](PieceIterator &pieces, Word) {
            if (total == capacity)
                return;
            // No more than the piece has pixels: it clears what it leaves over, and the others would do so again.
            const std::int64_t pixels = std::int64_t{pieces[1].sizeX} * pieces[1].sizeY;
            locateEventLayer.onPiece(freePart(0, pixels), freePart(1, pixels), freePart(2, pixels), count, pieces[1],
                                     condition, low, high, 0, pieces.row());
            total += *rowsOf<std::int32_t>(count).row(0);
        });
        for (const std::int32_t list : {0, 1, 2})
            fillPixels(freePart(list, capacity), -1);
    };
    measureInNumbersOf(source, events, locate, [&](const HostBuffer &to, const HostBuffer &from) {
        convertEntries(to, from, PixelType::S32); // unused entries hold -1
        if (source.type() != PixelType::U32)
            return;
        const std::int32_t values = 1 + 2 * eventCapacity(from.sizeX);
        convertEntries(to.part(values, 0, total, 1), from.part(values, 0, total, 1), PixelType::U32);
    });
    // Beyond 2^24 floats don't hold every number: rather too few events than more than there are entries.
    double number = total;
    if (isFloat(events.type()) && static_cast<float>(number) > number)
        number = std::nextafter(static_cast<float>(number), 0.0f);
    fillPixels(events.band(0).part(0, 0, 1, 1), number);
}

bool serveMeasurementRecord(const CallObject &record)
{
    return serveOneOf(record, histogramLayer, countDifferenceLayer, projectLayer, statLayer, locateEventLayer,
                      LocatePeak1dOverPieces, GetResultOverPieces, GetResult1dOverPieces);
}

} // namespace pelx::pim
