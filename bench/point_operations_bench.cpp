// Speed of the point operations.
#include "bench.h"

namespace {

// Times clipping, look-up mapping and shifting of 8-bit pixels; the table has 256 random entries,
// one for each value a pixel can have.
CoreIdentifier randomTable()
{
    const CoreIdentifier table = CoreBufAlloc2d(CORE_HOST_SYSTEM, 256, 1, CORE_UNSIGNED_8, CORE_LOOK_UP_TABLE);
    std::vector<unsigned char> entries(256);
    std::mt19937 random(7);
    for (unsigned char &entry : entries)
        entry = static_cast<unsigned char>(random());
    CoreBufPut2d(table, entries.data());
    return table;
}

const CoreIdentifier source = bench::randomImage(), result = bench::randomImage(), table = randomTable();

// Clipping turns 30 into 50 and 230 into 200 and keeps 120. A negative shift goes to the right: -3
// turns 200 into 25.
const bool registered[] = {
    bench::inCopies("clip", 2, [] { PimClip(source, result, PIM_OUT_OF_RANGE, 50, 200, 50, 200); }),
    bench::inCopies("look-up mapping", 13, [] { PimLutMap(source, result, table); }),
    bench::inCopies("shift to the right", 2, [] { PimShift(source, result, -3); }),
};

} // namespace
