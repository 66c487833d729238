// Convolution: choice of the processor tier and of the rounding.
#include "convolve/convolution.h"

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

} // namespace

Convolution::Convolution(const HostBuffer &destination, const HostBuffer &source, KernelView kernel)
    : centreX_(kernel.centreX), centreY_(kernel.centreY)
{
    const Given given{destination, source, kernel};
    tier_ = chooseConvolutionTier(given);
    Finish finish{.factor = kernel.factor,
                  .rounding = chooseRounding(given),
                  .absolute = kernel.absolute,
                  .clamp = kernel.saturate || tier_ != Tier::Portable ||
                           isBinary(destination.type)}; // so that no sum vanishes from a mask
    if (countsZeros(kernel, source.type))
        kernel.taps = allTaps(kernel);
    if (kernel.factor == 0) { // by definition every result is 0
        kernel.taps.clear();
        finish.factor = 1;
    } else if (kernel.factor < 0) {
        for (Tap &tap : kernel.taps)
            tap.weight = -tap.weight;
        finish.factor = -finish.factor;
    }
    pass_ = ConvolutionPass(kernel, source.type, destination, finish);
}

void Convolution::operator()(const HostBuffer &destination, const HostBuffer &source)
{
    pass_.run(destination, source.part(-centreX_, -centreY_, destination.sizeX, destination.sizeY));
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
