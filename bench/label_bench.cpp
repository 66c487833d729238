// Speed of PimLabel.
#include "bench.h"

#include <cmath>

namespace {

// Times PimLabel on a few large blobs and on noise; the predicate becomes an image of 0 and 1 at
// registration, before anything is measured.
template <class IsForeground>
bool labels(const char *name, double limit, IsForeground isForeground)
{
    const CoreIdentifier source = bench::image(isForeground), result = bench::randomImage(CORE_UNSIGNED_16);
    return bench::inCopies(name, limit, [=] { PimLabel(source, result, PIM_EIGHT_NEIGHBOURS); });
}

// Must be defined above the array, whose initialisers already draw from it.
std::mt19937 noise(3);

const bool registered[] = {
    labels("label, large blobs", 40,
           [](std::int32_t x, std::int32_t y) { return std::sin(x * 0.03) * std::sin(y * 0.02) > 0.1; }),
    labels("label, noise", 200, [](std::int32_t, std::int32_t) { return noise() % 2; }),
};

} // namespace
