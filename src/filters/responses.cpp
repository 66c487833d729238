// Choice of the passes that compute a response.
#include "filters/responses.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "filters/first_order_passes.h"
#include "filters/sampled_filter.h"
#include "filters/second_order_passes.h"

namespace pelx::pim {

// Sends one band either to a convolution with sampled weights or to the recursive passes of its
// family, and picks the arithmetic from the source's type and size. Only the convolution can leave
// a frame without results; the recursions reach every pixel and return empty margins.
Margins computeResponse(const HostBuffer &result, const HostBuffer &source, const RecursiveFilter &filter,
                        Response response)
{
    if (filter.sampledFor != nullptr)
        return convolveWithResponse(result, source, filter, response);

    const bool mmx = source.system->capabilities.mmx && source.sizeX >= 16 && source.sizeY >= 16;
    const Arithmetic arithmetic = isFloat(source.type) ? Arithmetic::Floats
                                  : mmx                ? Arithmetic::Mmx
                                                       : Arithmetic::Portable;
    const auto run = filter.family == FilterFamily::FirstOrder ? firstOrderResponse : secondOrderResponse;
    if (result.type != PixelType::U8) {
        run(result, source, filter.smoothness, response, arithmetic);
        return {};
    }
    // The integer passes write signed words, so a result in bytes takes a detour: clamping turns
    // -3 into 0 and 260 into 255.
    const WorkPiece smoothed = makeWorkPiece(*result.system, result.sizeX, result.sizeY, PixelType::S16);
    run(smoothed.piece, source, filter.smoothness, response, arithmetic);
    copyPixels(result, smoothed.piece, Conversion::Clamp);
    return {};
}

} // namespace pelx::pim
