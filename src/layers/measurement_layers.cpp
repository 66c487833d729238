// The elementary operations of measurement: the pieces of an image add to one result.
#include "layers/measurement_layers.h"

#include "core/pixel_copy.h"
#include "layers/layer.h"
#include "measure/measure.h"

namespace pelx::pim {

namespace {

constexpr WalkRule OneImage{{Shown::Fixed, Shown::Alike}};

using Word = std::int32_t;
constexpr PieceLayer<BufferObject &> histogramLayer{0x801206, OneImage, Store::Plain, DispatchHistogram, {1, 0}};
constexpr PieceLayer<BufferObject &, BufferObject &> countDifferenceLayer{
    0x80120A, OneImage, Store::Plain, SelectCountDifference, {1, 2, 0}};
constexpr PieceLayer<BufferObject &, Word, Word> projectLayer{
    0x801207, OneImage, Store::Plain, DispatchProject, {1, 0, 2, 3}};
constexpr PieceLayer<BufferObject &, BufferObject *, Word, Word, double, double> statLayer{
    0x80120C, OneImage, Store::Plain, StatDriver, {0, 1, 2, 3, 4, 5, 6}};

constexpr PieceLayer<BufferObject &, Word, double, double, Word> locateEventLayer{
    0x801209, OneImage, Store::Plain, DispatchLocateEvent, {1, 0, 2, 3, 4, 5}};
constexpr PieceLayer<BufferObject *, BufferObject &, Word, Word, double, Word> locatePeak1dLayer{
    0x80120F, OneImage, Store::Plain, DispatchLocatePeak1d, {2, 0, 1, 3, 4, 5, 6}};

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
    const Shown images = isBinary(a.type()) && isBinary(b.type()) ? Shown::Packed : Shown::AlikeMask;
    BufferObject *const buffers[] = {&count, &a, &b};
    measurePieces({{Shown::Fixed, images, images}}, buffers,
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
    const bool bytes = mask != nullptr && depthOf(mask->type()) == 8;
    measurePieces({{Shown::Fixed, Shown::Alike, bytes ? Shown::Own : Shown::Packed}},
                  std::span(buffers, mask != nullptr ? 3 : 2), [&](PieceIterator &pieces) {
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
    const WalkRule withIntensities{{Shown::Fixed, Shown::Fixed, Shown::Own}, true},
        alone{{Shown::Fixed, Shown::Own}, true};
    locatePeak1dLayer.overPieces(intensities != nullptr ? withIntensities : alone, positions, intensities, source,
                                 destinationRow, width, contrast, control);
}

bool serveMeasurementRecord(const CallObject &record)
{
    const auto serve = [&](const auto &...layers) {
        return ((record.functionCode == layers.code && (layers.serve(record), true)) || ...);
    };
    return serve(histogramLayer, countDifferenceLayer, projectLayer, statLayer, locateEventLayer, locatePeak1dLayer);
}

} // namespace pelx::pim
