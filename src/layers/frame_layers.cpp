// Flips, deinterlacing and graphs on whole images.
#include "layers/frame_layers.h"

#include "core/readable_source.h"
#include "imageops/draw.h"
#include "imageops/flip.h"
#include "layers/layer.h"

#include <algorithm>

namespace pelx::pim {

namespace {

using Word = std::int32_t;

// Rows in reverse order need the band whole; rows that are reversed themselves come in strips.
constexpr WalkRule WholeBands{{Shown::Own, Shown::Own}, true}, RowByRow{{Shown::AsSource, Shown::Unpacked}};
constexpr PieceLayer<BufferObject &, BufferObject &, Word, Word> flip{
    0x800C06, WholeBands, Conversion::Wrap, leading<DispatchFlip>, {1, 0, 2, 3}};

// A graph stands beside the rows that it shows, and leaves most pixels as they are.
constexpr WalkRule BesideRows{.shown = {Shown::Own, Shown::Fixed, Shown::Fixed}, .whole = true, .partly = true};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject *, Word, double, Word, Word, Word> draw{
    0x803202, BesideRows, Conversion::Wrap, DispatchDraw, {1, 2, 0, 3, 4, 5, 6, 7}};

// Takes its frames as two arrays of pieces, whose first ones the record carries.
constexpr PieceLayer<const DeinterlaceSettings *, const HostBuffer *, const HostBuffer *, Word, Word, Word> deinterlace{
    0x800E10, {}, Conversion::Wrap, leading<DispatchDeinterlace>, {0, 2, 1, 3, 4, 5}};

bool shareMemory(const BufferObject &a, const BufferObject &b)
{
    for (std::int32_t bandOfA = 0; bandOfA < a.bands(); ++bandOfA)
        for (std::int32_t bandOfB = 0; bandOfB < b.bands(); ++bandOfB)
            if (overlap(a.band(bandOfA), b.band(bandOfB)))
                return true;
    return false;
}

} // namespace

void FlipOverPieces(BufferObject &destination, BufferObject &source, std::int32_t operation, std::int32_t control)
{
    flip(operation == PIM_FLIP_TOP_BOTTOM ? WholeBands : RowByRow, destination, source, operation, control);
}

void DeinterlaceOverPieces(const DeinterlaceSettings &settings, std::span<BufferObject *const> destinations,
                           std::span<BufferObject *const> sources, std::int32_t control)
{
    // Later results still need a source that an earlier one overwrites: it is copied before.
    std::vector<ReadableSource> frames;
    for (const BufferObject *const source : sources) {
        const auto spoilt = std::ranges::find_if(
            destinations, [&](const BufferObject *destination) { return shareMemory(*source, *destination); });
        frames.emplace_back(*source, spoilt != destinations.end() ? **spoilt : *destinations.front(), source->type(),
                            ReadableSource::Reach::WholeImage);
    }

    std::int32_t bands = 0;
    for (const BufferObject *const destination : destinations)
        bands = std::max(bands, destination->bands());
    std::vector<HostBuffer> to(destinations.size()), from(frames.size());
    for (std::int32_t band = 0; band < bands; ++band) {
        std::ranges::transform(destinations, to.begin(), [=](const BufferObject *destination) {
            return band < destination->bands() ? destination->band(band) : destination->band(0).part(0, 0, 0, 0);
        });
        std::ranges::transform(frames, from.begin(), [=](const ReadableSource &frame) {
            return frame.band(band < frame.allBands().bands ? band : 0);
        });
        deinterlace.onPiece(&settings, to.data(), from.data(), static_cast<std::int32_t>(from.size()),
                            static_cast<std::int32_t>(to.size()), control);
    }
    for (BufferObject *const destination : destinations)
        destination->markModified();
}

void DrawOverPieces(BufferObject &destination, BufferObject &positions, BufferObject *colours, std::int32_t operation,
                    double colour, std::int32_t size, std::int32_t row, std::int32_t format)
{
    draw(destination, positions, colours, operation, colour, size, row, format);
}

bool serveFrameRecord(const CallObject &record) { return serveOneOf(record, flip, draw, deinterlace); }

} // namespace pelx::pim
