// Speed of scaling.
#include "bench.h"

#include <cmath>

namespace {

// Times PimResize for several scales, pixel types and interpolations. The sources are shared and
// only read, while each benchmark allocates a result of its own, as the size depends on the scale.
// Limits still count copies of a 2048 x 2048 8-bit image, so doubling the size writes four times
// that many pixels.
const CoreIdentifier bytes = bench::randomImage(), words = bench::randomImage(CORE_UNSIGNED_16);
const CoreIdentifier floats = bench::randomImage(CORE_FLOAT_32);

// Into a result that is just large enough.
bool scaling(const char *name, double limit, CoreIdentifier source, double scale, std::uint32_t mode)
{
    // Rounds to the nearest whole size, with halves going down: 2048 * 0.3 = 614.4 gives 614, and
    // 2048 * 1.7 = 3481.6 gives 3482.
    const auto size = static_cast<std::int32_t>(std::ceil(bench::Size * scale - 0.5));
    // The result takes the pixel type of the source, so no conversion is timed along with the
    // scaling.
    const auto type = static_cast<std::uint32_t>(CoreBufInquire(source, CORE_PIXEL_TYPE));
    const CoreIdentifier result = CoreBufAlloc2d(CORE_HOST_SYSTEM, size, size, type, CORE_IMAGE);
    return bench::inCopies(name, limit, [=] { PimResize(source, result, scale, scale, mode); });
}

const bool registered[] = {
    scaling("scaling to half size, average", 2.1, bytes, 0.5, PIM_AVERAGE),
    scaling("scaling to half size, bilinear", 2.1, bytes, 0.5, PIM_BILINEAR),
    scaling("scaling to quarter size, average", 4.6, bytes, 0.25, PIM_AVERAGE),
    scaling("scaling by 0.3, average", 13, bytes, 0.3, PIM_AVERAGE),
    scaling("scaling by 0.7, bilinear", 29, bytes, 0.7, PIM_BILINEAR),
    scaling("scaling by 1.7, bilinear", 112, bytes, 1.7, PIM_BILINEAR),
    scaling("scaling by 1.7, bicubic", 168, bytes, 1.7, PIM_BICUBIC),
    scaling("scaling to half size, nearest", 5.5, bytes, 0.5, PIM_NEAREST),
    scaling("scaling to double size, nearest", 42, bytes, 2, PIM_NEAREST),
    scaling("scaling to double size, bilinear", 84, bytes, 2, PIM_BILINEAR),
    scaling("scaling to double size, bicubic", 189, bytes, 2, PIM_BICUBIC),
    scaling("scaling 16 bits to half size, average", 7.7, words, 0.5, PIM_AVERAGE),
    scaling("scaling 16 bits to double size, bilinear", 163, words, 2, PIM_BILINEAR),
    scaling("scaling 16 bits to double size, bicubic", 204, words, 2, PIM_BICUBIC),
    scaling("scaling floats to half size, average", 22, floats, 0.5, PIM_AVERAGE),
    scaling("scaling floats to double size, bilinear", 270, floats, 2, PIM_BILINEAR),
    scaling("scaling floats to double size, bicubic", 350, floats, 2, PIM_BICUBIC),
};

} // namespace
