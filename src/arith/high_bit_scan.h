// Whether any unsigned pixel has its top bit set: such a pixel doesn't fit a signed number of its width. No exported
// operation asks: what a type can hold decides how they compute.
#pragma once

#include "core/pixel_loop.h"

namespace pelx::pim {

template <class T>
bool AnyHighBitPixel(const HostBuffer &piece)
{
    const auto rows = rowsOf<const T>(piece);
    T all = 0; // no test inside the loop: it becomes a few wide ORs
    for (std::int32_t y = 0; y < piece.sizeY; ++y)
        for (std::int32_t x = 0; x < piece.sizeX; ++x)
            all |= rows.row(y)[x];
    return all >> (8 * sizeof(T) - 1) != 0;
}

} // namespace pelx::pim
