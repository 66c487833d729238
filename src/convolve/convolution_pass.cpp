// The sums of a convolution over a piece: of all taps at once, or down the columns and then across.
#include "convolve/convolution_pass.h"

namespace pelx::pim {

namespace {

// The lowest value of a type is left out: its magnitude would be too large.
bool holds(int bits, const SumRange &sums) { return sums.fits(bits) && sums.lowest > -std::ldexp(1, bits - 1); }

// Whether it pays to go by rows when that saves so many products for each pixel. In small images it doesn't.
bool rowsPay(double savedProducts, const HostBuffer &image)
{
    constexpr double enough = 4000;
    return savedProducts * image.sizeX * image.sizeY > enough;
}

bool areBytes(std::span<const Tap> taps)
{
    return std::ranges::all_of(taps, [](const Tap &tap) { return tap.weight >= -128 && tap.weight <= 127; });
}

// The sums for a run of results. They are never narrower than the pixels.
template <class Sum>
void sumPixels(Sum *sums, std::int32_t count, const RunSource &run, PixelType type, std::span<const Tap> taps)
{
    if constexpr (std::is_same_v<Sum, std::int32_t>)
        if (type == PixelType::U8 && areBytes(taps))
            return sumByGroups(sums, count, run, taps);
    visitPixelType(type, [&]<class S> {
        if constexpr (std::is_floating_point_v<Sum> || (std::is_integral_v<S> && sizeof(S) <= sizeof(Sum)))
            sumProducts<Sum, S>(sums, count, run, taps);
    });
}

// The same for a row. Its last pixels that don't fill a vector come together with those before them: one by one they
// would take longer.
template <class Sum>
void sumRow(Sum *sums, const HostBuffer &row, std::span<const Tap> taps)
{
    constexpr std::int32_t vector = 32;
    const auto sum = [&](std::int32_t x, std::int32_t count) {
        sumPixels(sums + x, count, {row.part(x, 0, count, 1).address, row.pitchBytes}, row.type, taps);
    };
    const std::int32_t rest = row.sizeX > vector ? row.sizeX % vector : 0;
    sum(0, row.sizeX - rest);
    if (rest > 0)
        sum(row.sizeX - vector, vector);
}

// The sums across of numbers that stand beside each other. All arrays have room for as many as there are numbers.
template <class Sum>
void sumAcross(Sum *sums, Sum *halves, const Sum *numbers, std::int32_t count, const Factors &factors)
{
    const std::vector<Tap> &taps = factors.row;
    if (factors.flatRow)
        sumNeighbours(sums, halves, numbers + taps.front().column, count, static_cast<std::int32_t>(taps.size()));
    else
        sumProducts<Sum, Sum>(sums, count, {reinterpret_cast<const std::byte *>(numbers), 0}, taps);
}

template <class Sum>
void store(const HostBuffer &row, const Sum *sums, const Finish &finish)
{
    visitPixelType(row.type, [&]<class D> { finishRun(rowsOf<D>(row).row(0), sums, row.sizeX, finish); });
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
    if (integers && holds(32, sums))
        bits_ = isNarrow(source) && areBytes(kernel.taps) && holds(16, sums) ? 16 : 32;
    finish_.shortSums = holds(23, sums);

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
    const bool atOnce = taps_.row.empty();
    reach_ = atOnce ? kernel.sizeX - 1 : taps_.row.back().column;
    if (!atOnce && reach_ > LineLength - RunLength)
        bits_ = 64; // only doubles have lines of any length

    // Many products of doubles go by lines, too: so pixels needn't become doubles for each of them. To make one takes
    // as long as an eighth of a product.
    if (bits_ == 64 && (!atOnce || rowsPay((products - 4) / 8, destination)))
        makeLines(destination.sizeX);
}

void ConvolutionPass::makeLines(std::int32_t width)
{
    top_ = taps_.column.front().row;
    for (Tap &tap : taps_.column)
        tap.row -= top_;
    const std::int32_t last = taps_.column.back().row;
    // Equal rows need a line for each row of results, others one for each row of pixels.
    height_ = taps_.flatColumn ? std::min(32, last + 1) : 16;
    const std::int32_t lines = First + height_ + (taps_.flatColumn ? 0 : last);
    constexpr std::int32_t cached = 64 * 1024, narrowest = 256, vector = 64;
    width_ = std::min(std::clamp(cached / lines / vector * vector, narrowest, RunLength), width);
    // A little apart: lines at a distance of 4096 bytes would compete for the same places in the cache.
    pitchBytes_ = (std::ptrdiff_t{width_} + reach_) / 8 * 64 + 128;
    memory_ = allocatePixels(static_cast<std::size_t>(lines * pitchBytes_), Contents::Anything);
}

void ConvolutionPass::run(const HostBuffer &destination, const HostBuffer &source)
{
    const bool atOnce = taps_.row.empty();
    for (std::int32_t x = 0; x < destination.sizeX; x += width_)
        for (std::int32_t y = 0; y < destination.sizeY; y += height_) {
            const HostBuffer results = destination.part(x, y, std::min(width_, destination.sizeX - x),
                                                        std::min(height_, destination.sizeY - y));
            const HostBuffer pixels = source.part(x, y + top_, results.sizeX, results.sizeY);
            if (memory_ != nullptr)
                sumDoubles(results, pixels);
            else if (bits_ == 64)
                sumAtOnce<double>(results, pixels);
            else if (bits_ == 32)
                atOnce ? sumAtOnce<std::int32_t>(results, pixels) : sumFactors<std::int32_t>(results, pixels);
            else
                atOnce ? sumAtOnce<std::int16_t>(results, pixels) : sumFactors<std::int16_t>(results, pixels);
        }
}

template <class Sum>
void ConvolutionPass::sumAtOnce(const HostBuffer &destination, const HostBuffer &source) const
{
    forEachRun(destination, source, [&](std::int32_t x, std::int32_t y, std::int32_t count, const RunSource &run) {
        alignas(64) Sum sums[RunLength];
        sumPixels(sums, count, run, source.type, taps_.column);
        store(destination.part(x, y, count, 1), sums, finish_);
    });
}

// Both factors in whole numbers. Where a column's coefficients are equal, only the pixels at its ends make a difference
// from one row to the next. That is summed up across, in 16 bits where it fits, and added to the sums of the row above.
template <class Sum>
void ConvolutionPass::sumFactors(const HostBuffer &destination, const HostBuffer &source) const
{
    const Tap &first = taps_.column.front(), &last = taps_.column.back();
    const Tap ends[] = {{0, first.row - 1, -first.weight}, {0, last.row, last.weight}};
    const SumRange across(taps_.row, {0, std::fabs(last.weight)});
    const bool shortSteps = source.depth() == 8 && across.highest - across.lowest <= 127;
    const std::int32_t count = destination.sizeX;
    alignas(64) Sum sums[LineLength];
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const auto sumBoth = [&]<class Number>(Number *results, std::span<const Tap> column) {
            alignas(64) Number numbers[LineLength], halves[LineLength];
            sumRow(numbers, source.part(0, y, count + reach_, 1), column);
            sumAcross(results, halves, numbers, count, taps_);
        };
        const auto addStep = [&]<class Number>(Number) {
            alignas(64) Number step[LineLength];
            sumBoth(step, ends);
            addRow(sums, sums, step, count);
        };
        if (y == 0 || !taps_.flatColumn)
            sumBoth(sums, taps_.column);
        else
            shortSteps ? addStep(std::int16_t{}) : addStep(Sum{});
        store(destination.part(0, y, count, 1), sums, finish_);
    }
}

// Pixels become doubles first. Equal rows are added up on the way: those that all columns share, from there upwards for
// the top of each column, and downwards as the results go on, so that two lines tell each sum. Nothing is ever
// subtracted: a missing pixel would stay in the sums for good.
void ConvolutionPass::sumDoubles(const HostBuffer &destination, const HostBuffer &source)
{
    const std::int32_t count = destination.sizeX, all = count + reach_, height = destination.sizeY;
    const std::int32_t last = taps_.column.back().row, shared = First + height - 1;
    const auto add = [&](std::int32_t to, std::int32_t before, std::int32_t row) {
        visitPixelType(source.type,
                       [&]<class S> { addRow(line(to), line(before), rowsOf<const S>(source).row(row), all); });
    };
    std::fill_n(line(Below), all, 0.0);
    if (taps_.flatColumn) {
        add(shared, Below, last);
        for (std::int32_t row = last - 1; row >= height - 1; --row)
            add(shared, shared, row);
        for (std::int32_t row = height - 2; row >= 0; --row)
            add(First + row, First + row + 1, row);
    } else {
        for (std::int32_t row = 0; row < height + last; ++row)
            add(First + row, Below, row);
    }

    for (std::int32_t y = 0; y < height; ++y) {
        if (taps_.flatColumn && y > 0)
            add(Below, Below, last + y);
        const double weight = taps_.column.front().weight;
        const Tap both[] = {{0, 0, weight}, {0, Below - First - y, weight}};
        const std::span<const Tap> taps = taps_.flatColumn ? std::span<const Tap>(both) : taps_.column;
        const RunSource run{reinterpret_cast<const std::byte *>(line(First + y)), pitchBytes_};
        if (taps_.row.empty()) {
            sumProducts<double, double>(line(Sums), count, run, taps);
        } else {
            sumProducts<double, double>(line(Columns), all, run, taps);
            sumAcross(line(Sums), line(Halves), line(Columns), count, taps_);
        }
        store(destination.part(0, y, count, 1), line(Sums), finish_);
    }
}

} // namespace pelx::pim
