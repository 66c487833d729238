// The pixels of a level are flooded in layers: those beside a basin, then those beside these, and so on. A pixel that
// two basins reach in the same layer belongs to one of them, but doesn't spread its label.
#include "segmentation/flood_by_immersion.h"

#include "pelxim/pelxim.h"

#include <algorithm>
#include <numeric>
#include <span>

namespace pelx::pim {

namespace {

// What else stands in place of a label.
constexpr std::uint16_t LastLabel = 65532, Waiting = 65534, Dry = 65535; // Waiting: flooded, but in no basin yet

struct Cell {
    std::uint16_t label = Dry;
    bool spreads = true;
    std::int32_t layer = 0; // in which this level reaches the pixel; 0: in none so far

    bool labelled() const { return label <= LastLabel; }
};

class Immersion {
public:
    explicit Immersion(const WordGrid &levels)
        : grid_(levels), steps_(cornersFirst(grid_)), cells_(static_cast<std::size_t>(grid_.positions())),
          pixels_(levels.sizeX * levels.sizeY), begins_(levels.highest() + std::size_t{2})
    {
        sortPixels(levels);
    }

    // Both give false when there are more basins than labels.
    bool startFromSeeds(const WordGrid &marker);
    bool run(std::int32_t variation, bool skipLast);

    Basins basins() const;

private:
    Cell &cell(std::int32_t position) { return cells_[static_cast<std::size_t>(position)]; }

    std::span<const std::int32_t> pixelsOf(std::int32_t level) const
    {
        const auto index = static_cast<std::size_t>(level);
        return {pixels_.data() + begins_[index], pixels_.data() + begins_[index + 1]};
    }

    void sortPixels(const WordGrid &levels);
    bool startBasin(std::int32_t position);
    void spreadBasins();
    void label(std::int32_t position, std::int32_t layer);
    void reconsider(std::int32_t position, std::int32_t layer);

    BorderedGrid grid_;
    Steps steps_;
    std::vector<Cell> cells_;
    WorkArray<std::int32_t> pixels_;   // level by level, each from its last pixel to its first
    std::vector<std::int32_t> begins_; // of the levels
    std::vector<std::int32_t> reached_, stranded_;
    std::uint16_t labels_ = 0; // so many are given
};

void Immersion::sortPixels(const WordGrid &levels)
{
    for (std::int32_t y = 0; y < grid_.sizeY; ++y)
        for (std::int32_t x = 0; x < grid_.sizeX; ++x)
            ++begins_[levels.row(y)[x] + 1u];
    std::partial_sum(begins_.begin(), begins_.end(), begins_.begin());
    std::vector<std::int32_t> next = begins_;
    for (std::int32_t y = grid_.sizeY - 1; y >= 0; --y)
        for (std::int32_t x = grid_.sizeX - 1; x >= 0; --x)
            pixels_[next[levels.row(y)[x]]++] = grid_.at(x, y);
}

// Takes all waiting pixels that are connected to one into a new basin.
bool Immersion::startBasin(std::int32_t position)
{
    if (labels_ == LastLabel)
        return false;
    cell(position).label = ++labels_;
    reached_ = {position};
    for (std::size_t next = 0; next < reached_.size(); ++next)
        for (const std::int32_t step : steps_)
            if (const std::int32_t beside = reached_[next] + step; cell(beside).label == Waiting) {
                cell(beside).label = labels_;
                reached_.push_back(beside);
            }
    reached_.clear();
    return true;
}

// Each connected region where the marker is 0 becomes a basin.
bool Immersion::startFromSeeds(const WordGrid &marker)
{
    for (std::int32_t y = 0; y < grid_.sizeY; ++y)
        for (std::int32_t x = 0; x < grid_.sizeX; ++x)
            if (marker.row(y)[x] == 0)
                cell(grid_.at(x, y)).label = Waiting;
    for (std::int32_t position = 0; position < grid_.positions(); ++position)
        if (cell(position).label == Waiting && !startBasin(position))
            return false;
    return true;
}

bool Immersion::run(std::int32_t variation, bool skipLast)
{
    const auto end = static_cast<std::int32_t>(begins_.size()) - 1 - skipLast;
    for (std::int32_t level = 0; level < end; ++level) {
        for (const std::int32_t position : pixelsOf(level)) {
            if (cell(position).label != Dry)
                continue;
            cell(position).label = Waiting;
            if (std::ranges::any_of(steps_, [&](std::int32_t step) { return cell(position + step).labelled(); })) {
                cell(position).layer = 1;
                reached_.push_back(position);
            }
        }
        spreadBasins();

        // What no basin has reached so many levels higher becomes one itself.
        if (variation <= 0 || variation - 1 > level)
            continue;
        for (const std::int32_t position : pixelsOf(level - (variation - 1)))
            if (cell(position).label == Waiting && !startBasin(position))
                return false;
    }
    return true;
}

// Layer by layer. A pixel that has been withdrawn from its layer still stands in the list, and may be reached again.
void Immersion::spreadBasins()
{
    std::size_t next = 0;
    for (std::int32_t layer = 1; next < reached_.size(); ++layer) {
        for (const std::size_t end = reached_.size(); next < end; ++next) {
            const std::int32_t position = reached_[next];
            if (cell(position).layer != layer)
                continue;
            label(position, layer);
            if (cell(position).label == Waiting)
                stranded_.push_back(position);
        }
        for (const std::int32_t position : stranded_)
            reconsider(position, layer);
        stranded_.clear();
    }
    for (const std::int32_t position : reached_)
        cell(position).layer = 0;
    reached_.clear();
}

// A pixel takes the label of the last neighbour that was there before. Those that wait come in the next layer.
void Immersion::label(std::int32_t position, std::int32_t layer)
{
    Cell &own = cell(position);
    for (const std::int32_t step : steps_) {
        Cell &beside = cell(position + step);
        if (beside.labelled() && beside.layer < layer && beside.spreads) {
            if (own.labelled() && own.label != beside.label)
                own.spreads = false;
            own.label = beside.label;
        } else if (beside.label == Waiting && beside.layer == 0) {
            beside.layer = layer + 1;
            reached_.push_back(position + step);
        }
    }
}

// A pixel beside others that all don't spread their labels has got none. It comes once more in the next layer if this
// one brought a label beside it. Its neighbours come only if it brought one beside them.
void Immersion::reconsider(std::int32_t position, std::int32_t layer)
{
    const auto isReached = [&](std::int32_t center) {
        return std::ranges::any_of(steps_, [&](std::int32_t step) {
            const Cell &beside = cell(center + step);
            return beside.labelled() && beside.spreads && beside.layer == layer;
        });
    };
    cell(position).layer = 0;
    if (isReached(position)) {
        cell(position).layer = layer + 1;
        reached_.push_back(position);
    }
    for (const std::int32_t step : steps_)
        if (Cell &beside = cell(position + step); beside.layer == layer + 1 && !isReached(position + step))
            beside.layer = 0;
}

Basins Immersion::basins() const
{
    Basins result{WordGrid(grid_.sizeX, grid_.sizeY), 0xFFFF, 0, {}};
    for (const Cell &cell : cells_) {
        result.ranks.words[static_cast<std::int32_t>(result.marks.size())] =
            cell.labelled() ? static_cast<std::uint16_t>(~cell.label) : 0;
        result.marks.push_back(cell.labelled()         ? LineMark::None
                               : cell.label == Waiting ? LineMark::Untraced
                                                       : LineMark::Wall);
    }
    return result;
}

} // namespace

std::optional<Basins> floodByImmersion(const WordGrid &levels, const std::optional<WordGrid> &marker,
                                       std::int32_t variation, std::uint32_t control)
{
    Immersion flood(levels);
    if ((marker && !flood.startFromSeeds(*marker)) || !flood.run(variation, (control & PIM_WATERSHED_SKIP_LAST) != 0))
        return std::nullopt;
    return flood.basins();
}

} // namespace pelx::pim
