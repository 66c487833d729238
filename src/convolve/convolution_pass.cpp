// One pass of a convolution over a piece.
#include "convolve/convolution_pass.h"

namespace pelx::pim {

SumRange::SumRange(std::span<const Tap> taps, const ValueRange &pixels)
{
    for (const Tap &tap : taps) {
        lowest += tap.weight * (tap.weight < 0 ? pixels.highest : pixels.lowest);
        highest += tap.weight * (tap.weight < 0 ? pixels.lowest : pixels.highest);
    }
}

bool SumRange::fits(int bits) const
{
    const double limit = std::ldexp(1, bits - 1);
    return lowest >= -limit && highest < limit;
}

// The loops for sums and for results are chosen apart, so that there needn't be one for every pair of types.
template <class Sum, void (*Loop)(Sum *, std::int32_t, const RunSource &, std::span<const Tap>)>
void ConvolutionPass::choose(PixelType destination)
{
    sum_ = [](void *sums, std::int32_t count, const RunSource &source, std::span<const Tap> taps) {
        Loop(static_cast<Sum *>(sums), count, source, taps);
    };
    store_ = visitPixelType(destination, []<class D>() -> decltype(store_) {
        return [](std::byte *pixels, void *sums, std::int32_t count, const Finish &finish) {
            finishRun(reinterpret_cast<D *>(pixels), static_cast<Sum *>(sums), count, finish);
        };
    });
}

ConvolutionPass::ConvolutionPass(std::vector<Tap> taps, PixelType source, PixelType destination, const Finish &finish,
                                 std::optional<SumRange> range)
    : taps_(std::move(taps)), finish_(finish)
{
    const SumRange sums = range.value_or(SumRange(taps_, limitsOf(source)));
    const bool integers = !isFloat(source) && std::ranges::all_of(taps_, [](const Tap &tap) {
        return tap.weight == std::trunc(tap.weight);
    });
    const bool bytes =
        std::ranges::all_of(taps_, [](const Tap &tap) { return tap.weight >= -128 && tap.weight <= 127; });
    // The lowest value of a type is left out: its magnitude would be too large.
    const bool fits16 = integers && bytes && sums.fits(16) && sums.lowest > -32768;
    const bool fits32 = integers && sums.fits(32) && sums.lowest > -2147483648.0;

    destination = unpackedOf(destination);
    visitPixelType(unpackedOf(source), [&]<class S> {
        if constexpr (std::is_integral_v<S> && sizeof(S) <= 2)
            if (fits16)
                return choose<std::int16_t, sumProducts<std::int16_t, S>>(destination);
        if constexpr (std::is_same_v<S, std::uint8_t>)
            if (fits32 && bytes)
                return choose<std::int32_t, sumByGroups>(destination);
        if constexpr (std::is_integral_v<S>)
            if (fits32)
                return choose<std::int32_t, sumProducts<std::int32_t, S>>(destination);
        choose<double, sumProducts<double, S>>(destination);
    });
}

void ConvolutionPass::run(const HostBuffer &destination, const HostBuffer &source) const
{
    alignas(64) std::byte sums[RunLength * sizeof(double)];
    forEachRun(destination, source, [&](std::int32_t x, std::int32_t y, std::int32_t count, const RunSource &run) {
        sum_(sums, count, run, taps_);
        store_(destination.part(x, y, count, 1).address, sums, count, finish_);
    });
}

} // namespace pelx::pim
