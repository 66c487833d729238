// Convolution and what else reads the pixels around each one.
#include "layers/convolution_layers.h"

#include "convolve/convolution.h"
#include "convolve/predefined_filters.h"
#include "layers/layer.h"

namespace pelx::pim {

namespace {

// Other systems are told the size class of a kernel, so that they can choose their own way.
using KernelLayer = PieceLayer<BufferObject &, BufferObject &>;

constexpr WalkRule KernelWalk{{Shown::Unpacked, Shown::Unpacked, Shown::Fixed}};
constexpr KernelLayer convolve3x3{0x2800E01, KernelWalk, Store::Plain, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolve5x5{0x2800E0B, KernelWalk, Store::Plain, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolve2x2{0x2800E0C, KernelWalk, Store::Plain, DispatchConvolve, {1, 0, 2}};
constexpr KernelLayer convolveAny{0x2800E02, KernelWalk, Store::Plain, DispatchConvolve, {1, 0, 2}};

const KernelLayer &layerFor(const BufferObject &kernel)
{
    if (kernel.sizeX() != kernel.sizeY())
        return convolveAny;
    return kernel.sizeX() == 2   ? convolve2x2
           : kernel.sizeX() == 3 ? convolve3x3
           : kernel.sizeX() == 5 ? convolve5x5
                                 : convolveAny;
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
    WalkRule rule = KernelWalk;
    rule.surroundings = Surroundings::of(kernel.sizeX(), kernel.sizeY(), kernel.kernel());
    if (kernel.kernel().factor == 0)
        rule.surroundings.border = Surroundings::Border::Repeated; // the border becomes 0 with all other pixels

    // The bands of an image may have a kernel each.
    std::vector<Convolution> convolutions;
    const bool onHost = destination.system().isHost();
    for (std::int32_t band = 0; onHost && band < std::min(kernel.bands(), destination.bands()); ++band)
        convolutions.emplace_back(destination.band(0), source.band(0), KernelView(kernel.band(band)));

    BufferObject *const buffers[] = {&destination, &source, &kernel};
    for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(false))
        if (onHost)
            convolutions[std::min<std::size_t>(pieces.band(), convolutions.size() - 1)](pieces[0], pieces[1]);
        else
            layerFor(kernel).onPiece(pieces[0], pieces[1], pieces[2]);
    destination.markModified();
}

bool serveConvolutionRecord(const CallObject &record)
{
    const auto serve = [&](const auto &...layers) {
        return ((record.functionCode == layers.code && (layers.serve(record), true)) || ...);
    };
    return serve(convolve3x3, convolve5x5, convolve2x2, convolveAny, smooth, verticalEdge, horizontalEdge, sharpen8,
                 sharpen4, gradient);
}

} // namespace pelx::pim
