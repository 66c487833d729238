// What all floods share: memory for whole images, and the orders in which a pixel visits its neighbours.
#pragma once

#include "core/bordered_grid.h"
#include "core/buffer_object.h"

#include <array>

namespace pelx::pim {

// Zeroed memory for so many elements; what isn't used takes none. Throws std::bad_alloc.
template <class T>
class WorkArray {
public:
    explicit WorkArray(std::int32_t count) : memory_(allocatePixels(static_cast<std::size_t>(count) * sizeof(T))) {}

    T *data() const { return reinterpret_cast<T *>(memory_.get()); }
    T &operator[](std::int32_t index) const { return data()[index]; }

private:
    std::shared_ptr<std::byte> memory_;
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
