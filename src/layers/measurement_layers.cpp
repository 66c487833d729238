// The elementary operations of measurement: the pieces of an image add to one result.
#include "layers/measurement_layers.h"

#include "core/pixel_copy.h"
#include "layers/layer.h"
#include "measure/measure.h"

namespace pelx::pim {

namespace {

constexpr WalkRule OneImage{{Shown::Fixed, Shown::Alike}};

constexpr PieceLayer<BufferObject &> histogramLayer{0x801206, OneImage, Store::Plain, DispatchHistogram, {1, 0}};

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

bool serveMeasurementRecord(const CallObject &record)
{
    const auto serve = [&](const auto &...layers) {
        return ((record.functionCode == layers.code && (layers.serve(record), true)) || ...);
    };
    return serve(histogramLayer);
}

} // namespace pelx::pim
