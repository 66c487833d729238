// From positions to pixels: what lies at given positions of a source goes into neighbouring pixels of one row. The
// centre of the source's pixel (0, 0) is the position (0, 0).
#pragma once

#include "core/host_buffer.h"
#include "geometry/polygon.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

constexpr std::int32_t SamplesAtOnce = 256; // so many pixels are sampled at a time, at most

enum class Interpolation : std::uint8_t { None, Nearest, Bilinear, Bicubic };

// The first of its kind that an interpolation word asks for.
constexpr Interpolation interpolationOf(std::int32_t mode)
{
    return (mode & PIM_NEAREST) != 0    ? Interpolation::Nearest
           : (mode & PIM_BILINEAR) != 0 ? Interpolation::Bilinear
           : (mode & PIM_BICUBIC) != 0  ? Interpolation::Bicubic
                                        : Interpolation::None;
}

// Positions as integers with that many fraction bits, 0 to 31. Halfway between two pixels the right or lower one
// counts.
struct FixedPositions {
    const std::int32_t *x, *y;
    int bits;
    int weightBits = 14; // of the weights with which 8- and 16-bit pixels are interpolated

    std::int32_t cell(std::int32_t position) const { return position >> bits; }
    std::int32_t nearest(std::int32_t position) const { return cell(position) + ((position & half()) != 0); }
    std::int32_t weight(std::int32_t position) const
    {
        // Unsigned: with 31 bits, rounding takes a fraction beyond the largest signed integer.
        const std::uint32_t fraction = static_cast<std::uint32_t>(position) & mask();
        const int down = bits > weightBits ? bits - weightBits : 0, up = bits < weightBits ? weightBits - bits : 0;
        return static_cast<std::int32_t>(((fraction << up) + (1U << down >> 1)) >> down);
    }
    double fraction(std::int32_t position) const { return (position & static_cast<std::int32_t>(mask())) / scale(); }
    double real(std::int32_t position) const { return position / scale(); }

    std::uint32_t mask() const { return (1U << bits) - 1; }
    std::int32_t half() const { return static_cast<std::int32_t>(1U << bits >> 1); }
    double scale() const { return static_cast<double>(1U << bits); }
};

// Positions in double precision. Any value is allowed, NaN too. Halfway between two pixels the one farther from 0
// counts.
struct RealPositions {
    const double *x, *y;
    double bias = 0;             // is added before positions are rounded to whole pixels: 2^-53 makes -0.5 a 0
    bool integerWeights = false; // interpolate 8- and 16-bit pixels with weights of 14 bits, not in double precision
    static constexpr int weightBits = 14;

    static std::int32_t whole(double position)
    {
        // In two steps, each of which is one instruction, and which turn NaN into a number.
        constexpr double limit = 2147483647;
        position = position > -limit ? position : -limit;
        return static_cast<std::int32_t>(position < limit ? position : limit);
    }
    std::int32_t nearest(double position) const
    {
        const double biased = position + bias;
        return whole(biased + (biased < 0 ? -0.5 : 0.5));
    }
    double real(double position) const { return position; }
};

// What becomes of a bicubic NaN in a float image.
enum class Undefined : std::uint8_t { Stays, BecomesLargest };

class Sampler {
public:
    // Reads the source and what lies around it. It has no 1-bit pixels.
    explicit Sampler(const HostBuffer &source, Undefined undefined = Undefined::Stays);

    // `run` is a part of a row, of any pixel type, with up to SamplesAtOnce pixels; `at` tells the position of each.
    // Those without a pixel of the source there stay as they were. Narrower images take the low bits; floats are
    // rounded and clamped.
    template <class Positions>
    void nearest(const HostBuffer &run, const Positions &at) const;

    // Where the 2 x 2 pixels around a position aren't all there, the nearest one counts.
    template <class Positions>
    void bilinear(const HostBuffer &run, const Positions &at) const;

    // The same with 4 x 4 pixels. Results are rounded and clamped. Positions very near to a pixel are that pixel.
    template <class Positions>
    void bicubic(const HostBuffer &run, const Positions &at) const;

    // For positions that all have their 4 x 4 pixels, and are taken as they are.
    void bicubicInside(const HostBuffer &run, const RealPositions &at) const;

    template <class Positions>
    void sample(Interpolation interpolation, const HostBuffer &run, const Positions &at) const
    {
        switch (interpolation) {
        case Interpolation::None: break;
        case Interpolation::Nearest: return nearest(run, at);
        case Interpolation::Bilinear: return bilinear(run, at);
        case Interpolation::Bicubic: return bicubic(run, at);
        }
    }

private:
    HostBuffer source_;
    Undefined undefined_;
};

// The part of a source, and of what lies around it, that is read for positions in a rectangle.
HostBuffer partAround(const HostBuffer &source, const Rectangle &positions);

} // namespace pelx::pim
