// Convolution and what else reads the pixels around each one.
#include "layers/convolution_layers.h"

#include "convolve/convolution.h"
#include "layers/record_server.h"

namespace pelx::pim {

namespace {

constexpr WalkRule OwnNumbers = WalkRule::all(Shown::Unpacked);

// Other systems are told the size class of a kernel, so that they can choose their own way.
using KernelLayer = PieceLayer<BufferObject &, BufferObject &, BufferObject &>;
constexpr KernelLayer convolve2x2{0x2800E0C, OwnNumbers, Conversion::Wrap, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolve3x3{0x2800E01, OwnNumbers, Conversion::Wrap, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolve5x5{0x2800E0B, OwnNumbers, Conversion::Wrap, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolveAnySize{0x2800E02, OwnNumbers, Conversion::Wrap, DispatchConvolve, {1, 0, 2}};

const KernelLayer &layerFor(const BufferObject &kernel)
{
    switch (kernel.sizeX() == kernel.sizeY() ? kernel.sizeX() : 0) {
    case 2: return convolve2x2;
    case 3: return convolve3x3;
    case 5: return convolve5x5;
    default: return convolveAnySize;
    }
}

} // namespace

void ConvolveOverPieces(BufferObject &destination, BufferObject &source, BufferObject &kernel)
{
    WalkRule rule = OwnNumbers;
    rule.surroundings = Surroundings::of(kernel.sizeX(), kernel.sizeY(), kernel.kernelAttributes());
    if (kernel.kernelAttributes().factor == 0)
        rule.surroundings.border = Surroundings::Border::Repeated; // the border becomes 0 with all other pixels

    // Everything is made ready before the first piece: a kernel for each band of the images, or one for all.
    HostBuffer area = CommonArea{&destination, &source}.of(destination.band(0));
    area.wholeSizeX = area.sizeX;
    std::vector<Convolution> convolutions;
    for (std::int32_t band = 0; band < std::min(kernel.bands(), destination.bands()); ++band)
        convolutions.emplace_back(area, source.band(0), KernelView(kernel.band(band)));

    const bool saturate = kernel.kernelAttributes().saturation == CORE_ON;
    BufferObject *const buffers[] = {&destination, &source};
    for (PieceIterator pieces(rule, buffers); pieces.next();
         pieces.store(saturate ? Conversion::Clamp : Conversion::Wrap)) {
        const std::size_t band = std::min<std::size_t>(pieces.band(), convolutions.size() - 1);
        if (destination.system().isHost())
            convolutions[band](pieces[0], pieces[1]);
        else
            layerFor(kernel).onPiece(pieces[0], pieces[1], kernel.band(static_cast<std::int32_t>(band)));
    }
}

bool serveConvolutionRecord(const CallObject &record)
{
    return serveOneOf(record, convolve2x2, convolve3x3, convolve5x5, convolveAnySize, SmoothFilter, VerticalEdgeFilter,
                      HorizontalEdgeFilter, Sharpen8Filter, Sharpen4Filter, GradientFilter);
}

} // namespace pelx::pim
