// A pixel gets its label when a basin reaches it, and waits in the queue of its level until the flood has risen to
// that. What lies at or below the flood is flooded at once.
#include "segmentation/flood_by_levels.h"

#include "pelxim/pelxim.h"

#include <algorithm>
#include <numeric>
#include <span>

namespace pelx::pim {

namespace {

constexpr std::uint16_t Wall = 0xFFFF; // the label of what no basin may enter; the border has it, too
constexpr std::int32_t Ahead = 8;      // so many pixels before its turn the memory around one is fetched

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
    std::span<const std::int32_t> operator[](std::int32_t level) const
    {
        const auto index = static_cast<std::size_t>(level);
        return {positions.data() + begins[index], positions.data() + ends[index]};
    }
};

class LevelFlood {
public:
    LevelFlood(WordGrid &levels, WordGrid labels, std::uint32_t control, int labelDepth)
        : levels_(levels), labels_(std::move(labels)), control_(control), labelDepth_(labelDepth),
          queues_(countPixels()), reached_(levels.sizeX * levels.sizeY + Ahead)
    {
        labels_.fillBorder(Wall);
    }

    void startFromLabels();
    void startFromSeeds(const WordGrid &marker);
    void run(std::int32_t variation);

    Basins basins()
    {
        labels_.fillBorder(0);
        return {std::move(labels_), 0, labelDepth_ == 8 ? 8 : 0, {}};
    }

private:
    std::vector<std::int32_t> countPixels() const;
    LevelLists findMinima();
    std::span<const std::int32_t> steps() const
    {
        return std::span(steps_).first((control_ & PIM_WATERSHED_FLOOD_8) != 0 ? 8 : 4);
    }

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
        labels_.words[position] = label;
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

    WordGrid &levels_;
    WordGrid labels_; // 0: no basin has reached the pixel
    std::uint32_t control_;
    int labelDepth_;
    Steps steps_ = sidesFirst(levels_);
    LevelLists queues_;
    WorkArray<std::int32_t> reached_;
    std::int32_t reachedCount_ = 0;
    std::uint32_t basins_ = 0;
};

// How many pixels each level has, up to the highest one.
std::vector<std::int32_t> LevelFlood::countPixels() const
{
    // By turns into two lists, since neighbours often have the same level.
    std::vector<std::int32_t> pixels(levels_.highest() + std::size_t{1}), others(pixels.size());
    for (std::int32_t y = 0; y < levels_.sizeY; ++y) {
        const std::uint16_t *const row = levels_.row(y);
        for (std::int32_t x = 0; x + 1 < levels_.sizeX; x += 2) {
            ++pixels[row[x]];
            ++others[row[x + 1]];
        }
        pixels[row[levels_.sizeX - 1]] += levels_.sizeX % 2;
    }
    std::ranges::transform(pixels, others, pixels.begin(), std::plus());
    return pixels;
}

// Where basins may start, level by level: at pixels without a lower neighbour. All others are reached from that one
// before their turn comes.
LevelLists LevelFlood::findMinima()
{
    const std::int32_t sizeX = levels_.sizeX;
    std::vector<std::uint16_t> lowest(static_cast<std::size_t>(sizeX)); // of the neighbours; walls don't count
    std::int32_t *const reached = reached_.data(), end = 0;             // that list is free
    for (std::int32_t y = 0; y < levels_.sizeY; ++y) {
        const std::uint16_t *const levels = levels_.row(y), *const labels = labels_.row(y);
        if (std::count(labels, labels + sizeX, 0) == 0)
            continue;
        const std::int32_t first = levels_.at(0, y);
        std::ranges::fill(lowest, 0xFFFF);
        for (const std::int32_t step : steps())
            for (std::int32_t x = 0; x < sizeX; ++x) {
                const std::uint16_t wall = labels[x + step] == Wall ? 0xFFFF : 0;
                lowest[x] = std::min<std::uint16_t>(lowest[x], levels[x + step] | wall);
            }
        for (std::int32_t x = 0; x < sizeX; ++x) {
            reached[end] = first + x;
            end += (lowest[x] >= levels[x]) & (labels[x] == 0);
        }
    }
    const std::span found(reached, static_cast<std::size_t>(end));
    std::vector<std::int32_t> counts(queues_.begins.size());
    for (const std::int32_t position : found)
        ++counts[levels_.words[position]];
    LevelLists minima(counts);
    for (const std::int32_t position : found)
        minima.positions[minima.ends[levels_.words[position]]++] = position;
    return minima;
}

// Every marked pixel spreads its label.
void LevelFlood::startFromLabels()
{
    const int shift = labelDepth_ == 8 ? 8 : 0;
    const auto wall = static_cast<std::uint16_t>(Wall << shift);
    std::int32_t *const reached = reached_.data();
    std::int32_t count = 0;
    for (std::int32_t y = 0; y < levels_.sizeY; ++y) {
        std::uint16_t *const labels = labels_.row(y);
        const std::int32_t first = levels_.at(0, y);
        for (std::int32_t x = 0; x < levels_.sizeX; ++x) {
            const auto label = static_cast<std::uint16_t>(labels[x] << shift);
            labels[x] = label == wall ? Wall : label;
            reached[count] = first + x;
            count += (label != 0) & (label != wall);
        }
    }
    reachedCount_ = count;
    flood(-1);
}

// Each connected region where the marker is 0 becomes a basin. Until all have a label, the rest is walled off.
void LevelFlood::startFromSeeds(const WordGrid &marker)
{
    const auto labelRest = [&](std::uint16_t label) {
        for (std::int32_t y = 0; y < levels_.sizeY; ++y)
            for (std::int32_t x = 0; x < levels_.sizeX; ++x)
                labels_.row(y)[x] = marker.row(y)[x] != 0 ? label : labels_.row(y)[x];
    };
    labelRest(Wall);
    for (std::int32_t position = 0; position < levels_.positions(); ++position)
        if (labels_.words[position] == 0) {
            reach(position, nextLabel());
            flood(0xFFFF, reachedCount_ - 1);
        }
    labelRest(0);
    flood(-1);
}

void LevelFlood::run(std::int32_t variation)
{
    std::optional<LevelLists> minima; // found late, among the few pixels that no marker has reached until then
    const auto levels = static_cast<std::int32_t>(queues_.begins.size());
    const std::int32_t end = (control_ & PIM_WATERSHED_SKIP_LAST) != 0 ? levels - 1 : levels;
    for (std::int32_t level = 0; level < end; ++level) {
        const auto waiting = queues_[level];
        std::ranges::copy(waiting, reached_.data());
        const auto waited = reachedCount_ = static_cast<std::int32_t>(waiting.size());
        flood(level);
        if ((control_ & PIM_WATERSHED_FILL_SOURCE) != 0)
            for (std::int32_t filled = waited; filled < reachedCount_; ++filled)
                levels_.words[reached_[filled]] = static_cast<std::uint16_t>(level);

        // A minimum that no basin has reached so many levels higher becomes one itself.
        if (variation <= 0 || level - variation + 1 < 0)
            continue;
        if (!minima)
            minima.emplace(findMinima());
        for (const std::int32_t position : (*minima)[level - variation + 1])
            if (labels_.words[position] == 0) {
                reachedCount_ = 0;
                reach(position, nextLabel());
                flood(level);
            }
    }
}

template <std::size_t Neighbours>
void LevelFlood::floodTo(std::int32_t level, std::int32_t first)
{
    // All in local variables: for the compiler a store of a position may change any member.
    const std::uint16_t *const levels = levels_.words.data();
    std::uint16_t *const labels = labels_.words.data();
    std::int32_t *const waiting = queues_.positions.data(), *const ends = queues_.ends.data(),
                        *const reached = reached_.data();
    std::int32_t count = reachedCount_;
    const std::int32_t south = levels_.stride;
    std::array<std::int32_t, Neighbours> steps;
    std::copy_n(steps_.begin(), Neighbours, steps.begin());
    for (std::int32_t next = first; next < count; ++next) {
        for (const std::int32_t row : {-south, 0, south}) {
            __builtin_prefetch(labels + reached[next + Ahead] + row, 1);
            __builtin_prefetch(levels + reached[next + Ahead] + row);
        }
        const std::int32_t position = reached[next];
        const std::uint16_t label = labels[position];
        for (const std::int32_t step : steps) {
            const std::int32_t beside = position + step;
            if (labels[beside] != 0)
                continue;
            labels[beside] = label;
            if (levels[beside] <= level)
                reached[count++] = beside;
            else
                waiting[ends[levels[beside]]++] = beside;
        }
    }
    reachedCount_ = count;
}

} // namespace

Basins floodByLevels(WordGrid &levels, std::optional<WordGrid> marker, std::int32_t variation, std::uint32_t control,
                     int labelDepth)
{
    // Marks that are labels become those of the flood where they are: new memory takes time.
    const bool hasLabels = marker && (control & PIM_WATERSHED_MARKER_LABELS) != 0;
    LevelFlood flood(levels, hasLabels ? *std::move(marker) : WordGrid(levels.sizeX, levels.sizeY), control,
                     labelDepth);
    if (hasLabels)
        flood.startFromLabels();
    else if (marker)
        flood.startFromSeeds(*marker);
    flood.run(variation);
    return flood.basins();
}

} // namespace pelx::pim
