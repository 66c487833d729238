// Rotations by quarter turns. Values are computed where they lie in the source, a strip of its rows at a time, and then
// turned into the destination: that way one loop serves all angles.
#include "geometry/right_angle_rotation.h"

#include "core/buffer_object.h"
#include "core/turned_pixels.h"
#include "geometry/nearly_whole.h"
#include "geometry/sampling.h"

#include <algorithm>
#include <cmath>

namespace pelx::pim {

namespace {

constexpr std::int32_t StripHeight = 64;

// What an axis of the source has in common with that of the destination along which it runs.
struct SharedAxis {
    std::int32_t source = 0, destination = 0, size = 0; // where the shared pixels begin, and how many there are
    double offset = 0; // where a destination pixel lies from the middle of the source pixel that it is nearest to

    // Forwards the destination's pixel i comes from start + i, else from start - i.
    SharedAxis(double start, bool forwards, std::int32_t sourceSize, std::int32_t destinationSize)
    {
        const double whole = std::floor(start + 0.5);
        const double first = std::max(0.0, forwards ? -whole : whole - (sourceSize - 1));
        const double end = std::min<double>(destinationSize, forwards ? sourceSize - whole : whole + 1);
        if (!(first < end))
            return;
        destination = static_cast<std::int32_t>(first);
        size = static_cast<std::int32_t>(end - first);
        source = static_cast<std::int32_t>(forwards ? whole + first : whole - (end - 1));
        offset = start - whole;
    }
};

// Both pieces have one type.
template <class T>
void turnInto(const HostBuffer &to, const HostBuffer &from, int quarters)
{
    // Rows may be walked from the last one up.
    const auto upsideDown = [](HostBuffer piece) {
        piece.address += (piece.sizeY - 1) * piece.pitchBytes;
        piece.pitchBytes = -piece.pitchBytes;
        return piece;
    };
    if (quarters != 2) {
        // A few rows of the destination at a time: more of them may not fit the cache at once.
        constexpr std::int32_t rows = 64;
        const HostBuffer turned = quarters == 1 ? upsideDown(to) : to, pixels = quarters == 1 ? from : upsideDown(from);
        for (std::int32_t x = 0; x < from.sizeX; x += rows) {
            const std::int32_t count = std::min(from.sizeX - x, rows);
            turn<T>(turned.part(0, x, to.sizeX, count), pixels.part(x, 0, count, from.sizeY));
        }
    } else
        for (std::int32_t y = 0; y < to.sizeY; ++y) {
            const T *const row = rowsOf<T>(upsideDown(from)).row(y);
            std::reverse_copy(row, row + from.sizeX, rowsOf<T>(to).row(y));
        }
}

// Whether pixels must be turned before they are converted.
bool takesTwoSteps(PixelType to, PixelType from, int quarters)
{
    return quarters != 0 && (depthOf(to) != depthOf(from) || isFloat(to) != isFloat(from));
}

// `between` has room for what takes two steps.
void place(const HostBuffer &to, const HostBuffer &from, int quarters, Conversion conversion, const HostBuffer &between)
{
    if (quarters == 0)
        return copyPixels(to, from, conversion);
    const bool twoSteps = takesTwoSteps(to.type, from.type, quarters);
    const HostBuffer turned = twoSteps ? between.part(0, 0, to.sizeX, to.sizeY) : to;
    visitPixelBits(turned.type, [&]<class T> { turnInto<T>(turned, from, quarters); });
    if (twoSteps)
        copyPixels(to, turned, conversion);
}

// Between two pixels of an axis: the first of them, seen from the nearest one, and how much the second one counts.
struct Between {
    explicit Between(double offset) : before(offset < 0 && 1 + offset < 1), fraction(before ? 1 + offset : offset)
    {
        if (fraction < 0)
            fraction = 0; // nearer to the pixel than numbers below 1 can tell
    }

    std::int32_t before;
    double fraction;
};

// Interpolates the pixels of a strip between those of the source, whose weights are the same everywhere. `x` and `y`
// tell where the strip lies in the source; pixels without four neighbours stay.
template <class T>
void interpolate(const HostBuffer &strip, const HostBuffer &source, std::int32_t x, std::int32_t y,
                 const Between &across, const Between &down)
{
    // The four weights are rounded on their own, and their sum may pass 1. 16-bit sums pass 32 bits.
    using Weight =
        std::conditional_t<sizeof(T) == 4, double, std::conditional_t<sizeof(T) == 2, std::int64_t, std::int32_t>>;
    const auto weight = [](double share) {
        return sizeof(T) == 4 ? static_cast<Weight>(share) : static_cast<Weight>(share * 65536 + 0.5);
    };
    const double right = across.fraction, bottom = down.fraction;
    const Weight topLeft = weight((1 - bottom) * (1 - right)), topRight = weight((1 - bottom) * right);
    const Weight bottomLeft = weight((1 - right) * bottom), bottomRight = weight(bottom * right);

    const std::int32_t first = std::max(0, across.before - x);
    const std::int32_t end = std::min(strip.sizeX, source.sizeX - 1 + across.before - x);
    for (std::int32_t row = 0; row < strip.sizeY; ++row) {
        const std::int32_t above = y + row - down.before;
        if (above < 0 || above + 1 >= source.sizeY)
            continue;
        T *const results = rowsOf<T>(strip).row(row);
        const T *const top = rowsOf<T>(source).row(above) + x - across.before;
        const T *const low = rowsOf<T>(source).row(above + 1) + x - across.before;
        VECTORISE
        for (std::int32_t i = first; i < end; ++i) {
            const Weight sum =
                topLeft * top[i] + topRight * top[i + 1] + bottomLeft * low[i] + bottomRight * low[i + 1];
            if constexpr (std::is_floating_point_v<T>)
                results[i] = static_cast<T>(sum);
            else if constexpr (sizeof(T) == 4)
                results[i] = static_cast<T>(static_cast<std::int64_t>(sum + (sum < 0 ? -0.5 : 0.5)));
            else
                results[i] = toPixel<Conversion::Clamp, T>((sum + 32768) >> 16);
        }
    }
}

// The pixels of a strip, in a type that holds them.
void sampleStrip(const HostBuffer &strip, const Sampler &sampler, double x, double y)
{
    std::array<double, SamplesAtOnce> columns, rows;
    for (std::int32_t row = 0; row < strip.sizeY; ++row)
        for (std::int32_t first = 0; first < strip.sizeX; first += SamplesAtOnce) {
            const std::int32_t count = std::min(strip.sizeX - first, SamplesAtOnce);
            for (std::int32_t i = 0; i < count; ++i)
                columns[static_cast<std::size_t>(i)] = x + (first + i);
            rows.fill(y + row);
            sampler.bicubic(strip.part(first, row, count, 1), RealPositions{columns.data(), rows.data(), 0x1p-53});
        }
}

} // namespace

void rotateByQuarters(const HostBuffer &destination, const HostBuffer &source, int quarters, double x, double y,
                      std::int32_t interpolationMode)
{
    Interpolation interpolation = interpolationOf(interpolationMode);
    if (isNearlyWhole(x, 8) && isNearlyWhole(y, 8))
        interpolation = Interpolation::Nearest;

    const bool upright = quarters % 2 == 0;
    const SharedAxis columns(x, quarters == 0 || quarters == 3, source.sizeX,
                             upright ? destination.sizeX : destination.sizeY);
    const SharedAxis rows(y, quarters < 2, source.sizeY, upright ? destination.sizeY : destination.sizeX);
    const bool integer = !isFloat(source.type);
    const PixelType type = interpolation == Interpolation::Bicubic ? unpackedOf(destination.type) : source.type;
    const Conversion conversion = interpolation == Interpolation::Bicubic ? Conversion::Clamp
                                  : integer                               ? Conversion::Wrap
                                                                          : Conversion::Nearest;
    const Between across(columns.offset), down(rows.offset);
    const Sampler sampler(source, Undefined::BecomesLargest);
    const std::int32_t highest = std::min(StripHeight, rows.size);
    WorkPiece memory, between;
    if (interpolation != Interpolation::Nearest)
        memory = makeWorkPiece(*destination.system, columns.size, highest, type);
    if (takesTwoSteps(destination.type, type, quarters))
        between = makeWorkPiece(*destination.system, upright ? columns.size : highest, upright ? highest : columns.size,
                                type, Contents::Anything);
    if ((interpolationMode & PIM_CLEAR_OUTSIDE) != 0)
        fillPixels(destination, 0);
    if (interpolation == Interpolation::None || columns.size == 0)
        return;

    for (std::int32_t first = 0; first < rows.size; first += StripHeight) {
        const std::int32_t height = std::min(StripHeight, rows.size - first), top = rows.source + first;
        const HostBuffer pixels = source.part(columns.source, top, columns.size, height);
        HostBuffer strip = pixels;
        if (interpolation != Interpolation::Nearest)
            strip = memory.piece.part(0, 0, columns.size, height);
        if (interpolation == Interpolation::Bilinear) {
            copyPixels(strip, pixels);
            visitPixelType(source.type,
                           [&]<class T> { interpolate<T>(strip, source, columns.source, top, across, down); });
        } else if (interpolation == Interpolation::Bicubic) {
            // An offset of a half must not be rounded up to the next pixel.
            sampleStrip(strip, sampler, columns.source + std::min(columns.offset, 0.499999),
                        top + std::min(rows.offset, 0.499999));
        }
        // Along the destination the strips follow each other, or come from its end.
        const std::int32_t place1 = rows.destination + (quarters < 2 ? first : rows.size - first - height);
        const HostBuffer to = upright ? destination.part(columns.destination, place1, columns.size, height)
                                      : destination.part(place1, columns.destination, height, columns.size);
        place(to, strip, quarters, conversion, between.piece);
    }
}

} // namespace pelx::pim
