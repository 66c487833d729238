// Positions of an affine warp in fixed point.
#include "geometry/affine_steps.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace pelx::pim {

namespace {

// Results that wrap around belong to positions far outside.
std::int32_t low(std::int64_t value) { return static_cast<std::int32_t>(value); }

} // namespace

// Stores each coordinate as a start and two steps in units of 2^-bits, and what rounding took from
// them in finer units, which at() and follow() give back. Both early returns leave later members
// unset: bits must be at least 1 for any use, and follow() also needs a nonzero interval_, by
// which it divides.
AffineSteps::AffineSteps(const Matrix &matrix, std::int32_t firstRow, double top, double right, double bottom,
                         std::int32_t width, std::int32_t lastX, std::int32_t lastY)
    : firstRow_(firstRow)
{
    // As many bits as the largest number leaves that occurs on the way to a position.
    double bound = std::max(lastX, lastY);
    for (const auto &[column, row, offset] : {matrix[0], matrix[1]})
        bound = std::max({bound, std::fabs(row * top + offset), std::fabs(row * bottom + offset), std::fabs(column),
                          std::fabs(row), std::fabs(offset), std::fabs(right * column), std::fabs(bottom * row),
                          8 * column});
    // For a bound of 1000, 2^31 / 1000.01 lies between 2^21 and 2^22. That leaves 21 bits, and
    // 1000 * 2^21 still fits a signed 32-bit number.
    bits = std::min(std::ilogb(0x1p31 / (bound + 0.01)), 30);
    if (bits < 1)
        return;

    const double scale = std::ldexp(1.0, bits), fine = std::ldexp(1.0, bits + 30);
    // Steps may be off by 1/256 pixel in all, less what rounding takes.
    const double allowed = 0.00390625 - std::ldexp(1.0, 1 - bits);
    double longest = width;
    bool alwaysNear = true;
    std::array<double, 2> lacking{};
    for (std::size_t i = 0; i < 2; ++i) {
        const auto &[column, row, offset] = matrix[i];
        const auto rounded = [=](double value) { return std::trunc(value * scale + (value < 0 ? -0.5 : 0.5)); };
        const double columnError = column - rounded(column) / scale, rowError = row - rounded(row) / scale;
        const double offsetError = std::fabs(offset - rounded(offset) / scale);
        alwaysNear &= std::fabs(width * columnError) < allowed - offsetError;
        // The number of pixels after which the error of the step uses up the allowance. An exact
        // step sets no limit and must not be divided by.
        if (columnError != 0)
            longest = std::min(longest, (allowed - offsetError - 2 * std::fabs(rowError)) / std::fabs(columnError));
        lacking[i] = columnError;

        const double start = firstRow * row + offset;
        Axis &axis = axes_[i];
        axis.step = column;
        axis.perColumn = static_cast<std::int32_t>(rounded(column));
        axis.perRow = static_cast<std::int32_t>(rounded(row));
        axis.start = static_cast<std::int64_t>(start * scale + 0.5);
        // What start lacks, 30 bits finer than the position itself.
        axis.rest = static_cast<std::int64_t>((start - static_cast<double>(axis.start) / scale) * fine);
        axis.rowRest = static_cast<std::int64_t>(rowError * fine);
    }
    // A multiple of 8, so that no group of four pixels straddles two intervals.
    interval_ = static_cast<std::int32_t>(std::max(alwaysNear ? width : longest, 0.0)) & ~7;
    if (interval_ < 8)
        return;

    const int intervalBits = std::bit_width(static_cast<std::uint32_t>(interval_ - 1));
    intervalShift_ = 30 - intervalBits;
    for (std::size_t i = 0; i < 2; ++i) {
        // If a step lacks a quarter unit and the interval is 64, pixelError is 2^28, lane 2^22,
        // the interval's share 2^28 and the shift 24: each interval gives back 2^28 >> 24 = 16
        // units, which is 64 quarters.
        const auto pixelError = static_cast<std::int64_t>(lacking[i] * fine);
        axes_[i].lane = (pixelError + (std::int64_t{1} << (intervalBits - 1))) >> intervalBits;
        axes_[i].interval = interval_ * axes_[i].lane;
    }
}

AffineSteps::Position AffineSteps::at(std::int32_t column, std::int32_t row) const
{
    const std::int64_t below = row - firstRow_;
    const auto along = [&](const Axis &axis) {
        // The first row uses start as rounded; other rows add the remainders, summed in fine units
        // and rounded once.
        const std::int64_t carried = below == 0 ? 0 : (axis.rest + below * axis.rowRest + (1 << 29)) >> 30;
        // Multiplies the unrounded step, so the error doesn't grow with the column.
        const double moved = column * std::ldexp(axis.step, bits) + 0.5;
        return low(axis.start + below * axis.perRow + carried + static_cast<std::int64_t>(moved));
    };
    return {along(axes_[0]), along(axes_[1])};
}

void AffineSteps::follow(Positions &positions, const Run &run, std::int32_t first, std::int32_t count) const
{
    // Pixel `first` belongs at entry 4, because whole groups may write up to three entries ahead
    // of it.
    follow(positions.x.data() + 4, axes_[0], run.start.x, run, first, count);
    follow(positions.y.data() + 4, axes_[1], run.start.y, run, first, count);
}

void AffineSteps::follow(std::int32_t *positions, const Axis &axis, std::int32_t start, const Run &run,
                         std::int32_t first, std::int32_t count) const
{
    // What a pixel gets back that has so many intervals behind it.
    const auto madeUp = [&](std::int32_t intervals, std::int32_t pixel) {
        // The mask requires lanes to be a power of two.
        const std::int64_t lane = pixel & (run.lanes - 1);
        return intervals == 0 ? 0 : low((intervals * axis.interval + lane * axis.lane) >> intervalShift_);
    };
    // Unsigned, since positions far outside may wrap around.
    const auto step = static_cast<std::uint32_t>(axis.perColumn);
    const std::int32_t end = first + count;
    for (std::int32_t from = first & ~3; from < end;) {
        // Each interval is computed afresh from start with its own correction; within it, only
        // whole steps are added.
        const std::int32_t intervals = from / interval_, to = std::min((intervals + 1) * interval_, end);
        std::array<std::uint32_t, 4> group;
        for (std::int32_t k = 0; k < 4; ++k)
            group[static_cast<std::size_t>(k)] = static_cast<std::uint32_t>(start) +
                                                 static_cast<std::uint32_t>(madeUp(intervals, k)) +
                                                 static_cast<std::uint32_t>(from + k) * step;
        // Whole groups: a few entries before and after the wanted ones are written, too.
        for (; from < to; from += 4)
            for (std::size_t k = 0; k < 4; ++k) {
                positions[from - first + static_cast<std::int32_t>(k)] = static_cast<std::int32_t>(group[k]);
                group[k] += 4 * step;
            }
    }
    // Behind the last group of four, nothing is made up for any more.
    const std::int32_t rest = run.length & ~3;
    // With length 67 and interval 64, pixels 64 to 66 would open a new interval. They are
    // overwritten here with the correction of the interval before, which is 0 for the first.
    if (run.lanes == 4 && rest > 0 && rest % interval_ == 0)
        for (std::int32_t pixel = std::max(rest, first); pixel < std::min(run.length, end); ++pixel)
            positions[pixel - first] =
                static_cast<std::int32_t>(static_cast<std::uint32_t>(start) + static_cast<std::uint32_t>(pixel) * step +
                                          static_cast<std::uint32_t>(madeUp(rest / interval_ - 1, pixel)));
}

} // namespace pelx::pim
