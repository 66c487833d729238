// Writes basins, and finds straight lines between them.
#include "segmentation/basin_output.h"

#include "core/pixel_loop.h"
#include "pelxim/pelxim.h"

#include <cstdlib>

namespace pelx::pim {

namespace {

// Follows chains of line pixels from side to side.
class LineTracer {
public:
    explicit LineTracer(const Basins &basins) : basins_(basins), marks_(basins.marks)
    {
        // Basins that bring no marks get None everywhere, so that every position can be looked up.
        // Marks left by the immersion already have this size and stay as they are.
        marks_.resize(static_cast<std::size_t>(basins.ranks.positions()));
        const std::int32_t south = basins.ranks.stride;
        sides_ = {1, -1, south, -south};
    }

    // Good for one call, which uses up the marks and moves the segments out. A found pixel may
    // have been traced along with an earlier chain before its turn comes, hence the second look at
    // its mark.
    std::vector<Segment> run()
    {
        const std::vector<std::int32_t> found = markLines();
        for (const std::int32_t pixel : found)
            if (mark(pixel) == LineMark::Untraced)
                straighten(pixel);
        return std::move(lines_);
    }

private:
    // What lies beside a position: how many pixels or walls may belong to its chain, the first and the last that
    // can be entered, or -1.
    struct Beside {
        std::int32_t count = 0, first = -1, last = -1;
    };

    LineMark &mark(std::int32_t position) { return marks_[static_cast<std::size_t>(position)]; }

    std::vector<std::int32_t> markLines()
    {
        const BorderedGrid &grid = basins_.ranks;
        // With marks from the flood the order of the scan matters. In a row of ranks 7 5 3 the 5
        // becomes a line pixel, and the 3 then doesn't, as its only higher neighbour is already on
        // the line. Without such marks both do.
        const bool once = !basins_.marks.empty();
        const Steps steps = sidesFirst(grid);
        std::vector<std::int32_t> found;
        for (std::int32_t y = 0; y < grid.sizeY; ++y)
            for (std::int32_t pixel = grid.at(0, y); pixel < grid.at(grid.sizeX, y); ++pixel) {
                const std::uint16_t rank = basins_.ranks.words[pixel];
                // Pixels of rank 0 are never found here, so those that the flood left Untraced
                // start no chain, though a trace may run through them.
                if (rank == 0 || std::ranges::none_of(steps, [&](std::int32_t step) {
                        return basins_.ranks.words[pixel + step] > rank &&
                               !(once && mark(pixel + step) == LineMark::Untraced);
                    }))
                    continue;
                mark(pixel) = LineMark::Untraced;
                found.push_back(pixel);
            }
        return found;
    }

    // A wall raises the count but can't be entered. With untraced pixels to the right and below
    // and a wall above, the count is 3, `first` is the right one and `last` the one below.
    Beside beside(std::int32_t position)
    {
        Beside result;
        for (const std::int32_t step : sides_) {
            const LineMark next = mark(position + step);
            result.count += next >= LineMark::Untraced;
            if (next == LineMark::Untraced) {
                result.last = position + step;
                if (result.first < 0)
                    result.first = result.last;
            }
        }
        return result;
    }

    // Goes on to `next` and along the chain, up to its end or a branch, which is kept in mind.
    std::int32_t trace(std::int32_t position, std::int32_t next)
    {
        // The made-up single way forces the first step, even from a pixel where several ways
        // begin.
        Beside ahead{1, next, next};
        while (ahead.count == 1 && ahead.last >= 0) {
            // Marked before looking ahead, so that the way back doesn't count. Each turn uses up
            // an untraced pixel, which ends the loop on a ring too.
            mark(position) = LineMark::Traced;
            position = ahead.last;
            ahead = beside(position);
        }
        mark(position) = LineMark::Traced;
        if (ahead.count > 1 && ahead.last >= 0)
            branches_.push_back(position);
        return position;
    }

    // The chain that a pixel belongs to, and all that branch off.
    void straighten(std::int32_t pixel)
    {
        const Beside start = beside(pixel);
        if (start.last < 0) {
            lines_.push_back({pixel, pixel});
            return;
        }
        if (start.count > 2)
            branches_.push_back(pixel);
        const std::int32_t end = trace(pixel, start.last);
        // Two ways are halves of one chain and give one segment from end to end. The second is
        // looked up anew: it may be a wall, or the first trace may have come round and taken it,
        // and then the pixel itself is the end.
        if (start.count == 2) {
            const std::int32_t other = beside(pixel).first;
            lines_.push_back({end, other < 0 ? pixel : trace(pixel, other)});
        } else {
            lines_.push_back({pixel, end});
        }
        // Tracing may append further branches and take ways that were still open here, hence the
        // index, the copied position and the new lookup after each trace.
        for (std::size_t next = 0; next < branches_.size(); ++next) {
            const std::int32_t branch = branches_[next];
            for (Beside rest = beside(branch); rest.last >= 0; rest = beside(branch))
                lines_.push_back({branch, trace(branch, rest.last)});
        }
        branches_.clear();
    }

    const Basins &basins_;
    std::vector<LineMark> marks_;
    std::array<std::int32_t, 4> sides_;
    std::vector<std::int32_t> branches_;
    std::vector<Segment> lines_;
};

// Draws a segment pixel by pixel. With corners the pixels share sides, else a step to the side and one along become
// one.
template <class Plot>
void draw(const Segment &segment, const BorderedGrid &grid, bool corners, Plot plot)
{
    // Positions include a border one pixel wide: with a stride of 10, position 34 is x = 3, y = 2.
    std::int32_t x = segment.from % grid.stride - 1, y = segment.from / grid.stride - 1;
    const std::int32_t dx = segment.to % grid.stride - 1 - x, dy = segment.to / grid.stride - 1 - y;
    const bool steep = std::abs(dy) > std::abs(dx);
    std::int32_t &along = steep ? y : x, &across = steep ? x : y;
    const std::int32_t length = steep ? dy : dx, width = steep ? dx : dy;
    std::int32_t error = 0;
    plot(x, y);
    for (std::int32_t left = std::abs(length); left > 0; --left) {
        along += length < 0 ? -1 : 1;
        // For length 4 and width 2 the error runs 2, 4, 2, 4, so the steps across come with the
        // second and fourth pixel, and the last one is exactly `to`.
        error += std::abs(width);
        if (error >= std::abs(length)) {
            if (corners)
                plot(x, y);
            across += width < 0 ? -1 : 1;
            error -= std::abs(length);
        }
        plot(x, y);
    }
}

} // namespace

// Both references are kept, so basins and destination must outlive this object. `straight_` reads
// `kind_`, which therefore has to be declared before it.
BasinOutput::BasinOutput(const Basins &basins, std::uint32_t control, const HostBuffer &destination)
    : basins_(basins), destination_(destination), kind_(control & (PIM_WATERSHED_LINES | PIM_WATERSHED_LABELS)),
      straight_((control & PIM_WATERSHED_STRAIGHT) != 0 && kind_ != PIM_WATERSHED_LABELS),
      corners_((control & PIM_WATERSHED_LINES_8) != 0),
      row_(makeWorkPiece(*destination.system, destination.sizeX, 1, PixelType::U16))
{
    if (straight_)
        lines_ = LineTracer(basins).run();
}

void BasinOutput::write() const
{
    const WordGrid &ranks = basins_.ranks;
    // Masks instead of branches keep the loop below simple. Straight lines are drawn afterwards,
    // so `onLines` is 0 for them and the loop clears nothing.
    const std::uint16_t elsewhere = kind_ == PIM_WATERSHED_LINES ? 0xFFFF : 0,
                        onLines = kind_ == PIM_WATERSHED_LABELS || straight_ ? 0 : 0xFFFF,
                        atCorners = corners_ ? 0 : 0xFFFF, inverted = basins_.inverted;
    const int shift = basins_.shift;
    std::uint16_t *const to = rowsOf<std::uint16_t>(row_.piece).row(0);
    for (std::int32_t y = 0; y < ranks.sizeY; ++y) {
        // The border of zeros lets the edge pixels read all their neighbours, and never makes a
        // line there.
        const std::uint16_t *const own = ranks.row(y), *const above = own - ranks.stride,
                                   *const below = own + ranks.stride;
        VECTORISE
        for (std::int32_t x = 0; x < ranks.sizeX; ++x) {
            const std::uint16_t sides = std::max(std::max(own[x - 1], own[x + 1]), std::max(above[x], below[x]));
            const std::uint16_t corners =
                std::max(std::max(above[x - 1], above[x + 1]), std::max(below[x - 1], below[x + 1]));
            const std::uint16_t highest = std::max<std::uint16_t>(sides, corners & atCorners);
            const std::uint16_t line = own[x] != 0 && highest > own[x] ? onLines : 0;
            // With `inverted` 0xFFFF and `shift` 0, rank 65532 gives label 3, and rank 0, which is
            // never a line, gives 65535. If only lines are wanted, all but the lines becomes
            // 65535.
            to[x] = static_cast<std::uint16_t>(((own[x] ^ inverted) >> shift | elsewhere) & ~line);
        }
        copyPixels(destination_.part(0, y, ranks.sizeX, 1), row_.piece);
    }
    // Only after all rows are copied, as a later row would overwrite what was drawn.
    for (const Segment &line : lines_)
        draw(line, ranks, !corners_,
             [&](std::int32_t x, std::int32_t y) { fillPixels(destination_.part(x, y, 1, 1), 0); });
}

} // namespace pelx::pim
