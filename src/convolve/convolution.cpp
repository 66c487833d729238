// Convolution: choice of the processor tier, of the rounding, and of one or two passes.
#include "convolve/convolution.h"

#include "convolve/separable_kernel.h"

namespace pelx::pim {

namespace {

struct Types {
    PixelType destination, source, kernel;

    bool anyFloat() const { return isFloat(destination) || isFloat(source) || isFloat(kernel); }
    bool any32() const { return isInteger32(destination) || isInteger32(source) || isInteger32(kernel); }
};

// The tier whose rules decide what becomes of results that the destination can't hold: the SIMD tiers clamp them even
// where nobody asks for it. They take sums that fit 16 bits; some sizes have a second SIMD kernel for 32 bits.
Tier chooseConvolutionTier(const HostBuffer &destination, const HostBuffer &source, const KernelView &kernel,
                           const Types &types, bool fits16, bool fits32)
{
    const auto is16 = [](PixelType type) { return depthOf(type) == 16; };
    const bool is3x3 = kernel.sizeX == 3 && kernel.sizeY == 3, is5x5 = kernel.sizeX == 5 && kernel.sizeY == 5;
    const bool is2x2 = kernel.sizeX == 2 && kernel.sizeY == 2;
    if (kernel.factor < 1 || types.anyFloat() || types.any32() || types.source == PixelType::U16 ||
        (is16(types.source) && !is16(types.destination)) || (is5x5 && is16(types.kernel) && !is16(types.destination)))
        return Tier::Portable;

    const bool wide = is5x5
                          ? types.kernel == PixelType::S16 && types.destination == PixelType::S16 && !is16(types.source)
                          : !is3x3 && !is2x2 && fits32;
    if (!fits16 && !wide)
        return Tier::Portable;
    const std::int32_t width = is2x2 ? 5 : is3x3 || is5x5 ? 9 : std::max(9, kernel.sizeX + 4);
    const HostBuffer *const sources[] = {&source};
    return chooseTier(destination, sources,
                      {.mmxExt = fits16 && (is3x3 || is5x5) && !is16(types.destination), .mmx = true},
                      {.extended = width, .mmx = width});
}

// The narrowest type for the image between two passes.
std::optional<PixelType> typeThatHolds(const SumRange &range)
{
    for (const PixelType type : {PixelType::U8, PixelType::S8, PixelType::U16, PixelType::S16, PixelType::S32})
        if (lowestValue(type) <= range.lowest && range.highest <= highestValue(type))
            return type;
    return std::nullopt;
}

constexpr std::int64_t SmallImage = 16384;        // pixels; below, a second pass doesn't pay
constexpr std::ptrdiff_t StripBytes = 256 * 1024; // of the image between the passes: it stays in the cache

} // namespace

Convolution::Convolution(const HostBuffer &destination, const HostBuffer &source, KernelView kernel)
    : centreX_(kernel.centreX), centreY_(kernel.centreY), sizeY_(kernel.sizeY)
{
    const Types types{destination.type, source.type, kernel.type};
    SumRange range(kernel.taps, source.type);

    // Unsigned 16-bit coefficients that a signed 16-bit number can't hold are beyond every kernel for integers.
    const bool signedWeights = kernel.type != PixelType::U16 ||
                               std::ranges::all_of(kernel.taps, [](const Tap &tap) { return tap.weight <= 32767; });
    const bool fits16 = signedWeights && range.fits(16), fits32 = signedWeights && range.fits(32);
    tier_ = chooseConvolutionTier(destination, source, kernel, types, fits16, fits32);

    Finish finish{
        .factor = kernel.factor, .absolute = kernel.absolute, .clamp = kernel.saturate || tier_ != Tier::Portable};
    if (types.anyFloat())
        finish.rounding = Rounding::Single;
    else if (!types.any32() && fits32 && kernel.factor > 0 && std::has_single_bit(static_cast<unsigned>(kernel.factor)))
        finish.rounding = Rounding::Down;
    if (kernel.factor == 0) { // by definition every result is 0
        kernel.taps.clear();
        finish.factor = 1;
    } else if (kernel.factor < 0) {
        for (Tap &tap : kernel.taps)
            tap.weight = -tap.weight;
        finish.factor = -finish.factor;
        range = SumRange(kernel.taps, source.type);
    }

    const bool integers = !isFloat(source.type) && !isFloat(kernel.type);
    const PixelType from = unpackedOf(source.type), to = unpackedOf(destination.type);
    if (integers && range.fits(32) && kernel.sizeX > 2 && kernel.sizeY > 2 &&
        std::int64_t{destination.sizeX} * destination.sizeY >= SmallImage)
        if (std::optional<Factors> factors = FactorSeparableKernel(kernel)) {
            const SumRange between(factors->row, source.type);
            const std::optional<PixelType> type = typeThatHolds(between);
            if (type && SplitConvolutionPays(source.type, *type, kernel.sizeX, kernel.sizeY)) {
                const std::ptrdiff_t rows = StripBytes / (std::ptrdiff_t{destination.sizeX} * depthOf(*type) / 8);
                intermediate_ = makeWorkPiece(*destination.system, destination.sizeX,
                                              static_cast<std::int32_t>(rows) + 2 * kernel.sizeY, *type);
                across_ = ConvolutionPass(std::move(factors->row), between, true, from, *type, {});
                pass_ = ConvolutionPass(std::move(factors->column), range, true, *type, to, finish);
                return;
            }
        }
    pass_ = ConvolutionPass(std::move(kernel.taps), range, integers, from, to, finish);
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
    Convolution(destination, source, KernelView(kernel))(destination, source);
}

} // namespace pelx::pim
