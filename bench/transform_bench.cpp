// Speed of PimTransform.
#include "bench.h"

namespace {

CoreIdentifier floats(std::int32_t size)
{
    const CoreIdentifier result = CoreBufAlloc2d(CORE_HOST_SYSTEM, size, size, CORE_FLOAT_32, CORE_IMAGE);
    CoreBufCopy(bench::randomImage(), result);
    return result;
}

const bool registered[] = {
    bench::inCopies("Fourier transform, 1024 x 1024 floats", 70,
                    [image = floats(1024), re = floats(1024), im = floats(1024)] {
                        PimTransform(image, 0, re, im, PIM_FFT, PIM_FORWARD);
                    }),
    bench::inCopies("cosine transform of blocks, 8 bits into float", 55,
                    [image = bench::randomImage(), result = floats(bench::Size)] {
                        PimTransform(image, 0, result, 0, PIM_DCT, PIM_FORWARD);
                    }),
};

} // namespace
