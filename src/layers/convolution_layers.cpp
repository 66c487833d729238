// Convolution and what else reads the pixels around each one.
#include "layers/convolution_layers.h"

#include "convolve/convolution.h"
#include "convolve/predefined_filters.h"
#include "layers/layer.h"

namespace pelx::pim {

namespace {

constexpr WalkRule OwnNumbers = WalkRule::all(Shown::Unpacked);

// Other systems are told the size class of a kernel, so that they can choose their own way.
using KernelLayer = PieceLayer<BufferObject &, BufferObject &>;
constexpr KernelLayer convolve2x2{0x2800E0C, OwnNumbers, Store::Plain, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolve3x3{0x2800E01, OwnNumbers, Store::Plain, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolve5x5{0x2800E0B, OwnNumbers, Store::Plain, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolveAnySize{0x2800E02, OwnNumbers, Store::Plain, DispatchConvolve, {1, 0, 2}};

const KernelLayer &layerFor(const BufferObject &kernel)
{
    switch (kernel.sizeX() == kernel.sizeY() ? kernel.sizeX() : 0) {
    case 2: return convolve2x2;
    case 3: return convolve3x3;
    case 5: return convolve5x5;
    default: return convolveAnySize;
    }
}

// --- Predefined filters: the flags travel in records, but the walk has already dealt with them ---

using FilterLayer = PieceLayer<BufferObject &, std::int32_t>;
using WeightedFilterLayer = PieceLayer<BufferObject &, std::int32_t, std::int32_t>;

template <void (*Dispatch)(const HostBuffer &, const HostBuffer &)>
void withoutFlags(const HostBuffer &destination, const HostBuffer &source, std::int32_t)
{
    Dispatch(destination, source);
}
template <void (*Dispatch)(const HostBuffer &, const HostBuffer &, std::int32_t)>
void withoutFlags(const HostBuffer &destination, const HostBuffer &source, std::int32_t weight, std::int32_t)
{
    Dispatch(destination, source, weight);
}

constexpr WalkRule Numbers = WalkRule::all(Shown::Alike);
constexpr FilterLayer smooth{0x2800E03, Numbers, Store::Clamped, withoutFlags<DispatchSmoothFilter>, {1, 0, 2}};
constexpr FilterLayer verticalEdge{
    0x2800E07, Numbers, Store::Clamped, withoutFlags<DispatchVerticalEdgeFilter>, {1, 0, 2}};
constexpr FilterLayer horizontalEdge{
    0x2800E08, Numbers, Store::Clamped, withoutFlags<DispatchHorizontalEdgeFilter>, {1, 0, 2}};
constexpr WeightedFilterLayer sharpen8{
    0x2800E04, Numbers, Store::Clamped, withoutFlags<DispatchSharpen8Filter>, {1, 0, 2, 3}};
constexpr WeightedFilterLayer sharpen4{
    0x2800E05, Numbers, Store::Clamped, withoutFlags<DispatchSharpen4Filter>, {1, 0, 2, 3}};
constexpr WeightedFilterLayer gradient{
    0x2800E06, Numbers, Store::Clamped, withoutFlags<DispatchGradientFilter>, {1, 0, 2, 3}};

WalkRule filterRule(std::int32_t flags)
{
    WalkRule rule = Numbers;
    rule.surroundings.reach = {1, 1, 1, 1};
    if (flags != 0)
        rule.surroundings.border = Surroundings::Border::Skipped;
    return rule;
}

} // namespace

void SmoothFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t flags)
{
    smooth.overPieces(filterRule(flags), destination, source, flags);
}
void VerticalEdgeFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t flags)
{
    verticalEdge.overPieces(filterRule(flags), destination, source, flags);
}
void HorizontalEdgeFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t flags)
{
    horizontalEdge.overPieces(filterRule(flags), destination, source, flags);
}
void Sharpen4FilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t centre, std::int32_t flags)
{
    sharpen4.overPieces(filterRule(flags), destination, source, centre, flags);
}
void Sharpen8FilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t centre, std::int32_t flags)
{
    sharpen8.overPieces(filterRule(flags), destination, source, centre, flags);
}
void GradientFilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t weight, std::int32_t flags)
{
    gradient.overPieces(filterRule(flags), destination, source, weight, flags);
}

void ConvolveOverPieces(BufferObject &destination, BufferObject &source, BufferObject &kernel)
{
    WalkRule rule = OwnNumbers;
    rule.surroundings = Surroundings::of(kernel.sizeX(), kernel.sizeY(), kernel.kernelAttributes());
    if (kernel.kernelAttributes().factor == 0)
        rule.surroundings.border = Surroundings::Border::Repeated; // the border becomes 0 with all other pixels

    // Everything is made ready before the first piece: a kernel for each band of the images, or one for all.
    const HostBuffer area = destination.band(0).part(0, 0, std::min(destination.sizeX(), source.sizeX()),
                                                     std::min(destination.sizeY(), source.sizeY()));
    std::vector<Convolution> convolutions;
    for (std::int32_t band = 0; band < std::min(kernel.bands(), destination.bands()); ++band)
        convolutions.emplace_back(area, source.band(0), KernelView(kernel.band(band)));

    BufferObject *const buffers[] = {&destination, &source};
    for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(false)) {
        const std::size_t band = std::min<std::size_t>(pieces.band(), convolutions.size() - 1);
        if (destination.system().isHost())
            convolutions[band](pieces[0], pieces[1]);
        else
            layerFor(kernel).onPiece(pieces[0], pieces[1], kernel.band(static_cast<std::int32_t>(band)));
    }
    destination.markModified();
}

bool serveConvolutionRecord(const CallObject &record)
{
    return serveOneOf(record, convolve2x2, convolve3x3, convolve5x5, convolveAnySize, smooth, verticalEdge,
                      horizontalEdge, sharpen8, sharpen4, gradient);
}

} // namespace pelx::pim
