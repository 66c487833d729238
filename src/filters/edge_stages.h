// The stages of edge detection: what it does with a run of pixels of one row, one plain loop after the other.
#pragma once

#include "core/pixel_loop.h"

#include <cmath>

namespace pelx::pim {

// Beside 1.5 x 2^23 a float has no fractions: the sum is rounded, and its low bits are the integer. So has a double
// beside 1.5 x 2^52.
constexpr std::uint32_t wholeNumber(float value) { return std::bit_cast<std::uint32_t>(value + 12582912.0f); }
constexpr std::uint32_t wholeNumber(double value)
{
    return static_cast<std::uint32_t>(std::bit_cast<std::uint64_t>(value + 0x1.8p52));
}

constexpr std::int32_t EdgeGroup = 8;        // pixels that the extended tier judges together
constexpr std::int32_t EdgeRunLength = 1024; // the last run of a row may be longer by a part of a group

// What is known of a run. The SIMD tiers compute in single precision, the portable one in doubles.
template <class Real>
struct EdgeRun {
    static constexpr std::size_t Capacity = EdgeRunLength + EdgeGroup;
    using Angle = std::conditional_t<std::is_same_v<Real, float>, std::uint32_t, double>;

    std::int32_t count;
    Real x[Capacity], y[Capacity]; // the gradients; y points up
    Real magnitude[Capacity];
    Angle angle[Capacity];
};

// Sobel gradients from three rows, each of which starts one pixel left of the run. Sum holds them exactly; those of
// 32-bit integers wrap around.
template <class Sum, class S, class Real>
void findGradients(EdgeRun<Real> &run, const S *above, const S *here, const S *below)
{
    constexpr std::size_t Capacity = EdgeRun<Real>::Capacity + 2;
    const std::int32_t count = run.count;
    const auto at = [](const S *row, std::int32_t i) { return static_cast<Sum>(row[i]); };
    Sum x[Capacity], y[Capacity];
    if constexpr (std::is_integral_v<Sum>) {
        // Down the columns first: each sum serves two pixels, each difference three.
        Sum sums[Capacity], differences[Capacity];
        for (std::int32_t i = 0; i < count + 2; ++i) {
            sums[i] = static_cast<Sum>(at(above, i) + 2 * at(here, i) + at(below, i));
            differences[i] = static_cast<Sum>(at(above, i) - at(below, i));
        }
        for (std::int32_t i = 0; i < count; ++i) {
            x[i] = static_cast<Sum>(sums[i + 2] - sums[i]);
            y[i] = static_cast<Sum>(differences[i] + 2 * differences[i + 1] + differences[i + 2]);
        }
    } else {
        // Opposite pixels first: the sum of one side may be more than a float can hold.
        const auto across = [=](const S *row, std::int32_t i) { return at(row, i + 2) - at(row, i); };
        const auto down = [=](std::int32_t i) { return at(above, i) - at(below, i); };
        for (std::int32_t i = 0; i < count; ++i) {
            x[i] = across(above, i) + 2 * across(here, i) + across(below, i);
            y[i] = down(i) + 2 * down(i + 1) + down(i + 2);
        }
    }
    using Signed = std::conditional_t<std::is_same_v<Sum, std::uint32_t>, std::int32_t, Sum>;
    for (std::int32_t i = 0; i < count; ++i)
        run.x[i] = static_cast<Real>(static_cast<Signed>(x[i]));
    for (std::int32_t i = 0; i < count; ++i)
        run.y[i] = static_cast<Real>(static_cast<Signed>(y[i]));
}

// Those of float images have single precision, but are computed from squares that may be larger than a float.
template <class Real>
void findMagnitudes(EdgeRun<Real> &run, bool fast, bool single)
{
    const std::int32_t count = run.count;
    if (fast)
        for (std::int32_t i = 0; i < count; ++i)
            run.magnitude[i] = (std::fabs(run.x[i]) + std::fabs(run.y[i])) / 2;
    else
        for (std::int32_t i = 0; i < count; ++i)
            run.magnitude[i] = std::sqrt(run.x[i] * run.x[i] + run.y[i] * run.y[i]);
    if (single)
        for (std::int32_t i = 0; i < count; ++i)
            run.magnitude[i] = static_cast<float>(run.magnitude[i]);
}

// Magnitudes are rounded for integers, and clamped; unsigned 32-bit images take no more than signed ones. One that is
// no number leaves its pixel.
template <class M, class Real>
void storeMagnitudes(M *pixels, const EdgeRun<Real> &run)
{
    using Held = std::conditional_t<std::is_same_v<M, std::uint32_t>, std::int32_t, M>;
    constexpr Conversion conversion = std::is_floating_point_v<M> ? Conversion::Clamp : Conversion::Nearest;
    const std::int32_t count = run.count;
    VECTORISE
    for (std::int32_t i = 0; i < count; ++i) {
        const Real magnitude = run.magnitude[i];
        if constexpr (std::is_same_v<Real, float>) // of integers: no number is missing
            pixels[i] =
                static_cast<M>(wholeNumber(std::min(magnitude, static_cast<float>(std::numeric_limits<Held>::max()))));
        else
            pixels[i] = magnitude == magnitude ? static_cast<M>(toPixel<conversion, Held>(magnitude)) : pixels[i];
    }
}

// What becomes of the angles of edges that are weaker than a limit.
struct WeakEdges {
    enum Angles : std::uint8_t {
        Stay,   // the pixels keep what they hold
        Marked, // with the highest value of their type
        Zero    // by groups, as the extended tier does
    };
    Angles angles;
    double limit;
    bool reserved; // no other angle is the highest value: the lowest one stands in for it
};

// The extended tier looks at eight pixels at a time: where no edge is above the limit, all their angles are 0, else
// none is. The last eight of a row belong together, and those before them to the groups that start at multiples of
// eight.
inline void clearWeakGroups(EdgeRun<float> &run, float limit)
{
    // Numbers that aren't below 0 compare like their bits, which the compiler does faster.
    const auto bitsOf = [](float value) { return std::bit_cast<std::int32_t>(value); };
    const auto clear = [&](std::int32_t first, std::int32_t end) {
        std::int32_t strongest = 0;
        for (std::int32_t i = first; i < first + EdgeGroup; ++i)
            strongest = std::max(strongest, bitsOf(run.magnitude[i]));
        if (strongest <= bitsOf(limit))
            std::fill(run.angle + first, run.angle + end, 0u);
    };
    const std::int32_t last = std::max(run.count - EdgeGroup, 0);
    for (std::int32_t first = 0; first < last; first += EdgeGroup)
        clear(first, std::min(first + EdgeGroup, last));
    clear(last, run.count);
}

template <class A, class Real>
void storeAngles(A *pixels, EdgeRun<Real> &run, const WeakEdges &weak)
{
    const std::int32_t count = run.count;
    if constexpr (std::is_same_v<Real, float>)
        if (weak.angles == WeakEdges::Zero) {
            if (weak.limit > 0)
                clearWeakGroups(run, static_cast<float>(weak.limit));
            VECTORISE
            for (std::int32_t i = 0; i < count; ++i)
                pixels[i] = static_cast<A>(run.angle[i]);
            return;
        }
    constexpr A marker = std::numeric_limits<A>::max();
    const A substitute = weak.reserved ? std::numeric_limits<A>::lowest() : marker;
    const auto limit = static_cast<Real>(weak.limit);
    const bool marked = weak.angles == WeakEdges::Marked;
    VECTORISE
    for (std::int32_t i = 0; i < count; ++i) {
        A angle;
        if constexpr (std::is_same_v<Real, double> && std::is_integral_v<A>)
            angle = static_cast<A>(wholeNumber(run.angle[i])); // it is whole already
        else
            angle = static_cast<A>(run.angle[i]);
        angle = angle == marker ? substitute : angle;
        pixels[i] = run.magnitude[i] >= limit ? angle : marked ? marker : pixels[i];
    }
}

} // namespace pelx::pim
