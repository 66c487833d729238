// Histogram equalisation: a table that brings the grey levels of an image into a chosen distribution.
#include "layers/equalize_histogram.h"

#include "core/buffer_operations.h"
#include "core/extremes.h"
#include "core/look_up.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "layers/measurement_layers.h"
#include "layers/temporary.h"
#include "pelxim/pelxim.h"

#include <span>

namespace pelx::pim {

namespace {

std::uint32_t levelOf(double value) { return toPixel<Conversion::Clamp, std::uint32_t>(value); }

// Tells what becomes of each grey level.
class Remapping {
public:
    // `highest` is the highest level that the table can hold.
    Remapping(const Equalization &wanted, std::span<const std::uint32_t> histogram, std::uint32_t highest)
        : wanted_(wanted), histogram_(histogram), highest_(highest), first_(levelOf(wanted.min)),
          last_(levelOf(wanted.max))
    {
        for (std::size_t level = first_; level < histogram.size() && level <= last_; ++level)
            total_ += histogram[level];
        // The Rayleigh distribution has no end: the share that would lie beyond the last level is cut off.
        const double range = (wanted.max - wanted.min) / wanted.alpha;
        const double pixels = static_cast<double>(total_) * (1 - std::exp(-range * range / 2));
        cutOff_ = std::min(static_cast<std::uint64_t>(TruncateToInt(pixels)), total_ - 1);
    }

    // Levels must be asked for in their order, from 0 on.
    std::uint32_t next(std::uint32_t level)
    {
        if (level < first_ || level > last_)
            return std::min(level, highest_);
        sum_ += histogram_[level];
        return std::min(total_ == 0 ? first_ : equalized(level), highest_);
    }

private:
    std::uint32_t equalized(std::uint32_t level) const
    {
        const auto [type, alpha, min, max] = wanted_;
        const double sum = static_cast<double>(sum_), total = static_cast<double>(total_), share = sum / total;
        switch (type) {
        case PIM_EQUALIZE_UNIFORM:
            if (highest_ <= 0xFF)
                return first_ + static_cast<std::uint32_t>((last_ - first_) * sum_ / total_);
            return first_ + levelOf((max - min) * sum / total);
        case PIM_EQUALIZE_EXPONENTIAL: return sum_ == total_ ? last_ : levelOf(min - std::log(1 - share) / alpha);
        case PIM_EQUALIZE_RAYLEIGH:
            if (sum_ > cutOff_)
                return alpha != 0 ? last_ : first_;
            return levelOf(min + std::sqrt(2 * alpha * alpha * std::log(1 / (1 - share))));
        case PIM_EQUALIZE_CUBE_ROOTS: {
            if (sum_ == total_)
                return last_;
            if (min == 0)
                return levelOf(max * std::pow(share, 3.0));
            const double from = std::pow(min, 1.0 / 3), to = std::pow(max, 1.0 / 3);
            return levelOf(std::pow(from + (to - from) * share, 3.0));
        }
        default: return min == 0 ? level : levelOf(min * std::pow(max / min, share)); // PIM_EQUALIZE_LOGARITHMS
        }
    }

    Equalization wanted_;
    std::span<const std::uint32_t> histogram_;
    std::uint32_t highest_, first_, last_;
    std::uint64_t total_ = 0, sum_ = 0, cutOff_ = 0; // pixels from the first level to the last, and to the current one
};

// The table that remaps one band: an entry for each level that its pixels can have or, of 32-bit pixels, do have.
std::unique_ptr<BufferObject> makeTable(BufferObject &band, Equalization wanted, const BufferObject &destination)
{
    std::unique_ptr<BufferObject> integers;
    if (isFloat(band.type())) {
        integers = makeTemporary(band.system(), 1, band.sizeX(), band.sizeY(), PixelType::U32);
        copyBuffer(*integers, band, Conversion::Clamp);
    }
    BufferObject &source = integers != nullptr ? *integers : band;

    HostBuffer pixels = source.band(0);
    pixels.type = unsignedOf(pixels.type);
    const double highest = highestValue(pixels.type);
    const double levels = 1 + (pixels.depth() < 32 ? highest : rangeOf(pixels).highest);
    if (levels > std::numeric_limits<std::int32_t>::max())
        throw std::bad_alloc();
    BufferObject histogram(source.system(), 1, static_cast<std::int32_t>(levels), 1, PixelType::U32,
                           PIM_HISTOGRAM_RESULT);
    HistogramOverPieces(histogram, source);

    if (wanted.type == PIM_EQUALIZE_EXPONENTIAL || wanted.type == PIM_EQUALIZE_RAYLEIGH)
        wanted.max = highest;
    const bool isTable = destination.kind == LookUpTableKind;
    const std::int32_t entries = isTable ? std::min(histogram.sizeX(), destination.sizeX()) : histogram.sizeX();
    const std::span counts(rowsOf<const std::uint32_t>(histogram.band(0)).row(0),
                           static_cast<std::size_t>(histogram.sizeX()));
    Remapping remapping(wanted, counts, levelOf(isTable ? std::ldexp(1, depthOf(destination.type())) - 1 : highest));
    // Signed pixels hold levels as unsigned ones do, bit for bit.
    auto table = makeTemporary(source.system(), 1, entries, 1, unpackedOf(destination.type()));
    visitPixelBits(table->type(), [&]<class T> {
        T *const entry = rowsOf<T>(table->band(0)).row(0);
        for (std::int32_t level = 0; level < entries; ++level)
            entry[level] = toPixel<Conversion::Clamp, T>(remapping.next(static_cast<std::uint32_t>(level)));
    });
    return table;
}

} // namespace

void EqualizeHistogram(BufferObject &destination, BufferObject &source, const Equalization &wanted)
{
    const bool oneForAll = source.bands() == 1;
    const std::int32_t bands = oneForAll ? destination.bands() : std::min(source.bands(), destination.bands());

    // All tables come before the first pixel.
    std::vector<std::unique_ptr<BufferObject>> tables;
    for (std::int32_t band = 0; band < (oneForAll ? 1 : bands); ++band) {
        BufferObject from(source, band);
        tables.push_back(makeTable(from, wanted, destination));
    }
    // Several bands from one need a copy, since that one may be among them.
    std::unique_ptr<BufferObject> copy;
    if (oneForAll && bands > 1) {
        copy = makeTemporary(source.system(), 1, source.sizeX(), source.sizeY(), source.type());
        copyBuffer(*copy, source);
    }
    for (std::int32_t band = 0; band < bands; ++band) {
        BufferObject &table = *tables[oneForAll ? 0 : static_cast<std::size_t>(band)];
        if (destination.kind == LookUpTableKind) {
            copyPixels(destination.band(band), table.band(0));
            continue;
        }
        BufferObject to(destination, band), from(copy ? *copy : source, oneForAll ? 0 : band);
        mapThroughTable(to, from, table);
    }
    destination.markModified();
}

} // namespace pelx::pim
