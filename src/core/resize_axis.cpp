// Which source pixels make each pixel of a scaled image, and with what weight, along one axis.
#include "core/resize_axis.h"

#include "core/cubic_weight.h"
#include "core/pixel_loop.h"

namespace pelx {

namespace {

// A position without the rounding errors of the division that it comes from: pixels that meet, meet exactly.
double exactly(double position)
{
    constexpr double unit = 1 << 30;
    return std::nearbyint(position * unit) / unit;
}

} // namespace

Axis::Axis(std::int32_t sourceSize, std::int32_t room, double scale, Resampling resampling) : sourceSize_(sourceSize)
{
    if (resampling == Resampling::Best)
        resampling = scale < 1 ? Resampling::Average : Resampling::Bicubic;
    // The result has the pixels whose centres lie in the scaled source.
    const double scaledSize = std::ceil(exactly(sourceSize * scale) - 0.5);
    const std::int32_t size = std::clamp(toPixel<Conversion::Clamp, std::int32_t>(scaledSize), 1, room);
    for (std::int32_t x = 0; x < size; ++x) {
        addShares(x, scale, resampling);
        endPixel();
    }
}

void Axis::addShares(std::int32_t x, double scale, Resampling resampling)
{
    // Where the pixel's centre falls in the source, whose pixel i has its centre at i.
    const double centre = exactly((x + 0.5) / scale) - 0.5, left = std::floor(centre);
    switch (resampling) {
    case Resampling::Bilinear:
        add(left, left + 1 - centre);
        add(left + 1, centre - left);
        break;
    case Resampling::Bicubic:
        for (int i = -1; i <= 2; ++i)
            add(left + i, cubicWeight(std::fabs(left + i - centre)));
        break;
    case Resampling::Average: {
        const double from = exactly(x / scale), to = std::min<double>(exactly((x + 1) / scale), sourceSize_);
        for (double pixel = std::floor(from); pixel < to; ++pixel)
            add(pixel, std::min(pixel + 1, to) - std::max(pixel, from));
        break;
    }
    default: add(std::floor(centre + 0.5), 1);
    }
}

// A position beside the source counts for its outermost pixel.
void Axis::add(double position, double weight)
{
    if (weight != 0) // 0 times infinity is no number
        shares_.push_back({std::clamp(toPixel<Conversion::Clamp, std::int32_t>(position), 0, sourceSize_ - 1), weight});
}

// After the shares of a pixel.
void Axis::endPixel()
{
    const std::size_t first = ends_.back();
    double total = 0;
    for (std::size_t i = first; i < shares_.size(); ++i)
        total += shares_[i].weight;
    if (!(total > 0)) { // the scale is no number above 0, and nobody checked it
        shares_.resize(first);
        shares_.push_back({0, 1});
        total = 1;
    }
    // Weights take a power of two without being rounded, and spare all pixels a division.
    int exponent = 0;
    if (std::frexp(total, &exponent) == 0.5) {
        for (std::size_t i = first; i < shares_.size(); ++i)
            shares_[i].weight /= total;
        total = 1;
    }
    ends_.push_back(shares_.size());
    divisors_.push_back(total);
}

PixelRun Axis::sourceOf(PixelRun run) const
{
    const auto pixels = shares(run);
    const auto [first, last] = std::ranges::minmax(pixels, {}, &Share::pixel);
    return {first.pixel, last.pixel + 1 - first.pixel};
}

double Axis::unit() const
{
    constexpr std::int32_t parts = 256;
    if (std::ranges::any_of(divisors_, [](double divisor) { return divisor != 1; }))
        return 0;
    std::int32_t bits = parts; // of all weights
    for (const Share &share : shares_) {
        const auto weight = static_cast<std::int32_t>(share.weight * parts);
        if (weight < 0 || weight != share.weight * parts)
            return 0;
        bits |= weight;
    }
    return static_cast<double>(bits & -bits) / parts;
}

void Axis::multiplyWeights(double factor)
{
    for (Share &share : shares_)
        share.weight *= factor;
}

// The shares tell, not the scale: a source one pixel wide has no pairs.
bool Axis::takesPairs() const
{
    for (std::int32_t x = 0; x < size(); ++x) {
        const std::span<const Share> pair = shares(x);
        if (pair.size() != 2 || pair[0].pixel != 2 * x || pair[1].pixel != 2 * x + 1 ||
            pair[0].weight != pair[1].weight)
            return false;
    }
    return true;
}

} // namespace pelx
