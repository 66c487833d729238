// Reading of kernels and structuring elements.
#include "core/kernel_view.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"

namespace pelx {

// Dereferences kernelAttributes unchecked, so the piece must come with them. The type stays that
// of the kernel itself, even where its coefficients are read from an unpacked copy.
KernelView::KernelView(const HostBuffer &kernel, double absent)
    : sizeX(kernel.sizeX), sizeY(kernel.sizeY), centreX(kernel.kernelAttributes->centreX),
      centreY(kernel.kernelAttributes->centreY), type(kernel.type), factor(kernel.kernelAttributes->factor),
      absolute(kernel.kernelAttributes->absolute == CORE_ON), saturate(kernel.kernelAttributes->saturation == CORE_ON)
{
    HostBuffer pixels = kernel;
    // Declared out here because pixels only points into its memory, which must last until the loop
    // has read it.
    WorkPiece unpacked;
    if (isBinary(type)) {
        unpacked = makeWorkPiece(*kernel.system, sizeX, sizeY, PixelType::U8);
        copyPixels(unpacked.piece, kernel);
        pixels = unpacked.piece;
    }
    // With absent 0, the rows 0 1 0, 1 -4 1, 0 1 0 give five taps, the first {1, 0, 1}. A NaN as
    // absent differs from every weight and so leaves none out.
    visitPixelType(pixels.type, [&]<class T> {
        const auto rows = rowsOf<T>(pixels);
        for (std::int32_t y = 0; y < sizeY; ++y)
            for (std::int32_t x = 0; x < sizeX; ++x)
                if (const auto weight = static_cast<double>(rows.row(y)[x]); weight != absent)
                    taps.push_back({x, y, weight});
    });
}

} // namespace pelx
