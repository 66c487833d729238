// Colour conversion by a matrix.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Band k of the destination becomes row k of the matrix, applied to the source's first three bands and clamped to the
// destination's range; a source of one band feeds all three columns. The images hold all bands and are equally large;
// they may be the same. The matrix has 1 or 3 rows of 3 or 4 floats, the fourth an offset.
void DispatchConvert(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix);

} // namespace pelx::pim
