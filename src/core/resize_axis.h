// Which source pixels make each pixel of a scaled image, and with what weight, along one axis.
#pragma once

#include "core/resize.h"

#include <span>
#include <vector>

namespace pelx {

struct Share {
    std::int32_t pixel;
    double weight;
};

// Neighbouring pixels along an axis.
struct PixelRun {
    std::int32_t first, size;
};

class Axis {
public:
    Axis(std::int32_t sourceSize, std::int32_t room, double scale, Resampling resampling);

    std::int32_t size() const { return static_cast<std::int32_t>(divisors_.size()); } // of the result

    // Of a pixel, or of a run of them. Each has at least one.
    std::span<const Share> shares(std::int32_t x) const { return shares({x, 1}); }
    std::span<const Share> shares(PixelRun run) const
    {
        const std::size_t first = ends_[static_cast<std::size_t>(run.first)];
        return std::span(shares_).subspan(first, ends_[static_cast<std::size_t>(run.first + run.size)] - first);
    }

    // What the sum of a pixel's shares is divided by.
    double divisor(std::int32_t x) const { return divisors_[static_cast<std::size_t>(x)]; }

    // All source pixels that a run needs lie in this one.
    PixelRun sourceOf(PixelRun run) const;

    // The largest power of two, up to 1, of which all weights are multiples. 0 where it would be below 1/256, where a
    // weight is negative, or where a sum is divided.
    double unit() const;
    void multiplyWeights(double factor);

    // Whether each pixel x takes the source's pixels 2x and 2x + 1, with equal weights, and no others.
    bool takesPairs() const;

private:
    void addShares(std::int32_t x, double scale, Resampling resampling);
    void add(double position, double weight);
    void endPixel();

    std::int32_t sourceSize_;
    std::vector<Share> shares_;        // of all pixels, in their order
    std::vector<std::size_t> ends_{0}; // where the shares of each pixel end, after where those of the first one begin
    std::vector<double> divisors_;
};

} // namespace pelx
