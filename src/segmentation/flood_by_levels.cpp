// A pixel gets its label when a basin reaches it, and waits in the queue of its level until the flood has risen to
// that. What lies at or below the flood is flooded at once.
#include "segmentation/flood_by_levels.h"

#include "core/pixel_loop.h"
#include "pelxim/pelxim.h"

#include <numeric>
#include <span>

namespace pelx::pim {

namespace {

constexpr std::uint16_t Wall = 0xFFFF; // the label of what no basin may enter; the border has it, too
constexpr std::int32_t Ahead = 8;      // so many pixels before its turn the cells around one are fetched

struct Cell {
    std::uint16_t level, label; // label 0: no basin has reached it
};

// Lists of positions in one block, one for each level. They start empty.
struct LevelLists {
    std::vector<std::int32_t> begins, ends;
    WorkArray<std::int32_t> positions;

    explicit LevelLists(const std::vector<std::int32_t> &rooms)
        : begins(rooms.size()), positions(std::reduce(rooms.begin(), rooms.end()))
    {
        std::exclusive_scan(rooms.begin(), rooms.end(), begins.begin(), 0);
        ends = begins;
    }
    void add(std::size_t level, std::int32_t position) { positions[ends[level]++] = position; }
    std::span<const std::int32_t> operator[](std::size_t level) const
    {
        return {positions.data() + begins[level], positions.data() + ends[level]};
    }
};

class LevelFlood {
public:
    LevelFlood(const HostBuffer &levels, std::uint32_t control, int labelDepth)
        : levels_(rowsOf<std::uint16_t>(levels)), grid_(levels.sizeX, levels.sizeY), control_(control),
          labelDepth_(labelDepth), cells_(grid_.positions()), queues_(readLevels()),
          reached_(levels.sizeX * levels.sizeY + Ahead)
    {
    }

    void startFromLabels(const PixelRows<std::uint16_t> &marker);
    void startFromSeeds(const PixelRows<std::uint16_t> &marker);
    void run(std::int32_t variation);
    Basins basins() const;

private:
    // Calls visit(x, y, position) for one pixel after the other.
    template <class Visit>
    void forEachPixel(Visit visit) const
    {
        for (std::int32_t y = 0; y < grid_.sizeY; ++y)
            for (std::int32_t x = 0; x < grid_.sizeX; ++x)
                visit(x, y, grid_.at(x, y));
    }

    std::vector<std::int32_t> readLevels();
    LevelLists findMinima();

    // Labels count from 1, and again when the destination can't hold more. An 8-bit one gets the upper half; the lower
    // half tells neighbours apart that have the same label there.
    std::uint16_t nextLabel()
    {
        const std::uint32_t basin = basins_++;
        return static_cast<std::uint16_t>(labelDepth_ == 8 ? (basin % 255 + 1) << 8 | basin / 255 % 256
                                                           : basin % 65535 + 1);
    }

    void reach(std::int32_t position, std::uint16_t label)
    {
        cells_[position].label = label;
        reached_[reachedCount_++] = position;
    }

    // The pixels that have been reached, from the given one on, spread their labels. Neighbours up to the level are
    // reached by that, too, higher ones wait in the queues.
    void flood(std::int32_t level, std::int32_t first = 0)
    {
        (control_ & PIM_WATERSHED_FLOOD_8) != 0 ? floodTo<8>(level, first) : floodTo<4>(level, first);
    }
    template <std::size_t Neighbours>
    void floodTo(std::int32_t level, std::int32_t first);

    PixelRows<std::uint16_t> levels_;
    BorderedGrid grid_;
    std::uint32_t control_;
    int labelDepth_;
    WorkArray<Cell> cells_;
    LevelLists queues_;
    WorkArray<std::int32_t> reached_;
    std::int32_t reachedCount_ = 0;
    std::uint32_t basins_ = 0;
};

// Returns how many pixels each level has, up to the highest one.
std::vector<std::int32_t> LevelFlood::readLevels()
{
    std::fill_n(cells_.data(), grid_.positions(), Cell{Wall, Wall});
    std::vector<std::int32_t> pixels(0x10000);
    forEachPixel([&](std::int32_t x, std::int32_t y, std::int32_t position) {
        const std::uint16_t level = levels_.row(y)[x];
        cells_[position] = {level, 0};
        ++pixels[level];
    });
    while (pixels.back() == 0)
        pixels.pop_back();
    return pixels;
}

// Where basins may start, level by level: at pixels without a lower neighbour. All others are reached from that one
// before their turn comes.
LevelLists LevelFlood::findMinima()
{
    const Steps steps = sidesFirst(grid_);
    const std::size_t neighbours = (control_ & PIM_WATERSHED_FLOOD_8) != 0 ? 8 : 4;
    std::vector<std::int32_t> counts(queues_.begins.size());
    const std::int32_t first = reachedCount_; // the rest of that list is free
    std::int32_t end = first;
    forEachPixel([&](std::int32_t, std::int32_t, std::int32_t position) {
        const Cell cell = cells_[position];
        const bool isLowest = std::none_of(steps.begin(), steps.begin() + neighbours, [&](std::int32_t step) {
            const Cell &next = cells_[position + step];
            return next.level < cell.level && next.label != Wall;
        });
        reached_[end] = position;
        end += isLowest && cell.label == 0;
        counts[cell.level] += isLowest && cell.label == 0;
    });
    LevelLists minima(counts);
    std::for_each(reached_.data() + first, reached_.data() + end,
                  [&](std::int32_t position) { minima.add(cells_[position].level, position); });
    return minima;
}

// Every marked pixel spreads its label.
void LevelFlood::startFromLabels(const PixelRows<std::uint16_t> &marker)
{
    forEachPixel([&](std::int32_t x, std::int32_t y, std::int32_t position) {
        std::uint16_t label = marker.row(y)[x];
        if (labelDepth_ == 8)
            label = (label & 0xFF) == 0xFF ? Wall : static_cast<std::uint16_t>(label << 8);
        if (label != 0 && label != Wall)
            reach(position, label);
        cells_[position].label = label;
    });
    flood(-1);
}

// Each connected region where the marker is 0 becomes a basin. Until all have a label, the rest is walled off.
void LevelFlood::startFromSeeds(const PixelRows<std::uint16_t> &marker)
{
    const auto labelRest = [&](std::uint16_t label) {
        forEachPixel([&](std::int32_t x, std::int32_t y, std::int32_t position) {
            if (marker.row(y)[x] != 0)
                cells_[position].label = label;
        });
    };
    labelRest(Wall);
    forEachPixel([&](std::int32_t, std::int32_t, std::int32_t position) {
        if (cells_[position].label != 0)
            return;
        reach(position, nextLabel());
        flood(0xFFFF, reachedCount_ - 1);
    });
    labelRest(0);
    flood(-1);
}

void LevelFlood::run(std::int32_t variation)
{
    reachedCount_ = 0;
    const LevelLists minima = variation > 0 ? findMinima() : LevelLists({});
    const auto levels = static_cast<std::int32_t>(queues_.begins.size());
    const std::int32_t end = (control_ & PIM_WATERSHED_SKIP_LAST) != 0 ? levels - 1 : levels;
    for (std::int32_t level = 0; level < end; ++level) {
        const auto waiting = queues_[static_cast<std::size_t>(level)];
        std::copy(waiting.begin(), waiting.end(), reached_.data());
        reachedCount_ = static_cast<std::int32_t>(waiting.size());
        flood(level);
        if ((control_ & PIM_WATERSHED_FILL_SOURCE) != 0)
            for (std::int32_t filled = static_cast<std::int32_t>(waiting.size()); filled < reachedCount_; ++filled)
                cells_[reached_[filled]].level = static_cast<std::uint16_t>(level);

        // A minimum that no basin has reached so many levels higher becomes one itself.
        if (variation <= 0 || level - variation + 1 < 0)
            continue;
        for (const std::int32_t position : minima[static_cast<std::size_t>(level - variation + 1)])
            if (cells_[position].label == 0) {
                reachedCount_ = 0;
                reach(position, nextLabel());
                flood(level);
            }
    }
    if ((control_ & PIM_WATERSHED_FILL_SOURCE) != 0)
        forEachPixel(
            [&](std::int32_t x, std::int32_t y, std::int32_t position) { levels_.row(y)[x] = cells_[position].level; });
}

template <std::size_t Neighbours>
void LevelFlood::floodTo(std::int32_t level, std::int32_t first)
{
    // All in local variables: for the compiler a store of a position may change any member.
    Cell *const cells = cells_.data();
    std::int32_t *const waiting = queues_.positions.data(), *const ends = queues_.ends.data(),
                        *const reached = reached_.data();
    std::int32_t count = reachedCount_;
    const std::int32_t south = grid_.stride;
    std::array<std::int32_t, Neighbours> steps;
    std::copy_n(sidesFirst(grid_).begin(), Neighbours, steps.begin());
    for (std::int32_t next = first; next < count; ++next) {
        for (const std::int32_t row : {-south, 0, south})
            __builtin_prefetch(cells + reached[next + Ahead] + row, 1);
        const std::int32_t position = reached[next];
        const std::uint16_t label = cells[position].label;
        for (const std::int32_t step : steps) {
            Cell &cell = cells[position + step];
            if (cell.label != 0)
                continue;
            cell.label = label;
            if (cell.level <= level)
                reached[count++] = position + step;
            else
                waiting[ends[cell.level]++] = position + step;
        }
    }
    reachedCount_ = count;
}

Basins LevelFlood::basins() const
{
    Basins result{grid_, WorkArray<std::uint16_t>(grid_.positions()), 0, labelDepth_ == 8 ? 8 : 0, {}};
    forEachPixel(
        [&](std::int32_t, std::int32_t, std::int32_t position) { result.ranks[position] = cells_[position].label; });
    return result;
}

} // namespace

Basins floodByLevels(const HostBuffer &levels, const HostBuffer *marker, std::int32_t variation, std::uint32_t control,
                     int labelDepth)
{
    LevelFlood flood(levels, control, labelDepth);
    if (marker != nullptr && (control & PIM_WATERSHED_MARKER_LABELS) != 0)
        flood.startFromLabels(rowsOf<std::uint16_t>(*marker));
    else if (marker != nullptr)
        flood.startFromSeeds(rowsOf<std::uint16_t>(*marker));
    flood.run(variation);
    return flood.basins();
}

} // namespace pelx::pim
