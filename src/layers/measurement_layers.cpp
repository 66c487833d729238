// The elementary operations of measurement: the pieces of an image add to one result.
#include "layers/measurement_layers.h"

#include "core/pixel_copy.h"
#include "layers/layer.h"
#include "measure/measure.h"

namespace pelx::pim {

namespace {

// A result stands beside every piece of the images.
constexpr WalkRule OneImage{{Shown::Fixed, Shown::Alike}},
    TwoImages{{Shown::Fixed, Shown::AlikeMask, Shown::AlikeMask}},
    TwoBitImages{{Shown::Fixed, Shown::Packed, Shown::Packed}}, ImageAndMask{{Shown::Fixed, Shown::Alike, Shown::Own}},
    ImageAndDeepMask{{Shown::Fixed, Shown::Alike, Shown::Packed}};

using Word = std::int32_t;
constexpr PieceLayer<BufferObject &> histogramLayer{0x801206, OneImage, Store::Plain, DispatchHistogram, {1, 0}};
constexpr PieceLayer<BufferObject &, BufferObject &> countDifferenceLayer{
    0x80120A, TwoImages, Store::Plain, SelectCountDifference, {1, 2, 0}};
constexpr PieceLayer<BufferObject &, Word, Word> projectLayer{
    0x801207, OneImage, Store::Plain, DispatchProject, {1, 0, 2, 3}};
constexpr PieceLayer<BufferObject &, BufferObject *, Word, Word, double, double> statLayer{
    0x80120C, ImageAndMask, Store::Plain, StatDriver, {0, 1, 2, 3, 4, 5, 6}};
constexpr PieceLayer<BufferObject &, Word, double, double, Word> locateEventLayer{
    0x801209, OneImage, Store::Plain, DispatchLocateEvent, {1, 0, 2, 3, 4, 5}};

// A search for peaks needs its image whole, and leaves most of its destinations as they are.
constexpr WalkRule IntoOneImage{{Shown::Fixed, Shown::Own}, true},
    IntoTwoImages{{Shown::Fixed, Shown::Fixed, Shown::Own}, true};
constexpr PieceLayer<BufferObject *, BufferObject &, Word, Word, double, Word> locatePeak1dLayer{
    0x80120F, IntoTwoImages, Store::Plain, DispatchLocatePeak1d, {2, 0, 1, 3, 4, 5, 6}};

// Runs measure(pieces) for every step of a walk whose first buffer is the result. That one is cleared when all memory
// for the walk is there.
template <class Measure>
void measurePieces(const WalkRule &rule, std::span<BufferObject *const> buffers, Measure measure)
{
    PieceIterator pieces(rule, buffers);
    fillPixels(buffers[0]->band(0), 0);
    while (pieces.next())
        measure(pieces);
    buffers[0]->markModified();
}

} // namespace

void HistogramOverPieces(BufferObject &histogram, BufferObject &source)
{
    BufferObject *const buffers[] = {&histogram, &source};
    measurePieces(OneImage, buffers, [](PieceIterator &pieces) { histogramLayer.onPiece(pieces[0], pieces[1]); });
}

void CountDifferenceOverPieces(BufferObject &count, BufferObject &a, BufferObject &b)
{
    BufferObject *const buffers[] = {&count, &a, &b};
    measurePieces(isBinary(a.type()) && isBinary(b.type()) ? TwoBitImages : TwoImages, buffers,
                  [](PieceIterator &pieces) { countDifferenceLayer.onPiece(pieces[0], pieces[1], pieces[2]); });
}

void ProjectOverPieces(BufferObject &projection, BufferObject &source, std::int32_t angle)
{
    BufferObject *const buffers[] = {&projection, &source};
    measurePieces(OneImage, buffers,
                  [angle](PieceIterator &pieces) { projectLayer.onPiece(pieces[0], pieces[1], angle, pieces.row()); });
}

void StatOverPieces(BufferObject &statistics, BufferObject &source, BufferObject *mask, std::int32_t selector,
                    std::int32_t condition, double low, double high)
{
    BufferObject *const buffers[] = {&statistics, &source, mask};
    const bool deep = mask != nullptr && depthOf(mask->type()) != 8;
    measurePieces(deep ? ImageAndDeepMask : ImageAndMask, std::span(buffers, mask != nullptr ? 3 : 2),
                  [&](PieceIterator &pieces) {
                      statLayer.onPiece(pieces[0], pieces[1], mask != nullptr ? &pieces[2] : nullptr, selector,
                                        condition, low, high);
                  });
}

void LocateEventOverPieces(BufferObject &events, BufferObject &source, std::int32_t condition, double low, double high)
{
    BufferObject *const buffers[] = {&events, &source};
    measurePieces(OneImage, buffers, [=](PieceIterator &pieces) {
        locateEventLayer.onPiece(pieces[0], pieces[1], condition, low, high, pieces.row());
    });
}

void LocatePeak1dOverPieces(BufferObject &positions, BufferObject *intensities, BufferObject &source,
                            std::int32_t destinationRow, std::int32_t width, double contrast, std::int32_t control)
{
    locatePeak1dLayer.overPieces(intensities != nullptr ? IntoTwoImages : IntoOneImage, positions, intensities, source,
                                 destinationRow, width, contrast, control);
}

bool serveMeasurementRecord(const CallObject &record)
{
    return serveOneOf(record, histogramLayer, countDifferenceLayer, projectLayer, statLayer, locateEventLayer,
                      locatePeak1dLayer);
}

} // namespace pelx::pim
