// Convolution: choice of the processor tier, of the rounding, and of one or two passes.
#include "convolve/convolution.h"

#include "convolve/separable_kernel.h"

#include <bit>

namespace pelx::pim {

namespace {

constexpr bool is16(PixelType type) { return depthOf(type) == 16; }

// What decides how a convolution is computed.
struct Given {
    const HostBuffer &destination, &source;
    const KernelView &kernel;
    // Of the sums. It counts on pixels that keep to their own range, but that of unsigned ones begins at 0 in any case.
    SumRange range{kernel.taps, {isSigned(source.type) ? source.range.lowest : 0, source.range.highest}};

    // An unsigned 16-bit coefficient that a signed number can't hold is beyond all kernels for integers.
    bool fits(int bits) const
    {
        return range.fits(bits) &&
               (kernel.type != PixelType::U16 ||
                std::ranges::all_of(kernel.taps, [](const Tap &tap) { return tap.weight <= 32767; }));
    }
    template <class Property>
    bool any(Property property) const
    {
        return property(destination.type) || property(source.type) || property(kernel.type);
    }
};

// The tier whose rules decide what becomes of results that the destination can't hold: the SIMD tiers clamp them even
// where nobody asks for it.
Tier chooseConvolutionTier(const Given &given)
{
    const PixelType from = given.source.type, to = given.destination.type, by = given.kernel.type;
    if (given.kernel.factor < 1 || given.any(isFloat) || given.any(isInteger32) || (is16(from) && !is16(to)) ||
        (from == PixelType::U16 && given.source.range.highest >= 32768)) // they read pixels as signed ones
        return Tier::Portable;

    // What the kernels of each size take: images from that width on, and whether sums may need more than 16 bits. Some
    // have an extended form for 8-bit results.
    std::int32_t width = std::max(9, given.kernel.sizeX + 4);
    bool longSums = given.fits(32), extended = false;
    switch (given.kernel.sizeX == given.kernel.sizeY ? given.kernel.sizeX : 0) {
    case 2:
        width = 5;
        longSums = false;
        break;
    case 3:
        width = 9;
        longSums = false;
        extended = true;
        break;
    case 5:
        if (is16(by) && !is16(to))
            return Tier::Portable;
        width = 9;
        longSums = by == PixelType::S16 && to == PixelType::S16 && !is16(from); // how long they are isn't tested
        extended = true;
        break;
    default: break;
    }
    const bool shortSums = given.fits(16);
    if (!shortSums && !longSums)
        return Tier::Portable;

    HostBuffer destination = given.destination;
    destination.sizeX = destination.wholeSizeX; // a border that is skipped doesn't change how the rest is computed
    const HostBuffer *const sources[] = {&given.source};
    return chooseTier(destination, sources, {.mmxExt = shortSums && extended && !is16(to), .mmx = true},
                      {.extended = width, .mmx = width});
}

Rounding chooseRounding(const Given &given)
{
    if (given.any(isFloat))
        return Rounding::Single;
    const bool powerOfTwo = given.kernel.factor > 0 && std::has_single_bit(static_cast<unsigned>(given.kernel.factor));
    return powerOfTwo && !given.any(isInteger32) && given.fits(32) ? Rounding::Down : Rounding::TowardZero;
}

// In float images kernels of 3 x 3 and 5 x 5 elements count the pixels under zeros, too: a missing one shows in the
// result. Other sizes skip them.
bool countsZeros(const KernelView &kernel, PixelType source)
{
    return isFloat(source) && kernel.sizeX == kernel.sizeY && (kernel.sizeX == 3 || kernel.sizeX == 5);
}

// The taps of a kernel with those that are 0.
std::vector<Tap> allTaps(const KernelView &kernel)
{
    std::vector<Tap> taps;
    for (std::int32_t y = 0; y < kernel.sizeY; ++y)
        for (std::int32_t x = 0; x < kernel.sizeX; ++x)
            taps.push_back({x, y, 0});
    for (const Tap &tap : kernel.taps)
        taps[static_cast<std::size_t>(tap.row * kernel.sizeX + tap.column)] = tap;
    return taps;
}

// The narrowest type for the image between two passes.
std::optional<PixelType> typeThatHolds(const SumRange &range)
{
    for (const PixelType type : {PixelType::U8, PixelType::S8, PixelType::U16, PixelType::S16, PixelType::S32})
        if (lowestValue(type) <= range.lowest && range.highest <= highestValue(type))
            return type;
    return std::nullopt;
}

} // namespace

Convolution::Convolution(const HostBuffer &destination, const HostBuffer &source, KernelView kernel)
    : centreX_(kernel.centreX), centreY_(kernel.centreY), sizeY_(kernel.sizeY)
{
    const Given given{destination, source, kernel};
    tier_ = chooseConvolutionTier(given);
    Finish finish{.factor = kernel.factor,
                  .rounding = chooseRounding(given),
                  .absolute = kernel.absolute,
                  .clamp = kernel.saturate || tier_ != Tier::Portable};
    if (kernel.factor == 0) { // by definition every result is 0
        kernel.taps.clear();
        finish.factor = 1;
    } else {
        if (countsZeros(kernel, source.type))
            kernel.taps = allTaps(kernel);
        if (kernel.factor < 0) {
            for (Tap &tap : kernel.taps)
                tap.weight = -tap.weight;
            finish.factor = -finish.factor;
        }
    }
    if (!splitInTwoPasses(destination, source, kernel, finish))
        pass_ = ConvolutionPass(kernel.taps, source.type, destination.type, finish);
}

bool Convolution::splitInTwoPasses(const HostBuffer &destination, const HostBuffer &source, const KernelView &kernel,
                                   const Finish &finish)
{
    constexpr std::int64_t smallImage = 16384;        // pixels: too few for a second pass to pay
    constexpr std::ptrdiff_t stripBytes = 256 * 1024; // of the image between the passes: it stays in the cache
    const SumRange range(kernel.taps, limitsOf(source.type));
    if (isFloat(source.type) || !range.fits(32) || kernel.sizeX < 3 || kernel.sizeY < 3 ||
        std::int64_t{destination.sizeX} * destination.sizeY < smallImage)
        return false;
    const std::optional<Factors> factors = FactorSeparableKernel(kernel);
    if (!factors)
        return false;
    const std::optional<PixelType> between = typeThatHolds(SumRange(factors->row, limitsOf(source.type)));
    if (!between || !SplitConvolutionPays(source.type, *between, kernel.sizeX, kernel.sizeY))
        return false;

    const std::ptrdiff_t rows = stripBytes / (std::ptrdiff_t{destination.sizeX} * depthOf(*between) / 8);
    intermediate_ = makeWorkPiece(*destination.system, destination.sizeX,
                                  static_cast<std::int32_t>(rows) + 2 * kernel.sizeY, *between);
    across_ = ConvolutionPass(factors->row, source.type, *between, {});
    pass_ = ConvolutionPass(factors->column, *between, destination.type, finish, range);
    return true;
}

void Convolution::operator()(const HostBuffer &destination, const HostBuffer &source) const
{
    const HostBuffer corner = source.part(-centreX_, -centreY_, destination.sizeX, destination.sizeY);
    if (intermediate_.memory == nullptr) {
        pass_.run(destination, corner);
    } else {
        const std::int32_t width = destination.sizeX, strip = intermediate_.piece.sizeY - (sizeY_ - 1);
        for (std::int32_t y = 0; y < destination.sizeY; y += strip) {
            const std::int32_t height = std::min(strip, destination.sizeY - y);
            across_.run(intermediate_.piece.part(0, 0, width, height + sizeY_ - 1), corner.part(0, y, width, height));
            pass_.run(destination.part(0, y, width, height), intermediate_.piece);
        }
    }
    recordTier(tier_);
}

void DispatchConvolve(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &kernel)
{
    // The types of the images decide, as if these were at hand: pieces of 1-bit ones come as integers.
    const auto imageOf = [](HostBuffer piece) {
        if (piece.wholeDepth == 1)
            piece.type = PixelType::Binary;
        return piece;
    };
    Convolution(imageOf(destination), imageOf(source), KernelView(kernel))(destination, source);
}

} // namespace pelx::pim
