// PimArithMultiple: its four formulas on all combinations of pixel types, how they round, and their errors.
#include "support/error.h"
#include "support/operation_check.h"
#include "support/tiers.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <span>

namespace {

using test::Value;
using Operands = std::array<double, 5>;
using Pixels = std::vector<Value>;

// Compares PimArithMultiple with reference formulas on an array of five operands, in which images
// and constants share the slots. A parameterised test walks through destination and source types,
// fills the image slots with identifiers for the call and with pixels for expected(), and lets
// test::check compare the two. The templates are used with Value for integers and with double as
// soon as a float image takes part. Later tests pin down the rounding of negative fractions,
// extreme numbers, errors, and calls made while CoreControl has turned argument checks off.
template <class T>
T weightedSum(const std::array<T, 5> &o)
{
    return (o[0] * o[1] + o[2] * o[3]) / o[4];
}
template <class T>
T scaleOffset(const std::array<T, 5> &o)
{
    return (o[0] * o[1] + o[2]) / o[3];
}
template <class T>
T blend(const std::array<T, 5> &o)
{
    return o[2] + (o[0] - o[2]) / o[1];
}
template <class T>
T differenceTimes(const std::array<T, 5> &o)
{
    return (o[0] - o[1]) * o[2] / o[3];
}

// One row of the parameter table. In `constants` the slots listed in `images` hold fillers that
// are overwritten before use, so {0, 4} for blend means that slot 1, the divisor, is 4. `divisor`
// counts from 0.
struct Formula {
    const char *name;
    std::uint32_t word;
    std::vector<std::size_t> images; // the operands that are images
    std::size_t divisor;             // and the one by which it divides
    Value (*exact)(const std::array<Value, 5> &);
    double (*inDoubles)(const std::array<double, 5> &);
    std::vector<Operands> constants;
};
void PrintTo(const Formula &formula, std::ostream *out) { *out << formula.name; }

bool isSigned(std::uint32_t type) { return type >> 30 == 2; }
bool isWide(std::uint32_t type) { return (type & 0xFF) == 32; }

// What a pixel must become.
Value expected(const Formula &formula, const std::vector<std::uint32_t> &types, const Operands &operands,
               const std::vector<Value> &pixels, bool saturate)
{
    // The last step of both branches: types[0] is the destination, into whose range the value is
    // clamped or wrapped.
    const auto store = [&](Value value) {
        return saturate ? test::clampTo(types[0], value) : test::wrapTo(types[0], value);
    };
    // One float image, even as the destination, moves the calculation to doubles. Pixels are
    // rounded to float first and the result once more before it is stored, while constants keep
    // their fractions.
    if (std::ranges::any_of(types, test::isFloat)) {
        Operands all = operands;
        for (std::size_t index = 0; index < pixels.size(); ++index)
            all[formula.images[index]] = static_cast<float>(pixels[index]);
        return store(static_cast<float>(formula.inDoubles(all)));
    }
    std::array<Value, 5> all{};
    // Among integers the constants lose their fractions, but the divisor doesn't: weights of 3.9
    // and -1.5 over 4 act as 3 and -1 over 4, and a divisor of 0.5 still doubles.
    for (std::size_t index = 0; index < all.size(); ++index)
        all[index] = index == formula.divisor ? operands[index] : std::trunc(operands[index]);
    for (std::size_t index = 0; index < pixels.size(); ++index)
        all[formula.images[index]] = pixels[index];
    const Value exact = formula.exact(all);
    const bool wide = isWide(types[0]);
    const bool sum = formula.word == PIM_WEIGHTED_SUM || formula.word == PIM_SCALE_OFFSET;
    // Picks the rounding of a fraction: -1.5 becomes -1 toward zero and -2 by floor. Blend goes
    // toward zero just for a saturated 32-bit destination; the others do so whenever they
    // saturate, and the two sums also when they wrap into 32 bits.
    const bool towardZero = formula.word == PIM_BLEND ? saturate && wide : saturate || (sum && wide);
    return store(towardZero ? std::trunc(exact) : std::floor(exact));
}

class FormulasOfSeveralOperands : public testing::TestWithParam<Formula> {};

TEST_P(FormulasOfSeveralOperands, GiveTheExactValueForAllTypes)
{
    const Formula formula = GetParam();
    const auto checkTypes = [&](const std::vector<std::uint32_t> &types, Operands constants, bool saturate) {
        // The processor tier decides how these are rounded: here they must come out whole.
        if (saturate && isSigned(types[0]) && !isWide(types[0]) &&
            std::ranges::all_of(types, [&](auto type) { return type == types[0]; }))
            constants[formula.divisor] = std::min(constants[formula.divisor], 1.0);
        test::check({formula.name + std::string(saturate ? ", saturated" : ""),
                     {types.begin() + 1, types.end()},
                     types[0],
                     [&](const auto &sources, CoreIdentifier destination) {
                         Operands o = constants;
                         // Identifiers travel as doubles in the same slots as constants: for
                         // weighted_sum, sources 0 and 1 go to slots 0 and 2.
                         for (std::size_t index = 0; index < sources.size(); ++index)
                             o[formula.images[index]] = sources[index];
                         PimArithMultiple(o[0], o[1], o[2], o[3], o[4], destination,
                                          formula.word | (saturate ? PIM_SATURATE : 0), PIM_DEFAULT);
                     },
                     [&](const auto &sources, int x, int y) {
                         std::vector<Value> pixels;
                         for (const test::Picture &source : sources)
                             pixels.push_back(source.at(x, y));
                         return expected(formula, types, constants, pixels, saturate);
                     }});
    };
    const std::span types(test::AllTypes, std::size(test::AllTypes) - 1); // no 1-bit images
    for (const std::uint32_t d : types)
        for (const std::uint32_t a : types)
            for (const std::uint32_t b : types) {
                // Integer sources of different signs are refused with error 44, as the error test
                // below shows. With a single image b goes unused, so pairs with a != b would
                // repeat the same check.
                if ((isSigned(a) != isSigned(b) && !test::isFloat(a) && !test::isFloat(b)) ||
                    (formula.images.size() == 1 && a != b))
                    continue;
                // Cut to the destination and as many sources as the formula has: {d, a} for
                // scale_offset, {d, a, b} for blend, {d, a, b, b} for difference_times.
                std::vector<std::uint32_t> all{d, a, b, b};
                all.resize(formula.images.size() + 1);
                for (const Operands &constants : formula.constants)
                    for (const bool saturate : {false, true}) {
                        checkTypes(all, constants, saturate);
                        // A fatal assertion leaves just the function it stands in, so the loops
                        // have to ask for it.
                        if (HasFatalFailure())
                            return;
                    }
            }
}

// The first two weighted sums straddle 16 bits: 255 * (100 + 157) is 65535, 255 * (100 + 158) is
// 65790. The lambda at the end names the cases; gtest accepts letters, digits and underscores
// there.
INSTANTIATE_TEST_SUITE_P(
    , FormulasOfSeveralOperands,
    testing::Values(
        Formula{"weighted_sum",
                PIM_WEIGHTED_SUM,
                {0, 2},
                4,
                weightedSum<Value>,
                weightedSum<double>,
                {{0, 100, 0, 157, 256}, // of bytes the largest sum in 16 bits, and a larger one
                 {0, 100, 0, 158, 256},
                 {0, 3.9, 0, -1.5, 4},
                 {0, 70000, 0, 300, 1},
                 {0, 1, 0, 1, 0.5}}},
        Formula{"scale_offset",
                PIM_SCALE_OFFSET,
                {0},
                3,
                scaleOffset<Value>,
                scaleOffset<double>,
                {{0, 1, -10, 1}, {0, 100, -700, 64}, {0, -3, 1000, 8}, {0, 40000, 1e9, 1}, {0, 1, 5, 0.25}}},
        Formula{"blend", PIM_BLEND, {0, 2}, 1, blend<Value>, blend<double>, {{0, 1}, {0, 4}, {0, 1048576}, {0, 0.5}}},
        Formula{"difference_times",
                PIM_DIFFERENCE_TIMES,
                {0, 1, 2},
                3,
                differenceTimes<Value>,
                differenceTimes<double>,
                {{0, 0, 0, 1}, {0, 0, 0, 512}}}),
    [](const auto &info) { return info.param.name; });

// --- Rounding of negative fractions ---

TEST(SeveralOperandsOfSignedImages, AreRoundedAsTheProcessorTierDoes)
{
    // All three formulas below compute -3 / 2 = -1.5, so -2 means rounded down and -1 toward zero.
    // In place, 12 pixels are no multiple of 8, while 16 are.
    const struct {
        std::int32_t width;
        bool mmx, inPlace;
        std::uint32_t word;
        Value expected;
    } cases[] = {
        {8, true, false, PIM_SATURATE, -2},  // down
        {7, true, false, PIM_SATURATE, -1},  // too narrow for that tier
        {8, false, false, PIM_SATURATE, -1}, // toward zero
        {8, false, false, 0, -2},            // wrapping: always down
        {12, true, true, PIM_SATURATE, -1},  // in place it needs rows of whole groups
        {16, true, true, PIM_SATURATE, -2},
    };
    for (const auto &c : cases)
        for (const std::uint32_t word : {PIM_SCALE_OFFSET, PIM_DIFFERENCE_TIMES, PIM_WEIGHTED_SUM}) {
            const test::Image a(CORE_SIGNED_8, c.width, 1), zeros(CORE_SIGNED_8, c.width, 1),
                ones(CORE_SIGNED_8, c.width, 1), result(CORE_SIGNED_8, c.width, 1);
            CoreBufClear(a, -3);
            CoreBufClear(ones, 1);
            // Named, so that it lasts to the end of this pass; a temporary would be gone before
            // the call.
            const test::Offering only(c.mmx ? test::Mmx : test::Portable);
            const CoreIdentifier to = c.inPlace ? a : result;
            if (word == PIM_SCALE_OFFSET)
                PimArithMultiple(a, 1, 0, 2, 0, to, word | c.word, PIM_DEFAULT);
            else if (word == PIM_DIFFERENCE_TIMES)
                PimArithMultiple(a, zeros, ones, 2, 0, to, word | c.word, PIM_DEFAULT);
            else
                PimArithMultiple(a, 1, zeros, 1, 2, to, word | c.word, PIM_DEFAULT);
            EXPECT_EQ((c.inPlace ? a : result).pixels(), Pixels(static_cast<std::size_t>(c.width), c.expected))
                << "word " << word << ", width " << c.width;
        }
}

TEST(SeveralOperandsOfSignedImages, AreRoundedTowardZeroFromACertainWeightOn)
{
    // -3 * 8388607 / 16777216 lies just above -1.5 and is still rounded down; a weight larger by 1
    // is rounded toward zero. For 16 bits the step lies between 32766 and 32767. expected()
    // doesn't model it: the scale_offset weight of 40000 in its table has the divisor 1 and leaves
    // no fraction.
    for (const auto &[type, weight, divisor, expected] : {std::tuple{CORE_SIGNED_8, 8388607, 16777216, -2},
                                                          {CORE_SIGNED_8, 8388608, 16777216, -1},
                                                          {CORE_SIGNED_16, 32766, 65536, -2},
                                                          {CORE_SIGNED_16, 32767, 65536, -1}}) {
        // Holds source and result at once, so each case starts from a fresh -3.
        const test::Image image(type, 1, 1, {-3});
        PimArithMultiple(image, weight, 0, divisor, 0, image, PIM_SCALE_OFFSET, PIM_DEFAULT);
        EXPECT_EQ(image.pixels()[0], expected) << weight;
    }
}

// --- Extreme values ---

TEST(SeveralOperands, KeepLargeNumbersExact)
{
    const test::Image largest(CORE_UNSIGNED_32, 1, 1, {4294967295}), zero(CORE_UNSIGNED_32, 1, 1),
        result(CORE_UNSIGNED_32, 1, 1);
    // The product is too large for a signed 64-bit number; its lowest 32 bits are 1.
    PimArithMultiple(largest, zero, largest, 1, 0, result, PIM_DIFFERENCE_TIMES, PIM_DEFAULT);
    EXPECT_EQ(result.pixels()[0], 1); // of 2^64 - 2^33 + 1
    // Divided by 2^32 the same product is 2^32 - 2 and a tiny fraction, which is cut off.
    PimArithMultiple(largest, zero, largest, 4294967296, 0, result, PIM_DIFFERENCE_TIMES | PIM_SATURATE, PIM_DEFAULT);
    EXPECT_EQ(result.pixels()[0], 4294967294);
    // (2^32 - 1) * (2^32 - 1) + (2^32 - 1) equals (2^32 - 1) * 2^32, so the division leaves 2^32 -
    // 1 without a remainder.
    PimArithMultiple(largest, 4294967295, largest, 1, 4294967296, result, PIM_WEIGHTED_SUM, PIM_DEFAULT);
    EXPECT_EQ(result.pixels()[0], 4294967295);
    PimArithMultiple(zero, 0x1p100, largest, 0, 0, result, PIM_BLEND, PIM_DEFAULT);
    EXPECT_EQ(result.pixels()[0], 4294967294); // a little below the second image

    const test::Image lowest(CORE_SIGNED_16, 1, 1, {-32768}), highest(CORE_SIGNED_16, 1, 1, {32767});
    // 65535 * -32768 / 0.5 is -4294901760, beyond even a signed 32-bit number, and is clamped to
    // the lowest value.
    PimArithMultiple(highest, lowest, lowest, 0.5, 0, highest, PIM_DIFFERENCE_TIMES | PIM_SATURATE, PIM_DEFAULT);
    EXPECT_EQ(highest.pixels()[0], -32768);

    const test::Image numbers(CORE_FLOAT_32, 2, 1, {3e38F, NAN}), sums(CORE_FLOAT_32, 2, 1);
    // Twice 3e38 passes the largest float, about 3.4e38: it becomes infinity without clamping and
    // the largest float with it. NaN stays NaN even then.
    PimArithMultiple(numbers, 2, 0, 1, 0, sums, PIM_SCALE_OFFSET, PIM_DEFAULT);
    EXPECT_EQ(sums.pixels()[0], HUGE_VAL);
    PimArithMultiple(numbers, 2, 0, 1, 0, sums, PIM_SCALE_OFFSET | PIM_SATURATE, PIM_DEFAULT);
    EXPECT_EQ(sums.pixels()[0], std::numeric_limits<float>::max());
    EXPECT_TRUE(std::isnan(sums.pixels()[1]));
}

// --- Errors ---

TEST(SeveralOperands, SayWhatIsWrongAndLeaveTheDestination)
{
    const test::Image bytes(CORE_UNSIGNED_8, 1, 1, {3}), shorts(CORE_SIGNED_16, 1, 1, {5}),
        numbers(CORE_FLOAT_32, 1, 1, {1}), bits(CORE_ONE_BIT, 1, 1, {1}), result(CORE_UNSIGNED_8, 1, 1, {7});
    const double b = bytes, s = shorts, n = numbers, bit = bits;
    // For error 41 the sub-number is the position of the divisor counted from 1: 2 for blend, 4
    // for scale_offset and difference_times, 5 for weighted_sum. The divisors 3, 0, -2 and 6 are
    // refused, as none is a power of two.
    const struct {
        Operands operands;
        std::uint32_t word, flag;
        int number, subNumber;
    } cases[] = {
        {{b, 1, b, 1, 1}, 3, PIM_DEFAULT, 6, 1},
        {{b, 1, b, 1, 1}, 5 | PIM_SATURATE, PIM_DEFAULT, 6, 1},
        {{b, 1, b, 1, 1}, PIM_WEIGHTED_SUM, 0, 6, 1},
        {{b, 1, bit, 1, 1}, PIM_WEIGHTED_SUM, PIM_DEFAULT, 44, 7},
        {{b, 1, s, 1, 1}, PIM_WEIGHTED_SUM, PIM_DEFAULT, 44, 5},
        {{b, b, s, 1, 1}, PIM_DIFFERENCE_TIMES, PIM_DEFAULT, 44, 5},
        {{b, s, n, 1, 1}, PIM_DIFFERENCE_TIMES, PIM_DEFAULT, 0, 0}, // a float image settles it
        {{b, 3, b, 0, 0}, PIM_BLEND, PIM_DEFAULT, 41, 2},
        {{b, 1, 1, 0, 0}, PIM_SCALE_OFFSET, PIM_DEFAULT, 41, 4},
        {{b, b, b, -2, 0}, PIM_DIFFERENCE_TIMES, PIM_DEFAULT, 41, 4},
        {{b, 1, b, 1, 6}, PIM_WEIGHTED_SUM | PIM_SATURATE, PIM_DEFAULT, 41, 5},
        {{b, 1, 0, 1, 1}, PIM_WEIGHTED_SUM, PIM_DEFAULT, CORE_ERROR_IDENTIFIER, 3},
    };
    for (const auto &wrong : cases) {
        const Operands &o = wrong.operands;
        CoreBufClear(result, 7);
        PimArithMultiple(o[0], o[1], o[2], o[3], o[4], result, wrong.word, wrong.flag);
        test::expectError(wrong.number, wrong.subNumber);
        // Works in both directions: a refused call leaves the 7, while the valid row must change
        // it, to 3 - 5 = -2 wrapped to 254.
        EXPECT_EQ(result.pixels()[0] == 7, wrong.number != 0);
    }
}

TEST(SeveralOperands, StaySafeWhenNobodyChecks)
{
    const test::Image bytes(CORE_UNSIGNED_8, 9, 1), bits(CORE_ONE_BIT, 9, 1), result(CORE_SIGNED_16, 9, 1);
    CoreBufClear(bytes, 10);
    // Has to be set back at the end of the test. With checks on, the flag 0 passed below would be
    // error 6.
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    // No result is compared in these loops; it is enough that the calls return.
    for (const double divisor : {0.0, -4.0, 3.0, 1e300, 1e-300, HUGE_VAL, double(NAN)})
        for (const double weight : {1e300, -1e300, HUGE_VAL, double(NAN)}) {
            PimArithMultiple(bytes, weight, bits, weight, divisor, result, PIM_WEIGHTED_SUM, 0);
            PimArithMultiple(bytes, weight, weight, divisor, 0, result, PIM_SCALE_OFFSET | PIM_SATURATE, 0);
            PimArithMultiple(bytes, divisor, bits, 0, 0, result, PIM_BLEND, 0);
            PimArithMultiple(bytes, bits, result, divisor, 0, result, PIM_DIFFERENCE_TIMES, 0);
        }
    PimArithMultiple(bytes, 2, 1, 3, 0, result, PIM_SCALE_OFFSET, 0);
    // (10 * 2 + 1) / 1 = 21.
    EXPECT_EQ(result.pixels(), Pixels(9, 21)) << "a divisor that is no power of two acts as 1";
    // But clamped results are divided by it.
    PimArithMultiple(bytes, 1, bytes, 2, 3, result, PIM_WEIGHTED_SUM | PIM_SATURATE, 0);
    // (10 * 1 + 10 * 2) / 3 = 10.
    EXPECT_EQ(result.pixels(), Pixels(9, 10));
    PimArithMultiple(bytes, 2, 1, 3, 0, result, PIM_SCALE_OFFSET | PIM_SATURATE, 0);
    // (10 * 2 + 1) / 3 = 7, against 21 for the same operands without clamping.
    EXPECT_EQ(result.pixels(), Pixels(9, 7));
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

} // namespace
