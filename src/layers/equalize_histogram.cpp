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

#include <algorithm>

namespace pelx::pim {

namespace {

std::uint32_t levelOf(double value) { return toPixel<Conversion::Clamp, std::uint32_t>(value); }

// A grey level, and how many pixels have it.
struct Occurrence {
    std::uint32_t level, count;
};
using Histogram = std::vector<Occurrence>; // in the order of the levels

// Tells what becomes of each grey level.
class Remapping {
public:
    // `highest` is the highest level that the result can hold.
    Remapping(const Equalization &wanted, const Histogram &histogram, std::uint32_t highest)
        : wanted_(wanted), next_(histogram.begin()), end_(histogram.end()), highest_(highest),
          first_(levelOf(wanted.min)), last_(levelOf(wanted.max))
    {
        for (const Occurrence &occurrence : histogram)
            if (first_ <= occurrence.level && occurrence.level <= last_)
                total_ += occurrence.count;
        // The Rayleigh distribution has no end: the share that would lie beyond the last level is cut off.
        const double range = (wanted.max - wanted.min) / wanted.alpha;
        const double pixels = static_cast<double>(total_) * (1 - std::exp(-range * range / 2));
        cutOff_ = std::min(static_cast<std::uint64_t>(TruncateToInt(pixels)), total_ - 1);
    }

    // Levels must be asked for in their order.
    std::uint32_t operator()(std::uint32_t level)
    {
        if (level < first_ || level > last_)
            return std::min(level, highest_);
        for (; next_ != end_ && next_->level <= level; ++next_)
            if (next_->level >= first_)
                sum_ += next_->count;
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
            return first_ + std::min(levelOf((max - min) * sum / total), last_ - first_);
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
    Histogram::const_iterator next_, end_;
    std::uint32_t highest_, first_, last_;
    std::uint64_t total_ = 0, sum_ = 0, cutOff_ = 0; // pixels from the first level to the last, and to the current one
};

// A band as grey levels: signed pixels hold them as unsigned ones do, bit for bit.
BufferObject levelsOf(const BufferObject &image, std::int32_t band)
{
    HostBuffer levels = image.band(band);
    levels.type = unsignedOf(levels.type);
    return BufferObject(levels);
}

// The levels of a band of 8 or 16 bits.
Histogram histogramOf(BufferObject &band)
{
    BufferObject counts(hostSystem(), 1, 1 << depthOf(band.type()), 1, PixelType::U32, PIM_HISTOGRAM_RESULT);
    HistogramOverPieces(counts, band);
    const std::uint32_t *const entries = rowsOf<std::uint32_t>(counts.band(0)).row(0);
    Histogram result;
    for (std::uint32_t level = 0; level < static_cast<std::uint32_t>(counts.sizeX()); ++level)
        if (entries[level] != 0)
            result.push_back({level, entries[level]});
    return result;
}

// The levels of a band of 32 bits. Each pixel becomes the place of its level in the histogram.
Histogram replaceByPlaces(const HostBuffer &band)
{
    const auto rows = rowsOf<std::uint32_t>(band);
    const auto forEachLevel = [rows, sizeX = band.sizeX, sizeY = band.sizeY](auto visitor) {
        for (std::int32_t y = 0; y < sizeY; ++y)
            for (std::int32_t x = 0; x < sizeX; ++x)
                visitor(rows.row(y)[x]);
    };
    const auto sizeX = static_cast<std::size_t>(band.sizeX), pixels = sizeX * static_cast<std::size_t>(band.sizeY);
    const auto highest = static_cast<std::uint32_t>(rangeOf(band).highest);
    Histogram result;
    if (highest < pixels) { // a histogram of all levels takes no more memory than the sort: each level is its place
        for (std::size_t level = 0; level <= highest; ++level)
            result.push_back({static_cast<std::uint32_t>(level), 0});
        forEachLevel([&](std::uint32_t level) { ++result[level].count; });
        return result;
    }
    // Each number holds a level and, in its lower half, the pixel that has it. There are fewer pixels than levels here.
    std::vector<std::uint64_t> sorted;
    sorted.reserve(pixels);
    forEachLevel([&](std::uint32_t level) { sorted.push_back(std::uint64_t{level} << 32 | sorted.size()); });
    std::ranges::sort(sorted);
    result.reserve(pixels);
    for (const std::uint64_t each : sorted) {
        const auto level = static_cast<std::uint32_t>(each >> 32), pixel = static_cast<std::uint32_t>(each);
        if (result.empty() || result.back().level != level)
            result.push_back({level, 0});
        ++result.back().count;
        rows.row(static_cast<std::int32_t>(pixel / sizeX))[pixel % sizeX] =
            static_cast<std::uint32_t>(result.size() - 1);
    }
    return result;
}

// What becomes of a band: an entry for each level or, for images of 32 bits, the pixels themselves.
std::unique_ptr<BufferObject> findReplacement(BufferObject &band, Equalization wanted, const BufferObject &destination)
{
    const bool isTable = (destination.kind & LookUpTableKind) != 0, deep = depthOf(band.type()) == 32;
    std::unique_ptr<BufferObject> result;
    if (deep) {
        result = std::make_unique<BufferObject>(hostSystem(), 1, band.sizeX(), band.sizeY(), PixelType::U32);
        copyBuffer(*result, band, Conversion::Clamp);
    }
    const Histogram histogram = deep ? replaceByPlaces(result->band(0)) : histogramOf(band);
    const double highest = highestValue(deep ? PixelType::U32 : band.type());
    if (wanted.type == PIM_EQUALIZE_EXPONENTIAL || wanted.type == PIM_EQUALIZE_RAYLEIGH)
        wanted.max = highest;
    Remapping becomes(wanted, histogram, levelOf(isTable ? std::ldexp(1, depthOf(destination.type())) - 1 : highest));
    if (deep && !isTable) {
        std::vector<std::uint32_t> levels;
        levels.reserve(histogram.size());
        for (const auto [level, count] : histogram)
            levels.push_back(count != 0 ? becomes(level) : 0);
        forEachPixel<std::uint32_t>(
            result->band(0), [entries = levels.data()](std::uint32_t place) { return entries[place]; },
            rowsOf<std::uint32_t>(result->band(0)));
        return result;
    }
    const std::int32_t levels = deep ? destination.sizeX() : 1 << depthOf(band.type());
    const std::int32_t entries = isTable ? std::min(levels, destination.sizeX()) : levels;
    result = std::make_unique<BufferObject>(hostSystem(), 1, entries, 1, PixelType::U32);
    for (std::int32_t level = 0; level < entries; ++level)
        rowsOf<std::uint32_t>(result->band(0)).row(0)[level] = becomes(static_cast<std::uint32_t>(level));
    return result;
}

} // namespace

void EqualizeHistogram(BufferObject &destination, BufferObject &source, const Equalization &wanted)
{
    const bool oneForAll = source.bands() == 1;
    const std::int32_t bands = oneForAll ? destination.bands() : std::min(source.bands(), destination.bands());

    // All replacements come before the first pixel.
    std::vector<std::unique_ptr<BufferObject>> replacements;
    for (std::int32_t band = 0; band < (oneForAll ? 1 : bands); ++band) {
        BufferObject from = levelsOf(source, band);
        replacements.push_back(findReplacement(from, wanted, destination));
    }
    // Only pixels of 8 and 16 bits are looked up. Several bands from one need a copy, since that one may be among them.
    const bool lookedUp = depthOf(source.type()) < 32 && (destination.kind & LookUpTableKind) == 0;
    std::unique_ptr<BufferObject> copy;
    if (lookedUp && oneForAll && bands > 1) {
        copy = makeTemporary(source.system(), 1, source.sizeX(), source.sizeY(), source.type());
        copyBuffer(*copy, source);
    }
    const MemoryKeeper keeper; // what the first band needs is there for the others
    for (std::int32_t band = 0; band < bands; ++band) {
        const std::int32_t sourceBand = oneForAll ? 0 : band;
        BufferObject &replacement = *replacements[static_cast<std::size_t>(sourceBand)];
        BufferObject to = levelsOf(destination, band), from = levelsOf(copy ? *copy : source, sourceBand);
        if (lookedUp)
            mapThroughTable(to, from, replacement);
        else
            copyPixels(to.band(0), replacement.band(0), Conversion::Clamp);
    }
    destination.markModified();
}

} // namespace pelx::pim
