// The choice of the arithmetic of a colour matrix.
#include "colour/weights.h"

#include "core/pixel_loop.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace pelx::pim {

int DoubleExponent(double value) { return static_cast<int>(std::bit_cast<std::uint64_t>(value) >> 52 & 0x7FF) - 1023; }

namespace {

double magnitude(double value) { return std::ceil(std::fabs(value)); }

// What the weights of a row can make of pixels in that range, without its offset.
ValueRange reachOf(const ColourRow &row, const ValueRange &pixels)
{
    double positive = 0, negative = 0;
    for (int band = 0; band < 3; ++band)
        (row[band] < 0 ? negative : positive) += row[band];
    return {positive * pixels.lowest + negative * pixels.highest, positive * pixels.highest + negative * pixels.lowest};
}

} // namespace

int BitsForMagnitude(double value)
{
    const int sign = value < 0;
    return magnitude(value) < 1 ? sign + 2 : DoubleExponent(magnitude(value)) + sign + 1;
}

int AnalyzeColorMatrix(std::span<const ColourRow> matrix, const ValueRange &source, bool sourceSigned)
{
    const double largest = std::max(std::fabs(source.lowest), std::fabs(source.highest));
    double low = 0, high = 0;
    for (const ColourRow &row : matrix) {
        const ValueRange reach = reachOf(row, {0, largest});
        low = std::min(low, reach.lowest + std::min(row[3], 0.0));
        high = std::max(high, reach.highest + std::max(row[3], 0.0));
    }
    if (sourceSigned)
        high -= low;
    const auto exponent = [](double bound) { return magnitude(bound) < 1 ? 1 : DoubleExponent(magnitude(bound)); };
    const int sumBits = 2 + std::max(exponent(low), exponent(high));
    const int pixelBits = 1 + std::max(BitsForMagnitude(source.lowest), BitsForMagnitude(source.highest));
    return sumBits + pixelBits <= 32 ? 32 - sumBits : -1;
}

namespace {

// The highest exponent with 2^exponent below the quotient.
int exponentBelow(double quotient)
{
    const int exponent = DoubleExponent(quotient);
    return quotient == std::ldexp(1.0, exponent) ? exponent - 1 : exponent;
}

// With how many fractional bits the sums of all rows fit numbers of that width, together with coefficients that have
// half as many bits more.
int fractionBits(std::span<const ColourRow> matrix, const ValueRange &source, int width)
{
    double bound = 0, highest = 0, lowest = 0;
    for (const ColourRow &row : matrix) {
        const ValueRange reach = reachOf(row, source);
        const double offset = row[3] + 0.5;
        bound = std::max({bound, reach.highest + offset, std::fabs(reach.lowest + offset)});
        highest = std::max({highest, row[0], row[1], row[2]});
        lowest = std::min({lowest, row[0], row[1], row[2]});
    }
    const double limit = std::ldexp(1.0, width - 1); // coefficients are rounded before they must fit
    int bits = width - 2 - DoubleExponent(bound);
    if (highest > 0)
        bits = std::min(bits, exponentBelow((limit - 0.5) / highest) - width / 2);
    if (lowest < 0)
        bits = std::min(bits, exponentBelow((limit + 0.5) / -lowest) - width / 2);
    return bits;
}

// value x 2^bits, halves rounded away from zero. Only coefficients of pixels that are all 0 can be cut off.
std::int64_t fixedPoint(double value, int bits)
{
    const double scaled = std::ldexp(value, bits);
    return static_cast<std::int64_t>(std::clamp(scaled + std::copysign(0.5, scaled), -0x1p46, 0x1p46));
}

void setSteps(Weights &weights, int coefficientBits, int furtherBits, int shift)
{
    weights.shift = shift;
    for (Weights::Row &row : weights.rows) {
        for (std::size_t band = 0; band < 3; ++band)
            row.k[band] = fixedPoint(row.exact[band], coefficientBits) << furtherBits;
        row.offset = fixedPoint(row.exact[3] + 0.5, shift);
    }
}

// Whether 32 bits hold the sums that the source's range allows, and the destination's lowest value.
bool fits32Bits(const Weights &weights, const ValueRanges &ranges)
{
    constexpr double limit = 0x1p31;
    return ranges.destination.lowest < limit &&
           std::all_of(weights.rows.begin(), weights.rows.begin() + weights.count, [&](const Weights::Row &row) {
               const auto k = [&](int band) { return static_cast<double>(row.k[band]) / 65536; };
               const ValueRange reach = reachOf({k(0), k(1), k(2)}, ranges.source);
               const auto offset = static_cast<double>(row.offset);
               return reach.lowest + offset - 3 >= -limit && reach.highest + offset < limit;
           });
}

// The usual way to compute in integers, for 8- and 16-bit images: with few fractional bits, and in 16-bit lanes where
// they are enough. False where it can't hold the matrix.
bool chooseSteps(Weights &weights, std::span<const ColourRow> matrix, PixelType source, const ValueRange &range)
{
    const int shortBits = fractionBits(matrix, range, 16), longBits = fractionBits(matrix, range, 32);
    const int room = isSigned(source) ? 8 : Weights::PixelShift; // so far an 8-bit pixel can be shifted up in 16 bits
    if (depthOf(source) <= 8 && shortBits >= 10 - room) {
        const int coefficientBits = std::min(shortBits + 8, 31 - room);
        setSteps(weights, coefficientBits, room, coefficientBits + room - 16);
        weights.lanes = Weights::Lanes::Bits16;
        return true;
    }
    if (longBits < 2)
        return false;
    setSteps(weights, longBits + 16, 0, longBits);
    weights.lanes = Weights::Lanes::Bits32;
    return true;
}

// The portable way: with as many fractional bits as 32-bit sums have room for. Where that is none, doubles remain.
void chooseFixedPoint(Weights &weights, std::span<const ColourRow> matrix, PixelType source, const ValueRange &range)
{
    const int bits = AnalyzeColorMatrix(matrix, range, isSigned(source));
    if (bits < 0)
        return;
    setSteps(weights, bits, 16, bits);
    for (Weights::Row &row : weights.rows) // here the offset is rounded before the half is added
        row.offset = fixedPoint(row.exact[3], bits) + ((std::int64_t{1} << bits) >> 1);
    weights.lanes = Weights::Lanes::Bits32;
}

// Wider lanes than the steps ask for, where sums or limits don't fit.
void widenLanes(Weights &weights, PixelType source, const ValueRanges &ranges)
{
    if (weights.lanes == Weights::Lanes::Bits16 && (isSigned(source) || ranges.destination.lowest > 32767))
        weights.lanes = Weights::Lanes::Bits32;
    if (weights.lanes == Weights::Lanes::Bits32 && !fits32Bits(weights, ranges))
        weights.lanes = Weights::Lanes::Bits64;
}

} // namespace

Weights chooseWeights(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix,
                      const ValueRanges &ranges)
{
    std::array<ColourRow, 3> entries{};
    bool finite = true;
    const std::int32_t columns = std::min(matrix.sizeX, 4), rows = std::min(matrix.sizeY, 3);
    for (std::int32_t y = 0; y < rows; ++y)
        for (std::int32_t x = 0; x < columns; ++x) {
            const float entry = rowsOf<float>(matrix).row(y)[x];
            entries[static_cast<std::size_t>(y)][static_cast<std::size_t>(x)] = entry;
            finite &= std::isfinite(entry);
        }

    Weights weights;
    weights.count = std::min(destination.bands, rows);
    const std::span<const ColourRow> all(entries.data(), static_cast<std::size_t>(rows));
    const std::span<const ColourRow> used = all.first(static_cast<std::size_t>(weights.count));
    for (std::size_t row = 0; row < used.size(); ++row)
        weights.rows[row].exact = used[row];

    const Capabilities &offered = destination.system->capabilities;
    const bool wide = destination.sizeX > 4, narrowPixels = destination.depth() <= 16 && source.depth() <= 16;
    if (isFloat(destination.type) || isFloat(source.type)) {
        if (wide && offered.sse) {
            weights.lanes = Weights::Lanes::Single;
            weights.tier = Tier::Extended;
        }
    } else if (finite) {
        if (wide && offered.mmxExt && narrowPixels && chooseSteps(weights, used, source.type, ranges.source))
            weights.tier = Tier::Extended;
        else
            chooseFixedPoint(weights, all, source.type, ranges.source);
        widenLanes(weights, source.type, ranges);
    }
    return weights;
}

} // namespace pelx::pim
