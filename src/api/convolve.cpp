// PimConvolve: kernels and predefined filters.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/convolution_layers.h"

#include <algorithm>
#include <optional>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadCentre{6, 1, "the centre of the kernel lies outside it"};
constexpr Failure TooSmall{67, 3, "the source or the destination is smaller than the kernel"};
constexpr Failure NoFirstOrder{87, 7, "there are no recursive filters of the first order"};
constexpr Failure NoSecondOrder{87, 9, "there are no recursive filters of the second order"};

constexpr std::uint32_t InsideFlags = PIM_INSIDE | PIM_ANY_BORDER;

// A predefined filter and its layer, with the centre coefficient or the weight of the middle where it has one.
struct Filter {
    std::uint32_t word;
    void (*run)(BufferObject &destination, BufferObject &source, std::int32_t weight, std::int32_t flags);
    std::int32_t weight = 0;
};

constexpr Filter filters[] = {
    {PIM_SMOOTH, FilterOverPieces<SmoothFilter>},
    {PIM_LAPLACIAN_4, FilterOverPieces<Sharpen4Filter>, 4},
    {PIM_LAPLACIAN_8, FilterOverPieces<Sharpen8Filter>, 8},
    {PIM_SHARPEN_8, FilterOverPieces<Sharpen8Filter>, 9},
    {PIM_SHARPEN_4, FilterOverPieces<Sharpen4Filter>, 5},
    {PIM_HORIZONTAL_EDGE, FilterOverPieces<HorizontalEdgeFilter>},
    {PIM_VERTICAL_EDGE, FilterOverPieces<VerticalEdgeFilter>},
    {PIM_SOBEL, FilterOverPieces<GradientFilter>, 2},
    {PIM_PREWITT, FilterOverPieces<GradientFilter>, 1},
};

std::optional<Filter> findFilter(std::uint32_t word)
{
    word &= ~InsideFlags;
    if (word >= PIM_GRADIENT && word <= PIM_GRADIENT + 0xFF)
        return Filter{word, FilterOverPieces<GradientFilter>, static_cast<std::int32_t>(word & 0xFF)};
    const auto found = std::ranges::find(filters, word, &Filter::word);
    return found != std::end(filters) ? std::optional(*found) : std::nullopt;
}

// Recursive filters, by their masks; a word with all bits of both is of the first order.
const Failure *recursiveFilter(std::uint32_t word)
{
    const auto holds = [word](std::uint32_t mask) { return (word & mask) == mask; };
    return holds(0x90100000) ? &NoFirstOrder : holds(0xA0100000) ? &NoSecondOrder : nullptr;
}

void ConvolveWorker(Identifier source, Identifier destination, std::uint32_t word, ThreadContext &context)
{
    const std::optional<Filter> filter = findFilter(word);
    if (!filter)
        if (const Failure *const missing = recursiveFilter(word))
            return context.report(*missing);
    BufferObject *const from = CoreBufferFromId(context, source);
    BufferObject *const to = CoreBufferFromId(context, destination);
    if (from == nullptr || to == nullptr)
        return;
    if (filter)
        return filter->run(*to, *from, filter->weight, static_cast<std::int32_t>(word & InsideFlags));

    BufferObject *const kernel = CoreBufferFromId(context, word & ~InsideFlags);
    if (kernel == nullptr)
        return;
    const KernelAttributes &attributes = kernel->kernelAttributes();
    if (attributes.centreX < 0 || attributes.centreX >= kernel->sizeX() || attributes.centreY < 0 ||
        attributes.centreY >= kernel->sizeY())
        return context.report(BadCentre);
    ConvolveOverPieces(*to, *from, *kernel);
}

// Whether both images are at least as large as the kernel; every predefined filter has 3 x 3 elements.
bool largeEnough(const ServedCall &served, std::uint32_t word)
{
    const bool predefined = findFilter(word).has_value();
    const std::int32_t sizeX = predefined ? 3 : served.buffer(2).sizeX();
    const std::int32_t sizeY = predefined ? 3 : served.buffer(2).sizeY();
    const auto fits = [&](const BufferObject &image) { return image.sizeX() >= sizeX && image.sizeY() >= sizeY; };
    return fits(served.buffer(0)) && fits(served.buffer(1));
}

} // namespace

void PimConvolve(CoreIdentifier source, CoreIdentifier destination, uint32_t kernel)
{
    if (runDirectly([&](ThreadContext &context) { ConvolveWorker(source, destination, kernel, context); }))
        return;
    CallMessage message("PimConvolve", 0x2800E0D, PimConvolveUnpack);
    message.image(source).image(destination);
    if (findFilter(kernel) || recursiveFilter(kernel) != nullptr)
        message.value(kernel);
    else
        message.object(KernelKind, kernel & ~InsideFlags);
    message.run();
}

void PimConvolveUnpack(CallObject *call)
{
    const ServedCall served(call);
    const auto word = served.word(2);
    if (served.checking() && recursiveFilter(word) == nullptr && !largeEnough(served, word))
        return served.refuse(TooSmall);
    ConvolveWorker(served.identifier(0), served.identifier(1), word, served.context());
}
