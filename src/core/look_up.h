// Mapping of pixels through a look-up table.
#pragma once

#include "core/buffer_object.h"

namespace pelx {

// destination = table[source], over the common area of both. The bits of a pixel, read as an unsigned number, name its
// entry; a float pixel counts as its integer part, or as 0 below 0. Pixels beyond the table take its last entry.
// Entries are rounded and clamped to the destination's type. The table is the first row of its buffer; each band has
// its own, or all share the last.
void mapThroughTable(BufferObject &destination, BufferObject &source, BufferObject &table);

} // namespace pelx
