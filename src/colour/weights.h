// How a colour matrix is applied: the arithmetic that its coefficients, the pixel types and their ranges allow, and the
// numbers for it.
#pragma once

#include "core/host_buffer.h"
#include "core/processor_tier.h"

#include <array>

namespace pelx::pim {

// What the pixels of the two images lie in.
struct ValueRanges {
    ValueRange destination, source;
};

// Row k gives band k of the destination: its weights for the source's first three bands, and an offset.
using ColourRow = std::array<double, 4>;

struct Weights {
    // The numbers in which the sums are formed. With integers, a result is, before it is clamped,
    //   (floor(x0 k0 / 65536) + floor(x1 k1 / 65536) + floor(x2 k2 / 65536) + offset) >> shift
    enum class Lanes : std::uint8_t { Bits16, Bits32, Bits64, Single, Double };

    // So many bits are pixels shifted up in 16-bit lanes, and coefficients down: there all of them are multiples of
    // 2^7.
    static constexpr int PixelShift = 7;

    struct Row {
        ColourRow exact{};
        std::array<std::int64_t, 3> k{};
        std::int64_t offset = 0;
    };

    Lanes lanes = Lanes::Double;
    Tier tier = Tier::Portable;
    int shift = 0;
    std::int16_t pixelFactor = 1 << PixelShift; // a variable, or g++ multiplies the pixels in 32-bit lanes
    std::int32_t count = 0;                     // of rows: as many bands are written
    std::array<Row, 3> rows{};
};

// The pieces hold all bands; the matrix has 1 or 3 rows of 3 or 4 floats.
Weights chooseWeights(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix,
                      const ValueRanges &ranges);

// The exponent of 2 in a number: -1023 for 0, 1024 for infinity and NaN.
int DoubleExponent(double value);

// The bits that such a pixel takes, 1 to 34.
int BitsForMagnitude(double value);

// With how many fractional bits the portable tier can compute in 32-bit integers; -1 if it can't.
int AnalyzeColorMatrix(std::span<const ColourRow> matrix, const ValueRange &source, bool sourceSigned);

} // namespace pelx::pim
