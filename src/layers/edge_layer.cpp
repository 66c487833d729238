// Edge detection on whole images.
#include "layers/edge_layer.h"

#include "filters/edge_detection.h"
#include "layers/layer.h"
#include "layers/record_server.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

namespace {

// The first two buffers of a walk are written, magnitudes and then angles, and the third is read
// with one more pixel on each side, as a 3x3 neighbourhood needs.
constexpr WalkRule Around1 = [] {
    WalkRule rule = WalkRule::all(Shown::Unpacked);
    rule.destinations = 2;
    rule.surroundings.reach = {1, 1, 1, 1};
    return rule;
}();

// The weight is the same for each call, so it isn't an argument of the layer but a constant in its
// record. There the source comes first, then magnitudes, angles, weight, control and threshold.
constexpr std::int32_t SobelWeight = 2;
constexpr PieceLayer<BufferObject *, BufferObject *, BufferObject &, std::int32_t, std::int32_t> EdgeDetectOnPieces{
    0x2800E0A, Around1, Conversion::Wrap, DispatchEdgeDetect, {2, 0, 1, always(SobelWeight), 3, 4}};

// The outermost pixels of all bands of an area, which have no sums of their own.
void fillFrame(const BufferObject &image, const CommonArea &area, double value)
{
    // The corners are filled twice, once with their row and once with their column, which does no
    // harm as the value is the same. In an area one pixel high, both rows are row 0.
    const std::int32_t right = area.sizeX - 1, bottom = area.sizeY - 1;
    for (std::int32_t band = 0; band < area.bands; ++band) {
        const HostBuffer &pixels = image.band(band);
        for (const std::int32_t y : {0, bottom})
            fillPixels(pixels.part(0, y, area.sizeX, 1), value);
        for (const std::int32_t x : {0, right})
            fillPixels(pixels.part(x, 0, 1, area.sizeY), value);
    }
}

} // namespace

void EdgeDetectOverPieces(BufferObject *magnitude, BufferObject *angle, BufferObject &source, std::int32_t control,
                          std::int32_t threshold)
{
    // NoAngle is tested first below, so if the caller has set it too, the magnitudes are still the
    // ones that stay.
    if (magnitude != nullptr && angle != nullptr && samePixels(magnitude->band(0), angle->band(0)))
        control |= NoMagnitude; // such an image would end with the angles
    if ((control & NoAngle) != 0)
        angle = nullptr;
    else if ((control & NoMagnitude) != 0)
        magnitude = nullptr;
    // This also catches a control word that excludes the only image given, such as NoAngle without
    // a magnitude image. Past this point at least one destination exists.
    if (magnitude == nullptr && angle == nullptr)
        return;
    // A missing image keeps its place as null, so the source is number 2 in any case.
    BufferObject *const buffers[] = {magnitude, angle, &source};

    // All pieces are computed in the same way, which follows from the whole images.
    const CommonArea area{magnitude, angle, &source};
    std::array<HostBuffer, 3> whole;
    std::array<const HostBuffer *, 3> given{};
    for (std::size_t k = 0; k < whole.size(); ++k)
        if (buffers[k] != nullptr) {
            whole[k] = buffers[k]->band(0);
            // The types must be those that the pieces will have, and the walk shows them unpacked.
            whole[k].type = unpackedOf(whole[k].type);
            whole[k].wholeSizeX = area.sizeX;
            given[k] = &whole[k];
        }
    const EdgeDetection detect(given[0], given[1], *given[2], control, threshold);

    WalkRule rule = Around1;
    // The walk must know beforehand whether some destination pixels keep their old values.
    rule.partly = detect.leavesPixels();
    const bool inside = (control & (PIM_INSIDE | PIM_ANY_BORDER)) != 0;
    if (inside)
        rule.surroundings.border = Surroundings::Border::Skipped;
    // The store stands in the loop's step: each piece is stored after it is computed and before
    // the next one is fetched.
    for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(Conversion::Wrap)) {
        const HostBuffer *const magnitudes = magnitude != nullptr ? &pieces[0] : nullptr;
        const HostBuffer *const angles = angle != nullptr ? &pieces[1] : nullptr;
        if ((magnitude != nullptr ? magnitude : angle)->system().isHost())
            detect(magnitudes, angles, pieces[2]);
        else
            EdgeDetectOnPieces.onPiece(magnitudes, angles, pieces[2], control, threshold);
    }
    // The walk has skipped the outermost pixels. The angles get the marker there if the detection
    // has one, while the magnitudes keep what they had.
    if (inside && angle != nullptr && detect.marker())
        fillFrame(*angle, area, *detect.marker());
}

bool serveEdgeRecord(const CallObject &record) { return serveOneOf(record, EdgeDetectOnPieces); }

} // namespace pelx::pim
