// Flips, deinterlacing and graphs on whole images.
#include "layers/frame_layers.h"

#include "core/readable_source.h"
#include "imageops/flip.h"
#include "layers/record_server.h"

#include <algorithm>

namespace pelx::pim {

namespace {

using Word = std::int32_t;

// Rows in reverse order need the band whole; rows that are reversed themselves come in strips.
constexpr WalkRule WholeBands{{Shown::Own, Shown::Own}, true}, RowByRow{{Shown::AsSource, Shown::Unpacked}};
// The record names the source before the destination, and ends with a constant that callers don't
// pass.
constexpr PieceLayer<BufferObject &, BufferObject &, Word> flip{
    0x800C06, WholeBands, Conversion::Wrap, DispatchFlip, {1, 0, 2, always(DefaultMarker)}};

// Takes its frames as two arrays of pieces, whose first ones the record carries.
constexpr PieceLayer<const DeinterlaceSettings *, const HostBuffer *, const HostBuffer *, Word, Word> deinterlace{
    0x800E10, {}, Conversion::Wrap, DispatchDeinterlace, {0, 2, 1, 3, 4, always(DefaultMarker)}};

// Each band of one image is compared with each band of the other, since band 0 of one may lie on
// band 2 of the other. Two images of three bands take up to nine comparisons.
bool shareMemory(const BufferObject &a, const BufferObject &b)
{
    for (std::int32_t bandOfA = 0; bandOfA < a.bands(); ++bandOfA)
        for (std::int32_t bandOfB = 0; bandOfB < b.bands(); ++bandOfB)
            if (overlap(a.band(bandOfA), b.band(bandOfB)))
                return true;
    return false;
}

} // namespace

void FlipOverPieces(BufferObject &destination, BufferObject &source, std::int32_t operation)
{
    // The rule given here replaces the layer's own for this call. Any operation but top to bottom
    // goes row by row.
    flip(operation == PIM_FLIP_TOP_BOTTOM ? WholeBands : RowByRow, destination, source, operation);
}

// There is no walk over pieces here: whole bands go straight to the layer, so this function itself
// has to prepare the sources and mark the destinations. At least one destination is required, as
// the first one is used without a test.
void DeinterlaceOverPieces(const DeinterlaceSettings &settings, std::span<BufferObject *const> destinations,
                           std::span<BufferObject *const> sources)
{
    // Later results still need a source that an earlier one overwrites: it is copied before.
    std::vector<ReadableSource> frames;
    for (const BufferObject *const source : sources) {
        // A readable source is prepared against a single destination, so it has to be the one that
        // overlaps the source, if there is one. Otherwise the first stands in for all.
        const auto spoilt = std::ranges::find_if(
            destinations, [&](const BufferObject *destination) { return shareMemory(*source, *destination); });
        frames.emplace_back(*source, spoilt != destinations.end() ? **spoilt : *destinations.front(), source->type(),
                            ReadableSource::Reach::WholeImage);
    }

    // The destination with the most bands sets the number of rounds.
    std::int32_t bands = 0;
    for (const BufferObject *const destination : destinations)
        bands = std::max(bands, destination->bands());
    std::vector<HostBuffer> to(destinations.size()), from(frames.size());
    for (std::int32_t band = 0; band < bands; ++band) {
        // A destination that has run out of bands gets an empty area instead of being dropped, so
        // the others keep their places. With destinations of 1 and 3 bands, the first is empty in
        // rounds 1 and 2.
        std::ranges::transform(destinations, to.begin(), [=](const BufferObject *destination) {
            return band < destination->bands() ? destination->band(band) : destination->band(0).part(0, 0, 0, 0);
        });
        // A frame without this band gives its first one, so a grey frame serves all bands of a
        // colour destination.
        std::ranges::transform(frames, from.begin(), [=](const ReadableSource &frame) {
            return frame.band(band < frame.allBands().bands ? band : 0);
        });
        // The arrays are passed as bare pointers, so their lengths go along: first that of the
        // sources, then that of the destinations.
        deinterlace.onPiece(&settings, to.data(), from.data(), static_cast<std::int32_t>(from.size()),
                            static_cast<std::int32_t>(to.size()));
    }
    for (BufferObject *const destination : destinations)
        destination->markModified();
}

bool serveFrameRecord(const CallObject &record) { return serveOneOf(record, flip, DrawOverPieces, deinterlace); }

} // namespace pelx::pim
