// What recursive filters do around their passes: the source comes as 8 bits or floats, the result goes into a
// destination of any type, whose range it fills.
#include "filters/recursive_filter.h"

#include "core/buffer_object.h"
#include "core/extremes.h"
#include "filters/responses.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace pelx::pim {

namespace {

struct Operation {
    enum Kind : std::uint8_t { Plain, MinusLaplacian, Sharpened };

    std::uint8_t code;
    Kind kind;
    Response response; // of plain ones
    bool absolute;
    std::int8_t bits; // that results have, with their sign
    bool isSigned;
};

constexpr Operation operations[] = {
    {0x00, Operation::Plain, Response::Smooth, false, 8, false},
    {0x01, Operation::MinusLaplacian, {}, false, 12, true},
    {0x03, Operation::Sharpened, {}, false, 8, false},
    {0x05, Operation::Plain, Response::Y, true, 11, false},
    {0x06, Operation::Plain, Response::X, true, 11, false},
    {0x0A, Operation::Plain, Response::X, false, 11, true},
    {0x0B, Operation::Plain, Response::Y, false, 11, true},
    {0x0C, Operation::Plain, Response::XX, false, 11, true},
    {0x0D, Operation::Plain, Response::YY, false, 11, true},
    {0x0E, Operation::Plain, Response::XY, false, 11, true},
};

const Operation *findOperation(std::int32_t operation)
{
    const std::uint32_t code = operation == DefaultMarker ? 0 : static_cast<std::uint32_t>(operation) - 0x80100000;
    const auto found = std::ranges::find(operations, code, &Operation::code);
    return found != std::end(operations) ? &*found : nullptr;
}

// --- The source ---

// Its pixels times 2^-right, plus an offset: 0 to 255, if they don't come as they are.
struct WorkingForm {
    int right = 0;
    std::int32_t offset = 0;
};

// The bits of a value without its fraction, those of negative ones with their sign.
int bitsOf(double value)
{
    if (std::isinf(value))
        return 128;
    const double whole = std::trunc(value);
    if (whole == 0)
        return value < 0;
    int bits = 0;
    const double fraction = std::frexp(std::abs(whole), &bits);
    return whole < 0 && fraction > 0.5 ? bits + 1 : bits; // -128 has 8 bits, like 127 and its sign
}

WorkingForm workingForm(ValueRange range)
{
    const bool negative = range.lowest < 0;
    const bool fits = negative ? range.lowest >= -128 && range.highest <= 127 : range.highest <= 255;
    return {fits ? 0 : std::max(bitsOf(range.lowest), bitsOf(range.highest) + negative) - 8, negative ? 128 : 0};
}

// A source as the passes read it, with memory of its own where its pixels had to change.
class WorkingSource {
public:
    WorkingSource(const HostBuffer &source, PixelType type, bool aroundZero) : pixels_(source)
    {
        WorkingForm form;
        if (!isBinary(source.type) && source.type != PixelType::U8) {
            constexpr double infinity = std::numeric_limits<double>::infinity();
            ValueRange range{infinity, -infinity};
            for (std::int32_t band = 0; band < source.bands; ++band) {
                const ValueRange own = rangeOf(source.band(band));
                range = {std::min(range.lowest, own.lowest), std::max(range.highest, own.highest)};
            }
            form = workingForm({aroundZero ? std::min(range.lowest, -1.0) : range.lowest, range.highest});
        }
        if (source.type == type && form.right == 0 && form.offset == 0)
            return;
        memory_.emplace(*source.system, source.bands, source.sizeX, source.sizeY, type);
        pixels_ = memory_->allBands();
        for (std::int32_t band = 0; band < source.bands; ++band)
            bring(pixels_.band(band), source.band(band), form);
    }

    HostBuffer band(std::int32_t index) const { return pixels_.band(index); }

private:
    static void bring(const HostBuffer &to, const HostBuffer &from, const WorkingForm &form)
    {
        if (isBinary(from.type)) {
            copyPixels(to, from, Conversion::Truth); // 255 in 8 bits
            if (isFloat(to.type))
                forEachPixel<float>(
                    to, [](float pixel) { return 255 * pixel; }, rowsOf<float>(to));
            return;
        }
        visitPixelType(from.type, [&]<class T> {
            if (isFloat(to.type)) {
                const auto scale = std::ldexp(1.0F, -form.right), offset = static_cast<float>(form.offset);
                forEachPixel<float>(
                    to, [=](T pixel) { return static_cast<float>(pixel) * scale + offset; }, rowsOf<T>(from));
            } else if constexpr (std::is_integral_v<T>) {
                forEachPixel<std::uint8_t>(
                    to, [=](T pixel) { return static_cast<std::uint8_t>((pixel >> form.right) + form.offset); },
                    rowsOf<T>(from));
            }
        });
    }

    HostBuffer pixels_;
    std::optional<BufferObject> memory_;
};

// --- The result ---

// Calls the visitor with the type of a work plane's pixels.
template <class Visitor>
void visitPlane(const HostBuffer &plane, const Visitor &visitor)
{
    switch (plane.type) {
    case PixelType::U8: return visitor.template operator()<std::uint8_t>();
    case PixelType::U16: return visitor.template operator()<std::uint16_t>();
    case PixelType::S16: return visitor.template operator()<std::int16_t>();
    default: return visitor.template operator()<float>();
    }
}

// Holds a result that was shifted up to the depth of such pixels.
template <class Pixel>
using Wide = std::conditional_t<sizeof(Pixel) == 4, std::int64_t, std::int32_t>;

// Aligns the highest bit of a result with that of the destination.
void storeResult(const HostBuffer &destination, const HostBuffer &plane, const Operation &operation, bool absolute)
{
    const int depth = destination.depth(), right = std::max(operation.bits - depth, 0),
              left = std::max(depth - operation.bits, 0);
    const std::int32_t middle = 1 << (std::min<int>(operation.bits, depth) - 1);
    const std::int32_t offset = operation.isSigned == isSigned(destination.type) ? 0
                                : operation.isSigned                             ? middle
                                                                                 : -middle;
    visitPlane(plane, [&]<class Result> {
        const auto results = rowsOf<Result>(plane);
        const auto magnitudeIf = [absolute](auto value) { return absolute && value < 0 ? -value : value; };
        if constexpr (std::is_floating_point_v<Result>) {
            if (isFloat(destination.type)) {
                const float scale = std::ldexp(1.0F, 16 - operation.bits);
                return forEachPixel<float>(
                    destination, [=](float result) { return magnitudeIf(result) * scale; }, results);
            }
            const float down = std::ldexp(1.0F, -right), up = std::ldexp(1.0F, left);
            visitPixelType(destination.type, [&]<class Pixel> {
                if constexpr (std::is_integral_v<Pixel>)
                    forEachPixel<Pixel>(
                        destination,
                        [=](float result) {
                            const float aligned = magnitudeIf(result) * down + static_cast<float>(offset);
                            return toPixel<Conversion::Nearest, Pixel>(
                                std::trunc((offset != 0 ? std::trunc(aligned) : aligned) * up));
                        },
                        results);
            });
        } else {
            visitPixelType(destination.type, [&]<class Pixel> {
                if constexpr (std::is_integral_v<Pixel>)
                    forEachPixel<Pixel>(
                        destination,
                        [=](Wide<Pixel> result) {
                            return toPixel<Conversion::Clamp, Pixel>(((magnitudeIf(result) >> right) + offset) << left);
                        },
                        results);
            });
        }
    });
}

// A 1-bit destination, unpacked: whether a result is in the upper half of its range, or above 0.
void storeBits(const HostBuffer &destination, const HostBuffer &plane, const Operation &operation, bool absolute)
{
    const bool aboveZero = isSigned(plane.type) || isFloat(plane.type);
    const std::int32_t threshold = aboveZero ? 0 : 1 << (operation.bits - 1);
    visitPlane(plane, [&]<class Result> {
        forEachPixel<std::uint8_t>(
            destination, [=](Result result) { return result > threshold || (absolute && result < -threshold) ? 1 : 0; },
            rowsOf<Result>(plane));
    });
}

// Results are divided by the kernel's factor last.
void divide(const HostBuffer &destination, std::int32_t factor)
{
    if (factor == 1)
        return;
    if (factor == 0)
        return fillPixels(destination, 0);
    const bool shifts = std::has_single_bit(static_cast<std::uint32_t>(factor)) && factor > 0;
    const int shift = std::countr_zero(static_cast<std::uint32_t>(factor));
    visitPixelType(destination.type, [&]<class Pixel> {
        const auto divided = [=](Pixel pixel) {
            if constexpr (std::is_floating_point_v<Pixel>)
                return pixel / static_cast<float>(factor);
            else
                return toPixel<Conversion::Clamp, Pixel>(shifts ? std::int64_t{pixel} >> shift
                                                                : pixel / std::int64_t{factor});
        };
        forEachPixel<Pixel>(destination, divided, rowsOf<Pixel>(destination));
    });
}

// --- All of it ---

// Computes the results of one band into a work plane.
void compute(const HostBuffer &plane, const HostBuffer &source, const RecursiveFilter &filter,
             const Operation &operation)
{
    if (operation.kind == Operation::Plain)
        return computeResponse(plane, source, filter, operation.response);

    // The Laplacian is the sum of both second derivatives.
    const PixelType type = isFloat(plane.type) ? PixelType::F32 : PixelType::S16;
    const WorkPiece xx = makeWorkPiece(*plane.system, plane.sizeX, plane.sizeY, type),
                    yy = makeWorkPiece(*plane.system, plane.sizeX, plane.sizeY, type);
    computeResponse(xx.piece, source, filter, Response::XX);
    computeResponse(yy.piece, source, filter, Response::YY);
    if (operation.kind == Operation::Sharpened)
        computeResponse(plane, source, filter, Response::Smooth);
    if (isFloat(plane.type)) {
        const auto x = rowsOf<float>(xx.piece), y = rowsOf<float>(yy.piece);
        if (operation.kind == Operation::Sharpened)
            forEachPixel<float>(
                plane, [](float smoothed, float a, float b) { return smoothed - (a + b) / 2; }, rowsOf<float>(plane), x,
                y);
        else
            forEachPixel<float>(
                plane, [](float a, float b) { return -(a + b); }, x, y);
    } else {
        const auto x = rowsOf<std::int16_t>(xx.piece), y = rowsOf<std::int16_t>(yy.piece);
        if (operation.kind == Operation::Sharpened)
            forEachPixel<std::uint8_t>(
                plane,
                [](std::uint8_t smoothed, std::int16_t a, std::int16_t b) {
                    return toPixel<Conversion::Clamp, std::uint8_t>(smoothed - ((a + b) >> 1));
                },
                rowsOf<std::uint8_t>(plane), x, y);
        else
            forEachPixel<std::int16_t>(
                plane, [](std::int16_t a, std::int16_t b) { return static_cast<std::int16_t>(-(a + b)); }, x, y);
    }
}

PixelType planeType(const Operation &operation, bool floats)
{
    return floats ? PixelType::F32 : operation.bits == 8 ? PixelType::U8 : PixelType::S16;
}

void runFilter(FilterFamily family, const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
               std::int32_t code, std::int32_t smoothness)
{
    const KernelAttributes &settings = *kernel.kernelAttributes;
    const Operation *const operation = findOperation(code);
    if (operation == nullptr)
        return;
    const bool floats = isFloat(source.type) || isFloat(result.type);
    // Between signed images, smoothed values are brought back to where the source's were, whether any was negative or
    // not.
    const bool aroundZero = operation->bits == 8 && isSigned(source.type) && isSigned(result.type);
    const WorkingSource working(source, floats ? PixelType::F32 : PixelType::U8, aroundZero);
    const RecursiveFilter filter{family, smoothness == DefaultMarker ? 50.0 : std::clamp(smoothness, 0, 100)};

    // Everything is computed before the first pixel is written.
    SystemObject &system = *result.system;
    const std::int32_t bands = std::min(source.bands, result.bands);
    const BufferObject planes(system, bands, result.sizeX, result.sizeY, planeType(*operation, floats));
    const BufferObject bits(system, 1, isBinary(result.type) ? result.sizeX : 1, result.sizeY, PixelType::U8);
    for (std::int32_t band = 0; band < bands; ++band)
        compute(planes.band(band), working.band(band), filter, *operation);

    const bool absolute = operation->absolute || settings.absolute == SentinelEnable;
    for (std::int32_t band = 0; band < bands; ++band) {
        const HostBuffer to = result.band(band);
        if (isBinary(to.type)) {
            storeBits(bits.band(0), planes.band(band), *operation, absolute);
            divide(bits.band(0), settings.factor);
            copyPixels(to, bits.band(0));
        } else {
            storeResult(to, planes.band(band), *operation, absolute);
            divide(to, settings.factor);
        }
    }
}

} // namespace

bool isFilterOperation(std::int32_t operation) { return findOperation(operation) != nullptr; }

void ShenFilterEntry(const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
                     std::int32_t operation, std::int32_t smoothness, std::int32_t)
{
    runFilter(FilterFamily::FirstOrder, result, source, kernel, operation, smoothness);
}

void DericheFilterEntry(const HostBuffer &result, const HostBuffer &source, const HostBuffer &kernel,
                        std::int32_t operation, std::int32_t smoothness, std::int32_t)
{
    runFilter(FilterFamily::SecondOrder, result, source, kernel, operation, smoothness);
}

} // namespace pelx::pim
