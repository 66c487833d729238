// Speed of flips and deinterlacing.
#include "bench.h"

namespace {

// Times PimFlip and PimDeinterlace on shared frames. The two helpers return the work as a lambda,
// which inCopies runs later; these images have static lifetime, so the lambdas use them without a
// capture.
const CoreIdentifier frames[] = {bench::randomImage(), bench::randomImage()}, result = bench::randomImage();

// Rebuilds one frame.
auto deinterlacing(std::int32_t method)
{
    // Each method gets a context of its own, so that one registration does not change the settings
    // of another. It is set up once, outside the measured time.
    const CoreIdentifier context = PimAlloc(CORE_HOST_SYSTEM, PIM_DEINTERLACE_CONTEXT, PIM_DEFAULT, nullptr);
    PimControl(context, PIM_DEINTERLACE_METHOD, method);
    PimControl(context, PIM_DEINTERLACE_MOTION_THRESHOLD, 10);
    return [=] { PimDeinterlace(context, frames, &result, 2, 1, PIM_DEFAULT); };
}

auto flip(std::uint32_t operation)
{
    return [=] { PimFlip(frames[0], result, operation, PIM_DEFAULT); };
}

const bool registered[] = {
    bench::inCopies("flip: top to bottom", 1.4, flip(PIM_FLIP_TOP_BOTTOM)),
    bench::inCopies("flip: left to right", 1.4, flip(PIM_FLIP_LEFT_RIGHT)),
    bench::inCopies("deinterlace: blend", 2.1, deinterlacing(PIM_DEINTERLACE_BLEND)),
    bench::inCopies("deinterlace: one field", 1.7, deinterlacing(PIM_DEINTERLACE_INTERPOLATE)),
    bench::inCopies("deinterlace: blend where something moved", 8, deinterlacing(PIM_DEINTERLACE_BLEND_MOTION)),
};

} // namespace
