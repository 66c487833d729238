// The magnitude-and-angle transform: brings its images into the range in which gradients are combined, and back.
#include "filters/magnitude_angle.h"

#include "core/buffer_object.h"
#include "core/extremes.h"
#include "filters/gradient_vectors.h"

namespace pelx::pim {

namespace {

constexpr std::int32_t StripPixels = 32 * 1024; // so that all work stays in the processor's cache
constexpr std::int32_t FewestRows = 16;         // with fewer, gradients would be combined in another way

// By how many bits components must be shifted to the right to lie in -1024 .. 1024.
int shiftOf(const HostBuffer &components)
{
    int shift = 0;
    for (std::int32_t band = 0; components.depth() > 8 && band < components.bands; ++band) {
        const ValueRange range = rangeOf(components.band(band));
        while (std::floor(std::ldexp(range.lowest, -shift)) < -1024 ||
               std::floor(std::ldexp(range.highest, -shift)) > 1024)
            ++shift;
    }
    return shift;
}

void shiftRight(const HostBuffer &shifted, const HostBuffer &components, int shift)
{
    if (components.depth() <= 8 || isFloat(shifted.type))
        return copyPixels(shifted, components);
    visitPixelType(components.type, [&]<class T> {
        if constexpr (std::is_integral_v<T>)
            forEachPixel<std::int16_t>(
                shifted, [=](T value) { return static_cast<std::int16_t>(value >> shift); }, rowsOf<T>(components));
    });
}

// Brings magnitudes, which count sixteenths of what `shift` has left, to the scale of the images, and clamps them.
void bringHome(const HostBuffer &results, const HostBuffer &magnitudes, int shift)
{
    if (isFloat(magnitudes.type) || isBinary(results.type))
        return copyPixels(results, magnitudes, Conversion::Nearest);
    visitPixelType(results.type, [&]<class T> {
        const int left = std::max(shift - 4, 0), right = std::max(4 - shift, 0);
        if constexpr (std::is_integral_v<T>) {
            constexpr T most = std::numeric_limits<T>::max();
            const auto highest = static_cast<std::uint32_t>(most) >> left;
            const auto formula = [=](std::uint16_t magnitude) {
                const std::uint32_t value = magnitude >> right;
                return value > highest ? most : static_cast<T>(value << left);
            };
            forEachPixel<T>(results, formula, rowsOf<std::uint16_t>(magnitudes));
        } else {
            const T factor = std::ldexp(T{1}, shift - 4);
            const auto formula = [=](std::uint16_t magnitude) { return magnitude * factor; };
            forEachPixel<T>(results, formula, rowsOf<std::uint16_t>(magnitudes));
        }
    });
}

// Whether rows of a result, once written, spoil others of a source.
bool spoils(const HostBuffer &result, const HostBuffer &source)
{
    for (std::int32_t written = 0; written < result.bands; ++written)
        for (std::int32_t read = 0; read < source.bands; ++read)
            if (!samePixels(result.band(written), source.band(read)) &&
                overlap(result.band(written), source.band(read)))
                return true;
    return false;
}

} // namespace

void TransformMagnitudeAngleEntry(const HostBuffer &magnitude, const HostBuffer &angle, const HostBuffer &x,
                                  const HostBuffer &y)
{
    const bool together = x.bands == 3 && y.bands == 3 && magnitude.bands == 1 && angle.bands == 1;
    const std::int32_t bands = together ? 3 : std::min({x.bands, y.bands, magnitude.bands, angle.bands});
    const bool real = isFloat(x.type) || isFloat(y.type);
    const int shift = real ? 0 : std::max(shiftOf(x), shiftOf(y));

    // A strip of rows at a time, or all at once where results would spoil what is still to be read.
    const bool spoilt = spoils(magnitude, x) || spoils(magnitude, y) || spoils(angle, x) || spoils(angle, y);
    const std::int32_t rows = spoilt ? x.sizeY : std::max(StripPixels / x.sizeX, FewestRows);
    const std::int32_t most = std::min(rows + FewestRows, x.sizeY); // the last strip takes what would be too few
    const auto make = [&](PixelType type, std::int32_t count) {
        return BufferObject(*magnitude.system, count, x.sizeX, most, real ? PixelType::F32 : type);
    };
    const BufferObject allX = make(PixelType::S16, bands), allY = make(PixelType::S16, bands);
    const BufferObject magnitudes = make(PixelType::U16, 1), angles = make(PixelType::U8, 1);

    for (std::int32_t first = 0, count = 0; first < x.sizeY; first += count) {
        const std::int32_t left = x.sizeY - first;
        count = left < rows + FewestRows ? left : rows;
        const auto strip = [&](const HostBuffer &piece) { return piece.part(0, first, x.sizeX, count); };
        const auto work = [&](const HostBuffer &piece) { return piece.part(0, 0, x.sizeX, count); };
        for (std::int32_t band = 0; band < bands; ++band) {
            shiftRight(work(allX.band(band)), strip(x.band(band)), shift);
            shiftRight(work(allY.band(band)), strip(y.band(band)), shift);
        }
        for (std::int32_t band = 0; band < (together ? 1 : bands); ++band) {
            const HostBuffer dx = work(together ? allX.allBands() : allX.band(band));
            const HostBuffer dy = work(together ? allY.allBands() : allY.band(band));
            const HostBuffer lengths = work(magnitudes.band(0)), turns = work(angles.band(0));
            combineGradients({&lengths, &turns}, dx, dy, GradientUse::Transform);
            bringHome(strip(magnitude.band(band)), lengths, shift);
            copyPixels(strip(angle.band(band)), turns);
        }
    }
}

} // namespace pelx::pim
