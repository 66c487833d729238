// Speed of PimLabel.
#include "bench.h"

#include <cmath>

namespace {

template <class IsForeground>
bool labels(const char *name, double limit, IsForeground isForeground)
{
    const CoreIdentifier source = bench::randomImage(), result = bench::randomImage(CORE_UNSIGNED_16);
    std::vector<std::uint8_t> pixels;
    for (std::int32_t y = 0; y < bench::Size; ++y)
        for (std::int32_t x = 0; x < bench::Size; ++x)
            pixels.push_back(isForeground(x, y));
    CoreBufPut2d(source, pixels.data());
    return bench::inCopies(name, limit, [=] { PimLabel(source, result, PIM_EIGHT_NEIGHBOURS); });
}

std::mt19937 noise(3);

const bool registered[] = {
    labels("label, large blobs", 40,
           [](std::int32_t x, std::int32_t y) { return std::sin(x * 0.03) * std::sin(y * 0.02) > 0.1; }),
    labels("label, noise", 200, [](std::int32_t, std::int32_t) { return noise() % 2; }),
};

} // namespace
