// From positions to pixels. Each step is a loop of its own over the run, which the compiler vectorises: all in one take
// almost three times as long.
#include "geometry/sampling.h"

#include "core/cubic_weight.h"
#include "core/pixel_loop.h"

#include <array>
#include <cstring>

namespace pelx::pim {

namespace {

template <class T>
using Values = std::array<T, SamplesAtOnce>;

// Columns and rows, both ends included.
struct Area {
    std::int32_t left, top, right, bottom;

    // Those that may be read.
    static Area of(const HostBuffer &source)
    {
        return {-source.around.left, -source.around.top, source.sizeX + source.around.right - 1,
                source.sizeY + source.around.bottom - 1};
    }
    bool empty() const { return left > right || top > bottom; }
};

// Whole columns and rows, and which of them lie in an area.
struct Places {
    Values<std::int32_t> x, y;
    Values<std::int32_t> inside; // 0 or 1, as wide as the others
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
        const auto [left, top, right, bottom] = area; // a copy, which no place overwrites
        for (std::int32_t i = 0; i < count; ++i) {
            inside[i] = (x[i] >= left) & (x[i] <= right) & (y[i] >= top) & (y[i] <= bottom);
            x[i] = inside[i] != 0 ? x[i] : left;
            y[i] = inside[i] != 0 ? y[i] : top;
        }
    }
    bool has(std::int32_t i) const { return allInside || inside[i] != 0; }
};

template <class T>
const T *pixelAt(const HostBuffer &source, std::ptrdiff_t x, std::ptrdiff_t y)
{
    return reinterpret_cast<const T *>(source.address + y * source.pitchBytes) + x;
}

// What stands at those places, as `Read`: a pixel, or several neighbours at once; with several values that in the rows
// below, too. `Offset` holds the distances in bytes.
template <class Pixel, class Read, class Offset, class... T>
void fetchAt(const HostBuffer &source, const Places &places, std::int32_t count, Values<T> &...values)
{
    Values<Offset> offsets;
    const std::ptrdiff_t pitch = source.pitchBytes;
    for (std::int32_t i = 0; i < count; ++i)
        offsets[i] = places.y[i] * static_cast<Offset>(pitch) + places.x[i] * static_cast<Offset>(sizeof(Pixel));
    const std::byte *const first = source.address;
#pragma GCC unroll 8
    for (std::int32_t i = 0; i < count; ++i) {
        const std::byte *pixel = first + offsets[i];
        const auto read = [&pixel, pitch](auto &value) {
            Read pixels;
            std::memcpy(&pixels, pixel, sizeof(Read));
            value = pixels;
            pixel += pitch;
        };
        (read(values[i]), ...);
    }
}

template <class Pixel, class Read, class... T>
void fetch(const HostBuffer &source, const Places &places, std::int32_t count, Values<T> &...values)
{
    // 64-bit products have no vector instruction; most images don't need them.
    const std::ptrdiff_t rows = std::ptrdiff_t{source.sizeY} + source.around.down();
    if (rows * source.pitchBytes <= std::numeric_limits<std::int32_t>::max())
        fetchAt<Pixel, Read, std::int32_t>(source, places, count, values...);
    else
        fetchAt<Pixel, Read, std::ptrdiff_t>(source, places, count, values...);
}

// Brings values home, but for those that aren't inside.
template <class T>
void store(const HostBuffer &run, const Values<T> &values, const Places &places, Conversion conversion)
{
    const HostBuffer results = pieceOver(values.data(), run.sizeX);
    if (places.allInside)
        return copyPixels(run, results, conversion);
    for (std::int32_t first = 0, end; first < run.sizeX; first = end + 1) {
        for (end = first; end < run.sizeX && places.inside[end] != 0; ++end)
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

// Two neighbours of a row, as one integer. Those of 8 bits, and results of up to 16, are kept in 32: loops over numbers
// of one width are faster.
template <class T>
struct Pair {
    using Bits = Unsigned<sizeof(T)>;
    using Read = Unsigned<2 * sizeof(T)>;
    using Both = std::conditional_t<sizeof(T) == 4, std::uint64_t, std::uint32_t>;
    using Result = std::conditional_t<sizeof(T) == 4, T, std::int32_t>;

    static T left(Both both) { return std::bit_cast<T>(static_cast<Bits>(both)); }
    static T right(Both both) { return std::bit_cast<T>(static_cast<Bits>(both >> (8 * sizeof(T)))); }
};

template <class T>
void blend(Values<typename Pair<T>::Result> &results, Values<typename Pair<T>::Both> &top,
           Values<typename Pair<T>::Both> &bottom, Values<std::int32_t> &across, Values<std::int32_t> &down, int bits,
           std::int32_t count)
{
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

// Halves away from 0, and clamped. NaN is 0.
template <class T>
T rounded(double value)
{
    using Whole = std::conditional_t<std::is_same_v<T, std::uint32_t>, std::int64_t, std::int32_t>;
    constexpr double lowest = std::numeric_limits<T>::lowest(), highest = std::numeric_limits<T>::max();
    value += value < 0 ? -0.5 : 0.5;
    value = value < highest ? value : value == value ? highest : 0;
    return static_cast<T>(static_cast<Whole>(value > lowest ? value : lowest));
}

template <class T>
void blend(Values<typename Pair<T>::Result> &results, Values<typename Pair<T>::Both> &top,
           Values<typename Pair<T>::Both> &bottom, Values<double> &across, Values<double> &down, int,
           std::int32_t count)
{
    for (std::int32_t i = 0; i < count; ++i) {
        const double bottomRight = across[i] * down[i];
        const double topRight = across[i] - bottomRight, bottomLeft = down[i] - bottomRight;
        const double topLeft = (1 - across[i]) - bottomLeft;
        const double value = topRight * Pair<T>::right(top[i]) + topLeft * Pair<T>::left(top[i]) +
                             bottomRight * Pair<T>::right(bottom[i]) + bottomLeft * Pair<T>::left(bottom[i]);
        if constexpr (std::is_floating_point_v<T>) {
            results[i] = static_cast<T>(value);
        } else { // halves away from 0; the value lies between those of its pixels
            using Whole = std::conditional_t<sizeof(T) == 4, std::int64_t, std::int32_t>;
            results[i] = static_cast<T>(static_cast<Whole>(value + (std::is_signed_v<T> && value < 0 ? -0.5 : 0.5)));
        }
    }
}

// The cells between 2 x 2 pixels in which positions lie, named by their left upper pixels, and the positions inside
// them. Weights are integers, or doubles.
template <class Weight>
void findCells(Places &places, Values<Weight> &across, Values<Weight> &down, const FixedPositions &at,
               std::int32_t count, const Area &cells)
{
    const auto weight = [&](std::int32_t position) -> Weight {
        if constexpr (std::is_integral_v<Weight>)
            return at.weight(position);
        else
            return at.fraction(position);
    };
    for (std::int32_t i = 0; i < count; ++i) {
        places.x[i] = at.cell(at.x[i]);
        places.y[i] = at.cell(at.y[i]);
        across[i] = weight(at.x[i]);
        down[i] = weight(at.y[i]);
    }
    places.keepInside(count, cells);
}

template <class Weight>
void findCells(Places &places, Values<Weight> &across, Values<Weight> &down, const RealPositions &at,
               std::int32_t count, const Area &cells)
{
    // Here positions are moved into the area before they become integers, which hold them then.
    const double left = cells.left, top = cells.top, right = cells.right + 1.0, bottom = cells.bottom + 1.0;
    const auto isInside = [=](double x, double y) { return (x >= left) & (x < right) & (y >= top) & (y < bottom); };
    std::int64_t outside = 0;
    for (std::int32_t i = 0; i < count; ++i)
        outside |= !isInside(at.x[i], at.y[i]);
    places.allInside = outside == 0;
    Values<double> movedX, movedY;
    for (std::int32_t i = 0; i < count && !places.allInside; ++i) {
        places.inside[i] = isInside(at.x[i], at.y[i]);
        movedX[i] = places.inside[i] != 0 ? at.x[i] : left;
        movedY[i] = places.inside[i] != 0 ? at.y[i] : top;
    }
    const auto split = [count](const double *positions, std::int32_t *whole, Weight *weights) {
        for (std::int32_t i = 0; i < count; ++i) {
            const double truncated = static_cast<std::int32_t>(positions[i]);
            const double below = truncated - (positions[i] < truncated ? 1.0 : 0.0), fraction = positions[i] - below;
            whole[i] = static_cast<std::int32_t>(below);
            if constexpr (std::is_integral_v<Weight>)
                weights[i] = static_cast<std::int32_t>(fraction * (1 << RealPositions::weightBits) + 0.5);
            else
                weights[i] = fraction;
        }
    };
    split(places.allInside ? at.x : movedX.data(), places.x.data(), across.data());
    split(places.allInside ? at.y : movedY.data(), places.y.data(), down.data());
}

// Between the nearest 2 x 2 pixels.
template <class Weight, class Positions>
void sampleBetween(const HostBuffer &source, const HostBuffer &run, const Positions &at)
{
    const Area area = Area::of(source);
    const std::int32_t count = run.sizeX;
    Places places;
    Values<Weight> across, down;
    findCells(places, across, down, at, count, {area.left, area.top, area.right - 1, area.bottom - 1});
    visitPixelType(source.type, [&]<class T> {
        if constexpr (sizeof(T) < 4 || std::is_floating_point_v<Weight>) {
            Values<typename Pair<T>::Both> top, bottom;
            Values<typename Pair<T>::Result> results;
            fetch<T, typename Pair<T>::Read>(source, places, count, top, bottom);
            blend<T>(results, top, bottom, across, down, at.weightBits, count);
            if (!places.allInside) {
                Places nearest;
                findNearest(nearest, at, count, area);
                for (std::int32_t i = 0; i < count; ++i)
                    if (places.inside[i] == 0 && nearest.has(i)) {
                        results[i] = *pixelAt<T>(source, nearest.x[i], nearest.y[i]);
                        places.inside[i] = 1;
                    }
            }
            store(run, results, places, ownValues<T>);
        }
    });
}

// By cubic convolution at positions in an image around which nothing is read. Where the 4 x 4 pixels aren't all there,
// the nearest one counts.
template <class T>
void convolve(Values<double> &results, const HostBuffer &image, Values<double> &x, Values<double> &y,
              std::int32_t count)
{
    const std::int32_t lastX = image.sizeX - 1, lastY = image.sizeY - 1;
    // Beyond the middle of the last pixel that one counts.
    const auto keepInside = [](double position, double last) {
        return position > 0 ? (position < last + 0.25 ? position : last + 0.25) : 0;
    };
    const auto roundUp = [](double value) {
        const auto truncated = static_cast<std::int32_t>(value);
        return truncated + (truncated < value);
    };
    Places blocks;
    for (std::int32_t i = 0; i < count; ++i) {
        x[i] = keepInside(x[i], lastX);
        y[i] = keepInside(y[i], lastY);
        blocks.x[i] = roundUp(x[i] - 2);
        blocks.y[i] = roundUp(y[i] - 2);
    }
    std::array<Values<double>, 4> across, down;
    const auto weigh = [&](int k, auto weight) {
        for (std::int32_t i = 0; i < count; ++i) {
            across[k][i] = weight(std::fabs(x[i] - (blocks.x[i] + k)));
            down[k][i] = weight(std::fabs(y[i] - (blocks.y[i] + k)));
        }
    };
    for (const int k : {0, 3})
        weigh(k, cubicWeightFar);
    for (const int k : {1, 2})
        weigh(k, cubicWeightNear);

    // Four neighbours of a row. Those of 8 bits come as one integer, from which shifts take them: the compiler would
    // rearrange bytes at length.
    using Four = std::conditional_t<sizeof(T) == 1, std::uint32_t, std::array<T, 4>>;
    const auto pixelOf = [](const Four &pixels, int k) {
        using Wide = std::conditional_t<std::is_signed_v<T>, std::int32_t, std::uint32_t>;
        if constexpr (sizeof(T) == 1)
            return static_cast<Wide>(pixels << (24 - 8 * k)) >> 24;
        else
            return pixels[k];
    };
    const Area whole{0, 0, lastX - 3, lastY - 3};
    if (!whole.empty()) {
        blocks.keepInside(count, whole);
        std::array<Values<Four>, 4> rows;
        fetch<T, Four>(image, blocks, count, rows[0], rows[1], rows[2], rows[3]);
        results.fill(0);
        for (int row = 0; row < 4; ++row)
            for (std::int32_t i = 0; i < count; ++i) {
                const Four pixels = rows[row][i];
                double sum = results[i];
                for (int k = 0; k < 4; ++k)
                    sum += across[k][i] * static_cast<double>(pixelOf(pixels, k)) * down[row][i];
                results[i] = sum;
            }
    }
    // A position on a pixel takes nothing from its neighbours, not even a NaN.
    const auto isWhole = [](double position) { return position == static_cast<std::int32_t>(position); };
    for (std::int32_t i = 0; i < count; ++i)
        if (whole.empty() || !blocks.has(i) || (std::is_floating_point_v<T> && isWhole(x[i]) && isWhole(y[i])))
            results[i] = static_cast<double>(
                *pixelAt<T>(image, static_cast<std::int32_t>(x[i] + 0.5), static_cast<std::int32_t>(y[i] + 0.5)));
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
                results[i] = rounded<T>(values[i]);
        store(run, results, places, Conversion::Clamp);
    });
}

} // namespace

Sampler::Sampler(const HostBuffer &source, Undefined undefined) : source_(source), undefined_(undefined) {}

template <class Positions>
void Sampler::nearest(const HostBuffer &run, const Positions &at) const
{
    Places places;
    findNearest(places, at, run.sizeX, Area::of(source_));
    visitPixelType(source_.type, [&]<class T> {
        Values<T> results;
        fetch<T, T>(source_, places, run.sizeX, results);
        store(run, results, places, ownValues<T>);
    });
}

template <class Positions>
void Sampler::bilinear(const HostBuffer &run, const Positions &at) const
{
    const Area area = Area::of(source_);
    if (area.left == area.right || area.top == area.bottom)
        return nearest(run, at);
    bool integerWeights = source_.depth() < 32;
    if constexpr (std::is_same_v<Positions, RealPositions>)
        integerWeights &= at.integerWeights;
    if (integerWeights)
        sampleBetween<std::int32_t>(source_, run, at);
    else
        sampleBetween<double>(source_, run, at);
}

template <class Positions>
void Sampler::bicubic(const HostBuffer &run, const Positions &at) const
{
    const Area area = Area::of(source_);
    Places places;
    findNearest(places, at, run.sizeX, area);
    const auto snap = [](double position) {
        const auto below = static_cast<std::int32_t>(position), nearest = static_cast<std::int32_t>(position + 0.5);
        const double fraction = position - below;
        return fraction < 0.0001 || fraction > 0.9999 ? nearest : position;
    };
    Values<double> x, y, values;
    for (std::int32_t i = 0; i < run.sizeX; ++i) {
        const bool inside = places.has(i);
        x[i] = inside ? snap(at.real(at.x[i]) - area.left) : 0;
        y[i] = inside ? snap(at.real(at.y[i]) - area.top) : 0;
    }
    visitPixelType(source_.type, [&]<class T> { convolve<T>(values, source_.grown(source_.around), x, y, run.sizeX); });
    storeRounded(run, values, places, undefined_);
}

void Sampler::bicubicInside(const HostBuffer &run, const RealPositions &at) const
{
    Places places;
    places.allInside = true;
    Values<double> x, y, values;
    std::copy_n(at.x, run.sizeX, x.begin());
    std::copy_n(at.y, run.sizeX, y.begin());
    visitPixelType(source_.type, [&]<class T> { convolve<T>(values, source_, x, y, run.sizeX); });
    storeRounded(run, values, places, undefined_);
}

HostBuffer partAround(const HostBuffer &source, const Rectangle &positions)
{
    // Two pixels beside a position count, and rounding may move it by less than one; by more in a huge image, where
    // single precision has no digits left.
    const Area area = Area::of(source);
    const std::int32_t beside = 3 + (std::max(area.right - area.left, area.bottom - area.top) >> 22);
    // Bounds that are no numbers leave everything.
    const auto cut = [beside](double low, double high, double first, double last) -> Range {
        low = std::floor(low) - beside;
        high = std::ceil(high) + beside;
        return {static_cast<std::int32_t>(low > first ? std::min(low, last) : first),
                static_cast<std::int32_t>(high < last ? std::max(high, first) : last)};
    };
    const Range columns = cut(positions.left, positions.right, area.left, area.right);
    const Range rows = cut(positions.top, positions.bottom, area.top, area.bottom);
    return source.part(columns.first, rows.first, columns.last - columns.first + 1, rows.last - rows.first + 1);
}

template void Sampler::nearest(const HostBuffer &, const FixedPositions &) const;
template void Sampler::nearest(const HostBuffer &, const RealPositions &) const;
template void Sampler::bilinear(const HostBuffer &, const FixedPositions &) const;
template void Sampler::bilinear(const HostBuffer &, const RealPositions &) const;
template void Sampler::bicubic(const HostBuffer &, const FixedPositions &) const;
template void Sampler::bicubic(const HostBuffer &, const RealPositions &) const;

} // namespace pelx::pim
