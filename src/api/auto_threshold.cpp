// The automatic threshold. The smoothed histogram is searched for two peaks; the threshold is the valley between them,
// moved until it also lies between the means of the two classes of pixels that it separates. A histogram without such a
// valley is cut in the middle.
#include "api/auto_threshold.h"

#include "core/extremes.h"
#include "core/pixel_loop.h"
#include "layers/measurement_layers.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <optional>

namespace pelx::pim {

namespace {

using Counts = std::vector<std::uint32_t>; // of the pixels of each level
using Level = std::size_t;

// The first and the last level that occur; 0 and 0 when none does.
std::pair<Level, Level> HistogramNonZeroRange(const Counts &counts)
{
    const auto occurs = [](std::uint32_t count) { return count != 0; };
    if (std::ranges::none_of(counts, occurs))
        return {0, 0};
    const auto first = std::find_if(counts.begin(), counts.end(), occurs) - counts.begin();
    const auto behindLast = std::find_if(counts.rbegin(), counts.rend(), occurs) - counts.rbegin();
    return {static_cast<Level>(first), counts.size() - 1 - static_cast<Level>(behindLast)};
}

Level HistogramMidRange(const Counts &counts)
{
    const auto [first, last] = HistogramNonZeroRange(counts);
    return (first + last + 1) / 2;
}

bool HasTwoNonZeroBins(const Counts &counts)
{
    const auto [first, last] = HistogramNonZeroRange(counts);
    return first < last;
}

// Small counts would vanish when they are smoothed.
void ScaleHistogramUp(Counts &counts)
{
    const std::uint32_t factor = 32768 / *std::max_element(counts.begin(), counts.end());
    if (factor > 1)
        for (std::uint32_t &count : counts)
            count *= factor;
}

// Pixels that were clamped pile up in the two levels at the ends.
void MedianFilterHistogram(Counts &counts)
{
    const auto median = [](std::uint32_t a, std::uint32_t b, std::uint32_t c) {
        return std::max(std::min(a, b), std::min(std::max(a, b), c));
    };
    const std::size_t last = counts.size() - 1;
    counts[0] = median(counts[0], counts[1], counts[2]);
    counts[last] = median(counts[last], counts[last - 1], counts[last - 2]);
}

void SmoothHistogram(Counts &counts, int passes)
{
    const std::size_t last = counts.size() - 1;
    for (; passes > 0; --passes) {
        const std::vector<std::uint64_t> before(counts.begin(), counts.end());
        counts[0] = static_cast<std::uint32_t>((before[0] + before[1]) / 2);
        counts[last] = static_cast<std::uint32_t>((before[last - 1] + before[last]) / 2);
        for (std::size_t level = 1; level < last; ++level)
            counts[level] = static_cast<std::uint32_t>((before[level - 1] + before[level] + before[level + 1]) / 3);
    }
}

// The mean level of the pixels from one level up to, but without, another; nothing when there are none.
std::optional<Level> MeanLevel(const Counts &counts, Level begin, Level end)
{
    std::uint64_t pixels = 0, sum = 0;
    for (Level level = begin; level < end; ++level) {
        pixels += counts[level];
        sum += level * counts[level];
    }
    return pixels > 0 ? std::optional((2 * sum + pixels) / (2 * pixels)) : std::nullopt;
}

// The middle of all levels between two others, these included, that occur as rarely as any of them.
Level HistogramMinimumBetween(const Counts &counts, Level from, Level to)
{
    const std::uint32_t lowest = *std::min_element(counts.begin() + from, counts.begin() + to + 1);
    std::uint64_t levels = 0, sum = 0;
    for (Level level = from; level <= to; ++level)
        if (counts[level] == lowest) {
            ++levels;
            sum += level;
        }
    return sum / levels;
}

// The most frequent levels on both sides of a level; of several the outermost.
std::pair<Level, Level> FindHistogramPeaks(const Counts &counts, Level split)
{
    const auto left = std::max_element(counts.begin(), counts.begin() + split) - counts.begin();
    const auto fromRight = std::max_element(counts.rbegin(), counts.rend() - split - 1) - counts.rbegin();
    return {static_cast<Level>(left), counts.size() - 1 - static_cast<Level>(fromRight)};
}

bool IsValleyBetweenPeaks(const Counts &counts, Level level)
{
    const auto isAbove = [valley = counts[level]](std::uint32_t count) { return count > valley; };
    return std::any_of(counts.begin(), counts.begin() + level, isAbove) &&
           std::any_of(counts.begin() + level + 1, counts.end(), isAbove);
}

// Moves a threshold into the valley between the means of the two classes that it separates, until it stays. That ends:
// with the threshold both means move, and with them the valley, in the same direction; so none of them ever turns back.
// Gives nothing when a class has no pixels.
std::optional<Level> RefineThreshold(const Counts &counts, Level threshold)
{
    for (;;) {
        const auto lower = MeanLevel(counts, 0, threshold), upper = MeanLevel(counts, threshold + 1, counts.size());
        if (!lower || !upper)
            return std::nullopt;
        const Level valley = HistogramMinimumBetween(counts, *lower, *upper);
        if (valley == threshold)
            return threshold;
        threshold = valley;
    }
}

Level FindThreshold(const Counts &histogram)
{
    const auto [lowest, highest] = HistogramNonZeroRange(histogram);
    if (lowest == highest)
        return lowest;
    bool filterEnds = true, splitAtMean = true;
    for (int passes = 4; passes >= 0;) {
        Counts counts = histogram;
        ScaleHistogramUp(counts);
        if (filterEnds)
            MedianFilterHistogram(counts);
        const bool hasTwoLevels = HasTwoNonZeroBins(counts);
        if (hasTwoLevels)
            SmoothHistogram(counts, passes);
        const std::optional<Level> mean = MeanLevel(counts, 0, counts.size());
        if (!hasTwoLevels || !mean) {
            // Too much was filtered away.
            if (!filterEnds)
                passes -= 2;
            filterEnds = false;
            continue;
        }
        const auto [left, right] = FindHistogramPeaks(counts, splitAtMean ? *mean : HistogramMidRange(counts));
        const std::optional<Level> threshold = RefineThreshold(counts, HistogramMinimumBetween(counts, left, right));
        if (threshold && IsValleyBetweenPeaks(counts, *threshold) && lowest <= *threshold && *threshold <= highest)
            return *threshold;
        if (!splitAtMean)
            break;
        splitAtMean = false;
    }
    return HistogramMidRange(histogram);
}

Counts countsOf(const BufferObject &histogram)
{
    const std::uint32_t *const bins = rowsOf<std::uint32_t>(histogram.band(0)).row(0);
    return {bins, bins + histogram.sizeX()};
}

double AutoThresholdInteger(BufferObject &plane)
{
    const std::int32_t levels = 1 << depthOf(plane.type());
    BufferObject histogram(hostSystem(), 1, levels, 1, PixelType::U32, PIM_HISTOGRAM_RESULT);
    HistogramOverPieces(histogram, plane);
    Counts counts = countsOf(histogram);
    if (!isSigned(plane.type()))
        return static_cast<double>(FindThreshold(counts));
    // Negative levels are counted behind the others, but lie before them.
    std::rotate(counts.begin(), counts.begin() + levels / 2, counts.end());
    return static_cast<double>(FindThreshold(counts)) - levels / 2;
}

// 32-bit and float pixels are counted on a scale of 16 bits.
double AutoThresholdWide(BufferObject &plane)
{
    constexpr double highest = 65535;
    const auto [minimum, maximum] = finiteRangeOf(plane);
    const double range = maximum - minimum;
    if (!(range > 0))
        return minimum;

    double scale = highest / range, offset = -minimum * scale;
    if (isFloat(plane.type()) && range < 32) {
        // The rule below would put such values into a few levels.
        scale = 255 / range;
        offset = 32640 - minimum * scale;
    } else if (range < highest) {
        // About one level for each unit, in the middle of the scale.
        const double lowest = std::trunc(std::trunc(highest - range) / 2);
        scale = (std::trunc(range / 2 + highest / 2) - lowest) / range;
        offset = lowest - minimum * scale;
    }

    BufferObject levels(hostSystem(), 1, 65536, 1, PixelType::U32, PIM_HISTOGRAM_RESULT);
    ScaledHistogramOverPieces(levels, plane, scale, offset);
    const Counts counts = countsOf(levels);
    const double threshold = (static_cast<double>(FindThreshold(counts)) - offset) / scale;
    return isFloat(plane.type()) ? threshold : std::trunc(threshold);
}

} // namespace

double AutoThreshold(BufferObject &plane)
{
    if (isBinary(plane.type()))
        return 1;
    return depthOf(plane.type()) == 32 ? AutoThresholdWide(plane) : AutoThresholdInteger(plane);
}

} // namespace pelx::pim
