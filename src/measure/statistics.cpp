// Statistics of the pixels that a condition or a mask admits.
#include "measure/measure.h"
#include "measure/result.h"

#include "core/extremes.h"
#include "core/pixel_condition.h"

namespace pelx::pim {

namespace {

// --- Sums: of the pixels, of their squares and of their absolute values ---

// Pixels are added up in blocks: so many fit a type of twice their width, which is what makes the loops fast.
constexpr std::int32_t BlockSize = 256;

// Exact sums of integers.
template <class T>
class Sums {
public:
    // Bytes come as 16-bit numbers: the processor multiplies and adds those in one go.
    using Number = std::conditional_t<sizeof(T) == 1, std::int16_t, T>;

    // Behind the pixels the block is filled up with 0.
    void add(const std::array<Number, BlockSize> &block, std::int32_t)
    {
        Twice sum = 0;
        for (const Number number : block)
            sum += number;
        sum_ += sum;

        if constexpr (std::is_signed_v<T>) {
            UnsignedTwice magnitudes = 0;
            for (const Number number : block)
                magnitudes += magnitude(number);
            magnitudes_ += magnitudes;
        }

        if constexpr (sizeof(T) == 1) {
            std::int32_t squares = 0;
            for (const Number number : block)
                squares += number * number;
            lowSquares_ += static_cast<std::uint32_t>(squares);
        } else {
            // The halves of each square on their own, so that their sums fit, too.
            UnsignedTwice low = 0, high = 0;
            for (const Number number : block) {
                const UnsignedTwice value = magnitude(number), square = value * value;
                low += static_cast<std::make_unsigned_t<T>>(square);
                high += square >> HalfBits;
            }
            lowSquares_ += low;
            highSquares_ += high;
        }
    }

    void addTo(StatRecord &record) const
    {
        constexpr auto half = static_cast<double>(std::uint64_t{1} << HalfBits);
        record.Sum += static_cast<double>(sum_);
        record.SumAbs += std::is_signed_v<T> ? static_cast<double>(magnitudes_) : static_cast<double>(sum_);
        record.SumOfSquares += static_cast<double>(lowSquares_) + static_cast<double>(highSquares_) * half;
    }

private:
    static constexpr int HalfBits = 8 * sizeof(T);
    using UnsignedTwice = Unsigned<2 * sizeof(T)>;
    using Twice = std::conditional_t<std::is_signed_v<T>, std::make_signed_t<UnsignedTwice>, UnsignedTwice>;

    std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t> sum_ = 0;
    std::uint64_t magnitudes_ = 0, lowSquares_ = 0, highSquares_ = 0;
};

// Sums of floats, one pixel after the other, since the order shows in the result.
template <>
class Sums<float> {
public:
    using Number = float;

    void add(const std::array<float, BlockSize> &block, std::int32_t count)
    {
        for (std::int32_t k = 0; k < count; ++k) {
            const double number = block[k];
            sum_ += number;
            squares_ += number * number;
            magnitudes_ += std::abs(number);
        }
    }

    void addTo(StatRecord &record) const
    {
        record.Sum += sum_;
        record.SumOfSquares += squares_;
        record.SumAbs += magnitudes_;
    }

private:
    double sum_ = 0, squares_ = 0, magnitudes_ = 0;
};

template <class T, class Filter>
void addSums(StatRecord &record, const HostBuffer &source, Filter filter)
{
    using Number = typename Sums<T>::Number;
    std::array<Number, BlockSize> block;
    Sums<T> sums;
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        const auto admits = filter(y);
        const T *const row = rowsOf<const T>(source).row(y);
        for (std::int32_t first = 0; first < source.sizeX; first += BlockSize) {
            const std::int32_t count = std::min(BlockSize, source.sizeX - first);
            for (std::int32_t k = 0; k < count; ++k)
                block[k] = admits(row[first + k], first + k) ? row[first + k] : T{0};
            std::fill(block.begin() + count, block.end(), Number{0});
            sums.add(block, count);
        }
        // Floats are added up row by row, in any number of pieces alike.
        if (std::is_floating_point_v<T> || y == source.sizeY - 1) {
            sums.addTo(record);
            sums = {};
        }
    }
}

template <class T, class Filter>
std::uint32_t countPixels(const HostBuffer &source, Filter filter)
{
    std::uint32_t count = 0;
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        const auto admits = filter(y);
        const T *const row = rowsOf<const T>(source).row(y);
        for (std::int32_t x = 0; x < source.sizeX; ++x)
            count += admits(row[x], x);
    }
    return count;
}

// Adds the pixels that the filter lets through (see NoFilter) to a record. What nobody asked for isn't computed.
template <class T, class Filter>
void addStatistics(const HostBuffer &result, const HostBuffer &source, std::uint32_t selector, Filter filter)
{
    StatRecord record = readRecord(result);
    enableStatistics(record, selector);
    const std::uint32_t count = countPixels<T>(source, filter);
    const bool first = record.Count == 0;
    record.Count += count;
    const auto widen = [first](double &lowest, double &highest, const ValueRange &range) {
        lowest = first ? range.lowest : std::min(lowest, range.lowest);
        highest = first ? range.highest : std::max(highest, range.highest);
    };
    if (count != 0) {
        if (record.MinimumEnable + record.MaximumEnable != 0)
            widen(record.Minimum, record.Maximum, rangeOfValues<T>(source, std::identity(), filter));
        if (record.MinimumAbsEnable + record.MaximumAbsEnable != 0)
            widen(record.MinimumAbs, record.MaximumAbs, rangeOfValues<T>(source, magnitude, filter));
        if (record.MeanEnable + record.StandardDeviationEnable + record.SumEnable + record.SumOfSquaresEnable +
                record.SumAbsEnable !=
            0)
            addSums<T>(record, source, filter);
    }
    writeRecord(result, record);
}

} // namespace

void StatDriver(const HostBuffer &record, const HostBuffer &source, const HostBuffer *mask, std::int32_t selector,
                std::int32_t condition, double low, double high, std::int32_t accumulation)
{
    if (accumulation == StartsResult)
        fillPixels(record, 0);
    visitPixelType(source.type, [&]<class T> {
        const auto add = [&](auto filter) {
            addStatistics<T>(record, source, static_cast<std::uint32_t>(selector), filter);
        };
        if (condition == PIM_ALL_PIXELS)
            return add(NoFilter());
        if (mask != nullptr)
            return add([rows = rowsOf<const std::uint8_t>(*mask)](std::int32_t y) {
                return [row = rows.row(y)](T, std::int32_t x) { return row[x] != 0; };
            });
        visitCondition<T>(static_cast<Condition>(condition), narrowLimit(source.type, low),
                          narrowLimit(source.type, high), [&](auto admits) {
                              add([=](std::int32_t) { return [=](T pixel, std::int32_t) { return admits(pixel); }; });
                          });
    });
}

} // namespace pelx::pim
