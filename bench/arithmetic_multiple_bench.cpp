// Speed of PimArithMultiple.
#include "bench.h"

namespace {

// Times PimArithMultiple for weighted sums of two images and for a linear change of one, against
// an image copy.
bool weightedSum(const char *name, std::uint32_t operation)
{
    static const CoreIdentifier a = bench::randomImage(), b = bench::randomImage(), result = bench::randomImage();
    return bench::inCopies(
        name, 4, [=] { PimArithMultiple(a, 100, b, 156, 256, result, PIM_WEIGHTED_SUM | operation, PIM_DEFAULT); });
}

const bool registered[] = {
    weightedSum("weighted sum", 0),
    weightedSum("weighted sum, saturated", PIM_SATURATE),
    bench::inCopies("scale and offset, saturated (100, -700, 64)", 4.4,
                    [image = bench::randomImage(), result = bench::randomImage()] {
                        // Both ends saturate: pixels below 7 become negative (100 * 7 - 700 = 0),
                        // and 255 gives 24800 / 64, about 387.
                        PimArithMultiple(image, 100, -700, 64, 0, result, PIM_SCALE_OFFSET | PIM_SATURATE, PIM_DEFAULT);
                    }),
};

} // namespace
