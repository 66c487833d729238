// Which arithmetic a colour matrix takes, and with which numbers.
#include "colour/weights.h"

#include <gtest/gtest.h>

namespace {

using namespace pelx;
using namespace pelx::pim;
using Lanes = Weights::Lanes;

TEST(ColourWeights, CountBits)
{
    constexpr struct {
        double value;
        // In these cases a positive value takes one bit more than its exponent, and at least 1, so
        // 255 with exponent 7 takes 8. A negative value takes a further one, so -128 takes 9. Zero
        // has the lowest exponent, yet counts as 2 bits.
        int exponent, bits;
    } cases[] = {{0, -1023, 2}, {0.75, -1, 1}, {1, 0, 1}, {255, 7, 8}, {256, 8, 9}, {-128, 7, 9}, {-32768, 15, 17}};
    for (const auto &[value, exponent, bits] : cases) {
        EXPECT_EQ(DoubleExponent(value), exponent) << value;
        EXPECT_EQ(BitsForMagnitude(value), bits) << value;
    }
}

TEST(ColourWeights, LeaveRoomForFractionsInThePortableTier)
{
    constexpr ColourRow identity[] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
    constexpr ColourRow zeros[3] = {};
    constexpr ColourRow difference[] = {{1, -1, 0, 128}};
    const auto bits = [](std::span<const ColourRow> matrix, PixelType type) {
        return AnalyzeColorMatrix(matrix, limitsOf(type), isSigned(type));
    };
    // The bits of the largest result and the expected number add up to 31 here: 255 takes 8 and
    // leaves 23, 255 + 128 = 383 takes 9 and leaves 22, and 1000 takes 10 and leaves 21. Images
    // with the full range of 16 or 32 bits get -1 instead.
    EXPECT_EQ(bits(identity, PixelType::U8), 23);
    EXPECT_EQ(bits(identity, PixelType::S8), 23);
    EXPECT_EQ(bits(zeros, PixelType::U8), 29);
    EXPECT_EQ(bits(difference, PixelType::U8), 22);
    EXPECT_EQ(bits(identity, PixelType::U16), -1);
    EXPECT_EQ(bits(identity, PixelType::U32), -1);
    EXPECT_EQ(AnalyzeColorMatrix(identity, {0, 1000}, false), 21) << "a 32-bit image with a narrow range";
}

// One row applied to images that are so wide, by a processor with or without the usual tiers.
Weights choose(PixelType destination, PixelType source, std::vector<float> row, std::int32_t width = 5,
               bool usual = true, const ValueRange *written = nullptr)
{
    // Shared by all calls and overwritten by each, so calls must not overlap.
    static SystemObject system;
    system.capabilities = {usual, usual, false, usual};
    const auto piece = [&](PixelType type) {
        // The pieces of pixels get no address here, since the choice rests on type, size and
        // range. Only the matrix is given numbers to read.
        HostBuffer result;
        result.system = &system;
        result.sizeX = width;
        result.sizeY = 1;
        result.type = type;
        return result;
    };
    HostBuffer matrix = piece(PixelType::F32);
    // The row's own length replaces the width: three gains, or four numbers when a constant to add
    // comes last.
    matrix.sizeX = static_cast<std::int32_t>(row.size());
    matrix.address = reinterpret_cast<std::byte *>(row.data());
    return chooseWeights(piece(destination), piece(source), matrix,
                         {written != nullptr ? *written : limitsOf(destination), limitsOf(source)});
}

TEST(ColourWeights, TakeTheFastestArithmeticThatHoldsThem)
{
    constexpr auto U8 = PixelType::U8, S8 = PixelType::S8, U16 = PixelType::U16, S32 = PixelType::S32,
                   F32 = PixelType::F32;
    const float luminance[] = {0.299f, 0.587f, 0.114f};
    // In the fixed-point cases k0 is the gain times 2^(shift + 16), and offset is the constant
    // times 2^shift plus half a unit for rounding. A gain of 1 with shift 5 gives 2^21, which is
    // 16384 << 7, and the offset 16. A constant of 3840 with shift 2 gives 3840 * 4 + 2 = 15362.
    // Larger gains leave a smaller shift. The floating-point lanes expect 0 for all three numbers.
    const struct {
        PixelType source;
        std::vector<float> row;
        Lanes lanes;
        int shift;
        std::int64_t k0, offset;
    } cases[] = {
        // 8-bit pixels, small gains
        {U8, {1, 0, 0}, Lanes::Bits16, 5, 16384 << 7, 16},
        {U8, {65535.0f / 65536, 0, 0}, Lanes::Bits16, 5, 16384 << 7, 16},
        {U8, {15.99f, 0, 0}, Lanes::Bits16, 2, 32748 << 7, 2},
        {U8, {-0.5f, 0, 0}, Lanes::Bits16, 7, -32768 * 128, 64},
        {U8, {1, 0, 0, 3840}, Lanes::Bits16, 2, 2048 << 7, 15362},
        {U8, {0, 0, 0}, Lanes::Bits16, 14, 0, 8192},
        {S8, {1, 0, 0}, Lanes::Bits32, 6, 16384 << 8, 32},
        {S8, {31.99f, 0, 0}, Lanes::Bits32, 2, 32758 << 8, 2},
        // larger ones, and 16-bit pixels
        {U8, {16, 0, 0}, Lanes::Bits32, 10, 1 << 30, 512},
        {U8, {1, 0, 0, 3841}, Lanes::Bits32, 14, 1 << 30, (3841 << 14) + 8192},
        {U8, {1000, 0, 0}, Lanes::Bits32, 5, 1000 << 21, 16},
        {U8, {-8192, 0, 0}, Lanes::Bits32, 2, INT32_MIN, 2},
        {U16, {1, 0, 0}, Lanes::Bits32, 14, 1 << 30, 1 << 13},
        {U16, {1, 1, 1}, Lanes::Bits32, 13, 1 << 29, 4096},
        {U16, {luminance[0], luminance[1], luminance[2]}, Lanes::Bits32, 15, 642097600, 1 << 14},
        {U16, {0, 0, 0, -0.5f}, Lanes::Bits32, 1053, 0, 0},
        // too large for both: the portable ways
        {U8, {8192, 0, 0}, Lanes::Bits32, 10, std::int64_t{8192} << 26, 512},
        {U16, {8192, 0, 0}, Lanes::Double, 0, 0, 0},
        {U8, {INFINITY, 0, 0}, Lanes::Double, 0, 0, 0},
        {U8, {0, NAN, 0}, Lanes::Double, 0, 0, 0},
        {S32, {1, 0, 0}, Lanes::Double, 0, 0, 0},
        {F32, {1, 0, 0}, Lanes::Single, 0, 0, 0},
    };
    for (const auto &expected : cases) {
        // The destination is signed 16-bit and five pixels wide throughout, so only the source
        // type and the row decide between the cases.
        const Weights weights = choose(PixelType::S16, expected.source, expected.row);
        SCOPED_TRACE(testing::PrintToString(expected.row) + " of type " + std::to_string(int(expected.source)));
        EXPECT_EQ(weights.lanes, expected.lanes);
        EXPECT_EQ(weights.shift, expected.shift);
        EXPECT_EQ(weights.rows[0].k[0], expected.k0);
        EXPECT_EQ(weights.rows[0].offset, expected.offset);
    }
}

TEST(ColourWeights, DependOnTheProcessorTheWidthAndTheRange)
{
    constexpr auto U8 = PixelType::U8, U16 = PixelType::U16, F32 = PixelType::F32;
    EXPECT_EQ(choose(U8, U8, {1, 0, 0}, 5).tier, Tier::Extended);
    EXPECT_EQ(choose(U8, U8, {8192, 0, 0}, 5).tier, Tier::Portable);
    // One pixel less than above, or a processor without the usual tiers, gives the shift of 23
    // that AnalyzeColorMatrix finds for this matrix and 8-bit pixels.
    EXPECT_EQ(choose(U8, U8, {1, 0, 0}, 4).shift, 23);
    EXPECT_EQ(choose(U8, U8, {1, 0, 0}, 5, false).shift, 23);
    EXPECT_EQ(choose(F32, U8, {1, 0, 0}, 4).lanes, Lanes::Double);
    EXPECT_EQ(choose(F32, U8, {1, 0, 0}, 5, false).lanes, Lanes::Double);
    // Both limits lie above 32767, the largest signed 16-bit number.
    constexpr ValueRange high{40000, 50000};
    EXPECT_EQ(choose(U16, U8, {1, 0, 0}, 5, true, &high).lanes, Lanes::Bits32) << "16 bits can't be clamped to that";
}

} // namespace
