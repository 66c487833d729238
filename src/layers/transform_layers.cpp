// Transforms of whole images.
#include "layers/transform_layers.h"

#include "core/buffer_operations.h"
#include "core/readable_source.h"
#include "filters/magnitude_angle.h"
#include "layers/layer.h"
#include "layers/record_server.h"
#include "layers/temporary.h"
#include "pelxim/pelxim.h"
#include "transform/cosine.h"
#include "transform/fourier.h"

#include <optional>

namespace pelx::pim {

namespace {

// `destinations` counts the leading arguments that are written: 2 for the real and imaginary
// results of fft, 1 for dct. The whole flag is set because each result value depends on all pixels
// of the source.
constexpr WalkRule wholeImages(std::uint8_t destinations)
{
    WalkRule rule = WalkRule::all(Shown::Own);
    rule.whole = true;
    rule.destinations = destinations;
    return rule;
}

// Pointers stand where an image may be missing; only the real source is required. The list puts
// both sources first, then both destinations, then the control word.
constexpr PieceLayer<BufferObject *, BufferObject *, BufferObject &, BufferObject *, std::int32_t> fft{
    0x801601, wholeImages(2), Conversion::Wrap, DispatchFft, {2, 3, 0, 1, 4}};
constexpr PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t> dct{
    0x801602, wholeImages(1), Conversion::Wrap, DispatchDct, {1, 0, 2, 3}};

// The constant fills the fifth parameter without using up an argument, so the control word,
// argument 4, comes sixth.
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, BufferObject &, std::int32_t> magnitudeAngle{
    0x801603,
    {},
    Conversion::Wrap,
    leading<TransformMagnitudeAngleEntry>,
    {2, 3, 0, 1, always(PIM_MAGNITUDE_AND_ANGLE), 4}};

// Two destinations and two sources; null stands for a missing one.
using Images = std::array<BufferObject *, 4>;

// Calls transform(images), or band by band where one band of a source serves all three of the destinations.
template <class Transform>
void spreadOverBands(const Images &images, Transform transform)
{
    const auto &[first, second, source1, source2] = images;
    // `missing` is the answer for a null image: an absent destination doesn't prevent the split,
    // but an absent source can't count as the one with a single band.
    const auto hasBands = [](const BufferObject *image, std::int32_t bands, bool missing) {
        return image != nullptr ? image->bands() == bands : missing;
    };
    // The split needs three bands in each destination present and one band in at least one source.
    // Three bands to three bands, for example, go through in a single call.
    if (!hasBands(first, 3, true) || !hasBands(second, 3, true) ||
        (!hasBands(source1, 1, false) && !hasBands(source2, 1, false)))
        return transform(images);

    // Destinations stay as they are and sources are replaced by copies. `copies` owns these, so it
    // has to outlive the loop over the bands.
    Images whole = images;
    std::array<std::optional<BufferObject>, 4> copies;
    std::int32_t bands = 3;
    for (std::size_t k = 2; k < images.size(); ++k)
        if (BufferObject *const source = images[k]; source != nullptr) {
            // It may lie in a destination, whose first band would spoil it for the next.
            whole[k] =
                &copies[k].emplace(source->system(), source->bands(), source->sizeX(), source->sizeY(), source->type());
            copyBuffer(*whole[k], *source, Conversion::Wrap);
            // A source with one band sets no limit, as it is used again in each pass: sources of 1
            // and 3 bands give 3 passes, 1 and 2 give 2.
            bands = source->bands() > 1 ? std::min(bands, source->bands()) : bands;
        }
    for (std::int32_t band = 0; band < bands; ++band) {
        Images parts{};
        std::array<std::optional<BufferObject>, 4> views;
        // An image with one band shows band 0 in each pass, the others show the current band. The
        // views live for one pass only, so transform must not keep the pointers.
        for (std::size_t k = 0; k < images.size(); ++k)
            if (whole[k] != nullptr)
                parts[k] = &views[k].emplace(*whole[k], whole[k]->bands() > 1 ? band : 0);
        transform(parts);
    }
    // The passes were given views of single bands, so the whole destinations are marked here,
    // after the last pass.
    for (BufferObject *const destination : {first, second})
        if (destination != nullptr)
            destination->markModified();
}

} // namespace

// At least one of `re` and `im` must be given, since the result's system, size and type are read
// from it.
void TransformFftOverPieces(BufferObject *re, BufferObject *im, BufferObject &sourceRe, BufferObject *sourceIm,
                            bool signedPhases, std::uint32_t control)
{
    // The bit is cleared first so that signedPhases alone decides it, whatever the caller's word
    // held.
    control &= ~PhasesFromMinus90;
    if (!signedPhases)
        control |= PhasesFromMinus90;
    // Other systems always write magnitudes and phases, and what nobody wants into a temporary image.
    const BufferObject &result = *(re != nullptr ? re : im);
    // Declared outside the condition because the image must last until the transform below has
    // finished.
    std::unique_ptr<BufferObject> unwanted;
    if ((control & (PIM_MAGNITUDE | PIM_PHASE)) != 0 && !result.system().isHost() && (re == nullptr || im == nullptr)) {
        // It gets as many bands as the wanted result, so it passes the same test in
        // spreadOverBands and doesn't prevent a split.
        unwanted = makeTemporary(result.system(), result.bands(), result.sizeX(), result.sizeY(), result.type());
        (re == nullptr ? re : im) = unwanted.get();
    }
    spreadOverBands({re, im, &sourceRe, sourceIm}, [=](const Images &images) {
        fft(images[0], images[1], *images[2], images[3], static_cast<std::int32_t>(control));
    });
}

void TransformDctOverPieces(BufferObject &destination, BufferObject &source, std::int32_t type, std::uint32_t control)
{
    // Slots 0 and 2 are always filled, so the lambda may dereference them; the two nulls stay null
    // in each pass.
    spreadOverBands({&destination, nullptr, &source, nullptr}, [=](const Images &images) {
        dct(*images[0], *images[2], type, static_cast<std::int32_t>(control));
    });
}

// No walk: the scale depends on all pixels, and colours on all bands.
void TransformMagnitudeAngleOverPieces(BufferObject &magnitude, BufferObject &angle, BufferObject &x, BufferObject &y,
                                       std::uint32_t control)
{
    const CommonArea common{&magnitude, &angle, &x, &y};
    // Both readable sources must live until onPiece returns, as it works on their bands. They keep
    // the type of their own source.
    const ReadableSource readableX(x, magnitude, x.type(), ReadableSource::Reach::SamePixel);
    const ReadableSource readableY(y, magnitude, y.type(), ReadableSource::Reach::SamePixel);
    magnitudeAngle.onPiece(common.of(magnitude.allBands()), common.of(angle.allBands()),
                           common.of(readableX.allBands()), common.of(readableY.allBands()),
                           static_cast<std::int32_t>(control));
    magnitude.markModified();
    angle.markModified();
}

bool serveTransformRecord(const CallObject &record) { return serveOneOf(record, fft, dct, magnitudeAngle); }

} // namespace pelx::pim
