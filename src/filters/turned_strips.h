// Rows as columns. Recursions run along lines, and only loops over all columns at once are loops that the compiler
// vectorises: so rows are turned into the columns of a strip, filtered there, and turned back.
#pragma once

#include "core/buffer_object.h"
#include "core/turned_pixels.h"

namespace pelx::pim {

// Lines to filter: columns, or rows that stand as columns.
struct Lines {
    std::int32_t count, length;
};

enum class Axis : std::uint8_t { Rows, Columns };

constexpr std::int32_t StripWidth = 256;

// Runs filter(to, from, lines) over all rows or columns of a piece, a strip of them at a time, in which they are
// columns. The result may be the source.
template <class Out, class In, class Filter>
void along(Axis axis, const HostBuffer &result, const HostBuffer &source, const Filter &filter)
{
    const bool rows = axis == Axis::Rows;
    const std::int32_t lines = rows ? source.sizeY : source.sizeX, length = rows ? source.sizeX : source.sizeY;
    const std::int32_t widest = std::min(StripWidth, lines);
    const WorkPiece from = makeWorkPiece(*source.system, widest, length, source.type);
    const WorkPiece to = makeWorkPiece(*source.system, widest, length, result.type);
    for (std::int32_t first = 0; first < lines; first += StripWidth) {
        const std::int32_t count = std::min(StripWidth, lines - first);
        const auto stripOf = [=](const HostBuffer &image) {
            return rows ? image.part(0, first, length, count) : image.part(first, 0, count, length);
        };
        const HostBuffer given = from.piece.part(0, 0, count, length), found = to.piece.part(0, 0, count, length);
        rows ? turn<In>(given, stripOf(source)) : copyPixels(given, stripOf(source));
        filter(rowsOf<Out>(found), rowsOf<In>(given), Lines{count, length});
        rows ? turn<Out>(stripOf(result), found) : copyPixels(stripOf(result), found);
    }
}

} // namespace pelx::pim
