// PimTransform: frequency transforms, and vectors as magnitudes and angles.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "api/power_of_two.h"
#include "layers/transform_layers.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Runs Fourier and cosine transforms and turns pairs of vector components into magnitudes and
// angles. The server half gathers the images and words of a call in a Request. While argument
// checking is on, brokenRule picks the rules for the kind of transform and the first broken one is
// thrown. Then transform settles the control word and calls the layer for that kind. It tests for
// missing images again, because unchecked calls reach it without passing the rules.
constexpr Failure NoDirection{45, 7, "the control word says neither PIM_FORWARD nor PIM_INVERSE"};
constexpr Failure NoSuchTransform{48, 6, "there is no such transform"};
constexpr Failure NoPowersOfTwo{44, 9, "both sides of every image must be powers of two"};
constexpr Failure NoWholeBlocks{67, 1, "both sides of the images must be multiples of 8"};
constexpr Failure NotForBlocks{47, 2, "PIM_DCT takes no other words than a direction and PIM_NORMALIZED"};
constexpr Failure NoDestination{6, 1, "a destination is missing"};
constexpr Failure NoSpectrum{45, 6, "a spectrum must be float or signed 32-bit, all its images alike"};
constexpr Failure NotNormalized{48, 7, "integer images need PIM_NORMALIZED"};
constexpr Failure NoFloats{48, 4, "magnitudes and phases take float images only"};
constexpr Failure MixedSources{48, 1, "both sources must have the same pixel type"};
constexpr Failure MixedDestinations{48, 2, "both destinations must have the same pixel type"};
constexpr Failure NothingToScale{6, 1, "PIM_DISPLAY_SCALE goes with the magnitudes of a forward transform"};
constexpr Failure HalfOfPolar{6, 1, "the way back takes both magnitudes and phases, or neither"};
constexpr Failure ImageMissing{6, 1, "magnitudes and angles take two sources and two destinations"};
constexpr Failure NoVectors{45, 4, "the sources must not be 1-bit images"};
constexpr Failure SomeFloats{94, 1, "either all images are float or none is"};
constexpr Failure TooNarrow{47, 6, "magnitudes take an image of 16 bits or more, angles one of 8"};
constexpr Failure OnlyForward{46, 3, "magnitudes and angles take no other word than PIM_FORWARD"};

// The order is that in which PimTransform adds its arguments. The first four also index
// Request::images, so a change here must be made in all three places.
enum Place : std::uint8_t { Source1, Source2, Destination1, Destination2, Type, Control }; // in the message

// The images of a call, null for one that isn't given, and its words.
struct Request {
    std::array<BufferObject *, 4> images;
    std::uint32_t type, control;

    BufferObject *operator[](Place place) const { return images[place]; }
    bool has(std::uint32_t word) const { return (control & word) != 0; }
    // The default counts as forward, and so does a word that holds both directions.
    bool forward() const { return has(PIM_FORWARD | PIM_DEFAULT); }
};

// Whether the sides of all images that are given fit.
template <class Images, class Fits>
bool everySide(const Images &images, Fits fits)
{
    // A missing image fits by definition; whether it may be missing is for other rules to say.
    return std::ranges::all_of(images, [=](const BufferObject *image) {
        return image == nullptr || (fits(image->sizeX()) && fits(image->sizeY()));
    });
}

// Whether the images that are given have the same type, and one that holds a spectrum.
bool canBeSpectrum(const BufferObject *a, const BufferObject *b)
{
    // At least one of the two must be given. In brokenFftRule the rules on destinations and
    // sources ensure that before this is called.
    const PixelType type = (a != nullptr ? a : b)->type();
    return (isFloat(type) || type == PixelType::S32) && (b == nullptr || b->type() == type);
}

// The first rule that the arguments break, or null.
const Failure *brokenFftRule(const Request &call)
{
    const BufferObject *const source1 = call[Source1], *const source2 = call[Source2];
    const BufferObject *const destination1 = call[Destination1], *const destination2 = call[Destination2];
    const bool forward = call.forward(), magnitude = call.has(PIM_MAGNITUDE), phase = call.has(PIM_PHASE);
    const auto isFloatOrMissing = [](const BufferObject *image) { return image == nullptr || isFloat(image->type()); };

    // The first destination may be missing in one case: a forward transform that yields the phase
    // alone, which goes to the second.
    if (destination1 == nullptr && !(destination2 != nullptr && forward && phase && !magnitude))
        return &NoDestination;
    // The counterpart: a forward transform may do without the second destination when it yields
    // magnitudes alone. On the way back the second destination is optional, as the result may be
    // real.
    if (destination2 == nullptr && forward && !(magnitude && !phase))
        return &NoDestination;
    // Stands before the general spectrum rule, which would let a pair of signed 32-bit images
    // through. Magnitudes and phases must be float.
    if (!forward && magnitude && phase &&
        (source2 == nullptr || !isFloat(source1->type()) || !isFloat(source2->type())))
        return &NoFloats;
    // The spectrum is on the destination side going forward and on the source side coming back,
    // where both of its images are required.
    if (forward ? !canBeSpectrum(destination1, destination2) : source2 == nullptr || !canBeSpectrum(source1, source2))
        return &NoSpectrum;

    // What isn't the spectrum.
    const BufferObject *const image1 = forward ? source1 : destination1;
    // The second image may be missing. The first one is there: source1 is always given, and on the
    // way back a missing destination1 has already been refused.
    const BufferObject *const image2 = forward ? source2 : destination2;
    const BufferObject *const spectrum = forward ? destination1 : source1;
    if (image2 != nullptr && image2->type() != image1->type())
        return forward ? &MixedSources : &MixedDestinations;
    // The spectrum is null here when only phases are wanted. The next rule then looks at the
    // second destination and demands float.
    if (spectrum != nullptr && !isFloat(spectrum->type()) && !call.has(PIM_NORMALIZED))
        return &NotNormalized;
    if ((magnitude || phase) && !(isFloatOrMissing(destination1) && isFloatOrMissing(destination2)))
        return &NoFloats;
    // A word that holds both directions is refused too, although it would count as forward
    // elsewhere.
    if (call.has(PIM_DISPLAY_SCALE) && (!magnitude || call.has(PIM_INVERSE)))
        return &NothingToScale;
    // Reached with both words or neither, the inverse is fine; with just one of them the vectors
    // can't be rebuilt.
    return !forward && magnitude != phase ? &HalfOfPolar : nullptr;
}

const Failure *brokenDctRule(const Request &call)
{
    const BufferObject *const source = call[Source1], *const destination = call[Destination1];
    // A side of 480 passes, one of 100 leaves 4 and fails. A missing destination slips through
    // here and is caught below, before its type is read.
    if (!everySide(std::array{source, destination}, [](std::int32_t size) { return size % 8 == 0; }))
        return &NoWholeBlocks;
    if (call.has(PIM_ALONG_ROWS | PIM_ALONG_COLUMNS | PIM_CENTRED | PIM_MAGNITUDE | PIM_PHASE))
        return &NotForBlocks;
    if (destination == nullptr)
        return &NoDestination;
    // Signed 16-bit on both sides is the one case without a spectrum type, and it needs
    // PIM_NORMALIZED. Otherwise only the side that holds the coefficients is tested.
    if (source->type() == PixelType::S16 && destination->type() == PixelType::S16)
        return call.has(PIM_NORMALIZED) ? nullptr : &NotNormalized;
    return canBeSpectrum(call.forward() ? destination : source, nullptr) ? nullptr : &NoSpectrum;
}

const Failure *brokenVectorRule(const Request &call)
{
    // For this kind the two sources are the components and the two destinations take magnitude and
    // angle. The first source isn't tested for null because the server half always has it.
    const auto &[x, y, magnitude, angle] = call.images;
    if (y == nullptr || magnitude == nullptr || angle == nullptr)
        return &ImageMissing;
    if (isBinary(x->type()) || isBinary(y->type()))
        return &NoVectors;
    if (x->type() != y->type())
        return &MixedSources;
    // Both sources have the same type by now, so comparing the first with each destination is
    // enough.
    if (isFloat(x->type()) != isFloat(magnitude->type()) || isFloat(x->type()) != isFloat(angle->type()))
        return &SomeFloats;
    if (depthOf(magnitude->type()) < 16 || isBinary(angle->type()))
        return &TooNarrow;
    // Compares the whole word instead of testing a bit, so PIM_FORWARD joined with anything else
    // is refused.
    return call.control == PIM_FORWARD || call.control == PIM_DEFAULT ? nullptr : &OnlyForward;
}

// The two kinds with rules of their own branch off before the test for powers of two: a cosine
// transform needs only multiples of 8, and vectors may have any size.
const Failure *brokenRule(const Request &call)
{
    if (!call.has(PIM_FORWARD | PIM_INVERSE | PIM_DEFAULT))
        return &NoDirection;
    if (call.type == PIM_DCT)
        return brokenDctRule(call);
    if (call.type == PIM_MAGNITUDE_AND_ANGLE)
        return brokenVectorRule(call);
    // 512 is a power of two and passes; 384 is 0.75 * 2^9 and fails. A side of 1 passes as well.
    if (!everySide(call.images, [](std::int32_t size) { return IsPowerOfTwo(size) == 1; }))
        return &NoPowersOfTwo;
    const bool isFft = call.type == PIM_FFT || call.type == PIM_FFT_SIGNED_PHASE || call.type == PIM_DEFAULT;
    return isFft ? brokenFftRule(call) : &NoSuchTransform;
}

// For other systems: something has no imaginary part.
constexpr std::uint32_t RealData = 0x40;

void transform(const Request &call)
{
    // One direction: forward, unless only the way back is asked for. Along rows and along columns means both.
    std::uint32_t control = call.control;
    if (call.forward() || !call.has(PIM_INVERSE))
        control = (control & ~PIM_INVERSE) | PIM_FORWARD;
    if (call.has(PIM_ALONG_ROWS) && call.has(PIM_ALONG_COLUMNS))
        control &= ~(PIM_ALONG_ROWS | PIM_ALONG_COLUMNS);

    const auto &[source1, source2, destination1, destination2] = call.images;
    // Set when either second image is missing, on whichever side it belongs. A cosine transform
    // called without second images gets it too.
    if (source2 == nullptr || destination2 == nullptr)
        control |= RealData;
    constexpr std::uint32_t WholeImageDct = 3; // not for callers: only without argument checks
    switch (call.type) {
    case PIM_DEFAULT:
    case PIM_FFT:
    case PIM_FFT_SIGNED_PHASE:
        // One destination is enough here. Both go on as pointers, since either may be null.
        if (destination1 == nullptr && destination2 == nullptr)
            throw NoDestination;
        return TransformFftOverPieces(destination1, destination2, *source1, source2, call.type == PIM_FFT_SIGNED_PHASE,
                                      control);
    case PIM_DCT:
    case WholeImageDct:
        if (destination1 == nullptr)
            throw NoDestination;
        return TransformDctOverPieces(*destination1, *source1, static_cast<std::int32_t>(call.type), control);
    case PIM_MAGNITUDE_AND_ANGLE:
        // All four images are turned into references below, so none may be null, even in an
        // unchecked call.
        if (source2 == nullptr || destination1 == nullptr || destination2 == nullptr)
            throw ImageMissing;
        return TransformMagnitudeAngleOverPieces(*destination1, *destination2, *source1, *source2, control);
    default: throw NoSuchTransform;
    }
}

} // namespace

void PimTransform(CoreIdentifier source1, CoreIdentifier source2, CoreIdentifier destination1,
                  CoreIdentifier destination2, uint32_t transform, uint32_t control)
{
    // The rules say which images are missing.
    CallMessage("PimTransform", 0x801603, PimTransformUnpack)
        .image(source1)
        .optionalImage(source2)
        .optionalImage(destination1)
        .optionalImage(destination2)
        .value(transform)
        .value(control)
        .run();
}

void PimTransformUnpack(CallObject *call)
{
    const ServedCall served(call);
    // The first source must exist, so its address is never null; the other three may be. The words
    // follow in the order of Request's members.
    const Request request{{&served.buffer(Source1), served.optionalBuffer(Source2), served.optionalBuffer(Destination1),
                           served.optionalBuffer(Destination2)},
                          served.word(Type),
                          served.word(Control)};
    // The rules see the control word as the caller gave it; transform clears up joined directions
    // only afterwards.
    if (served.checking())
        throwIf(brokenRule(request));
    transform(request);
}
