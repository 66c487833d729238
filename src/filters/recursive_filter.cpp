// The operations of recursive filters, made of smoothed images and derivatives.
#include "filters/recursive_filter.h"

#include "core/pixel_loop.h"
#include "filters/filter_images.h"
#include "filters/gradient_vectors.h"
#include "filters/responses.h"
#include "filters/second_derivatives.h"

#include <algorithm>

namespace pelx::pim {

namespace {

// Turns an operation number into results: the number picks a row of a table, the row decides which
// smoothed images and derivatives go into temporary planes, and these are combined and stored.
// Both entry points differ only in the filter family they hand to runFilter. That reads the kernel
// buffer's settings, brings the source into a working type, lets compute fill one plane for each
// result band, and only then writes. The bit count of a row also picks the type of the planes and
// whether three bands are taken together.
struct Operation {
    enum Kind : std::uint8_t { Plain, MinusLaplacian, Sharpened, Magnitude, SquaredMagnitude };

    std::uint8_t code;
    Kind kind;
    Response response; // of plain ones
    bool absolute;
    std::int8_t bits; // that results have, with their sign
    bool isSigned;
};

// Codes without a row, such as 0x02, 0x04 and 0x08, are no operations. A bit count has to suit
// planeType as well as the results: 8 gives unsigned bytes, 15 unsigned words, 11 and 12 signed
// words.
constexpr Operation operations[] = {
    {0x00, Operation::Plain, Response::Smooth, false, 8, false},
    {0x01, Operation::MinusLaplacian, {}, false, 12, true},
    {0x03, Operation::Sharpened, {}, false, 8, false},
    {0x05, Operation::Plain, Response::Y, true, 11, false},
    {0x06, Operation::Plain, Response::X, true, 11, false},
    {0x07, Operation::Magnitude, {}, false, 15, false},
    {0x09, Operation::SquaredMagnitude, {}, false, 15, false},
    {0x0A, Operation::Plain, Response::X, false, 11, true},
    {0x0B, Operation::Plain, Response::Y, false, 11, true},
    {0x0C, Operation::Plain, Response::XX, false, 11, true},
    {0x0D, Operation::Plain, Response::YY, false, 11, true},
    {0x0E, Operation::Plain, Response::XY, false, 11, true},
};

const Operation *findOperation(std::int32_t operation)
{
    // The subtraction is unsigned, so numbers below the base wrap to large codes that match no
    // row: 0x8010000A gives 0x0A, but 0 gives 0x7FF00000. So runFilter has to put the setting in
    // place of 0 before it looks here.
    const std::uint32_t code = operation == DefaultMarker ? 0 : static_cast<std::uint32_t>(operation) - 0x80100000;
    const auto found = std::ranges::find(operations, code, &Operation::code);
    return found != std::end(operations) ? &*found : nullptr;
}

// --- Combined results ---

// The sum of both second derivatives, negative, or half of it taken from a smoothed image.
template <class Result, class Sum>
void takeLaplacian(const HostBuffer &plane, const HostBuffer &laplacian, bool sharpen)
{
    constexpr Conversion conversion = std::is_integral_v<Result> ? Conversion::Clamp : Conversion::Wrap;
    const auto taken = [=](Result smoothed, Sum sum) {
        // Without sharpening the plane's own pixels are read but not used, so it needs no content
        // yet. With it, the smoothed image must already be there.
        if (!sharpen)
            return toPixel<conversion, Result>(-sum);
        // The shift rounds down for negative sums, too: a smoothed 100 becomes 99 with a sum of 3,
        // and 102 with a sum of -3.
        if constexpr (std::is_integral_v<Result>)
            return toPixel<conversion, Result>(smoothed - (sum >> 1));
        else
            return smoothed - sum / 2;
    };
    forEachPixel<Result>(plane, taken, rowsOf<Result>(plane), rowsOf<Sum>(laplacian));
}

// Computes the results of an operation into a new plane, of all bands of the source. Returns how wide the frame is
// whose pixels have none; where derivatives have none, they are 0.
Margins compute(const HostBuffer &plane, const HostBuffer &source, const RecursiveFilter &filter,
                const Operation &operation)
{
    if (operation.kind == Operation::Plain) {
        const Margins frame = computeResponse(plane, source, filter, operation.response);
        return operation.response == Response::Smooth ? frame : Margins{};
    }

    // Derivatives need a sign, which a plane of unsigned bytes or words can't hold, so they get
    // images of their own. These have all bands of the source, as a magnitude may choose among
    // three.
    const PixelType type = isFloat(plane.type) ? PixelType::F32 : PixelType::S16;
    const BufferObject x(*plane.system, source.bands, plane.sizeX, plane.sizeY, type),
        y(*plane.system, source.bands, plane.sizeX, plane.sizeY, type);
    const bool first = operation.kind == Operation::Magnitude || operation.kind == Operation::SquaredMagnitude;
    for (std::int32_t band = 0; band < source.bands; ++band) {
        computeResponse(x.band(band), source.band(band), filter, first ? Response::X : Response::XX);
        computeResponse(y.band(band), source.band(band), filter, first ? Response::Y : Response::YY);
    }
    if (first) {
        combineGradients({&plane, nullptr, operation.kind == Operation::SquaredMagnitude}, x.allBands(), y.allBands(),
                         GradientUse::Filter);
        return {};
    }
    const bool sharpen = operation.kind == Operation::Sharpened;
    const Margins frame = sharpen ? computeResponse(plane, source, filter, Response::Smooth) : Margins{};
    // The sum replaces the XX derivatives in x, which nobody reads afterwards. Band 0 is enough,
    // because runFilter hands over more than one band for magnitudes only.
    combineSecondDerivatives({.laplacian = &x.band(0)}, x.band(0), y.band(0), nullptr);
    const auto take = isFloat(plane.type) ? takeLaplacian<float, float>
                      : sharpen           ? takeLaplacian<std::uint8_t, std::int16_t>
                                          : takeLaplacian<std::int16_t, std::int16_t>;
    take(plane, x.band(0), sharpen);
    return frame;
}

// The order matters little for integers, but floats come first: a float plane is needed whatever
// the bit count says.
PixelType planeType(const Operation &operation, bool floats)
{
    return floats                 ? PixelType::F32
           : operation.bits == 8  ? PixelType::U8
           : operation.bits == 15 ? PixelType::U16
                                  : PixelType::S16;
}

double smoothnessFrom(std::int32_t setting)
{
    // Settings out of range are moved to the nearest end, so 130 acts as 100. The marker must be
    // tested before that, or it would be clamped like a number.
    return setting == std::int32_t{DefaultMarker} ? 50 : std::clamp(setting, 0, 100);
}

void runFilter(FilterFamily family, const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
               std::int32_t code, std::int32_t smoothness)
{
    const KernelAttributes &settings = *kernel.kernelAttributes;
    const bool bySettings = code == 0;
    const Operation *const operation = findOperation(bySettings ? settings.operation : code);
    if (operation == nullptr)
        return; // refused by isFilterOperation before

    // Between signed images, smoothed values come back to where the source's were, also if none was negative.
    const bool floats = isFloat(source.type) || isFloat(result.type),
               aroundZero = operation->bits == 8 && isSigned(source.type) && isSigned(result.type);
    const WorkingSource working(source, floats ? PixelType::F32 : PixelType::U8, aroundZero);
    // Only a call with code 0 can lead to sampled weights. With an operation of its own a call
    // always recurses, though the absolute and factor settings below apply to it as well.
    const bool sampled = bySettings && settings.approximation == CORE_SAMPLED;
    const RecursiveFilter filter{family, smoothnessFrom(bySettings ? settings.smoothness : smoothness),
                                 sampled ? &kernel : nullptr, working(settings.overscanValue)};

    // Only a magnitude takes three bands together. All is computed before the first pixel is written.
    const bool together = operation->bits == 15 && source.bands == 3 && result.bands == 1;
    // With three source bands and one result band there is a single plane, and compute gets all
    // three bands for it. Otherwise band k of the source goes to plane k.
    const BufferObject planes(*result.system, std::min(source.bands, result.bands), result.sizeX, result.sizeY,
                              planeType(*operation, floats));
    Margins frame;
    for (std::int32_t band = 0; band < planes.bands(); ++band)
        frame = compute(planes.band(band), together ? working.allBands() : working.allBands().band(band), filter,
                        *operation);

    const ResultForm form{operation->bits, operation->isSigned,
                          operation->absolute || settings.absolute == CORE_ON, settings.factor};
    // Pixels in the frame aren't stored, so the result keeps what it had there. A width of 10 with
    // margins of 2 on both sides leaves 6 columns; if the frame covers the image, nothing is
    // written.
    const std::int32_t sizeX = result.sizeX - frame.across(), sizeY = result.sizeY - frame.down();
    for (std::int32_t band = 0; band < planes.bands() && sizeX > 0 && sizeY > 0; ++band)
        storeResults(result.band(band).part(frame.left, frame.top, sizeX, sizeY),
                     planes.band(band).part(frame.left, frame.top, sizeX, sizeY), form);
}

} // namespace

bool isFilterOperation(std::int32_t operation) { return findOperation(operation) != nullptr; }

void ShenFilterEntry(const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
                     std::int32_t operation, std::int32_t smoothness)
{
    runFilter(FilterFamily::FirstOrder, result, source, kernel, operation, smoothness);
}

void DericheFilterEntry(const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
                        std::int32_t operation, std::int32_t smoothness)
{
    runFilter(FilterFamily::SecondOrder, result, source, kernel, operation, smoothness);
}

} // namespace pelx::pim
