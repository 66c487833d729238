// Speed of segmentation.
#include "bench.h"

#include <cmath>

namespace {

// Times distances, watersheds, zones of influence and local thresholds on synthetic scenes.
// `bytes`, `words` and `floats` only receive results, so the benchmarks can share them in any
// order.
double waves(std::int32_t x, std::int32_t y) { return std::sin(x * 0.03) * std::sin(y * 0.02); }

const CoreIdentifier blobs = bench::image([](std::int32_t x, std::int32_t y) { return waves(x, y) > 0.1; });
const CoreIdentifier bytes = bench::randomImage(), words = bench::randomImage(CORE_UNSIGNED_16),
                     floats = bench::randomImage(CORE_FLOAT_32);

// Random pixels, enlarged: a few thousand minima.
CoreIdentifier makeHills()
{
    // 256 x 256 random pixels, enlarged 8 times, fill 2048 x 2048.
    const CoreIdentifier small = bench::randomImage(CORE_UNSIGNED_8, bench::Size / 8), result = bench::randomImage();
    PimResize(small, result, 8, 8, PIM_BILINEAR);
    return result;
}
const CoreIdentifier hills = makeHills();

// Must come before the image below, which draws from it during initialisation.
std::mt19937 noise(3);
// Values stay between 100 - 60 = 40 and 100 + 60 + 15 = 175, so they fit into 8 bits.
const CoreIdentifier noisyBlobs = bench::image(
    [](std::int32_t x, std::int32_t y) { return 100 + 60 * waves(x, y) + static_cast<double>(noise() % 16); });
const CoreIdentifier settings = PimAlloc(CORE_HOST_SYSTEM, PIM_THRESHOLD_CONTEXT, PIM_DEFAULT, nullptr);

const bool registered[] = {
    bench::inCopies("distance, into 8 bits", 30, [] { PimDistance(blobs, bytes, PIM_CHAMFER); }),
    bench::inCopies("distance, into 16 bits", 50, [] { PimDistance(blobs, words, PIM_CHAMFER); }),
    bench::inCopies("distance, into float", 105, [] { PimDistance(blobs, floats, PIM_CHAMFER); }),
    bench::inCopies("watershed by levels, lines", 1300, [] { PimWatershed(hills, 0, words, 1, PIM_WATERSHED_LINES); }),
    bench::inCopies("zones of influence", 830, [] { PimZoneOfInfluence(blobs, words, PIM_DEFAULT); }),
    bench::inCopies("local threshold", 1900, [] { PimThreshold(settings, noisyBlobs, bytes, 0, PIM_DEFAULT); }),
};

} // namespace
