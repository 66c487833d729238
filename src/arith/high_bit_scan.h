// Whether any unsigned pixel has its top bit set: such a pixel doesn't fit a signed lane of its width, so that the MMX
// tiers, which have no others, leave the piece to the portable one.
#pragma once

#include "core/pixel_loop.h"

namespace pelx::pim {

// How far a neighbourhood of sizeX by sizeY pixels around (originX, originY) reaches beyond a piece.
struct Neighbourhood {
    std::int32_t originX = 0, originY = 0, sizeX = 1, sizeY = 1;
};

// Looks at the piece and at what the neighbourhoods of its pixels reach, which must be readable.
template <class T>
bool AnyHighBitPixel(const HostBuffer &piece, const Neighbourhood &around = {})
{
    const std::int32_t width = piece.sizeX + around.sizeX - 1, height = piece.sizeY + around.sizeY - 1;
    const auto rows = rowsOf<const T>(piece);
    T all = 0; // no test inside the loop: it becomes a few wide ORs
    for (std::int32_t y = -around.originY; y < height - around.originY; ++y) {
        const T *const row = rows.row(y) - around.originX;
        for (std::int32_t x = 0; x < width; ++x)
            all |= row[x];
    }
    return all >> (8 * sizeof(T) - 1) != 0;
}

} // namespace pelx::pim
