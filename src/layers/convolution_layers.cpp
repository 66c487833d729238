// Convolution and what else reads the pixels around each one.
#include "layers/convolution_layers.h"

#include "convolve/convolution.h"
#include "convolve/predefined_filters.h"
#include "convolve/translate.h"
#include "core/buffer_operations.h"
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

void translateOnHost(const HostBuffer &destination, const HostBuffer &source, double displacementX,
                     double displacementY, std::int32_t)
{
    TranslateDriver(destination, source, displacementX, displacementY);
}
constexpr PieceLayer<BufferObject &, double, double, std::int32_t> translate{
    0x2801402, OwnNumbers, Store::Plain, translateOnHost, {1, 0, 2, 3, 4}};

// Runs a convolution on all pieces; there is one for each band, or one for all. `send` takes the pieces of other
// systems.
template <class Send>
void convolvePieces(const Surroundings &surroundings, BufferObject &destination, BufferObject &source,
                    std::span<const Convolution> convolutions, Send send)
{
    WalkRule rule = OwnNumbers;
    rule.surroundings = surroundings;
    BufferObject *const buffers[] = {&destination, &source};
    for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(false)) {
        const std::size_t band = std::min<std::size_t>(pieces.band(), convolutions.size() - 1);
        if (destination.system().isHost())
            convolutions[band](pieces[0], pieces[1]);
        else
            send(pieces[0], pieces[1], static_cast<std::int32_t>(band));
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
    Surroundings surroundings = Surroundings::of(kernel.sizeX(), kernel.sizeY(), kernel.kernel());
    if (kernel.kernel().factor == 0)
        surroundings.border = Surroundings::Border::Repeated; // the border becomes 0 with all other pixels

    const HostBuffer area = destination.band(0).part(0, 0, std::min(destination.sizeX(), source.sizeX()),
                                                     std::min(destination.sizeY(), source.sizeY()));
    std::vector<Convolution> convolutions;
    for (std::int32_t band = 0; band < std::min(kernel.bands(), destination.bands()); ++band)
        convolutions.emplace_back(area, source.band(0), KernelView(kernel.band(band)));
    convolvePieces(surroundings, destination, source, convolutions,
                   [&](const HostBuffer &to, const HostBuffer &from, std::int32_t band) {
                       layerFor(kernel).onPiece(to, from, kernel.band(band));
                   });
    destination.markModified();
}

namespace {

// A rectangle from the first pixel to the one after the last.
struct Area {
    std::int32_t left = 0, top = 0, right = 0, bottom = 0;

    bool empty() const { return left >= right || top >= bottom; }
};

// The part of the destination that a translated source covers. `around` tells what is read beyond the source.
Area coveredArea(const BufferObject &destination, const BufferObject &source, const Margins &around,
                 double displacementX, double displacementY)
{
    const auto range = [](double displacement, std::int32_t to, std::int32_t from, std::int32_t before,
                          std::int32_t after) -> std::pair<std::int32_t, std::int32_t> {
        if (!(displacement >= 1.0 - from - after && displacement <= 1.0 * to + before - 1.0 / 32))
            return {0, 0};
        const Shift shift(displacement);
        return {std::max(shift.whole - before, 0), std::min(from + after + shift.whole - (shift.taps() - 1), to)};
    };
    const auto [left, right] = range(displacementX, destination.sizeX(), source.sizeX(), around.left, around.right);
    const auto [top, bottom] = range(displacementY, destination.sizeY(), source.sizeY(), around.top, around.bottom);
    return {left, top, right, bottom};
}

void clearOutside(BufferObject &destination, const Area &area)
{
    const std::int32_t sizeX = destination.sizeX(), sizeY = destination.sizeY();
    for (std::int32_t band = 0; band < destination.bands(); ++band) {
        const HostBuffer &pixels = destination.band(band);
        fillPixels(pixels.part(0, 0, sizeX, area.top), 0);
        fillPixels(pixels.part(0, area.top, area.left, area.bottom - area.top), 0);
        fillPixels(pixels.part(area.right, area.top, sizeX - area.right, area.bottom - area.top), 0);
        fillPixels(pixels.part(0, area.bottom, sizeX, sizeY - area.bottom), 0);
    }
}

} // namespace

void TranslateOverPieces(BufferObject &destination, BufferObject &source, double displacementX, double displacementY,
                         std::int32_t mode)
{
    constexpr std::int32_t clear = 0x80, inside = 0x40040000;
    const Margins around = (mode & (clear | inside)) != 0 ? Margins{} : source.band(0).around;
    Area area = coveredArea(destination, source, around, displacementX, displacementY);
    if (area.empty()) {
        area = {};
    } else {
        // Views that lie shifted against each other take out the whole pixels. What is left is between 0 and -1.
        const Shift x(displacementX), y(displacementY);
        const std::int32_t width = area.right - area.left, height = area.bottom - area.top;
        BufferObject to(destination, area.left, area.top, width, height);
        BufferObject from(source, area.left - x.whole, area.top - y.whole, width, height);
        const double restX = -x.sixteenths / 16.0, restY = -y.sixteenths / 16.0;
        if (restX == 0 && restY == 0) {
            copyBuffer(to, from, Conversion::Clamp);
        } else {
            const Convolution convolution(to.band(0), from.band(0), InterpolationKernel(Shift(restX), Shift(restY)));
            convolvePieces({.reach = {0, 0, x.taps() - 1, y.taps() - 1}}, to, from, {&convolution, 1},
                           [&](const HostBuffer &toPiece, const HostBuffer &fromPiece, std::int32_t) {
                               translate.onPiece(toPiece, fromPiece, restX, restY, mode);
                           });
        }
    }
    if ((mode & clear) != 0)
        clearOutside(destination, area);
    destination.markModified();
}

bool serveConvolutionRecord(const CallObject &record)
{
    const auto serve = [&](const auto &...layers) {
        return ((record.functionCode == layers.code && (layers.serve(record), true)) || ...);
    };
    return serve(convolve2x2, convolve3x3, convolve5x5, convolveAnySize, translate, smooth, verticalEdge,
                 horizontalEdge, sharpen8, sharpen4, gradient);
}

} // namespace pelx::pim
