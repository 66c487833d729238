// Counting the pixels in which two images differ.
#include "measure/measure.h"

#include "core/packed_bits.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"

#include <bit>

namespace pelx::pim {

namespace {

// Pixels are the same when their numbers are: -1 differs from 255, and what is not a number from everything.
template <class A, class B>
bool differ(A a, B b)
{
    if constexpr (std::is_floating_point_v<A>)
        return a != b;
    else
        return std::cmp_not_equal(a, b);
}

// The tier that takes two pieces; the count is the same on all.
Tier tierFor(const HostBuffer &result, const HostBuffer &a, const HostBuffer &b)
{
    if (isFloat(a.type))
        return result.system->capabilities.sse && a.sizeX > 16 && a.sizeX < 1 << 26 ? Tier::Extended : Tier::Portable;
    const std::int32_t limit = a.depth() + b.depth() == 16 ? 2040 : 262140;
    const bool fits = isSigned(a.type) == isSigned(b.type) && (isInteger32(a.type) || a.sizeX < limit);
    return fits && !isBinary(a.type) && CanUseMmx(result) ? Tier::Mmx : Tier::Portable;
}

std::uint32_t differingBits(const HostBuffer &a, const HostBuffer &b)
{
    std::uint32_t count = 0;
    forEachBitRun(a, [&](std::int32_t x, std::int32_t y, std::int32_t length) {
        BitWords left, right;
        readBits(left.data(), a.part(x, y, length, 1), 0);
        readBits(right.data(), b.part(x, y, length, 1), 0);
        for (std::int32_t k = 0; k < length; k += 32) {
            const int beyond = std::max(32 - (length - k), 0);
            const auto word = static_cast<std::size_t>(k / 32);
            count += static_cast<std::uint32_t>(std::popcount((left[word] ^ right[word]) << beyond));
        }
    });
    return count;
}

} // namespace

void SelectCountDifference(const HostBuffer &result, const HostBuffer &a, const HostBuffer &b)
{
    std::uint32_t count = 0;
    if (isBinary(a.type)) {
        count = differingBits(a, b);
    } else {
        // A pixel of a 1-bit image beside a deeper one comes as 0 or all ones, whatever the other's sign.
        const bool anyBits = a.wholeDepth == 1 || b.wholeDepth == 1;
        visitOneKind(
            [&]<class A, class B> {
                for (std::int32_t y = 0; y < a.sizeY; ++y) {
                    const A *const left = rowsOf<const A>(a).row(y);
                    const B *const right = rowsOf<const B>(b).row(y);
                    for (std::int32_t x = 0; x < a.sizeX; ++x)
                        count += differ(left[x], right[x]);
                }
            },
            anyBits ? unsignedOf(a.type) : a.type, anyBits ? unsignedOf(b.type) : b.type);
    }
    *rowsOf<std::uint32_t>(result).row(0) += count;
    recordTier(tierFor(result, a, b));
}

} // namespace pelx::pim
