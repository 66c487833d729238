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

// A grey level that occurs, and how often.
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
    Histogram::const_iterator next_, end_;
    std::uint32_t highest_, first_, last_;
    std::uint64_t total_ = 0, sum_ = 0, cutOff_ = 0; // pixels from the first level to the last, and to the current one
};

// How pixels become levels: floats are cut to the range, signed integers keep their bits.
Conversion levelConversion(const BufferObject &image)
{
    return isFloat(image.type()) ? Conversion::Clamp : Conversion::Wrap;
}

// The levels of a band: its pixels without their sign or fraction. Those of 32 bits or floats are sorted, since there
// may be more of them than any table has entries.
Histogram histogramOf(BufferObject &band)
{
    Histogram result;
    if (depthOf(band.type()) < 32) {
        BufferObject counts(hostSystem(), 1, 1 << depthOf(band.type()), 1, PixelType::U32, PIM_HISTOGRAM_RESULT);
        HistogramOverPieces(counts, band);
        const std::uint32_t *const entries = rowsOf<std::uint32_t>(counts.band(0)).row(0);
        for (std::uint32_t level = 0; level < static_cast<std::uint32_t>(counts.sizeX()); ++level)
            if (entries[level] != 0)
                result.push_back({level, entries[level]});
        return result;
    }
    BufferObject levels(hostSystem(), 1, band.sizeX(), band.sizeY(), PixelType::U32);
    copyBuffer(levels, band, levelConversion(band));
    std::vector<std::uint32_t> sorted;
    sorted.reserve(static_cast<std::size_t>(levels.sizeX()) * static_cast<std::size_t>(levels.sizeY()));
    for (std::int32_t y = 0; y < levels.sizeY(); ++y) {
        const std::uint32_t *const row = rowsOf<std::uint32_t>(levels.band(0)).row(y);
        sorted.insert(sorted.end(), row, row + levels.sizeX());
    }
    std::ranges::sort(sorted);
    for (const std::uint32_t level : sorted)
        if (!result.empty() && result.back().level == level)
            ++result.back().count;
        else
            result.push_back({level, 1});
    return result;
}

// What becomes of the pixels of one band: a table with an entry for each level or, for 32-bit images, the levels that
// occur with what each becomes.
struct Replacement {
    std::unique_ptr<BufferObject> table;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> levels;
};

Replacement findReplacement(BufferObject &band, Equalization wanted, const BufferObject &destination)
{
    const Histogram histogram = histogramOf(band);
    const bool isTable = (destination.kind & LookUpTableKind) != 0, deep = depthOf(band.type()) == 32;
    const double highest = highestValue(deep ? PixelType::U32 : unsignedOf(band.type()));
    if (wanted.type == PIM_EQUALIZE_EXPONENTIAL || wanted.type == PIM_EQUALIZE_RAYLEIGH)
        wanted.max = highest;
    Remapping becomes(wanted, histogram, levelOf(isTable ? std::ldexp(1, depthOf(destination.type())) - 1 : highest));
    Replacement result;
    if (deep && !isTable) {
        for (const Occurrence &occurrence : histogram)
            result.levels.emplace_back(occurrence.level, becomes(occurrence.level));
        return result;
    }
    const std::int32_t levels = deep ? destination.sizeX() : 1 << depthOf(band.type());
    const std::int32_t entries = isTable ? std::min(levels, destination.sizeX()) : levels;
    // Signed pixels hold levels as unsigned ones do, bit for bit.
    result.table = makeTemporary(hostSystem(), 1, entries, 1, unpackedOf(destination.type()));
    visitPixelBits(result.table->type(), [&]<class T> {
        T *const entry = rowsOf<T>(result.table->band(0)).row(0);
        for (std::int32_t level = 0; level < entries; ++level)
            entry[level] = toPixel<Conversion::Clamp, T>(becomes(static_cast<std::uint32_t>(level)));
    });
    return result;
}

void replaceLevels(BufferObject &destination, BufferObject &source, const Replacement &replacement)
{
    BufferObject *const buffers[] = {&destination, &source};
    PieceIterator pieces({{Shown::Unpacked, Shown::Own}}, buffers);
    const WorkPiece row = makeWorkPiece(destination.system(), source.sizeX(), 1, PixelType::U32);
    for (; pieces.next(); pieces.store(Conversion::Wrap))
        for (std::int32_t y = 0; y < pieces[0].sizeY; ++y) {
            HostBuffer to = pieces[0].part(0, y, pieces[0].sizeX, 1);
            to.type = unsignedOf(to.type);
            copyPixels(row.piece, pieces[1].part(0, y, to.sizeX, 1), levelConversion(source));
            std::uint32_t *const levels = rowsOf<std::uint32_t>(row.piece).row(0);
            for (std::int32_t x = 0; x < to.sizeX; ++x)
                levels[x] = std::ranges::lower_bound(replacement.levels, levels[x], {},
                                                     &std::pair<std::uint32_t, std::uint32_t>::first)
                                ->second;
            copyPixels(to, row.piece, Conversion::Clamp);
        }
}

} // namespace

void EqualizeHistogram(BufferObject &destination, BufferObject &source, const Equalization &wanted)
{
    const bool oneForAll = source.bands() == 1;
    const std::int32_t bands = oneForAll ? destination.bands() : std::min(source.bands(), destination.bands());

    // All replacements come before the first pixel.
    std::vector<Replacement> replacements;
    for (std::int32_t band = 0; band < (oneForAll ? 1 : bands); ++band) {
        BufferObject from(source, band);
        replacements.push_back(findReplacement(from, wanted, destination));
    }
    // Several bands from one need a copy, since that one may be among them.
    std::unique_ptr<BufferObject> copy;
    if (oneForAll && bands > 1) {
        copy = makeTemporary(source.system(), 1, source.sizeX(), source.sizeY(), source.type());
        copyBuffer(*copy, source);
    }
    const MemoryKeeper keeper; // what the first band needs is there for the others
    for (std::int32_t band = 0; band < bands; ++band) {
        const Replacement &replacement = replacements[oneForAll ? 0 : static_cast<std::size_t>(band)];
        BufferObject to(destination, band), from(copy ? *copy : source, oneForAll ? 0 : band);
        if ((destination.kind & LookUpTableKind) != 0)
            copyPixels(destination.band(band), replacement.table->band(0));
        else if (replacement.table != nullptr)
            mapThroughTable(to, from, *replacement.table);
        else
            replaceLevels(to, from, replacement);
    }
    destination.markModified();
}

} // namespace pelx::pim
