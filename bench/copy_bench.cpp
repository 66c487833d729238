// Speed of copies between pixel types, and of logic on packed pixels.
#include "bench.h"

namespace {

using bench::inCopies, bench::randomImage;

// Times CoreBufCopy between two pixel types. Both images are made at registration, outside the
// measured time, and the work keeps only their identifiers.
bool copying(const char *name, std::uint32_t from, std::uint32_t to, double limit)
{
    const CoreIdentifier source = randomImage(from), result = randomImage(to);
    return inCopies(name, limit, [=] { CoreBufCopy(source, result); });
}

bool logic()
{
    const CoreIdentifier a = randomImage(CORE_ONE_BIT), b = randomImage(CORE_ONE_BIT),
                         result = randomImage(CORE_ONE_BIT);
    // Packed, such an image takes 512 KiB, an eighth of the copy it is compared with.
    return inCopies("AND of 1-bit images", 1, [=] { PimArith(a, b, result, PIM_AND); });
}

const bool registered[] = {
    copying("float into 8 bits, rounded", CORE_FLOAT_32, CORE_UNSIGNED_8, 7.5),
    copying("8 bits into a 1-bit image", CORE_UNSIGNED_8, CORE_ONE_BIT, 2.5),
    copying("a 1-bit image into 8 bits", CORE_ONE_BIT, CORE_UNSIGNED_8, 4),
    logic(),
};

} // namespace
