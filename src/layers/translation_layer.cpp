// Translation of whole buffers: what of the destination is covered, and by which part of the source.
#include "layers/translation_layer.h"

#include "convolve/translate.h"
#include "core/buffer_operations.h"
#include "core/readable_source.h"
#include "layers/layer.h"
#include "layers/record_server.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

namespace {

// Another system gets whole images, and does on them what the layer does on this one.
void translateImages(const HostBuffer &destination, const HostBuffer &source, double displacementX,
                     double displacementY, std::int32_t mode)
{
    BufferObject to(onHost(destination)), from(onHost(source));
    TranslateOverPieces(to, from, displacementX, displacementY, mode);
}
constexpr PieceLayer<BufferObject &, BufferObject &, double, double, std::int32_t> translate{
    0x2801402, {}, Conversion::Wrap, translateImages, {1, 0, 2, 3, 4}};

// From the first pixel to the one after the last.
struct Range {
    std::int32_t first = 0, end = 0;

    bool empty() const { return first >= end; }
    std::int32_t size() const { return end - first; }
};

// The pixels of the destination for which all pixels are there that they are interpolated from: the source's, and as
// many before and after it.
Range coveredRange(double displacement, std::int32_t destination, std::int32_t source, std::int32_t before,
                   std::int32_t after)
{
    if (!(displacement > -1.0 * source - after && displacement < 1.0 * destination + before))
        return {}; // everything moves out
    const Shift shift(displacement);
    return {std::max(shift.whole - before, 0),
            std::min(source + after + shift.whole - (shift.taps() - 1), destination)};
}

void clearOutside(BufferObject &destination, std::int32_t bands, const Range &columns, const Range &rows)
{
    const std::int32_t sizeX = destination.sizeX(), sizeY = destination.sizeY();
    for (std::int32_t band = 0; band < bands; ++band) {
        const HostBuffer &pixels = destination.band(band);
        fillPixels(pixels.part(0, 0, sizeX, rows.first), 0);
        fillPixels(pixels.part(0, rows.first, columns.first, rows.size()), 0);
        fillPixels(pixels.part(columns.end, rows.first, sizeX - columns.end, rows.size()), 0);
        fillPixels(pixels.part(0, rows.end, sizeX, sizeY - rows.end), 0);
    }
}

} // namespace

void TranslateOverPieces(BufferObject &destination, BufferObject &source, double displacementX, double displacementY,
                         std::int32_t mode)
{
    if (!destination.system().isHost()) {
        const ReadableSource there(source, destination, source.type(), ReadableSource::Reach::Around);
        translate.onPiece(destination.allBands(), there.allBands(), displacementX, displacementY, mode);
        return destination.markModified();
    }
    const bool clear = (mode & PIM_CLEAR_OUTSIDE) != 0;
    const bool readsAround = !clear && (mode & (PIM_INSIDE | PIM_ANY_BORDER)) == 0;
    const Margins around = readsAround ? source.band(0).around : Margins{};
    Range columns = coveredRange(displacementX, destination.sizeX(), source.sizeX(), around.left, around.right);
    Range rows = coveredRange(displacementY, destination.sizeY(), source.sizeY(), around.top, around.bottom);
    if (columns.empty() || rows.empty()) {
        columns = rows = {};
    } else {
        // Views that lie shifted against each other take out the whole pixels. What is left is between -1 and 0.
        const Shift x(displacementX), y(displacementY);
        BufferObject to(destination, columns.first, rows.first, columns.size(), rows.size());
        BufferObject from(source, columns.first - x.whole, rows.first - y.whole, columns.size(), rows.size());
        if (x.sixteenths == 0 && y.sixteenths == 0) {
            copyBuffer(to, from, Conversion::Clamp);
        } else {
            WalkRule rule = WalkRule::all(Shown::Unpacked);
            rule.surroundings.reach = {0, 0, x.taps() - 1, y.taps() - 1};
            BufferObject *const buffers[] = {&to, &from};
            for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(Conversion::Wrap))
                TranslateDriver(pieces[0], pieces[1], -x.sixteenths / 16.0, -y.sixteenths / 16.0);
        }
    }
    if (clear)
        clearOutside(destination, CommonArea{&destination, &source}.bands, columns, rows);
    destination.markModified();
}

bool serveTranslationRecord(const CallObject &record) { return serveOneOf(record, translate); }

} // namespace pelx::pim
