// Positions along the rows of an affine warp in fixed point: from pixel to pixel they grow by whole steps, and what the
// steps lack is made up for at intervals. How a tier of processors does that decides the last bits.
#pragma once

#include "geometry/sampling.h"

#include <array>

namespace pelx::pim {

using Matrix = std::array<std::array<double, 3>, 3>;

class AffineSteps {
public:
    // `matrix` leads from a pixel of the destination to its position in the source. `top`, `right` and `bottom` bound
    // the part of the destination that the source covers, `width` is that of the destination; `lastX` and `lastY` are
    // the source's last column and row.
    AffineSteps(const Matrix &matrix, std::int32_t firstRow, double top, double right, double bottom,
                std::int32_t width, std::int32_t lastX, std::int32_t lastY);

    // Whether steps come near enough to the exact positions.
    bool suffice() const { return bits >= 1 && interval_ >= 8; }

    struct Position {
        std::int32_t x, y;
    };
    Position at(std::int32_t column, std::int32_t row) const;

    // A run of pixels in steps, on a tier that computes so many pixels at a time: 1, 2 or 4.
    struct Run {
        Position start; // of its first pixel
        std::int32_t length;
        int lanes;
    };
    // Its pixels from the one numbered `first` on, up to SamplesAtOnce of them.
    struct Positions {
        std::array<std::int32_t, SamplesAtOnce + 8> x, y; // begin at the fourth entry
    };
    void follow(Positions &positions, const Run &run, std::int32_t first, std::int32_t count) const;

    Position perColumn() const { return {axes_[0].perColumn, axes_[1].perColumn}; }

    int bits = 0;

private:
    struct Axis {
        double step;                       // from column to column
        std::int32_t perColumn, perRow;    // the steps
        std::int64_t start, rest, rowRest; // of the first row, and what is lacking there and in every step down
        std::int64_t lane, interval;       // what is lacking in a step, and in all steps of an interval
    };

    void follow(std::int32_t *positions, const Axis &axis, std::int32_t start, const Run &run, std::int32_t first,
                std::int32_t count) const;

    std::int32_t firstRow_, interval_ = 0;
    int intervalShift_ = 0;
    std::array<Axis, 2> axes_{};
};

} // namespace pelx::pim
