// What all floods share: memory for whole images, and the orders in which a pixel visits its neighbours.
#pragma once

#include "core/bordered_grid.h"
#include "core/work_array.h"

#include <algorithm>
#include <array>

namespace pelx::pim {

// An image of 16-bit words with a border.
struct WordGrid : BorderedGrid {
    WorkArray<std::uint16_t> words;

    WordGrid(std::int32_t sizeX, std::int32_t sizeY) : BorderedGrid(sizeX, sizeY), words(positions()) {}

    std::uint16_t *row(std::int32_t y) { return words.data() + at(0, y); }
    const std::uint16_t *row(std::int32_t y) const { return words.data() + at(0, y); }
    HostBuffer image() { return imageIn(words.data()); }
    std::uint16_t highest() const // of the image
    {
        std::uint16_t result = 0;
        for (std::int32_t y = 0; y < sizeY; ++y)
            result = std::max(result, *std::max_element(row(y), row(y) + sizeX));
        return result;
    }
    void fillBorder(std::uint16_t value)
    {
        std::fill_n(words.data(), stride, value);
        std::fill_n(row(sizeY) - 1, stride, value);
        for (std::int32_t y = 0; y < sizeY; ++y)
            row(y)[-1] = row(y)[sizeX] = value;
    }
};

// Steps to the neighbours of a position. Their order decides which basin or zone gets a pixel, so it is part of the
// results.
using Steps = std::array<std::int32_t, 8>;

inline Steps sidesFirst(const BorderedGrid &grid) // the first four are the neighbours with a common side
{
    const std::int32_t south = grid.stride;
    return {1, -1, -south, south, -south - 1, -south + 1, south - 1, south + 1};
}
inline Steps cornersFirst(const BorderedGrid &grid) // where the last one that fits decides
{
    const std::int32_t south = grid.stride;
    return {south - 1, -south + 1, -south - 1, south + 1, -south, south, -1, 1};
}

} // namespace pelx::pim
