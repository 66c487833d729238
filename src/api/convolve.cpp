// PimConvolve: kernels, predefined and recursive filters.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "filters/recursive_filter.h"
#include "layers/convolution_layers.h"
#include "layers/recursive_filter_layers.h"

#include <algorithm>
#include <optional>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Filters an image with a predefined filter, a recursive one or the caller's kernel buffer, all
// told by a single word. The client half decodes the word just to decide whether it travels as a
// number or as the identifier of a kernel. The server half decodes it again and tries the three in
// the same order. A kernel buffer can itself stand for a recursive filter, so applyKernel and the
// server half both lead to runRecursiveFilter. Reserved words and small images are looked for in
// check mode only, but recursive filters have their operation and area tested in every call.
constexpr Failure BadCentre{6, 1, "the centre of the kernel lies outside it"};
constexpr Failure TooSmall{67, 3, "the source or the destination is smaller than the kernel"};
constexpr Failure TooSmallToFilter{67, 3, "recursive filters take images of 3 x 3 pixels or more"};
constexpr Failure NoFirstOrder{87, 7, "no recursive filter of the first order has this operation"};
constexpr Failure NoSecondOrder{87, 9, "no recursive filter of the second order has this operation"};

// These bits may be added to the word of a filter. They are taken out before the word is compared
// and go to the layer separately, as its flags.
constexpr std::uint32_t InsideFlags = PIM_INSIDE | PIM_ANY_BORDER;

// A predefined filter and its layer, with the centre coefficient or the weight of the middle where it has one.
struct Filter {
    std::uint32_t word;
    void (*run)(BufferObject &destination, BufferObject &source, std::int32_t weight, std::int32_t flags);
    std::int32_t weight = 0;
};

// Words that share a layer differ in the weight alone: Sharpen4Filter runs with 4 or 5,
// Sharpen8Filter with 8 or 9, GradientFilter with 2 or 1.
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
    // A gradient word carries its weight in the low byte, so one that ends in 0x03 runs
    // GradientFilter with weight 3. Such words needn't stand in the table.
    if (word >= PIM_GRADIENT && word <= PIM_GRADIENT + 0xFF)
        return Filter{word, FilterOverPieces<GradientFilter>, static_cast<std::int32_t>(word & 0xFF)};
    const auto found = std::ranges::find(filters, word, &Filter::word);
    return found != std::end(filters) ? std::optional(*found) : std::nullopt;
}

// The families of recursive filters.
struct Family {
    // All bits of the mask must be set for a word to belong to the family.
    std::uint32_t mask;      // of their words
    std::int32_t kernelKind; // of kernel buffers that stand for them
    void (*run)(BufferObject &destination, BufferObject &source, BufferObject *kernel, std::int32_t operation,
                std::int32_t smoothness, std::int32_t flags);
    // Thrown when the family is asked for an operation that isFilterOperation doesn't know.
    Failure unknown;
};
constexpr Family firstOrder{PIM_FIRST_ORDER, CORE_FIRST_ORDER, ShenFilterOverPieces, NoFirstOrder};
constexpr Family secondOrder{PIM_SECOND_ORDER, CORE_SECOND_ORDER, DericheFilterOverPieces, NoSecondOrder};

struct RecursiveCode {
    const Family *family;
    std::int32_t operation, smoothness;
};

// A word with the bits of both families is of the first order.
std::optional<RecursiveCode> recursiveFilter(std::uint32_t word)
{
    const auto isOf = [word](const Family &family) { return (word & family.mask) == family.mask; };
    if (!isOf(firstOrder) && !isOf(secondOrder))
        return std::nullopt;
    // Bits 8 to 15 hold the smoothness and bits 0 to 7 the operation. A word that ends in 0x1E02
    // gives smoothness 30 and operation 0x80100002. A smoothness byte of 0xFF gives 50.
    const auto smoothness = static_cast<std::int32_t>(word >> 8 & 0xFF);
    return RecursiveCode{isOf(firstOrder) ? &firstOrder : &secondOrder,
                         static_cast<std::int32_t>(0x80100000 | (word & 0xFF)), smoothness == 0xFF ? 50 : smoothness};
}

// Words that look like such a filter, but are refused.
struct Reserved {
    std::uint32_t word;
    Failure failure;
};
constexpr Reserved reserved[] = {{0x91100000, {87, 7, "this word is reserved"}},
                                 {0x92100000, {87, 8, "this word is reserved"}},
                                 {0xA1100000, {87, 9, "this word is reserved"}},
                                 {0xA2100000, {88, 1, "this word is reserved"}}};

// A kernel buffer, if there is one, tells operation and smoothness itself.
void runRecursiveFilter(const RecursiveCode &code, BufferObject &destination, BufferObject &source,
                        BufferObject *kernel, std::int32_t flags)
{
    // With a kernel, the operation in the code isn't looked at, so applyKernel can pass 0 for it.
    if (!isFilterOperation(kernel != nullptr ? kernel->kernelAttributes().operation : code.operation))
        throw code.family->unknown;
    // What counts is the area that the two images have in common, so one small image is enough to
    // refuse the call.
    if (const CommonArea area{&destination, &source}; area.sizeX < 3 || area.sizeY < 3)
        throw TooSmallToFilter;
    code.family->run(destination, source, kernel, code.operation, code.smoothness, flags);
}

void applyKernel(BufferObject &destination, BufferObject &source, const BufferObject &buffer, std::int32_t flags)
{
    BufferObject kernel(buffer.allBands()); // with its settings of now
    const KernelAttributes &attributes = kernel.kernelAttributes();
    // The centre is tested before the kind, hence also for kernels that merely stand for a
    // recursive filter.
    if (!attributes.centreInside(kernel.sizeX(), kernel.sizeY()))
        throw BadCentre;
    // The kind of the kernel decides between the two ways. Only a kernel of neither family is
    // applied element by element, by ConvolveOverPieces.
    for (const Family *const family : {&firstOrder, &secondOrder})
        if (attributes.kind == family->kernelKind)
            return runRecursiveFilter({family, 0, 0}, destination, source, &kernel, flags);
    ConvolveOverPieces(destination, source, kernel);
}

// Whether both images are at least as large as the kernel; every predefined filter has 3 x 3 elements.
bool largeEnough(const ServedCall &served, bool predefined)
{
    // Argument 2 may be read as a buffer only when no predefined filter was found; otherwise it is
    // a filter word and names no object.
    const std::int32_t sizeX = predefined ? 3 : served.buffer(2).sizeX();
    const std::int32_t sizeY = predefined ? 3 : served.buffer(2).sizeY();
    const auto fits = [&](const BufferObject &image) { return image.sizeX() >= sizeX && image.sizeY() >= sizeY; };
    return fits(served.buffer(0)) && fits(served.buffer(1));
}

} // namespace

void PimConvolve(CoreIdentifier source, CoreIdentifier destination, uint32_t kernel)
{
    CallMessage message("PimConvolve", 0x2800E0D, PimConvolveUnpack);
    message.image(source).image(destination);
    // A word that names no filter must be a kernel. Its identifier is sent without the border
    // bits, as it wouldn't name the kernel with them.
    if (findFilter(kernel) || recursiveFilter(kernel))
        message.value(kernel);
    else
        message.object(KernelKind, kernel & ~InsideFlags);
    message.run();
}

void PimConvolveUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t word = served.word(2);
    const std::optional<Filter> filter = findFilter(word);
    const std::optional<RecursiveCode> code = recursiveFilter(word);
    if (served.checking()) {
        // The refused words are looked for before either image is touched, so this failure is the
        // one reported when the images are too small as well.
        if (const auto refused = std::ranges::find(reserved, word, &Reserved::word); refused != std::end(reserved))
            throw refused->failure;
        if (!code && !largeEnough(served, filter.has_value())) // recursive filters are tested in any case
            throw TooSmall;
    }
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    const auto flags = static_cast<std::int32_t>(word & InsideFlags);
    // A predefined filter wins over a recursive one here, just as in the client half.
    if (filter)
        filter->run(destination, source, filter->weight, flags);
    else if (code)
        runRecursiveFilter(*code, destination, source, nullptr, flags);
    else
        applyKernel(destination, source, served.buffer(2), flags);
}
