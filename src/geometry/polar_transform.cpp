// The polar transform: a ring around a centre, or a part of it, unrolled into a strip, and rolled up again.
#include "geometry/geometry.h"
#include "geometry/sampling.h"

#include "core/pixel_copy.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace pelx::pim {

namespace {

constexpr double Degree = std::numbers::pi / 180;
constexpr double LargestInteger = 131071; // with 14 fraction bits in 32 bits

// Where a strip lies in the plane: column c at the angle startAngle + c / columnsPerRadian, row r at the radius
// endRadius + r * rowStep. Angles grow counter-clockwise as the image is seen.
struct Ring {
    Ring(double centreX, double centreY, double startRadius, double endRadius, double startDegrees, double endDegrees)
        : centreX(centreX), centreY(centreY), endRadius(endRadius), startAngle(startDegrees * Degree),
          rowStep(startRadius > endRadius ? 1 : -1), reach(std::max(std::fabs(startRadius), std::fabs(endRadius))),
          fullTurn(std::fabs(endDegrees - startDegrees) == 360)
    {
        const double largest = std::max(startRadius, endRadius);
        columnsPerRadian = endDegrees > startDegrees ? largest : -largest;
        width = std::fabs(endDegrees - startDegrees) * Degree * largest + 0.5;
        height = std::fabs(endRadius - startRadius) + 0.5;
    }

    bool isEmpty() const
    {
        const bool finite = std::isfinite(startAngle) && std::isfinite(endRadius) && std::isfinite(centreX + centreY);
        return !(finite && width > 0.5 && height > 0.5);
    }

    // Whether all positions, with 14 fraction bits, fit into 32 bits.
    bool fitsIntegers() const { return std::max(std::fabs(centreX), std::fabs(centreY)) + reach <= LargestInteger; }

    double centreX, centreY, endRadius, startAngle;
    double rowStep, columnsPerRadian;
    double reach;         // how far from the centre anything lies
    bool fullTurn;        // the last column lies beside the first
    double width, height; // of the strip, to be truncated
};

// At most so many; none of a number below 0 or an undefined one.
std::int32_t limited(double count, std::int32_t most)
{
    return count >= most ? most : count > 0 ? static_cast<std::int32_t>(count) : 0;
}

std::int32_t nearestInteger(double value) { return static_cast<std::int32_t>(value + (value < 0 ? -0.5 : 0.5)); }

template <class T>
using Run = std::array<T, SamplesAtOnce>;

// --- Into a strip: a block of columns after the other, each with its sines and cosines ---

// Positions with 14 fraction bits. Radii have 8.
void unrollInIntegers(const HostBuffer &strip, const Sampler &sampler, Interpolation interpolation, const Ring &ring)
{
    const auto wholeRadius = static_cast<std::int32_t>(std::floor(ring.endRadius));
    const std::int32_t fraction = nearestInteger((ring.endRadius - wholeRadius) * 256);
    const std::int32_t centreX = nearestInteger(ring.centreX * 16384), centreY = nearestInteger(ring.centreY * 16384);
    const auto rowStep = static_cast<std::int32_t>(ring.rowStep);
    for (std::int32_t left = 0; left < strip.sizeX; left += SamplesAtOnce) {
        const std::int32_t count = std::min(SamplesAtOnce, strip.sizeX - left);
        Run<std::int32_t> sines, cosines, x, y;
        for (std::int32_t i = 0; i < count; ++i) {
            const double angle = ring.startAngle + (left + i) / ring.columnsPerRadian;
            sines[i] = nearestInteger(std::sin(angle) * 16384);
            cosines[i] = nearestInteger(std::cos(angle) * 16384);
        }
        for (std::int32_t row = 0, radius = wholeRadius; row < strip.sizeY; ++row, radius += rowStep) {
            for (std::int32_t i = 0; i < count; ++i) {
                x[i] = cosines[i] * radius + ((cosines[i] * fraction + 128) >> 8) + centreX;
                y[i] = ((128 - sines[i] * fraction) >> 8) - sines[i] * radius + centreY;
            }
            sampler.sample(interpolation, strip.part(left, row, count, 1), FixedPositions{x.data(), y.data(), 14});
        }
    }
}

// For float images, and far from the origin. `Radius` is float where the values between the pixels of float images are
// wanted.
template <class Radius>
void unroll(const HostBuffer &strip, const Sampler &sampler, Interpolation interpolation, const Ring &ring)
{
    for (std::int32_t left = 0; left < strip.sizeX; left += SamplesAtOnce) {
        const std::int32_t count = std::min(SamplesAtOnce, strip.sizeX - left);
        Run<float> sines, cosines;
        Run<double> x, y;
        for (std::int32_t i = 0; i < count; ++i) {
            const double angle = ring.startAngle + (left + i) / ring.columnsPerRadian;
            sines[i] = static_cast<float>(std::sin(angle));
            cosines[i] = static_cast<float>(std::cos(angle));
        }
        auto radius = static_cast<Radius>(ring.endRadius);
        for (std::int32_t row = 0; row < strip.sizeY; ++row, radius += static_cast<Radius>(ring.rowStep)) {
            const bool single = std::is_same_v<Radius, float> && interpolation == Interpolation::Bilinear;
            const double distance = radius;
            for (std::int32_t i = 0; i < count; ++i) {
                x[i] = ring.centreX + cosines[i] * distance;
                y[i] = ring.centreY - sines[i] * distance;
            }
            if (single)
                for (std::int32_t i = 0; i < count; ++i) {
                    x[i] = static_cast<float>(x[i]);
                    y[i] = static_cast<float>(y[i]);
                }
            sampler.sample(interpolation, strip.part(left, row, count, 1), RealPositions{x.data(), y.data()});
        }
    }
}

// --- And back ---

// The angles of a row's pixels, up to 5.4e-6 off: that of the first one lies at (right, up) from the centre. Written
// without branches, so that the compiler vectorises it.
void findAngles(Run<double> &angles, std::int32_t count, double right, double up)
{
    constexpr double half = std::numbers::pi;
    const double vertical = up < 0 ? -half / 2 : half / 2;
    for (std::int32_t i = 0; i < count; ++i) {
        const double x = right + i;
        const bool steep = std::fabs(x) <= std::fabs(up);
        const double t = (steep ? x : up) / (steep ? up : x), s = t * t;
        const double angle =
            t *
            (0.999980041 +
             s * (-0.3327000657 + s * (0.1940791388 + s * (-0.1178838375 + s * (0.05431765626 + s * -0.01240017188)))));
        angles[i] = steep ? vertical - angle : angle + (x < 0 ? half : 0);
    }
    // The centre itself.
    if (up == 0 && right <= 0 && -right < count && right == std::floor(right))
        angles[static_cast<std::size_t>(-right)] = 0;
}

// Positions as integers with that many fraction bits, which are sampled two to three times as fast. Where nothing lies
// around the strip, one of -0.5 is outside: negative ones with fractions become the next number below then.
void roundPositions(Run<std::int32_t> &rounded, const Run<double> &positions, std::int32_t count, int bits, bool alone)
{
    const double one = 1 << bits, limit = LargestInteger * one, down = alone && bits > 0 ? -1 : -0.5;
    for (std::int32_t i = 0; i < count; ++i) {
        const double position = positions[i] * one;
        const double limited = position > -limit ? (position < limit ? position : limit) : -limit;
        rounded[i] = static_cast<std::int32_t>(limited + (limited < 0 ? down : 0.5));
    }
}

void rollUp(const HostBuffer &destination, const HostBuffer &strip, const Sampler &sampler, Interpolation interpolation,
            const Ring &ring)
{
    const double turn = std::fabs(ring.columnsPerRadian) * 2 * std::numbers::pi;
    const double lastColumn = strip.sizeX + strip.around.right - 1, lastRow = strip.sizeY + strip.around.bottom - 1;
    const bool narrow = strip.depth() < 32, weightsAreIntegers = narrow && ring.fitsIntegers();
    const bool inIntegers = weightsAreIntegers && interpolation != Interpolation::Bicubic &&
                            std::max({turn, lastColumn, lastRow}) < LargestInteger;
    const int bits = interpolation == Interpolation::Nearest ? 0 : 14;
    const bool alone = strip.around.across() + strip.around.down() == 0;
    Run<double> angles, columns, rows;
    Run<std::int32_t> x, y;
    for (std::int32_t row = 0; row < destination.sizeY; ++row)
        for (std::int32_t left = 0; left < destination.sizeX; left += SamplesAtOnce) {
            const std::int32_t count = std::min(SamplesAtOnce, destination.sizeX - left);
            const double up = -(row - ring.centreY);
            if (narrow)
                findAngles(angles, count, left - ring.centreX, up);
            else
                for (std::int32_t i = 0; i < count; ++i)
                    angles[i] = std::atan2(up, left + i - ring.centreX);
            for (std::int32_t i = 0; i < count; ++i) {
                const double right = left + i - ring.centreX;
                rows[i] = (std::sqrt(right * right + up * up) - ring.endRadius) * ring.rowStep;
                double column = (angles[i] - ring.startAngle) * ring.columnsPerRadian;
                column += column < 0 ? turn : 0;
                column -= column > lastColumn ? turn : 0;
                // Between the last column and the first one, which it meets.
                columns[i] = ring.fullTurn && column < 0 && column > -2 ? 0 : column;
            }
            const HostBuffer run = destination.part(left, row, count, 1);
            if (inIntegers) {
                roundPositions(x, columns, count, bits, alone);
                roundPositions(y, rows, count, bits, alone);
                sampler.sample(interpolation, run, FixedPositions{x.data(), y.data(), bits});
            } else {
                sampler.sample(interpolation, run, RealPositions{columns.data(), rows.data(), 0, weightsAreIntegers});
            }
        }
}

} // namespace

void DispatchPolarTransform(const HostBuffer &destination, const HostBuffer &source, double centreX, double centreY,
                            double startRadius, double endRadius, double startAngle, double endAngle,
                            std::int32_t direction, std::int32_t interpolationMode)
{
    const bool unrolls = (direction & PIM_TO_POLAR) != 0;
    if (!unrolls && (direction & PIM_FROM_POLAR) == 0)
        return;
    if ((interpolationMode & PIM_CLEAR_OUTSIDE) != 0)
        fillPixels(destination, 0);

    const Margins &around = source.around;
    const Ring ring(centreX + (unrolls ? around.left : 0), centreY + (unrolls ? around.top : 0), startRadius, endRadius,
                    startAngle, endAngle);
    if (ring.isEmpty())
        return;
    const Interpolation interpolation = interpolationOf(interpolationMode);
    if (unrolls) {
        const HostBuffer strip =
            destination.part(0, 0, limited(ring.width, destination.sizeX), limited(ring.height, destination.sizeY));
        const Sampler sampler(source.grown(around), Undefined::BecomesLargest);
        if (!isFloat(source.type) && ring.fitsIntegers())
            unrollInIntegers(strip, sampler, interpolation, ring);
        else if (isFloat(source.type) && interpolation != Interpolation::Nearest)
            unroll<float>(strip, sampler, interpolation, ring);
        else
            unroll<double>(strip, sampler, interpolation, ring);
        return;
    }
    HostBuffer strip = source;
    if (around.across() + around.down() == 0) { // else any pixel of a larger image may be read
        strip.sizeX = limited(ring.width, source.sizeX);
        strip.sizeY = limited(ring.height, source.sizeY);
    }
    if (strip.sizeX > 0 && strip.sizeY > 0)
        rollUp(destination, strip, Sampler(strip, Undefined::BecomesLargest), interpolation, ring);
}

HostBuffer readByPolarTransform(const HostBuffer &destination, const HostBuffer &source, double centreX, double centreY,
                                double startRadius, double endRadius, double startAngle, double endAngle,
                                std::int32_t direction)
{
    const Ring ring(centreX, centreY, startRadius, endRadius, startAngle, endAngle);
    constexpr double rounding = 1 + 0x1p-20; // of radii in single precision
    if ((direction & PIM_TO_POLAR) != 0) {
        const double reach = ring.reach * rounding;
        return partAround(source, {centreX - reach, centreY - reach, centreX + reach, centreY + reach});
    }
    // No angle is larger than a whole turn, and one more may be added to a column.
    const double columns = std::fabs(ring.columnsPerRadian) * (std::fabs(ring.startAngle) + 2 * std::numbers::pi);
    const double right = std::max(std::fabs(centreX), std::fabs(destination.sizeX - centreX));
    const double down = std::max(std::fabs(centreY), std::fabs(destination.sizeY - centreY));
    const auto [top, bottom] =
        std::minmax({-endRadius * ring.rowStep, (std::hypot(right, down) * rounding - endRadius) * ring.rowStep});
    return partAround(source, {-columns, top, columns, bottom});
}

} // namespace pelx::pim
