// PimArith: every operation word on every combination of pixel types, its errors, and its road through the system.
#include "support/error.h"
#include "support/operation_check.h"

#include "core/system.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <span>

namespace {

using test::Value;

// Compares PimArith pixel by pixel with plain reference formulas. A parameterised test takes one
// operation word, loops over destination and source types, and hands test::check two lambdas: one
// makes the call, the other yields the pixel it must produce. The reference side treats 1-bit
// images and mixed signs as special cases and passes other results through store(), which reduces
// them to the working type and then to the destination. Tests with fixed pixels follow, for
// rounding, infinities, bands and errors. Those that turn argument checks off through CoreControl
// must turn them on again, since other tests expect bad arguments to be reported.
bool isSigned(std::uint32_t type) { return type >> 30 == 2; }
bool isFloat(std::uint32_t type) { return type == CORE_FLOAT_32; }
bool isWide(std::uint32_t type) { return (type & 0xFF) == 32; }
bool isBit(std::uint32_t type) { return type == CORE_ONE_BIT; }

using Types = std::vector<std::uint32_t>; // the destination first

// A 1-bit destination takes a 1 for every result but 0. The result is computed in the type that the images have in
// common: this is where it can wrap around or be clamped to 0.
std::uint32_t workingType(const Types &types)
{
    // Comes first, so a float source decides even when the destination is a 1-bit image.
    if (std::ranges::any_of(types, isFloat))
        return CORE_FLOAT_32;
    // Apart from floats, sources don't matter here: two 32-bit images added into an 8-bit one are
    // reduced to 8 bits at once.
    if (!isBit(types[0]))
        return types[0];
    // Signed even if the 32-bit source is unsigned, so when clamping, a value above 2147483647
    // stops there, and a negative one stays different from 0.
    if (std::ranges::any_of(types, isWide))
        return CORE_SIGNED_32;
    // Both are unsigned, whatever the sources are. For bytes, 3 - 5 wraps to 254 and sets the bit,
    // but clamps to 0 and clears it.
    return std::ranges::any_of(types, [](auto type) { return (type & 0xFF) == 16; }) ? CORE_UNSIGNED_16
                                                                                     : CORE_UNSIGNED_8;
}

// With a float image among them, everything is computed in single precision.
Value store(const Types &types, Value result, bool saturate)
{
    // For an integer destination wider than 1 bit the two steps use the same type, and the second
    // changes nothing. They differ for 1-bit destinations and where a float is stored into
    // integers.
    const std::uint32_t working = workingType(types);
    result = saturate ? test::clampTo(working, result) : test::wrapTo(working, result);
    return saturate ? test::clampTo(types[0], result) : test::wrapTo(types[0], result);
}

// One operation of the parameter table: `name` ends up in the test's name, `word` goes to
// PimArith, and `formula` gets the operands in the order in which they are subtracted.
struct Word {
    const char *name;
    std::uint32_t word;
    Value (*formula)(Value a, Value b);
};
void PrintTo(const Word &word, std::ostream *out) { *out << word.name; }
std::string nameOf(const testing::TestParamInfo<Word> &info) { return info.param.name; }

Value sum(Value a, Value b) { return a + b; }
Value difference(Value a, Value b) { return a - b; }
Value product(Value a, Value b) { return a * b; }
Value distance(Value a, Value b) { return a < b ? b - a : a - b; }

// Arithmetic between 1-bit images is logic as long as it doesn't saturate and no wider image than 16 bits takes part.
Value expected(const Types &types, std::uint32_t word, Value (*formula)(Value, Value), Value a, Value b, bool saturate)
{
    const bool anyWide = std::ranges::any_of(types, isWide);
    const auto bits = std::ranges::count_if(types, isBit);
    // Unsigned sources behave like OR: 200 + 56 sets the bit, although 256 would wrap to 0 in 8
    // bits. With a signed source the true sum counts, so 5 + -5 clears it.
    if (isBit(types[0]) && word == PIM_ADD && !saturate && !isWide(types[1]) && !isWide(types[2]))
        return isSigned(types[1]) || isSigned(types[2]) ? a + b != 0 : a != 0 || b != 0;
    if (isBit(types[0]) && word == PIM_SUB) {
        // Between three 1-bit images a difference that doesn't saturate is XOR: 0 - 1 gives 1.
        if (!saturate && bits == 3)
            return a != b;
        // Integer sources of different signs are clamped even if the caller didn't ask for it, so
        // a negative difference clears the bit where the working type is unsigned.
        saturate |= !isFloat(types[1]) && !isFloat(types[2]) && isSigned(types[1]) != isSigned(types[2]);
    }
    // Acts as AND: 16 * 16 sets the bit, although 256 would wrap to 0 in 8 bits.
    if (isBit(types[0]) && word == PIM_MUL && !saturate && !anyWide)
        return a != 0 && b != 0;
    if (isBit(types[0]) && word == PIM_ABS_DIFF && !isFloat(types[1]) && !isFloat(types[2]))
        saturate = true; // no difference may wrap around to 0
    // The operands are rounded to float before the formula, not just the result, even if only the
    // destination is float: 4294967295 enters as 4294967296.
    if (std::ranges::any_of(types, isFloat)) {
        a = static_cast<float>(a);
        b = static_cast<float>(b);
    }
    return store(types, formula(a, b), saturate);
}

class ArithmeticOfImages : public testing::TestWithParam<Word> {};

TEST_P(ArithmeticOfImages, IsExactForAllTypes)
{
    const Word word = GetParam();
    for (const std::uint32_t d : test::AllTypes)
        for (const std::uint32_t a : test::AllTypes)
            for (const std::uint32_t b : test::AllTypes)
                for (const bool saturate : {false, true}) {
                    // The destination comes first, as workingType() and store() rely on it.
                    const Types types{d, a, b};
                    test::check({word.name,
                                 {a, b},
                                 d,
                                 [&](const auto &sources, CoreIdentifier destination) {
                                     PimArith(sources[0], sources[1], destination,
                                              word.word | (saturate ? PIM_SATURATE : 0));
                                 },
                                 [&](const auto &sources, int x, int y) {
                                     return expected(types, word.word, word.formula, sources[0].at(x, y),
                                                     sources[1].at(x, y), saturate);
                                 }});
                    // A fatal assertion inside test::check returns from there alone; without this
                    // test the loops would go on through the remaining types.
                    if (HasFatalFailure())
                        return;
                }
}

INSTANTIATE_TEST_SUITE_P(, ArithmeticOfImages,
                         testing::Values(Word{"add", PIM_ADD, sum}, Word{"subtract", PIM_SUB, difference},
                                         Word{"multiply", PIM_MUL, product},
                                         Word{"absolute_difference", PIM_ABS_DIFF, distance}),
                         nameOf);

// --- Logic ---

std::int64_t bitsOf(Value value) { return static_cast<std::int64_t>(value); }
// Works on 64-bit two's complement, so a negative pixel is extended by its sign: -1 has all bits
// set beside a wider operand as well.
Value andBits(Value a, Value b) { return bitsOf(a) & bitsOf(b); }
Value orBits(Value a, Value b) { return bitsOf(a) | bitsOf(b); }
Value xorBits(Value a, Value b) { return bitsOf(a) ^ bitsOf(b); }
// The complement also flips the bits above the pixel's width, which store() cuts off later: nand
// of 5 and 3 is ~1 = -2, stored in an unsigned byte as 254.
Value nandBits(Value a, Value b) { return ~bitsOf(andBits(a, b)); }
Value norBits(Value a, Value b) { return ~bitsOf(orBits(a, b)); }
Value xnorBits(Value a, Value b) { return ~bitsOf(xorBits(a, b)); }

// Every operand is widened by its own sign. A 1-bit image counts as all ones beside wider ones; with a second one, or
// with a constant, a 1-bit destination takes the operation of bits that say whether a pixel is 0.
Value expectedBits(const Types &types, Value (*formula)(Value, Value), Value a, Value b, bool constant)
{
    // Counts the destination, too: one 1-bit source with a 1-bit destination is already enough for
    // the next branch.
    const auto bits = std::ranges::count_if(types, isBit);
    // The operands shrink to 0 or 1, and of the result the lowest bit counts: nand of 200 and 7
    // becomes ~(1 & 1) = -2, whose lowest bit is 0.
    if (bits >= 2 || (constant && isBit(types[0])))
        return bitsOf(formula(a != 0, b != 0)) & 1;
    // Negating turns a 1 into -1, which has all bits set, and leaves 0 alone. So AND with a 1-bit
    // image keeps or clears whole pixels of the other one.
    if (types.size() > 1 && isBit(types[1]))
        a = -a;
    // With a constant there are just two types, and b is left as it is.
    if (types.size() > 2 && isBit(types[2]))
        b = -b;
    return store(types, formula(a, b), false);
}

// Without the float type, which the logic words refuse with error 44.
constexpr std::uint32_t integerTypes[] = {CORE_UNSIGNED_8,  CORE_SIGNED_8,  CORE_UNSIGNED_16, CORE_SIGNED_16,
                                          CORE_UNSIGNED_32, CORE_SIGNED_32, CORE_ONE_BIT};

class LogicOfImages : public testing::TestWithParam<Word> {};

TEST_P(LogicOfImages, IsExactForAllIntegerTypes)
{
    const Word word = GetParam();
    for (const std::uint32_t d : integerTypes)
        for (const std::uint32_t a : integerTypes)
            for (const std::uint32_t b : integerTypes) {
                // The word goes out without PIM_SATURATE, in line with expectedBits(), which
                // wraps.
                test::check(
                    {word.name,
                     {a, b},
                     d,
                     [&](const auto &sources, CoreIdentifier destination) {
                         PimArith(sources[0], sources[1], destination, word.word);
                     },
                     [&](const auto &sources, int x, int y) {
                         return expectedBits({d, a, b}, word.formula, sources[0].at(x, y), sources[1].at(x, y), false);
                     }});
                if (HasFatalFailure())
                    return;
            }
}

INSTANTIATE_TEST_SUITE_P(, LogicOfImages,
                         testing::Values(Word{"and_", PIM_AND, andBits}, Word{"or_", PIM_OR, orBits},
                                         Word{"xor_", PIM_XOR, xorBits}, Word{"nand", PIM_NAND, nandBits},
                                         Word{"nor", PIM_NOR, norBits}, Word{"xnor", PIM_XNOR, xnorBits}),
                         nameOf);

// --- With a constant ---

constexpr double constants[] = {0, 1, 2, 3.7, -1, 100, 255, 300, -32768, 65535, 4294967295.0};

// Runs one word for all pairs of the given types and all constants. `run` gets the constant as the
// caller of PimArith would write it, `expected` gets it already reduced to the destination's type.
template <class Run, class Expected>
void checkConstants(const Word &word, std::span<const std::uint32_t> types, Run run, Expected expected)
{
    for (const std::uint32_t d : types)
        for (const std::uint32_t s : types)
            for (const double constant : constants) {
                // 300 becomes 44 for an unsigned byte. Just a float destination keeps fractions:
                // with a float source and an integer destination, the constant is still cut down.
                const Value narrowed = isFloat(d) ? Value{constant} : test::wrapTo(d, constant);
                test::check(
                    {word.name + std::string(" with ") + std::to_string(constant),
                     {s},
                     d,
                     [&](const auto &sources, CoreIdentifier destination) { run(sources[0], constant, destination); },
                     [&](const auto &sources, int x, int y) {
                         return expected(Types{d, s}, sources[0].at(x, y), narrowed);
                     }});
                // Qualified with the class, since this is a free function and not a member of a
                // test.
                if (testing::Test::HasFatalFailure())
                    return;
            }
}

class ArithmeticWithConstant : public testing::TestWithParam<Word> {};

// The constant is cut down to the destination's type first. Into a 1-bit image, adding inverts or sets pixels.
Value expectedWithConstant(const Types &types, std::uint32_t word, Value (*formula)(Value, Value), Value pixel, Value c,
                           bool saturate)
{
    // Adding or subtracting a constant between 1-bit images is the same operation, XOR: a constant
    // of 1 inverts the pixel, 0 keeps it. With saturation, subtraction goes on to store() and
    // addition to the OR below.
    const bool bothBits = isBit(types[0]) && isBit(types[1]);
    if (word != PIM_CONST_SUB && bothBits && !saturate && (word == PIM_ADD_CONST || word == PIM_SUB_CONST))
        return pixel != c;
    // Holds with and without saturation. A byte of 255 plus 1 sets the bit, although the sum would
    // wrap to 0 in 8 bits.
    if (word == PIM_ADD_CONST && isBit(types[0]) && !isWide(types[1]) && !isSigned(types[1]))
        return pixel != 0 || c != 0;
    // The constant may already have been reduced to an integer destination; here it is rounded to
    // float as well, like the pixel.
    if (isFloat(workingType(types))) {
        pixel = static_cast<float>(pixel);
        c = static_cast<float>(c);
    }
    // PIM_CONST_SUB subtracts the pixel from the constant, so the operands change places.
    return store(types, word == PIM_CONST_SUB ? formula(c, pixel) : formula(pixel, c), saturate);
}

TEST_P(ArithmeticWithConstant, IsExactForAllTypes)
{
    const Word word = GetParam();
    for (const bool saturate : {false, true})
        checkConstants(
            word, test::AllTypes,
            [&](CoreIdentifier source, double constant, CoreIdentifier destination) {
                const std::uint32_t operation = word.word | (saturate ? PIM_SATURATE : 0);
                // The two overloads take the constant on different sides; the formula in
                // expectedWithConstant() is swapped to match.
                word.word == PIM_CONST_SUB ? PimArith(constant, source, destination, operation)
                                           : PimArith(source, constant, destination, operation);
            },
            [&](const Types &types, Value pixel, Value constant) {
                return expectedWithConstant(types, word.word, word.formula, pixel, constant, saturate);
            });
}

INSTANTIATE_TEST_SUITE_P(, ArithmeticWithConstant,
                         testing::Values(Word{"add", PIM_ADD_CONST, sum}, Word{"subtract", PIM_SUB_CONST, difference},
                                         Word{"subtract_from", PIM_CONST_SUB, difference},
                                         Word{"multiply", PIM_MUL_CONST, product}),
                         nameOf);

class LogicWithConstant : public testing::TestWithParam<Word> {};

TEST_P(LogicWithConstant, IsExactForAllIntegerTypes)
{
    const Word word = GetParam();
    checkConstants(
        word, integerTypes,
        [&](CoreIdentifier source, double constant, CoreIdentifier destination) {
            PimArith(source, constant, destination, word.word);
        },
        [&](const Types &types, Value pixel, Value constant) {
            // The flag makes a 1-bit destination enough for the logic of zero and non-zero, even
            // when the source is wider.
            return expectedBits(types, word.formula, pixel, constant, true);
        });
}

// PIM_NOT ignores the constant, so its result must be the same for all of them, and its formula
// leaves the second operand unnamed.
INSTANTIATE_TEST_SUITE_P(, LogicWithConstant,
                         testing::Values(Word{"and_", PIM_AND_CONST, andBits}, Word{"or_", PIM_OR_CONST, orBits},
                                         Word{"xor_", PIM_XOR_CONST, xorBits}, Word{"nand", PIM_NAND_CONST, nandBits},
                                         Word{"nor", PIM_NOR_CONST, norBits}, Word{"xnor", PIM_XNOR_CONST, xnorBits},
                                         Word{"not_", PIM_NOT, [](Value a, Value) -> Value { return ~bitsOf(a); }}),
                         nameOf);

// --- Comparisons and divisions ---

// What becomes of two operands. `byZero` is what a division by 0 gives in integers.
using Formula = Value (*)(Value a, Value b, Value byZero);

// Like Word, but the formula also gets the value for a division by 0. `shifted` marks fixed-point
// divisions, whose dividend is scaled up before it is divided.
struct Comparison {
    const char *name;
    std::uint32_t word;
    Formula formula;
    bool shifted = false;
};
void PrintTo(const Comparison &word, std::ostream *out) { *out << word.name; }
std::string nameOfComparison(const testing::TestParamInfo<Comparison> &info) { return info.param.name; }

// Takes the third operand just to fit the Formula type.
Value smaller(Value a, Value b, Value) { return std::min(a, b); }
Value larger(Value a, Value b, Value) { return std::max(a, b); }
// Rounds toward zero: -7 / 2 gives -3. The test for 0 comes first, so integers are not divided by
// it.
Value quotient(Value a, Value b, Value byZero) { return b == 0 ? byZero : std::trunc(a / b); }

// `types`: the destination, the images; a and b have the types typeA and typeB. 32-bit integers of different signs meet
// as unsigned ones, and beside one 32-bit image the narrower ones count as signed 32-bit.
Value expectedComparison(const Comparison &word, const Types &types, std::uint32_t typeA, std::uint32_t typeB, Value a,
                         Value b, std::int32_t width)
{
    // Two images make three types, a constant makes two. Comparing the function pointer tells
    // divisions from minimum and maximum.
    const bool images = types.size() == 3, divides = word.formula == quotient,
               sse = pelx::hostSystem().capabilities.sse;
    if (std::ranges::any_of(types, isFloat)) {
        a = static_cast<float>(a);
        b = static_cast<float>(b);
        // A float divisor of 0 depends on the way the row is processed: with SSE and more than 8
        // pixels the quotient is infinite or NaN, otherwise it is -1. That is why the width is a
        // parameter here.
        const Value ratio = b == 0 && !(sse && width > 8) ? -1 : a / b;
        return store(types, divides ? ratio : word.formula(a, b, 0), false);
    }
    const bool anyWide = std::ranges::any_of(types, isWide);
    // Narrow types count as signed even if they are unsigned, so only unsigned 32-bit pixels count
    // as unsigned.
    const auto signedPiece = [](std::uint32_t type) { return !isWide(type) || isSigned(type); };
    // A signed -1 beside an unsigned 32-bit 5 becomes 4294967295, so their minimum is 5 and not
    // -1.
    if (anyWide && signedPiece(typeA) != signedPiece(typeB)) {
        a = test::wrapTo(CORE_UNSIGNED_32, a);
        b = test::wrapTo(CORE_UNSIGNED_32, b);
    }
    // Scaled after the change to unsigned and before the division. For an 8- or 16-bit destination
    // 1 / 2 becomes 256 / 2 = 128, for a 32-bit one 65536 / 2 = 32768.
    if (word.shifted)
        a *= isWide(types[0]) ? 65536 : 256;
    // Picks what an integer division by 0 leaves: 0 for plain divisions of two images narrower
    // than 32 bits with SSE, more than 8 pixels in a row and an unsigned destination, otherwise
    // -1. Stored in an unsigned byte, -1 is 255.
    const bool byZeroIsZero = images && !word.shifted && sse && width > 8 && !anyWide && !isSigned(types[0]);
    return store(types, word.formula(a, b, byZeroIsZero ? 0 : -1), false);
}

class ComparisonOfImages : public testing::TestWithParam<Comparison> {};

TEST_P(ComparisonOfImages, IsExactForAllTypes)
{
    const Comparison word = GetParam();
    for (const std::uint32_t d : test::AllTypes)
        for (const std::uint32_t a : test::AllTypes)
            for (const std::uint32_t b : test::AllTypes) {
                // Shifted divisions have no result to compare here: for floats they end in error
                // 44, and 1-bit destinations are left out as well.
                if (word.shifted && (isFloat(d) || isFloat(a) || isFloat(b) || isBit(d)))
                    continue;
                test::check({word.name,
                             {a, b},
                             d,
                             [&](const auto &sources, CoreIdentifier destination) {
                                 PimArith(sources[0], sources[1], destination, word.word);
                             },
                             [&](const auto &sources, int x, int y) {
                                 // The types of the sources are given twice, in the list and on
                                 // their own, because with a constant the list holds fewer of
                                 // them.
                                 return expectedComparison(word, {d, a, b}, a, b, sources[0].at(x, y),
                                                           sources[1].at(x, y), sources[0].width);
                             }});
                if (HasFatalFailure())
                    return;
            }
}

// The last row sets `shifted`; the others keep its default, false.
INSTANTIATE_TEST_SUITE_P(, ComparisonOfImages,
                         testing::Values(Comparison{"minimum", PIM_MIN, smaller},
                                         Comparison{"maximum", PIM_MAX, larger},
                                         Comparison{"divide", PIM_DIV, quotient},
                                         Comparison{"divide_shifted", PIM_DIV_SHIFTED, quotient, true}),
                         nameOfComparison);

class ComparisonWithConstant : public testing::TestWithParam<Comparison> {};

TEST_P(ComparisonWithConstant, IsExactForAllTypes)
{
    const Comparison word = GetParam();
    // In these two words the constant is the dividend. It decides the order of the arguments below
    // and which operand is a in expectedComparison().
    const bool constantFirst = word.word == PIM_CONST_DIV || word.word == PIM_CONST_DIV_SHIFTED;
    for (const std::uint32_t d : test::AllTypes)
        for (const std::uint32_t s : test::AllTypes)
            for (const double constant : constants) {
                if (word.shifted && (isFloat(d) || isFloat(s) || isBit(d)))
                    continue;
                const Value c = isFloat(d) ? Value{constant} : test::wrapTo(d, constant);
                test::check({word.name + std::string(" with ") + std::to_string(constant),
                             {s},
                             d,
                             [&](const auto &sources, CoreIdentifier destination) {
                                 constantFirst ? PimArith(constant, sources[0], destination, word.word)
                                               : PimArith(sources[0], constant, destination, word.word);
                             },
                             [&](const auto &sources, int x, int y) -> Value {
                                 const Value pixel = sources[0].at(x, y);
                                 // A dividend of 0 gives 0 even where the pixel is 0, ahead of the
                                 // -1 for divisions by 0. It is tested after the reduction: -32768
                                 // is 0 in 8 bits and falls under it, too.
                                 if (constantFirst && c == 0)
                                     return 0;
                                 // The constant has the destination's type after its reduction, so
                                 // d stands for its type on whichever side it is.
                                 return constantFirst
                                            ? expectedComparison(word, {d, s}, d, s, c, pixel, sources[0].width)
                                            : expectedComparison(word, {d, s}, s, d, pixel, c, sources[0].width);
                             }});
                if (HasFatalFailure())
                    return;
            }
}

// The plain division by a constant isn't among these: `constants` contains 0, which that word
// refuses with error 6. A test of its own follows below.
INSTANTIATE_TEST_SUITE_P(, ComparisonWithConstant,
                         testing::Values(Comparison{"minimum", PIM_MIN_CONST, smaller},
                                         Comparison{"maximum", PIM_MAX_CONST, larger},
                                         Comparison{"divided", PIM_CONST_DIV, quotient},
                                         Comparison{"divided_shifted", PIM_CONST_DIV_SHIFTED, quotient, true},
                                         Comparison{"divide_shifted", PIM_DIV_CONST_SHIFTED, quotient, true}),
                         nameOfComparison);

// Infinity must not pass for the largest float: the minimum has to bring +infinity down to it and
// leave -infinity alone, and the maximum the other way round.
TEST(Arithmetic, ComparesInfinitePixelsWithTheLargestFloat)
{
    constexpr Value largest = std::numeric_limits<float>::max();
    const test::Image source(CORE_FLOAT_32, 3, 1, {-HUGE_VALL, 1, HUGE_VALL}), result(CORE_FLOAT_32, 3, 1);
    PimArith(source, double{largest}, result, PIM_MIN_CONST);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{-HUGE_VALL, 1, largest}));
    PimArith(source, -double{largest}, result, PIM_MAX_CONST);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{-largest, 1, HUGE_VALL}));
}

TEST(Arithmetic, TakesAbsoluteValuesOfAllTypes)
{
    for (const std::uint32_t d : test::AllTypes)
        for (const std::uint32_t s : test::AllTypes)
            test::check({"absolute value",
                         {s},
                         d,
                         [](const auto &sources, CoreIdentifier to) { PimArith(sources[0], 0, to, PIM_ABS); },
                         [&](const auto &sources, int x, int y) {
                             // Wraps instead of clamping: the absolute value of -128 is 128, which
                             // in a signed 8-bit destination is -128 again.
                             return store({d, s}, std::fabs(sources[0].at(x, y)), false);
                         }});
}

// Fixed-point divisions, and the words that convert or fill.
TEST(Arithmetic, DividesByAConstantTowardZero)
{
    // Divides three pixels by the constant, checks that no error was left behind, and returns the
    // result.
    const auto divide = [](std::uint32_t from, std::vector<Value> pixels, std::uint32_t to, double divisor) {
        const test::Image source(from, 3, 1, std::move(pixels)), result(to, 3, 1);
        PimArith(source, divisor, result, PIM_DIV_CONST);
        EXPECT_EQ(CoreGetError(nullptr), 0);
        return result.pixels();
    };
    using Pixels = std::vector<Value>;
    // 7 / 8 and 255 / 8 = 31.875 lose their fractions.
    EXPECT_EQ(divide(CORE_UNSIGNED_8, {7, 200, 255}, CORE_UNSIGNED_8, 8), (Pixels{0, 25, 31}));
    EXPECT_EQ(divide(CORE_UNSIGNED_8, {7, 200, 255}, CORE_UNSIGNED_8, 300), (Pixels{0, 4, 5})); // by 44
    // -7 / 2 is -3.5 and gives -3; rounding down would give -4.
    EXPECT_EQ(divide(CORE_SIGNED_16, {-7, 7, -32768}, CORE_SIGNED_16, 2), (Pixels{-3, 3, -16384}));
    // The quotient 2147483648 doesn't fit and wraps back to -2147483648.
    EXPECT_EQ(divide(CORE_SIGNED_32, {-2147483648.0L, 2147483647, -7}, CORE_SIGNED_32, -1),
              (Pixels{-2147483648.0L, -2147483647, 7}));
    // These pixels exceed the signed range, and 4294967294 / 3 lies a third below 1431655765, so a
    // slightly rounded quotient would show.
    EXPECT_EQ(divide(CORE_UNSIGNED_32, {4294967295, 4294967294, 6}, CORE_UNSIGNED_32, 3),
              (Pixels{1431655765, 1431655764, 2}));
    // A float destination keeps the fractions, although the source holds integers.
    EXPECT_EQ(divide(CORE_UNSIGNED_8, {1, 2, 3}, CORE_FLOAT_32, 2), (Pixels{0.5, 1, 1.5}));
}

TEST(Arithmetic, ConvertsNegatesAndFills)
{
    const test::Image source(CORE_SIGNED_16, 4, 1, {-5, 5, 300, 40000 - 65536});
    const test::Image bytes(CORE_UNSIGNED_8, 4, 1), words(CORE_SIGNED_16, 4, 1);
    using Pixels = std::vector<Value>;
    // Converting clamps without PIM_SATURATE: 300 becomes 255, and the negative pixels -5 and
    // -25536 become 0.
    PimArith(source, 0, bytes, PIM_CONVERT);
    EXPECT_EQ(bytes.pixels(), (Pixels{0, 5, 255, 0}));
    PimArith(source, 0, words, PIM_NEG);
    EXPECT_EQ(words.pixels(), (Pixels{5, -5, -300, 25536}));
    // The fill value wraps with either word: 300 - 256 = 44.
    for (const std::uint32_t word : {PIM_FILL, PIM_FILL | PIM_SATURATE}) {
        PimArith(300, 0, bytes, word);
        EXPECT_EQ(bytes.pixels(), (Pixels{44, 44, 44, 44}));
        // Cleared, so that the second pass can't succeed with the 44 of the first one.
        CoreBufClear(bytes, 0);
    }
}

TEST(Arithmetic, BringsFloatsOfAnySizeIntoIntegers)
{
    // 4294967040 and 2147483520 are the largest floats below 2^32 and 2^31.
    std::vector<Value> pixels = {0.9L, 255.5L, 4294967040.0L, 2147483520.0L, HUGE_VALL, std::nanl("")};
    // Runs from 129 = 2^7 + 1 past 2^64, so the values cross the limits of 8, 16, 32 and 64 bits.
    // The added bit shows whether the low part survives wrapping.
    for (int bit = 7; bit < 66; ++bit) // with a bit more, as far down as a float reaches
        pixels.push_back(std::ldexp(1 + std::ldexp(1.0L, -(bit % 24)), bit));
    // Appends the negative of each value. The index starts at the old size and counts down, so it
    // doesn't meet the values that are being added.
    for (std::size_t index = pixels.size(); index-- > 0;)
        pixels.push_back(-pixels[index]);
    const auto width = static_cast<std::int32_t>(pixels.size());
    const test::Image source(CORE_FLOAT_32, width, 1, pixels), nothing(CORE_FLOAT_32, width, 1);
    for (const std::uint32_t type : test::AllTypes) {
        if (type == CORE_FLOAT_32)
            continue;
        const test::Image result(type, width, 1);
        std::vector<Value> wrapped, clamped;
        for (const Value pixel : pixels) {
            wrapped.push_back(test::wrapTo(type, pixel));
            // Clamping turns NaN into 0, which is settled here instead of being left to clampTo.
            clamped.push_back(std::isnan(pixel) ? 0 : test::clampTo(type, pixel));
        }
        // Adding this float image leaves the pixels unchanged, so what is compared is the
        // conversion from float to the destination.
        PimArith(source, nothing, result, PIM_ADD);
        EXPECT_EQ(result.pixels(), wrapped) << test::nameOf(type);
        PimArith(source, nothing, result, PIM_ADD | PIM_SATURATE);
        EXPECT_EQ(result.pixels(), clamped) << test::nameOf(type);
    }
}

TEST(Arithmetic, WritesOnlyTheBandsAndPixelsThatTheSourceHas)
{
    const test::Image byte(CORE_UNSIGNED_8, 2, 1, {7, 0}), number(CORE_FLOAT_32, 2, 1, {HUGE_VALL, 0});
    const test::Image narrow(CORE_UNSIGNED_8, 1, 1, {7});
    const test::Image sign(CORE_SIGNED_8, 2, 1, {5, -5}), opposite(CORE_SIGNED_8, 2, 1, {-5, -5});
    // The destination starts out as 1. A 1 in the second place of `first` means an untouched pixel
    // for the narrow source, but a result for the 1-bit sum, where -5 + -5 isn't 0 while 5 + -5
    // is.
    const struct {
        double a, b;
        std::uint32_t type, word;
        std::vector<float> first; // what the first band must hold
    } cases[] = {
        {double(byte), 0, CORE_UNSIGNED_8, PIM_MUL_CONST, {0, 0}},
        {double(byte), 2, CORE_UNSIGNED_8, PIM_MUL_CONST, {14, 0}},
        {0, double(byte), CORE_UNSIGNED_8, PIM_CONST_DIV, {0, 0}},
        {double(narrow), 0, CORE_UNSIGNED_8, PIM_MUL_CONST, {0, 1}},
        {0, double(narrow), CORE_UNSIGNED_8, PIM_CONST_DIV, {0, 1}},
        {double(number), 0, CORE_FLOAT_32, PIM_MUL_CONST, {0, 0}}, // infinity, too
        {0, double(number), CORE_FLOAT_32, PIM_CONST_DIV, {0, 0}},
        {double(sign), double(opposite), CORE_ONE_BIT, PIM_ADD, {0, 1}},
    };
    for (const auto &each : cases) {
        // Three bands of 2 x 1 pixels, while the sources have one band.
        const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 2, 1, each.type, CORE_IMAGE);
        const CoreIdentifier floats = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 2, 1, CORE_FLOAT_32, CORE_IMAGE);
        CoreBufClear(colour, 1);
        PimArith(each.a, each.b, colour, each.word);
        // Copied to floats first, so that one array can take the pixels of any destination type.
        CoreBufCopy(colour, floats);
        float pixels[6];
        CoreBufGet2d(floats, pixels);
        EXPECT_EQ(std::vector(pixels, pixels + 2), each.first) << std::hex << each.word;
        // The bands lie one after the other: two pixels of the first, then four of the others,
        // which must still be 1.
        EXPECT_EQ(std::vector(pixels + 2, pixels + 6), std::vector<float>(4, 1)) << std::hex << each.word;
        // These are plain identifiers, so they are freed by hand. The checks above are EXPECTs,
        // which don't leave the loop early.
        CoreBufFree(colour);
        CoreBufFree(floats);
    }
}

// --- Errors ---

TEST(Arithmetic, SaysWhatIsWrongAndLeavesTheDestination)
{
    const test::Image a(CORE_UNSIGNED_8, 2, 1, {1, 2}), b(CORE_UNSIGNED_8, 2, 1, {3, 4});
    const test::Image numbers(CORE_FLOAT_32, 2, 1, {1, 2});
    // Outlives the image it was taken from, whose scope ends before the calls, so it serves as an
    // identifier that is no longer valid.
    CoreIdentifier freed = 0;
    {
        const test::Image temporary(CORE_UNSIGNED_8, 2, 1);
        freed = temporary;
    }
    // For PIM_DIV_CONST the divisor counts after its reduction to the destination's type: 256 is 0
    // in 8 bits, even with PIM_SATURATE. With CORE_ERROR_IDENTIFIER the sub-number is the position
    // of the operand, counted from 1.
    const struct {
        double first, second;
        std::uint32_t word;
        int number, subNumber;
    } cases[] = {
        {double(a), double(numbers), PIM_AND, 44, 2},
        {double(numbers), 1, PIM_XOR_CONST, 44, 2},
        {double(numbers), 1, PIM_XOR_CONST | PIM_SATURATE, 44, 2},
        {double(numbers), 0, PIM_NOT, 44, 2},
        {double(a), double(numbers), PIM_DIV_SHIFTED, 44, 2},
        {3, double(numbers), PIM_CONST_DIV_SHIFTED, 44, 2},
        {double(a), 0, PIM_DIV_CONST, 6, 1},
        {double(a), 0.5, PIM_DIV_CONST, 6, 1}, // 0 in an 8-bit image
        {double(a), 256, PIM_DIV_CONST | PIM_SATURATE, 6, 1},
        {double(freed), double(a), PIM_ADD, CORE_ERROR_IDENTIFIER, 1},
        {double(a), 0, PIM_ADD, CORE_ERROR_IDENTIFIER, 2},
        {double(a), 3, PIM_ADD, CORE_ERROR_IDENTIFIER, 2}, // a constant, which names nothing
        {double(a), -7, PIM_ADD, CORE_ERROR_IDENTIFIER, 2},
        {double(a), 1e300, PIM_ADD, CORE_ERROR_IDENTIFIER, 2},
        {double(a), 1, 0x99, 6, 1}, // no operation
    };
    for (const auto &wrong : cases) {
        PimArith(wrong.first, wrong.second, b, wrong.word);
        test::expectError(wrong.number, wrong.subNumber);
        EXPECT_EQ(test::errorText().substr(0, 10), "PimArith: ");
        // Every row shares b as its destination, so a single refused call that wrote something
        // would show here.
        EXPECT_EQ(b.pixels(), (std::vector<Value>{3, 4}));
    }
    const test::Image bits(CORE_ONE_BIT, 2, 1);
    PimArith(a, 2, bits, PIM_DIV_CONST_SHIFTED);
    EXPECT_EQ(CoreGetError(nullptr), 50);
    // Follows right after a failed call: both sources are valid now, so the error 50 must be gone.
    PimArith(a, b, b, PIM_ADD);
    EXPECT_EQ(CoreGetError(nullptr), 0) << "a call starts with the error cleared";
}

TEST(Arithmetic, RefusesFloatsInLogicWhenNobodyChecks)
{
    const test::Image bytes(CORE_UNSIGNED_8, 1, 1, {5}), numbers(CORE_FLOAT_32, 1, 1, {6});
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    // The identifier of `bytes` takes the place of the constant in PIM_XOR_CONST, which doesn't
    // matter as the float source is refused.
    for (const std::uint32_t operation : {PIM_AND, PIM_NOR, PIM_XOR_CONST}) {
        PimArith(numbers, bytes, bytes, operation);
        test::expectError(44, 2);
    }
    // Turned on before the last check, which needs no call of PimArith.
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    EXPECT_EQ(bytes.pixels()[0], 5);
}

TEST(Arithmetic, DividesByZeroWhenNobodyChecks)
{
    const test::Image bytes(CORE_UNSIGNED_8, 1, 1, {5}), numbers(CORE_FLOAT_32, 1, 1, {5});
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    // With checks on this is error 6. Without them the quotient is -1, which an unsigned byte
    // holds as 255 and a float as it is.
    PimArith(bytes, 0, bytes, PIM_DIV_CONST);
    PimArith(numbers, 0, numbers, PIM_DIV_CONST);
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    EXPECT_EQ(bytes.pixels()[0], 255);
    EXPECT_EQ(numbers.pixels()[0], -1);
}

} // namespace
