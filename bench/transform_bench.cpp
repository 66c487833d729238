// Speed of PimTransform.
#include "bench.h"

namespace {

using bench::randomImage;

// The captures make the images once, when the lambda is built, so no call of it spends time on
// allocating or filling them.
const bool registered[] = {
    bench::inCopies("Fourier transform, 1024 x 1024 floats", 70,
                    [image = randomImage(CORE_FLOAT_32, 1024), re = randomImage(CORE_FLOAT_32, 1024),
                     im = randomImage(CORE_FLOAT_32, 1024)] { PimTransform(image, 0, re, im, PIM_FFT, PIM_FORWARD); }),
    bench::inCopies("cosine transform of blocks, 8 bits into float", 75,
                    [image = randomImage(), result = randomImage(CORE_FLOAT_32)] {
                        // Each 0 names no buffer: one source, one result.
                        PimTransform(image, 0, result, 0, PIM_DCT, PIM_FORWARD);
                    }),
};

} // namespace
