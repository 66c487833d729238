// How an operation reads the pixels around the one that it computes, and what it takes for those beyond an image.
#pragma once

#include "core/host_buffer.h"
#include "core/thread_context.h"
#include "pelx/pelx.h"

#include <algorithm>

namespace pelx {

// How a kernel buffer is applied.
struct KernelAttributes {
    std::int32_t factor = 1;          // sums are divided by it
    std::int32_t absolute = CORE_OFF; // nothing but CORE_ON switches it on
    std::int32_t saturation = CORE_OFF;
    std::int32_t overscan = DefaultMarker;
    std::int32_t overscanValue = 0;
    std::int32_t centreX = 0, centreY = 0; // the element that lies over the pixel that is computed

    // Of a kernel that stands for a recursive filter.
    std::int32_t approximation = CORE_SAMPLED;
    std::int32_t kind = CORE_COEFFICIENTS;
    std::int32_t operation = DefaultMarker;
    std::int32_t smoothness = DefaultMarker;

    // Whether that is one of the elements of such a kernel.
    bool centreInside(std::int32_t sizeX, std::int32_t sizeY) const
    {
        return centreX >= 0 && centreX < sizeX && centreY >= 0 && centreY < sizeY;
    }
};

// The element in the middle of a row or column of a kernel, or the one before the middle.
constexpr std::int32_t middleOf(std::int32_t size) { return (size - 1) / 2; }

// What a walk over pieces brings with every piece of a source.
struct Surroundings {
    enum class Border : std::uint8_t {
        Repeated, // the nearest pixel stands for those beyond the image
        Constant, // a value does
        Skipped,  // pixels whose neighbourhood doesn't lie inside the images are left as they are
        Missing   // nothing does: `around` of each source piece tells how far there are any, which may be further than
                  // `reach`
    };

    Margins reach; // how far the operation reads beyond the pixel that it computes
    Border border = Border::Repeated;
    double value = 0;   // cut down to the source's pixel type; around a source that is shown as Truth the byte itself
    bool alone = false; // the images' common area ends like an image: nothing around it is read
    bool endsAcross = false; // left and right of it no pixel takes part: beside a source that is shown as Truth lies a
                             // 1, which is neither 0 nor 255

    // Of an operation with a neighbourhood of that size, whose centre may lie beside it.
    static constexpr Surroundings of(std::int32_t sizeX, std::int32_t sizeY, const KernelAttributes &kernel)
    {
        const bool skipped = kernel.overscan == CORE_OVERSCAN_NONE || kernel.overscan == CORE_OVERSCAN_ANY;
        return {{std::max(kernel.centreX, 0), std::max(kernel.centreY, 0), std::max(sizeX - 1 - kernel.centreX, 0),
                 std::max(sizeY - 1 - kernel.centreY, 0)},
                skipped                                     ? Border::Skipped
                : kernel.overscan == CORE_OVERSCAN_CONSTANT ? Border::Constant
                                                            : Border::Repeated,
                static_cast<double>(kernel.overscanValue)};
    }
};

} // namespace pelx
