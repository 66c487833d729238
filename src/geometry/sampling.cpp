// From positions to pixels. Each step is a loop of its own over the run, which the compiler vectorises: all in one take
// almost three times as long.
#include "geometry/sampling.h"

#include "core/pixel_loop.h"
#include "geometry/pixel_sampling.h"

#include <array>
#include <cstring>

namespace pelx::pim {

namespace {

template <class T>
using Values = std::array<T, RunLength>;

// The first and last column and row that may be read.
struct Area {
    explicit Area(const HostBuffer &source)
        : left(-source.around.left), top(-source.around.top), right(source.sizeX + source.around.right - 1),
          bottom(source.sizeY + source.around.bottom - 1)
    {
    }

    std::int32_t left, top, right, bottom;
};

// Whole columns and rows, and which of them lie in an area.
struct Places {
    Values<std::int32_t> x, y;
    Values<bool> inside;
    bool allInside;

    // Those outside are remembered, and moved into the area, so that the loops need no exceptions.
    void keepInside(std::int32_t count, const Area &area)
    {
        // Unsigned, since differences may wrap around; the top bit of either then still tells.
        const auto isOutside = [](std::int32_t value, std::int32_t first, std::int32_t last) {
            const auto bits = static_cast<std::uint32_t>(value);
            return (bits - static_cast<std::uint32_t>(first)) | (static_cast<std::uint32_t>(last) - bits);
        };
        std::uint32_t outside = 0;
        for (std::int32_t i = 0; i < count; ++i)
            outside |= isOutside(x[i], area.left, area.right) | isOutside(y[i], area.top, area.bottom);
        allInside = static_cast<std::int32_t>(outside) >= 0;
        if (allInside)
            return;
        for (std::int32_t i = 0; i < count; ++i) {
            inside[i] = x[i] >= area.left && x[i] <= area.right && y[i] >= area.top && y[i] <= area.bottom;
            x[i] = inside[i] ? x[i] : area.left;
            y[i] = inside[i] ? y[i] : area.top;
        }
    }
};

template <class T>
const T *pixelAt(const HostBuffer &source, std::ptrdiff_t x, std::ptrdiff_t y)
{
    return reinterpret_cast<const T *>(source.address + y * source.pitchBytes) + x;
}

// What stands at those places, as T: a pixel, or two neighbours at once; with several values that in the rows below,
// too.
template <class Pixel, class... T>
void fetch(const HostBuffer &source, const Places &places, std::int32_t count, Values<T> &...values)
{
    Values<std::ptrdiff_t> offsets;
    const std::ptrdiff_t pitch = source.pitchBytes;
    for (std::int32_t i = 0; i < count; ++i)
        offsets[i] = places.y[i] * pitch + places.x[i] * std::ptrdiff_t{sizeof(Pixel)};
    const std::byte *const first = source.address;
#pragma GCC unroll 8
    for (std::int32_t i = 0; i < count; ++i) {
        const std::byte *pixel = first + offsets[i];
        ((std::memcpy(&values[i], pixel, sizeof(T)), pixel += pitch), ...);
    }
}

// Brings values home, but for those that aren't inside.
template <class T>
void store(const HostBuffer &run, const Values<T> &values, const Places &places, Conversion conversion)
{
    HostBuffer results;
    results.address = reinterpret_cast<std::byte *>(const_cast<T *>(values.data()));
    results.type = PixelTypeOf<T>;
    results.sizeX = run.sizeX;
    results.sizeY = 1;
    if (places.allInside)
        return copyPixels(run, results, conversion);
    for (std::int32_t first = 0, end; first < run.sizeX; first = end + 1) {
        for (end = first; end < run.sizeX && places.inside[end]; ++end)
            ;
        if (end > first)
            copyPixels(run.part(first, 0, end - first, 1), results.part(first, 0, end - first, 1), conversion);
    }
}

// Values of the source's own type.
template <class T>
constexpr Conversion ownValues = std::is_floating_point_v<T> ? Conversion::Nearest : Conversion::Wrap;

template <class Positions>
void findNearest(Places &places, const Positions &at, std::int32_t count, const Area &area)
{
    for (std::int32_t i = 0; i < count; ++i) {
        places.x[i] = at.nearest(at.x[i]);
        places.y[i] = at.nearest(at.y[i]);
    }
    places.keepInside(count, area);
}

// Two neighbours of a row, as one integer.
template <class T>
struct Pair {
    using Bits = std::conditional_t<sizeof(T) == 1, std::uint8_t,
                                    std::conditional_t<sizeof(T) == 2, std::uint16_t, std::uint32_t>>;
    using Both = std::conditional_t<sizeof(T) == 1, std::uint16_t,
                                    std::conditional_t<sizeof(T) == 2, std::uint32_t, std::uint64_t>>;

    static T left(Both both) { return std::bit_cast<T>(static_cast<Bits>(both)); }
    static T right(Both both) { return std::bit_cast<T>(static_cast<Bits>(both >> (8 * sizeof(T)))); }
};

template <class T, class Positions>
void blendIntegers(Values<T> &results, const Values<typename Pair<T>::Both> &top,
                   const Values<typename Pair<T>::Both> &bottom, const Positions &at, std::int32_t count)
{
    Values<std::int32_t> across, down;
    for (std::int32_t i = 0; i < count; ++i) {
        across[i] = at.weight(at.x[i]);
        down[i] = at.weight(at.y[i]);
    }
    const int bits = at.weightBits;
    const std::int32_t one = 1 << bits, half = one >> 1;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t bottomRight = (across[i] * down[i] + half) >> bits;
        const std::int32_t topRight = across[i] - bottomRight, bottomLeft = down[i] - bottomRight;
        const std::int32_t topLeft = one - across[i] - bottomLeft;
        const std::int32_t sum = topLeft * Pair<T>::left(top[i]) + topRight * Pair<T>::right(top[i]) +
                                 bottomLeft * Pair<T>::left(bottom[i]) + bottomRight * Pair<T>::right(bottom[i]);
        results[i] = static_cast<T>((sum + half) >> bits);
    }
}

template <class T, class Positions>
void blendExactly(Values<T> &results, const Values<typename Pair<T>::Both> &top,
                  const Values<typename Pair<T>::Both> &bottom, const Positions &at, std::int32_t count)
{
    Values<double> across, down;
    for (std::int32_t i = 0; i < count; ++i) {
        across[i] = at.fraction(at.x[i]);
        down[i] = at.fraction(at.y[i]);
    }
    for (std::int32_t i = 0; i < count; ++i) {
        const double bottomRight = across[i] * down[i];
        const double topRight = across[i] - bottomRight, bottomLeft = down[i] - bottomRight;
        const double topLeft = (1 - across[i]) - bottomLeft;
        const double value = topRight * Pair<T>::right(top[i]) + topLeft * Pair<T>::left(top[i]) +
                             bottomRight * Pair<T>::right(bottom[i]) + bottomLeft * Pair<T>::left(bottom[i]);
        if constexpr (std::is_floating_point_v<T>)
            results[i] = static_cast<T>(value);
        else // halves away from 0; the value never leaves the range of its four pixels
            results[i] = static_cast<T>(static_cast<std::conditional_t<sizeof(T) == 4, std::int64_t, std::int32_t>>(
                value + (value < 0 ? -0.5 : 0.5)));
    }
}

// Values in double precision, rounded half away from 0 and clamped to the destination's type.
void storeRounded(const HostBuffer &run, const Values<double> &values, const Places &places, Undefined undefined)
{
    const PixelType type = unpackedOf(run.type);
    visitPixelType(type, [&]<class T> {
        Values<T> results;
        for (std::int32_t i = 0; i < run.sizeX; ++i)
            if constexpr (std::is_floating_point_v<T>)
                results[i] = undefined == Undefined::BecomesLargest && values[i] != values[i]
                                 ? std::numeric_limits<T>::max()
                                 : toPixel<Conversion::Clamp, T>(values[i]);
            else
                results[i] = toPixel<Conversion::Clamp, T>(values[i] + (values[i] < 0 ? -0.5 : 0.5));
        store(run, results, places, Conversion::Clamp);
    });
}

} // namespace

Sampler::Sampler(const HostBuffer &source, Undefined undefined) : source_(source), undefined_(undefined) {}

template <class Positions>
void Sampler::nearest(const HostBuffer &run, const Positions &at) const
{
    Places places;
    findNearest(places, at, run.sizeX, Area(source_));
    visitPixelType(source_.type, [&]<class T> {
        Values<T> results;
        fetch<T>(source_, places, run.sizeX, results);
        store(run, results, places, ownValues<T>);
    });
}

template <class Positions>
void Sampler::bilinear(const HostBuffer &run, const Positions &at) const
{
    const Area area(source_);
    Area cells = area;
    --cells.right;
    --cells.bottom;
    if (cells.left > cells.right || cells.top > cells.bottom)
        return nearest(run, at);

    Places places;
    for (std::int32_t i = 0; i < run.sizeX; ++i) {
        places.x[i] = at.cell(at.x[i]);
        places.y[i] = at.cell(at.y[i]);
    }
    places.keepInside(run.sizeX, cells);
    visitPixelType(source_.type, [&]<class T> {
        Values<typename Pair<T>::Both> top, bottom;
        Values<T> results;
        fetch<T>(source_, places, run.sizeX, top, bottom);
        bool integerWeights = sizeof(T) < 4;
        if constexpr (std::is_same_v<Positions, RealPositions>)
            integerWeights &= at.integerWeights;
        if constexpr (sizeof(T) < 4)
            if (integerWeights)
                blendIntegers(results, top, bottom, at, run.sizeX);
        if (!integerWeights)
            blendExactly(results, top, bottom, at, run.sizeX);
        if (!places.allInside)
            for (std::int32_t i = 0; i < run.sizeX; ++i) {
                const std::int32_t x = at.nearest(at.x[i]), y = at.nearest(at.y[i]);
                if (!places.inside[i] && x >= area.left && x <= area.right && y >= area.top && y <= area.bottom) {
                    results[i] = *pixelAt<T>(source_, x, y);
                    places.inside[i] = true;
                }
            }
        store(run, results, places, ownValues<T>);
    });
}

template <class Positions>
void Sampler::bicubic(const HostBuffer &run, const Positions &at) const
{
    const Area area(source_);
    Places places;
    findNearest(places, at, run.sizeX, area);
    Values<double> values;
    visitPixelType(source_.type, [&]<class T> {
        const T *const first = pixelAt<T>(source_, area.left, area.top);
        const std::int32_t sizeX = area.right - area.left + 1, sizeY = area.bottom - area.top + 1;
        const std::ptrdiff_t pitch = source_.pitchBytes / std::ptrdiff_t{sizeof(T)};
        for (std::int32_t i = 0; i < run.sizeX; ++i) {
            // Beyond the middle of the last pixel that one counts. Without the limits, a position just below its end
            // could be rounded up when it moves.
            const double x = std::min(at.real(at.x[i]) - area.left, sizeX - 0.75);
            const double y = std::min(at.real(at.y[i]) - area.top, sizeY - 0.75);
            values[i] = places.allInside || places.inside[i] ? SamplePixel(first, sizeX, sizeY, pitch, x, y) : 0;
        }
    });
    storeRounded(run, values, places, undefined_);
}

void Sampler::bicubicInside(const HostBuffer &run, const RealPositions &at) const
{
    Places places;
    places.allInside = true;
    Values<double> values;
    visitPixelType(source_.type, [&]<class T> {
        const std::ptrdiff_t pitch = source_.pitchBytes / std::ptrdiff_t{sizeof(T)};
        for (std::int32_t i = 0; i < run.sizeX; ++i)
            values[i] = SamplePixelUnchecked(pixelAt<T>(source_, 0, 0), pitch, at.x[i], at.y[i]);
    });
    storeRounded(run, values, places, undefined_);
}

template void Sampler::nearest(const HostBuffer &, const FixedPositions &) const;
template void Sampler::nearest(const HostBuffer &, const RealPositions &) const;
template void Sampler::bilinear(const HostBuffer &, const FixedPositions &) const;
template void Sampler::bilinear(const HostBuffer &, const RealPositions &) const;
template void Sampler::bicubic(const HostBuffer &, const FixedPositions &) const;
template void Sampler::bicubic(const HostBuffer &, const RealPositions &) const;

} // namespace pelx::pim
