// Labelling of one piece. A run is a stretch of foreground in one row. Runs are counted row after row, those that touch
// are united, and each region gets its label at its first run. The foreground is packed into bits, so that a few
// operations find out for 64 pixels where runs begin and where they touch.
#include "measure/label_regions.h"

#include "core/binarize.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "pelxim/pelxim.h"

#include <bit>
#include <cstring>
#include <numeric>

namespace pelx::pim {

namespace {

// Reads a row of the foreground, 64 pixels at a time, the first in the lowest bit.
class RowWalk {
public:
    RowWalk(const HostBuffer &foreground, std::int32_t y, std::uint32_t firstRun)
        : row_(foreground.address + y * foreground.pitchBytes), run_(firstRun)
    {
    }

    void next()
    {
        run_ += static_cast<std::uint32_t>(std::popcount(starts()));
        left_ = pixels_ >> 63;
        std::memcpy(&pixels_, row_, sizeof pixels_);
        row_ += sizeof pixels_;
        left_ |= pixels_ << 1;
    }

    std::uint64_t pixels() const { return pixels_; }
    std::uint64_t left() const { return left_; } // of each pixel its left neighbour
    std::uint64_t starts() const { return pixels_ & ~left_; }

    // The last run that starts at or before the lowest of the given pixels.
    std::uint32_t runAt(std::uint64_t pixels) const
    {
        return run_ + static_cast<std::uint32_t>(std::popcount(starts() & (pixels ^ (pixels - 1)))) - 1;
    }

private:
    const std::byte *row_;
    std::uint32_t run_;
    std::uint64_t pixels_ = 0, left_ = 0;
};

std::int32_t wordsOf(const HostBuffer &foreground) { return (foreground.sizeX - 1) / 64 + 1; }

// For each row the number of its first run; at the end the number of all runs.
std::vector<std::uint32_t> countRuns(const HostBuffer &foreground)
{
    std::vector<std::uint32_t> firstRuns{0};
    std::int64_t runs = 0;
    for (std::int32_t y = 0; y < foreground.sizeY; ++y) {
        RowWalk row(foreground, y, 0);
        for (std::int32_t word = 0; word < wordsOf(foreground); ++word) {
            row.next();
            runs += std::popcount(row.starts());
        }
        if (runs > std::numeric_limits<std::int32_t>::max())
            throw std::bad_alloc();
        firstRuns.push_back(static_cast<std::uint32_t>(runs));
    }
    return firstRuns;
}

// Each run points to a run of its region that is no later one; the region's first run points to itself. Uniting two
// regions goes up both chains at once and shortens them on the way.
void unite(std::vector<std::uint32_t> &runs, std::uint32_t a, std::uint32_t b)
{
    while (runs[a] != runs[b]) {
        if (runs[a] < runs[b])
            std::swap(a, b);
        const std::uint32_t next = std::exchange(runs[a], runs[b]);
        if (next == a)
            return;
        a = next;
    }
}

std::vector<std::uint32_t> uniteRuns(const HostBuffer &foreground, const std::vector<std::uint32_t> &firstRuns,
                                     bool eightNeighbours)
{
    std::vector<std::uint32_t> runs(firstRuns.back());
    std::iota(runs.begin(), runs.end(), 0);
    for (std::int32_t y = 1; y < foreground.sizeY; ++y) {
        const auto index = static_cast<std::size_t>(y);
        RowWalk above(foreground, y - 1, firstRuns[index - 1]), row(foreground, y, firstRuns[index]);
        std::uint64_t carried = 0;
        for (std::int32_t word = 0; word < wordsOf(foreground); ++word) {
            above.next();
            row.next();
            // With eight neighbours, two rows touch where both have a pixel at x or x - 1.
            const std::uint64_t touching = eightNeighbours
                                               ? (above.pixels() | above.left()) & (row.pixels() | row.left())
                                               : above.pixels() & row.pixels();
            // Once for each pair of runs: not where the same two touched one pixel before.
            std::uint64_t pairs = touching & (~(touching << 1 | carried) | above.starts() | row.starts());
            carried = touching >> 63;
            for (; pairs != 0; pairs &= pairs - 1)
                unite(runs, above.runAt(pairs), row.runAt(pairs));
        }
    }
    return runs;
}

// Replaces each run by its region's label. Returns the next label.
std::uint32_t numberRegions(std::vector<std::uint32_t> &runs, std::uint32_t next)
{
    for (std::uint32_t run = 0; run < runs.size(); ++run) {
        const std::uint32_t earlier = runs[run], label = runs[earlier];
        const bool isFirst = earlier == run;
        runs[run] = isFirst ? next : label;
        next += isFirst;
    }
    return next;
}

// Puts the labels where the destination holds all ones, after it has got `background`.
template <class D>
void writeLabels(const HostBuffer &destination, const HostBuffer &background, const HostBuffer &foreground,
                 const std::vector<std::uint32_t> &labels)
{
    constexpr std::ptrdiff_t step = 32 / sizeof(D);
    const auto highest = static_cast<std::uint32_t>(highestLabel(destination.type));
    std::vector<D> row(static_cast<std::size_t>(destination.sizeX + step));
    auto next = labels.begin();
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        // The label of the last run that started goes to every pixel up to the next start, and in whole vectors beyond
        // it: that is faster than to stop at the end of each run.
        std::ptrdiff_t x = 0;
        D label{};
        const auto fillUpTo = [&](std::ptrdiff_t end) {
            for (; x < end; x += step)
                std::fill_n(row.begin() + x, step, label);
            x = end;
        };
        RowWalk walk(foreground, y, 0);
        for (std::int32_t word = 0; word < wordsOf(foreground); ++word) {
            walk.next();
            for (std::uint64_t starts = walk.starts(); starts != 0; starts &= starts - 1) {
                fillUpTo(word * 64 + std::countr_zero(starts));
                label = static_cast<D>(std::min(*next++, highest));
            }
        }
        fillUpTo(destination.sizeX);

        const HostBuffer to = destination.part(0, y, destination.sizeX, 1);
        copyPixels(to, background.part(0, y, destination.sizeX, 1), Conversion::Mask);
        forEachPixel<D>(
            to, [](D pixel, D labelHere) { return pixel == AllOnes<D> ? labelHere : pixel; }, rowsOf<D>(to),
            PixelRows<D>{reinterpret_cast<std::byte *>(row.data()), 0});
    }
}

} // namespace

void DispatchLabel(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &counter,
                   std::int32_t control)
{
    const WorkPiece foreground =
        makeWorkPiece(*destination.system, destination.sizeX, destination.sizeY, PixelType::Binary);
    const bool markedOnly = (control & PIM_LABEL_MARKED) != 0 && source.depth() == destination.depth() &&
                            !isFloat(source.type) && !isFloat(destination.type);
    if (markedOnly)
        binarizePixels(foreground.piece, source, Condition::Equal,
                       isSigned(source.type) ? -1 : highestValue(source.type));
    else
        copyPixels(foreground.piece, source);

    std::vector<std::uint32_t> runs =
        uniteRuns(foreground.piece, countRuns(foreground.piece), (control & PIM_EIGHT_NEIGHBOURS) != 0);
    std::int32_t &label = *rowsOf<std::int32_t>(counter).row(0);
    const std::uint32_t next = numberRegions(runs, static_cast<std::uint32_t>(label));
    visitPixelBits(destination.type, [&]<class D> {
        writeLabels<D>(destination, markedOnly ? source : foreground.piece, foreground.piece, runs);
    });
    label = static_cast<std::int32_t>(std::min(next, static_cast<std::uint32_t>(highestLabel(destination.type)) + 1));
}

} // namespace pelx::pim
