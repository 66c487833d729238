// The Fourier transform of images, in four steps: into two planes of floats, the transform, the form in which a
// spectrum is wanted, and into the results.
#include "transform/fourier.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "core/processor_tier.h"
#include "pelxim/pelxim.h"
#include "transform/spectrum.h"

#include <bit>
#include <optional>

namespace pelx::pim {

namespace {

constexpr Failure NoPowersOfTwo{44, 9, "both sides of the images' common area must be powers of two"};

struct WorkPlanes {
    // Wider than the image, so that rows don't lie a power of two apart and compete for the same places in the cache.
    WorkPlanes(SystemObject &system, std::int32_t sizeX, std::int32_t sizeY)
        : re(makeWorkPiece(system, sizeX + 16, sizeY, PixelType::F32)),
          im(makeWorkPiece(system, sizeX + 16, sizeY, PixelType::F32)), planes{re.piece.part(0, 0, sizeX, sizeY),
                                                                               im.piece.part(0, 0, sizeX, sizeY)}
    {
    }

    WorkPiece re, im;
    ComplexPlanes planes;
};

// What a control word asks for, with images of that size.
struct Request {
    Request(std::int32_t control, std::int32_t sizeX, std::int32_t sizeY)
        : word(static_cast<std::uint32_t>(control)), forward(has(PIM_FORWARD)), alongRows(!has(PIM_ALONG_COLUMNS)),
          alongColumns(!has(PIM_ALONG_ROWS))
    {
        // One row or column that is transformed in both directions stays as it is: stored spectra rely on it.
        const bool centred = has(PIM_CENTRED) && !(alongRows && alongColumns && std::min(sizeX, sizeY) == 1);
        const auto beforeMiddle = [](std::int32_t size) { return size > 2 ? size / 2 - 1 : 0; };
        centreX = centred && alongRows ? beforeMiddle(sizeX) : 0;
        centreY = centred && alongColumns ? beforeMiddle(sizeY) : 0;
    }

    bool has(std::uint32_t bits) const { return (word & bits) != 0; }

    std::uint32_t word;
    bool forward, alongRows, alongColumns;
    std::int32_t centreX, centreY; // where frequency 0 lies in the image of a spectrum
};

// Calls copy(part of the plane, part of the image) for all that stays together when element (0, 0) of the plane lies at
// (x, y) in the image, and what leaves it on one side comes back on the other.
template <class Copy>
void forEachPart(const HostBuffer &plane, const HostBuffer &image, std::int32_t x, std::int32_t y, Copy copy)
{
    const std::int32_t right = plane.sizeX - x, bottom = plane.sizeY - y;
    const auto part = [&](std::int32_t planeX, std::int32_t planeY, std::int32_t sizeX, std::int32_t sizeY) {
        if (sizeX > 0 && sizeY > 0)
            copy(plane.part(planeX, planeY, sizeX, sizeY),
                 image.part(planeX == 0 ? x : 0, planeY == 0 ? y : 0, sizeX, sizeY));
    };
    part(0, 0, right, bottom);
    part(right, 0, x, bottom);
    part(0, bottom, right, y);
    part(right, bottom, x, y);
}

// Both directions, each a sweep that also turns the image: in the end it lies as before.
void transform(const ComplexPlanes &planes, const ComplexPlanes &turned, const Request &request, float scale)
{
    std::optional<LineTransform> columns, rows;
    if (request.alongColumns)
        columns.emplace(planes.re.sizeY);
    if (request.alongRows)
        rows.emplace(planes.re.sizeX);
    columnsToRows(turned, planes, columns ? &*columns : nullptr, scale);
    columnsToRows(planes, turned, rows ? &*rows : nullptr, 1);
}

} // namespace

void requireFourierSides(const HostBuffer &image)
{
    if (!std::has_single_bit(static_cast<std::uint32_t>(image.sizeX)) ||
        !std::has_single_bit(static_cast<std::uint32_t>(image.sizeY)))
        throw NoPowersOfTwo;
}

void DispatchFft(const HostBuffer *re, const HostBuffer *im, const HostBuffer &sourceRe, const HostBuffer *sourceIm,
                 std::int32_t control)
{
    requireFourierSides(sourceRe);
    const std::int32_t sizeX = sourceRe.sizeX, sizeY = sourceRe.sizeY;
    const HostBuffer &result = re != nullptr ? *re : *im;
    const Request request(control, sizeX, sizeY);
    const bool forward = request.forward;
    const WorkPlanes work(*result.system, sizeX, sizeY), turned(*result.system, sizeY, sizeX);
    const ComplexPlanes &planes = work.planes;

    const auto load = [&](const HostBuffer &plane, const HostBuffer &source) {
        forEachPart(plane, source, forward ? 0 : request.centreX, forward ? 0 : request.centreY,
                    [](const HostBuffer &to, const HostBuffer &from) { copyPixels(to, from); });
    };
    load(planes.re, sourceRe);
    if (sourceIm != nullptr)
        load(planes.im, *sourceIm);
    if (!forward && request.has(PIM_MAGNITUDE) && request.has(PIM_PHASE))
        fromPolar(planes);

    // All factors are powers of two: one product is as exact as several.
    float scale = forward ? static_cast<float>(1 << fractionBits(sourceRe, result))
                          : 1 / static_cast<float>(1 << fractionBits(result, sourceRe));
    if (forward == request.has(PIM_NORMALIZED))
        scale /= (request.alongRows ? static_cast<float>(sizeX) : 1) *
                 (request.alongColumns ? static_cast<float>(sizeY) : 1);
    if (forward)
        transform(planes, turned.planes, request, scale);
    else
        transform(planes.exchanged(), turned.planes.exchanged(), request, scale);

    if (forward)
        toPolar(planes, request.has(PIM_MAGNITUDE), request.has(PIM_PHASE),
                request.has(PhasesFromMinus90) ? PhaseRange::FromMinus90 : PhaseRange::Signed);
    if (forward && request.has(PIM_DISPLAY_SCALE))
        scaleForDisplay(planes.re);

    const auto store = [&](const HostBuffer &plane, const HostBuffer *destination) {
        if (destination != nullptr)
            forEachPart(
                plane, *destination, forward ? request.centreX : 0, forward ? request.centreY : 0,
                [](const HostBuffer &from, const HostBuffer &to) { copyPixels(to, from, Conversion::Nearest); });
    };
    store(planes.re, re);
    store(planes.im, im);
    const HostBuffer *const sources[] = {&sourceRe};
    recordTier(sizeX >= 16 && sizeY >= 8 && CanUseSse(result, sources) ? Tier::Extended : Tier::Plain);
}

} // namespace pelx::pim
