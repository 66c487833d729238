// Zones of influence: groups of pixels get labels, and then all grow at the same pace, ring after ring.
#include "segmentation/zone_of_influence.h"

#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "core/thread_context.h"
#include "segmentation/flood_grid.h"

#include <vector>

namespace pelx::pim {

namespace {

constexpr Failure TooManyGroups{34, 9, "the image has more groups of pixels than there are labels"};

// What a cell holds: one of these, or twice the label of its pixel, plus 1 in every second ring around the groups.
constexpr std::uint32_t Free = 0, Taken = 1, Unlabelled = ~0u; // Taken: the border, and pixels of the next ring
constexpr std::int32_t Ahead = 8; // so many pixels before its turn the cells around one are fetched

class Zones {
public:
    explicit Zones(const HostBuffer &source);

    // False when there are more groups than labels.
    bool labelGroups(std::uint32_t lastLabel);
    void grow();
    void write(const HostBuffer &destination) const;

private:
    BorderedGrid grid_;
    Steps steps_;
    WorkArray<std::uint32_t> cells_;
    WorkArray<std::int32_t> reached_; // the pixels of the rings, one ring after the other
    std::int32_t reachedCount_ = 0;
};

Zones::Zones(const HostBuffer &source)
    : grid_(source.sizeX, source.sizeY), steps_(cornersFirst(grid_)), cells_(grid_.positions()),
      reached_(source.sizeX * source.sizeY + Ahead)
{
    std::fill_n(cells_.data(), grid_.positions(), Taken);
    copyPixels(grid_.imageIn(cells_.data()), source, Conversion::Truth);
}

bool Zones::labelGroups(std::uint32_t lastLabel)
{
    std::uint32_t labels = 0;
    std::vector<std::int32_t> open;
    for (std::int32_t first = 0; first < grid_.positions(); ++first) {
        if (cells_[first] != Unlabelled)
            continue;
        if (labels == lastLabel)
            return false;
        const std::uint32_t label = 2 * ++labels;
        cells_[first] = label;
        for (open.push_back(first); !open.empty();) {
            const std::int32_t position = open.back();
            open.pop_back();
            for (const std::int32_t step : steps_) {
                std::uint32_t &beside = cells_[position + step];
                if (beside == Unlabelled) {
                    beside = label;
                    open.push_back(position + step);
                } else if (beside == Free) {
                    beside = Taken;
                    reached_[reachedCount_++] = position + step;
                }
            }
        }
    }
    // Without any group all pixels are one zone.
    if (labels == 0)
        std::fill_n(cells_.data(), grid_.positions(), 2);
    return true;
}

// A pixel takes the label of the last neighbour in the ring before.
void Zones::grow()
{
    std::uint32_t *const cells = cells_.data();
    std::int32_t *const reached = reached_.data();
    const Steps steps = steps_;
    const std::int32_t south = grid_.stride;
    std::int32_t next = 0, count = reachedCount_;
    for (std::uint32_t ring = 1; next < count; ++ring)
        for (const std::int32_t end = count; next < end; ++next) {
            for (const std::int32_t row : {-south, 0, south})
                __builtin_prefetch(cells + reached[next + Ahead] + row, 1);
            const std::int32_t position = reached[next];
            std::uint32_t own = Taken;
            for (const std::int32_t step : steps) {
                const std::uint32_t beside = cells[position + step];
                own = beside > Taken && ((beside ^ ring) & 1) != 0 ? beside ^ 1 : own;
                if (beside == Free) {
                    cells[position + step] = Taken;
                    reached[count++] = position + step;
                }
            }
            cells[position] = own;
        }
}

void Zones::write(const HostBuffer &destination) const
{
    visitPixelBits(destination.type, [&]<class D> {
        for (std::int32_t y = 0; y < grid_.sizeY; ++y) {
            const std::uint32_t *const cells = cells_.data() + grid_.at(0, y);
            D *const to = rowsOf<D>(destination).row(y);
            std::transform(cells, cells + grid_.sizeX, to,
                           [](std::uint32_t cell) { return static_cast<D>(static_cast<std::int32_t>(cell >> 1)); });
        }
    });
}

} // namespace

void DispatchZoneOfInfluence(const HostBuffer &destination, const HostBuffer &source)
{
    Zones zones(source);
    const std::uint32_t lastLabel = destination.depth() <= 16   ? 65531
                                    : isFloat(destination.type) ? (1u << 24) - 5
                                                                : std::numeric_limits<std::int32_t>::max();
    if (!zones.labelGroups(lastLabel))
        throw TooManyGroups;
    zones.grow();
    zones.write(destination);
}

} // namespace pelx::pim
