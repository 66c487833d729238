// Area opening and closing of grey images: pixels are united, level by level, into regions.
#include "morphology/area_filter.h"

#include "core/bordered_grid.h"
#include "core/pixel_copy.h"
#include "core/work_array.h"
#include "morphology/blob_module.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <span>

namespace pelx::pim {

namespace {

// The pixels with a border of one, so that a position names each.
template <class T>
struct Levels {
    BorderedGrid grid;
    WorkArray<T> memory;

    explicit Levels(const HostBuffer &source) : grid(source.sizeX, source.sizeY), memory(grid.positions())
    {
        copyPixels(pixels(), source);
    }

    T *data() { return memory.data(); }
    HostBuffer pixels() { return grid.imageIn(data()); }
};

// A number that grows with the level.
template <class T>
std::uint32_t rankOf(T level)
{
    if constexpr (std::is_floating_point_v<T>) {
        const auto bits = std::bit_cast<std::int32_t>(level + T{0}); // the two zeros are one level
        return static_cast<std::uint32_t>(bits < 0 ? ~bits : bits | INT32_MIN);
    } else {
        return static_cast<std::uint32_t>(std::int64_t{level} - std::numeric_limits<T>::min());
    }
}

// The positions of all pixels, the highest levels first for an opening, the lowest for a closing. Those of missing
// pixels come last, and each is a level of its own.
template <class T>
WorkArray<std::int32_t> positionsByLevel(const BorderedGrid &grid, const T *levels, bool opening)
{
    const auto forEachPixel = [&](auto visit) {
        for (std::int32_t y = 0; y < grid.sizeY; ++y)
            for (std::int32_t position = grid.at(0, y); position < grid.at(grid.sizeX, y); ++position) {
                const std::uint32_t rank = rankOf(levels[position]);
                visit(position, std::isnan(levels[position]) ? UINT32_MAX : opening ? ~rank : rank);
            }
    };
    const std::int32_t count = grid.sizeX * grid.sizeY;
    WorkArray<std::int32_t> order(count);
    if constexpr (sizeof(T) < 4) {
        constexpr std::uint32_t highest = std::numeric_limits<std::make_unsigned_t<T>>::max();
        std::vector<std::int32_t> next(highest + 2);
        forEachPixel([&](std::int32_t, std::uint32_t rank) { ++next[(rank & highest) + 1]; });
        std::partial_sum(next.begin(), next.end(), next.begin());
        forEachPixel([&](std::int32_t position, std::uint32_t rank) { order[next[rank & highest]++] = position; });
    } else {
        std::vector<std::uint64_t> ranked;
        ranked.reserve(static_cast<std::size_t>(count));
        forEachPixel([&](std::int32_t position, std::uint32_t rank) {
            ranked.push_back(std::uint64_t{rank} << 32 | static_cast<std::uint32_t>(position));
        });
        std::ranges::sort(ranked);
        std::ranges::transform(ranked, order.data(),
                               [](std::uint64_t pixel) { return static_cast<std::int32_t>(pixel); });
    }
    return order;
}

// For each pixel the one above it in the tree of its region, or at the root less the region's size, at most `area`; 0
// while its level isn't reached. One number for both halves the memory through which the filter jumps.
using Links = std::int32_t *;

std::int32_t rootOf(Links links, std::int32_t position)
{
    while (links[position] > 0) {
        const std::int32_t above = links[position];
        if (links[above] > 0)
            links[position] = links[above]; // shortens the way for the next visit
        position = above;
    }
    return position;
}

// Sets each level to what the filter makes of it. In their order pixels join the regions of their own level beside
// them, and take in those that are still too small. Beside any other, a pixel has found its area.
template <std::size_t Neighbours, class T>
void filterLevels(const BorderedGrid &grid, T *levels, std::int32_t area, bool opening)
{
    const WorkArray<std::int32_t> positions = positionsByLevel(grid, levels, opening);
    WorkArray<std::int32_t> memory(grid.positions());
    const std::span<const std::int32_t> order(positions.data(), static_cast<std::size_t>(grid.sizeX * grid.sizeY));
    const Links links = memory.data();
    const std::int32_t down = grid.stride;
    const std::array<std::int32_t, 8> neighbours{-1, 1, -down, down, -down - 1, -down + 1, down - 1, down + 1};
    const auto unite = [=](std::int32_t root, std::int32_t under) {
        links[root] =
            static_cast<std::int32_t>(std::max<std::int64_t>(std::int64_t{links[root]} + links[under], -area));
        links[under] = root;
    };

    constexpr std::size_t ahead = 12; // far enough for memory to answer
    for (std::size_t index = 0; index < order.size(); ++index) {
        if (index + ahead < order.size()) {
            __builtin_prefetch(&levels[order[index + ahead]]);
            for (const std::int32_t row : {-down, 0, down})
                __builtin_prefetch(&links[order[index + ahead] + row], 1);
        }
        const std::int32_t position = order[index];
        const T level = levels[position];
        links[position] = -1;
        std::int32_t own = position; // the root of its region
        // Which neighbours are there is hard to foresee, so that a list without branches is faster than a test of each.
        std::array<std::int32_t, Neighbours> reached;
        std::size_t count = 0;
        for (const std::int32_t neighbour : std::span(neighbours).template first<Neighbours>()) {
            reached[count] = position + neighbour;
            count += links[position + neighbour] != 0;
        }
        for (const std::int32_t neighbour : std::span(reached).first(count)) {
            const std::int32_t root = rootOf(links, neighbour);
            if (root == own)
                continue;
            if (links[root] > -area) {
                unite(own, root);
            } else if (levels[root] == level) {
                unite(root, own);
                own = root;
            } else {
                links[own] = -area;
            }
        }
    }
    for (std::int32_t y = 0; y < grid.sizeY; ++y)
        for (std::int32_t position = grid.at(0, y); position < grid.at(grid.sizeX, y); ++position)
            levels[position] = levels[rootOf(links, position)];
}

void filter(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word, bool opening)
{
    if (area < 2)
        return copyPixels(destination, source);
    if (area > std::int64_t{source.sizeX} * source.sizeY)
        return fillPixels(destination, opening ? lowestValue(source.type) : highestValue(source.type));
    visitPixelType(source.type, [&]<class T> {
        Levels<T> levels(source);
        static_cast<std::uint32_t>(word) == PIM_CROSS_3 ? filterLevels<4>(levels.grid, levels.data(), area, opening)
                                                        : filterLevels<8>(levels.grid, levels.data(), area, opening);
        copyPixels(destination, levels.pixels());
    });
}

} // namespace

void DispatchAreaOpen(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word)
{
    isBinary(source.type) ? AreaOpenBinaryByBlob(destination, source, area, word)
                          : filter(destination, source, area, word, true);
}

void DispatchAreaClose(const HostBuffer &destination, const HostBuffer &source, std::int32_t area, std::int32_t word)
{
    isBinary(source.type) ? AreaCloseBinaryByBlob(destination, source, area, word)
                          : filter(destination, source, area, word, false);
}

} // namespace pelx::pim
