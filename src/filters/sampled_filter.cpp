// Recursive filters as convolutions: the kernel has to fit the kernel buffer that asks for them.
#include "filters/sampled_filter.h"

#include "convolve/convolution.h"
#include "core/pieces.h"
#include "filters/sampled_kernel.h"

#include <cstdlib>

namespace pelx::pim {

namespace {

constexpr std::int32_t odd(std::int32_t size) { return size - (size % 2 == 0); }

KernelView fittingKernel(const HostBuffer &result, const RecursiveFilter &filter, Response response)
{
    const HostBuffer &bounds = *filter.sampledFor;
    std::int32_t largest = std::max(odd(std::min(bounds.sizeX, bounds.sizeY)), 3);
    if (filter.family == FilterFamily::FirstOrder || response != Response::Smooth)
        largest = std::min(largest, odd(std::min(result.sizeX, result.sizeY)));

    // A response that is too wide gives way to that of a lower smoothness; only the lowest ones are cut.
    const int bits = !isFloat(result.type) && bounds.depth() == 8 ? 8 : 16;
    double smoothness = filter.smoothness;
    std::int32_t side = sampledSide(filter.family, response, smoothness, bits);
    while (side > largest && smoothness > 1)
        side = sampledSide(filter.family, response, --smoothness, bits);

    // The centre is as far from the middle as that of the kernel buffer, so it may lie beside the weights.
    const std::int32_t right = bounds.kernelAttributes->centreX - middleOf(bounds.sizeX),
                       down = bounds.kernelAttributes->centreY - middleOf(bounds.sizeY);
    side = std::min(std::max({side, 2 * std::abs(right) + 1, 2 * std::abs(down) + 1}), largest);

    const PixelType type = isFloat(result.type)           ? PixelType::F32
                           : response == Response::Smooth ? (bits == 8 ? PixelType::U8 : PixelType::U16)
                                                          : (bits == 8 ? PixelType::S8 : PixelType::S16);
    KernelView kernel = sampleResponse(filter.family, response, smoothness, side, type);
    kernel.centreX += right;
    kernel.centreY += down;
    kernel.saturate = true;
    return kernel;
}

} // namespace

Margins convolveWithResponse(const HostBuffer &result, const HostBuffer &source, const RecursiveFilter &filter,
                             Response response)
{
    const KernelView kernel = fittingKernel(result, filter, response);
    KernelAttributes attributes = *filter.sampledFor->kernelAttributes;
    attributes.centreX = kernel.centreX;
    attributes.centreY = kernel.centreY;
    WalkRule rule = WalkRule::all(Shown::Own);
    rule.surroundings = Surroundings::of(kernel.sizeX, kernel.sizeY, attributes);
    rule.surroundings.value = filter.overscanValue;
    rule.surroundings.alone = true;

    Convolution convolution(result, source, kernel);
    BufferObject to(result), from(source);
    BufferObject *const buffers[] = {&to, &from};
    for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(Conversion::Clamp))
        convolution(pieces[0], pieces[1]);
    return rule.surroundings.border == Surroundings::Border::Skipped ? rule.surroundings.reach : Margins{};
}

} // namespace pelx::pim
