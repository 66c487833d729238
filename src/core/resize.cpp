// Scaling of images.
#include "core/resize.h"

#include "core/cubic_weight.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "core/readable_source.h"

#include <span>

namespace pelx {

namespace {

// A position without the rounding errors of the division that it comes from: pixels that meet, meet exactly.
double exactly(double position)
{
    constexpr double unit = 1 << 30;
    return std::nearbyint(position * unit) / unit;
}

struct Share {
    std::int32_t pixel;
    double weight;
};

// Which source pixels make each pixel of the result, and with what weight, along one axis.
class Axis {
public:
    Axis(std::int32_t sourceSize, std::int32_t room, double scale, Interpolation interpolation);

    std::int32_t size() const { return static_cast<std::int32_t>(ends_.size()); } // of the result
    std::span<const Share> shares() const { return shares_; }                     // of all pixels, in their order
    std::span<const Share> shares(std::int32_t x) const
    {
        const auto index = static_cast<std::size_t>(x);
        const std::size_t first = x > 0 ? ends_[index - 1] : 0;
        return shares().subspan(first, ends_[index] - first);
    }
    double totalWeight(std::int32_t x) const { return totals_[static_cast<std::size_t>(x)]; }

private:
    void addShares(std::int32_t x, double scale, Interpolation interpolation);

    // A position beside the source counts for its outermost pixel.
    void add(double position, double weight)
    {
        if (weight != 0) // 0 times infinity is no number
            shares_.push_back(
                {std::clamp(toPixel<Conversion::Clamp, std::int32_t>(position), 0, sourceSize_ - 1), weight});
    }

    std::int32_t sourceSize_;
    std::vector<Share> shares_;
    std::vector<std::size_t> ends_; // of each pixel's shares
    std::vector<double> totals_;
};

Axis::Axis(std::int32_t sourceSize, std::int32_t room, double scale, Interpolation interpolation)
    : sourceSize_(sourceSize)
{
    if (interpolation == Interpolation::Best)
        interpolation = scale < 1 ? Interpolation::Average : Interpolation::Bicubic;
    // The result has the pixels whose centres lie in the scaled source.
    const double scaledSize = std::ceil(exactly(sourceSize * scale) - 0.5);
    const std::int32_t size = std::clamp(toPixel<Conversion::Clamp, std::int32_t>(scaledSize), 1, room);
    for (std::int32_t x = 0; x < size; ++x) {
        addShares(x, scale, interpolation);
        ends_.push_back(shares_.size());
        double total = 0;
        for (const Share &share : shares(x))
            total += share.weight;
        totals_.push_back(total);
    }
}

void Axis::addShares(std::int32_t x, double scale, Interpolation interpolation)
{
    // Where the pixel's centre falls in the source, whose pixel i has its centre at i.
    const double centre = exactly((x + 0.5) / scale) - 0.5, left = std::floor(centre);
    switch (interpolation) {
    case Interpolation::Bilinear:
        add(left, left + 1 - centre);
        add(left + 1, centre - left);
        break;
    case Interpolation::Bicubic:
        for (int i = -1; i <= 2; ++i)
            add(left + i, cubicWeight(std::fabs(left + i - centre)));
        break;
    case Interpolation::Average: {
        const double from = exactly(x / scale), to = std::min<double>(exactly((x + 1) / scale), sourceSize_);
        for (double pixel = std::floor(from); pixel < to; ++pixel)
            add(pixel, std::min(pixel + 1, to) - std::max(pixel, from));
        break;
    }
    default: add(std::floor(centre + 0.5), 1);
    }
}

// A row of the result, of the source's type, from the nearest pixels of one of its rows.
void pickPixels(const HostBuffer &result, const HostBuffer &source, std::int32_t y, std::span<const Share> nearest)
{
    visitPixelType(source.type, [&]<class T> {
        const T *const from = rowsOf<T>(source).row(y);
        T *to = rowsOf<T>(result).row(0);
#pragma GCC unroll 8 // twice as fast
        for (const Share &share : nearest)
            *to++ = from[share.pixel];
    });
}

// The weighted sum of some rows of the source. It starts at the zero that changes no number, not even -0.
void addRows(std::span<double> sums, const HostBuffer &source, std::span<const Share> rows)
{
    std::ranges::fill(sums, -0.0);
    visitPixelType(source.type, [&]<class S> {
        for (const Share &share : rows) {
            const S *const row = rowsOf<S>(source).row(share.pixel);
            for (std::size_t x = 0; x < sums.size(); ++x)
                sums[x] += share.weight * static_cast<double>(row[x]);
        }
    });
}

// A row of the result from that sum. The division comes last, so that the average of whole numbers is exact.
void addColumns(const HostBuffer &result, std::span<const double> sums, const Axis &columns, double totalOfRows)
{
    visitPixelType(result.type, [&]<class D> {
        D *const to = rowsOf<D>(result).row(0);
        for (std::int32_t x = 0; x < result.sizeX; ++x) {
            double sum = -0.0;
            for (const Share &share : columns.shares(x))
                sum += share.weight * sums[static_cast<std::size_t>(share.pixel)];
            to[x] = toPixel<Conversion::Nearest, D>(sum / (columns.totalWeight(x) * totalOfRows));
        }
    });
}

} // namespace

void resizeBuffer(BufferObject &destination, BufferObject &source, double scaleX, double scaleY,
                  Interpolation interpolation, bool clearOutside)
{
    const Axis columns(source.sizeX(), destination.sizeX(), scaleX, interpolation);
    const Axis rows(source.sizeY(), destination.sizeY(), scaleY, interpolation);
    const ReadableSource from(source, destination, unpackedOf(source.type()), ReadableSource::Reach::WholeImage);
    const bool nearest = interpolation == Interpolation::Nearest;
    const WorkPiece row = makeWorkPiece(destination.system(), columns.size(), 1,
                                        unpackedOf(nearest ? source.type() : destination.type()));
    const Conversion conversion = isBinary(destination.type()) ? Conversion::Wrap : Conversion::Nearest;
    std::vector<double> sums(static_cast<std::size_t>(source.sizeX()));

    for (std::int32_t band = 0; band < CommonArea{&destination, &source}.bands; ++band) {
        if (clearOutside)
            fillPixels(destination.band(band), 0);
        for (std::int32_t y = 0; y < rows.size(); ++y) {
            if (nearest) {
                pickPixels(row.piece, from.band(band), rows.shares(y).front().pixel, columns.shares());
            } else {
                addRows(sums, from.band(band), rows.shares(y));
                addColumns(row.piece, sums, columns, rows.totalWeight(y));
            }
            copyPixels(destination.band(band).part(0, y, columns.size(), 1), row.piece, conversion);
        }
    }
    destination.markModified();
}

} // namespace pelx
