// The sums of a convolution over a piece: of all taps at once, or row by row.
#include "convolve/convolution_pass.h"

#include "core/buffer_object.h"

namespace pelx::pim {

namespace {

// The lowest value of a type is left out: its magnitude would be too large.
bool holds(int bits, const SumRange &sums) { return sums.fits(bits) && sums.lowest > -std::ldexp(1, bits - 1); }

bool areBytes(std::span<const Tap> taps)
{
    return std::ranges::all_of(taps, [](const Tap &tap) { return tap.weight >= -128 && tap.weight <= 127; });
}

// Whether it pays to go by rows when that saves so many products for each pixel. In small images it doesn't.
bool rowsPay(double savedProducts, const HostBuffer &image)
{
    constexpr double enough = 4000;
    return savedProducts * image.sizeX * image.sizeY > enough;
}

} // namespace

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

ConvolutionPass::ConvolutionPass(const KernelView &kernel, PixelType source, const HostBuffer &destination,
                                 const Finish &finish)
    : finish_(finish)
{
    const SumRange sums(kernel.taps, limitsOf(source));
    const bool integers = !isFloat(source) && std::ranges::all_of(kernel.taps, [](const Tap &tap) {
        return tap.weight == std::trunc(tap.weight);
    });

    // Factors add up in another order. That changes no sum that a double holds exactly; with floats it may change the
    // last digit of one pixel in many millions.
    const double products = static_cast<double>(kernel.taps.size()), overhead = 6;
    std::optional<Factors> factors;
    if ((isFloat(source) || sums.fits(54)) && rowsPay(products - overhead, destination))
        factors = FactorSeparableKernel(kernel);
    if (factors && rowsPay(products - factors->products() - overhead, destination))
        taps_ = std::move(*factors);
    else
        taps_.column = kernel.taps;

    if (integers && isNarrow(source) && areBytes(kernel.taps) && holds(16, sums))
        choose<std::int16_t>(source, destination);
    else if (integers && holds(32, sums))
        choose<std::int32_t>(source, destination);
    else
        choose<double>(source, destination);
}

// The loops for pixels and for results are chosen apart, so that there needn't be one for every pair of types.
template <class Sum>
void ConvolutionPass::choose(PixelType source, const HostBuffer &destination)
{
    visitPixelType(unpackedOf(source), [&]<class S> {
        read_ = [](void *numbers, std::int32_t count, const RunSource &pixels) {
            std::copy_n(pixels.under<S>({}), count, static_cast<Sum *>(numbers));
        };
        // Sums are never narrower than pixels.
        if constexpr (std::is_floating_point_v<Sum> || (std::is_integral_v<S> && sizeof(S) <= sizeof(Sum)))
            sum_ = [](void *sums, std::int32_t count, const RunSource &pixels, std::span<const Tap> taps) {
                sumProducts<Sum, S>(static_cast<Sum *>(sums), count, pixels, taps);
            };
        if constexpr (std::is_same_v<Sum, std::int32_t> && std::is_same_v<S, std::uint8_t>)
            if (areBytes(taps_.row.empty() ? taps_.column : taps_.row))
                sum_ = [](void *sums, std::int32_t count, const RunSource &pixels, std::span<const Tap> taps) {
                    sumByGroups(static_cast<std::int32_t *>(sums), count, pixels, taps);
                };
    });
    visitPixelType(unpackedOf(destination.type), [&]<class D> {
        store_ = [](std::byte *pixels, void *sums, std::int32_t count, const Finish &finish) {
            finishRun(reinterpret_cast<D *>(pixels), static_cast<Sum *>(sums), count, finish);
        };
    });

    // Products of doubles go by rows in any case where they are many: so every pixel becomes a double only once. To
    // make one takes as long as an eighth of a product.
    const bool convertedOften =
        std::is_floating_point_v<Sum> && rowsPay((static_cast<double>(taps_.column.size()) - 4) / 8, destination);
    if (!taps_.row.empty() || convertedOften)
        keepRows<Sum>(destination.sizeX);
    else
        run_ = &ConvolutionPass::runAtOnce;
}

void ConvolutionPass::runAtOnce(const HostBuffer &destination, const HostBuffer &source) const
{
    alignas(64) std::byte sums[RunLength * sizeof(double)];
    forEachRun(destination, source, [&](std::int32_t x, std::int32_t y, std::int32_t count, const RunSource &run) {
        sum_(sums, count, run, taps_.column);
        store_(destination.part(x, y, count, 1).address, sums, count, finish_);
    });
}

template <class Sum>
void ConvolutionPass::keepRows(std::int32_t width)
{
    constexpr std::int32_t cached = 256 * 1024 / sizeof(Sum), narrowest = 512;
    run_ = &ConvolutionPass::runByRows<Sum>;
    top_ = taps_.column.front().row;
    for (Tap &tap : taps_.column)
        tap.row -= top_;
    rows_ = taps_.column.back().row + 1;
    width_ = std::min(std::clamp(cached / rows_, narrowest, RunLength), width);
    reach_ = std::ranges::max(taps_.row.empty() ? taps_.column : taps_.row, {}, &Tap::column).column;
    // A little apart: rows at a distance of 4096 bytes would compete for the same places in the cache.
    pitchBytes_ = (std::ptrdiff_t{width_} + reach_) * static_cast<std::ptrdiff_t>(sizeof(Sum)) / 64 * 64 + 128;
    memory_ = allocatePixels(static_cast<std::size_t>((rows_ + 3) * pitchBytes_), Contents::Anything);
}

template <class Sum>
void ConvolutionPass::runByRows(const HostBuffer &destination, const HostBuffer &source) const
{
    Sum *const sums = row<Sum>(Sums);
    for (std::int32_t x = 0; x < destination.sizeX; x += width_) {
        const std::int32_t count = std::min(width_, destination.sizeX - x);
        std::vector<Tap> taps = taps_.column; // their rows move on with the kept ones
        for (std::int32_t y = 0; y < destination.sizeY + rows_ - 1; ++y) {
            const std::int32_t newest = y % rows_; // it takes the place of the oldest
            const HostBuffer line = source.part(x, y + top_, count, 1);
            sumAcross(row<Sum>(newest), {line.address, line.pitchBytes}, count);
            if (y < rows_ - 1)
                continue;
            if (taps_.flatColumn) {
                sumFlatColumn(sums, newest, count);
            } else {
                sumProducts<Sum, Sum>(sums, count, {row<std::byte>(0), pitchBytes_}, taps);
                for (Tap &tap : taps)
                    tap.row = tap.row + 1 < rows_ ? tap.row + 1 : 0;
            }
            store_(destination.part(x, y - (rows_ - 1), count, 1).address, sums, count, finish_);
        }
    }
}

// The sums of a row of the source; its pixels, where the column has all taps.
template <class Sum>
void ConvolutionPass::sumAcross(Sum *sums, const RunSource &source, std::int32_t count) const
{
    const std::vector<Tap> &taps = taps_.row;
    if (taps.empty())
        return read_(sums, count + reach_, source);
    if (std::is_integral_v<Sum> && !taps_.flatRow)
        return sum_(sums, count, source, taps);
    Sum *const numbers = row<Sum>(rows_);
    read_(numbers, count + reach_, source);
    if (taps_.flatRow)
        sumNeighbours(sums, numbers + taps.front().column, count, static_cast<std::int32_t>(taps.size()));
    else
        sumProducts<Sum, Sum>(sums, count, {reinterpret_cast<std::byte *>(numbers), 0}, taps);
}

// The sums of equal coefficients, in the same time for any number of rows. Whenever all kept rows are new, each becomes
// the sum of itself and those after it; the rows that come then are added up apart. Both together are the column.
// Nothing is ever subtracted: a missing pixel would stay in the sums for good.
template <class Sum>
void ConvolutionPass::sumFlatColumn(Sum *sums, std::int32_t newest, std::int32_t count) const
{
    Sum *const since = row<Sum>(Since);
    const bool allNew = newest == rows_ - 1;
    if (allNew) {
        for (std::int32_t index = newest; index > 0; --index)
            addRow(row<Sum>(index - 1), row<Sum>(index), count);
        std::fill_n(since, count, Sum{});
    } else {
        addRow(since, row<Sum>(newest), count);
    }
    const Sum *const others = row<Sum>(allNew ? 0 : newest + 1);
    const auto weight = narrowConstant<Sum>(taps_.column.front().weight);
#pragma GCC ivdep
    for (std::int32_t x = 0; x < count; ++x)
        sums[x] = plusProduct(Sum{}, static_cast<Sum>(others[x] + since[x]), weight);
}

} // namespace pelx::pim
