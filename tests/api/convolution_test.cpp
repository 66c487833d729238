// PimConvolve and PimTranslate: every pixel against a plain sum over the neighbourhood.
#include "support/error.h"
#include "support/neighbourhood_check.h"
#include "support/tiers.h"

#include "core/system.h"
#include "core/test_controls.h"
#include "layers/record_server.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <numeric>
#include <optional>
#include <thread>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Compares the low byte of a type word with 32. The callers settle the float case before they act
// on the answer, so it only decides how integers are rounded and wrapped.
bool isWide(std::uint32_t type) { return (type & 0xFF) == 32; }
// Rounds to float precision and widens again, so that expected values carry the same rounding
// error as single-precision results.
Value single(Value value) { return static_cast<float>(value); }

// A kernel together with its settings and the rule for its results. Tests fill it as an aggregate,
// so the order of the members is the order of the values in each brace list; members left out keep
// their defaults.
struct Kernel {
    std::uint32_t type;
    std::int32_t sizeX, sizeY;
    std::vector<Value> weights;
    // Without a given centre, even sizes take the element left of or above the middle: a size of 4
    // gives 1, a size of 5 gives 2. The sizes must be declared before these members, because the
    // initialisers read them.
    std::int32_t centreX = (sizeX - 1) / 2, centreY = (sizeY - 1) / 2;
    std::int32_t factor = 1;
    bool absolute = false, saturate = false;
    std::int32_t overscan = CORE_OVERSCAN_NEAREST, overscanValue = 0;
    bool longSums = false; // beyond 32 bits: quotients are rounded toward zero, whatever the factor

    // What a pixel must hold.
    Value result(std::uint32_t source, std::uint32_t destination,
                 const std::function<Value(std::int32_t, std::int32_t)> &pixel) const
    {
        // The weights lie row by row and aren't mirrored: element (0, 0) goes with the pixel
        // centreX to the left of and centreY above the current one.
        Value sum = 0;
        for (std::int32_t y = 0; y < sizeY; ++y)
            for (std::int32_t x = 0; x < sizeX; ++x)
                sum += weights[static_cast<std::size_t>(y * sizeX + x)] * pixel(x - centreX, y - centreY);
        // A single float among source, destination and kernel makes the whole calculation real,
        // and then the quotient keeps its fraction.
        const bool real = test::isFloat(source) || test::isFloat(destination) || test::isFloat(type);
        const bool wide = isWide(source) || isWide(destination) || isWide(type) || longSums;
        // A factor of 0 is defined to give 0 for each pixel, so it must be caught before the
        // division.
        Value quotient = factor == 0 ? 0 : sum / factor;
        // Integer quotients are rounded in two ways. A positive power of two rounds down, as a
        // shift does: -5 / 4 gives -2. Other factors, 32-bit types and long sums round toward
        // zero: -5 / 3 gives -1, and -5 / 4 gives -1 with a 32-bit type. Testing factor > 0 first
        // also keeps factor - 1 from overflowing for the most negative factor.
        if (real)
            quotient = single(quotient);
        else
            quotient =
                factor > 0 && (factor & (factor - 1)) == 0 && !wide ? std::floor(quotient) : std::trunc(quotient);
        // The magnitude comes after the rounding, and the order shows: -5 / 4 rounds down to -2
        // and becomes 2, while |-5| / 4 would give 1.
        if (absolute)
            quotient = std::fabs(quotient);
        // Matters for real quotients only, since the others are whole by now. A 1-bit pixel gets
        // the whole part, so 0.5 counts as 0.
        if (destination == CORE_ONE_BIT)
            quotient = std::trunc(quotient);
        // Wrapping or clamping is the last step, after division and magnitude, so a large sum that
        // a factor brings back into range isn't cut.
        return saturate ? test::clampTo(destination, quotient) : test::wrapTo(destination, quotient);
    }

    // Builds the kernel buffer that the members describe, runs PimConvolve on it and has
    // test::check compare the pixels with result(). The buffer and the expectation come from the
    // same members, so a setting added to one must be added to the other.
    void check(std::uint32_t source, std::uint32_t destination, std::int32_t width, std::int32_t height) const
    {
        const Image buffer(type, sizeX, sizeY, weights, CORE_KERNEL);
        // Each setting is written, even where it equals the default, so the test doesn't depend on
        // what a new kernel buffer starts with.
        const std::int32_t settings[][2] = {{CORE_KERNEL_FACTOR, factor},
                                            {CORE_KERNEL_ABSOLUTE, absolute ? CORE_ON : CORE_OFF},
                                            {CORE_KERNEL_SATURATION, saturate ? CORE_ON : CORE_OFF},
                                            {CORE_KERNEL_OVERSCAN, overscan},
                                            {CORE_KERNEL_OVERSCAN_VALUE, overscanValue},
                                            {CORE_KERNEL_CENTRE_X, centreX},
                                            {CORE_KERNEL_CENTRE_Y, centreY}};
        for (const auto &[setting, value] : settings)
            CoreBufControlNeighborhood(buffer, static_cast<std::uint32_t>(setting), value);
        // The name goes into the report of test::check; with random weights and settings it tells
        // which combination failed.
        std::string name = std::to_string(sizeX) + " x " + std::to_string(sizeY) + " around " +
                           std::to_string(centreX) + ", " + std::to_string(centreY) + ", " + test::nameOf(type) +
                           ", / " + std::to_string(factor);
        name += saturate ? ", saturated" : "";
        name += absolute ? ", absolute" : "";
        // The four numbers in braces say how far the window reaches to the left, up, right and
        // down. A kernel of 5 x 7 around (4, 1) gives 4, 1, 0 and 5; each opposite pair adds up to
        // the size less one.
        test::check({name,
                     source,
                     destination,
                     {centreX, centreY, sizeX - 1 - centreX, sizeY - 1 - centreY},
                     overscan,
                     overscanValue,
                     [&](CoreIdentifier from, CoreIdentifier to) { PimConvolve(from, to, buffer); },
                     [&](const auto &pixel) { return result(source, destination, pixel); }},
                    width, height);
    }
};

// Both bounds are included: -5 to 9 are 15 values, so the remainder is 0 to 14 and -5 is added.
// The remainder is cast to signed first, because adding a negative bound to an unsigned number
// would wrap. The generator is passed by reference, so successive calls continue one sequence.
std::vector<Value> randomWeights(std::int32_t count, std::int32_t lowest, std::int32_t highest, std::mt19937 &random)
{
    std::vector<Value> weights;
    while (static_cast<std::int32_t>(weights.size()) < count)
        weights.push_back(static_cast<std::int32_t>(random() % static_cast<unsigned>(highest - lowest + 1)) + lowest);
    return weights;
}

TEST(Convolution, IsExactForEverySizeAndCentre)
{
    const test::Offering only(test::Portable); // others clamp results even where the kernel doesn't saturate
    // A fixed seed makes the same cases come up on each run, as the standard fixes the sequence of
    // mt19937. An extra draw anywhere in the loop changes the cases that follow.
    std::mt19937 random(2);
    // Goes through 1 to 8 one by one and then 12, 16 and so on up to 40. The second size is once
    // the same and once about half, so that oblong kernels occur as well.
    for (std::int32_t size = 1; size <= 40; size += size < 8 ? 1 : 4)
        for (const std::int32_t other : {size, size / 2 + 1}) {
            Kernel kernel{CORE_SIGNED_8, size, other, randomWeights(size * other, -5, 9, random)};
            // The centre may be any element, corners included, so the border can be as wide as
            // size - 1 on one side and absent on the other.
            kernel.centreX = static_cast<std::int32_t>(random() % static_cast<unsigned>(size));
            kernel.centreY = static_cast<std::int32_t>(random() % static_cast<unsigned>(other));
            kernel.factor = static_cast<std::int32_t>(1 + random() % 40);
            kernel.saturate = random() % 2 == 0;
            const std::int32_t odd = 31; // the last pixels of such rows have a way of their own, but not in place
            // An image of other + 2 rows has three rows whose window lies wholly inside
            // vertically; the rest depend on the overscan. The width is 31 for sizes up to 24 and
            // size + 7 beyond.
            kernel.check(CORE_UNSIGNED_8, CORE_UNSIGNED_8, std::max(size + 7, odd), other + 2);
            // A fatal failure inside a helper returns from that helper only. Without this test the
            // loops would go on and report the same fault for many further cases.
            if (HasFatalFailure())
                return;
        }
}

TEST(Convolution, IsExactForAllTypes)
{
    const test::Offering only(test::Portable);
    std::mt19937 random(3);
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t destination : test::AllTypes)
            for (const std::uint32_t type : test::AllTypes)
                for (const bool saturate : {false, true}) {
                    // The top bit of a type word marks signed numbers. Weights of unsigned kernels
                    // start at 0, as a negative one couldn't be stored and buffer and expectation
                    // would differ.
                    const bool negative = type >> 31 != 0;
                    Kernel kernel{type, 3, 2,
                                  randomWeights(6, negative ? -4 : 0, type == CORE_ONE_BIT ? 1 : 7, random)};
                    // A quarter is exact in binary, so the kernel buffer holds precisely the
                    // weight that result() uses, while the kernel is no longer one of whole
                    // numbers.
                    if (test::isFloat(type))
                        kernel.weights[1] += 0.25L;
                    // 4 is a power of two and 7 isn't, so both ways of rounding negative quotients
                    // occur.
                    kernel.factor = random() % 2 == 0 ? 4 : 7;
                    kernel.saturate = saturate;
                    kernel.check(source, destination, 19, 4);
                    if (HasFatalFailure())
                        return;
                }
}

TEST(Convolution, DividesAndTakesMagnitudes)
{
    const test::Offering only(test::Portable);
    std::mt19937 random(4);
    // The list has 0, powers of two and their neighbours, and negative factors. -4 is no power of
    // two for result() and rounds toward zero. The last value is written as a difference because
    // 2147483648 alone doesn't fit an int.
    for (const std::int32_t factor :
         {0,    1,    2,     3,     5,     6,       7,          8,  9,  25, 49, 100,
          1000, 4096, 16383, 32768, 65535, 1 << 30, 2147483647, -1, -2, -3, -4, -2147483647 - 1})
        for (const std::uint32_t source : {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_SIGNED_16, CORE_SIGNED_32})
            for (const std::int32_t greatest : {30, 3000}) {
                // With weights up to 30, sums of unsigned 8-bit pixels stay within 4 * 30 * 255 =
                // 30600 and fit 16 bits. With weights up to 3000 they can reach 3060000 and don't.
                Kernel kernel{CORE_SIGNED_16, 2, 2, randomWeights(4, -greatest, greatest, random)};
                kernel.factor = factor;
                kernel.absolute = random() % 2 == 0;
                kernel.saturate = random() % 2 == 0;
                kernel.check(source, CORE_SIGNED_16, 40, 3);
                if (HasFatalFailure())
                    return;
            }
}

// Products with fractions stand for divisions: the quotients of large sums must be right, too.
TEST(Convolution, DividesEveryPixelExactly)
{
    // 256 x 256 pixels hold each 16-bit number exactly once, so each possible dividend of a
    // coefficient is tried.
    std::vector<Value> pixels(65536);
    std::iota(pixels.begin(), pixels.end(), Value{0});
    const Image source(CORE_UNSIGNED_16, 256, 256, pixels), result(CORE_SIGNED_32, 256, 256);
    for (const std::int32_t coefficient : {-64, 64, 127, 255, -32767}) // the sums take 22, 23, 24 and 31 bits
        for (const std::int32_t factor : {2, 3, 61, 4099}) {
            // A single element makes the sum the plain product of coefficient and pixel. The
            // products fit the signed 32-bit destination, so neither clamping nor wrapping can
            // hide a wrong quotient.
            const Image kernel(CORE_SIGNED_16, 1, 1, {Value(coefficient)}, CORE_KERNEL);
            CoreBufControlNeighborhood(kernel, CORE_KERNEL_FACTOR, factor);
            PimConvolve(source, result, kernel);
            std::vector<Value> quotients;
            // The 32-bit destination makes even a factor of 2 round toward zero: -32767 * 1 / 2 is
            // -16383.5 and gives -16383. The product is computed as a Value, so it can't overflow
            // an int.
            for (const Value pixel : pixels)
                quotients.push_back(std::trunc(coefficient * pixel / factor));
            EXPECT_EQ(result.pixels(), quotients) << coefficient << " / " << factor;
        }
}

// Sums at and beyond the limits of 16 and 32 bits, and the magnitude of the most negative ones.
TEST(Convolution, HoldsLargeSums)
{
    const test::Offering only(test::Portable);
    // Neighbouring cases lie on either side of a limit. With pixels up to 255, {127, 1, -127, -1}
    // reaches 128 * 255 = 32640 and fits 16 bits, while {127, 2, -127, -2} reaches 129 * 255 =
    // 32895 and doesn't. With pixels up to 65535, {32767, 1, 0, 0} reaches 2147450880, just below
    // 2^31.
    const struct {
        std::uint32_t source, kernel;
        std::vector<Value> weights;
        bool isLong = false;
    } cases[] = {
        {CORE_UNSIGNED_8, CORE_SIGNED_16, {-1, 128, -1, 0}},
        {CORE_UNSIGNED_8, CORE_SIGNED_16, {127, 2, -127, -2}},
        {CORE_UNSIGNED_8, CORE_SIGNED_16, {127, 1, -127, -1}},
        {CORE_UNSIGNED_8, CORE_SIGNED_16, {258, -1, 3, 20000}},
        {CORE_SIGNED_8, CORE_SIGNED_16, {-128, -128, 0, 0}},       // reaches 32768
        {CORE_SIGNED_8, CORE_UNSIGNED_16, {32768, 1, 0, 0}, true}, // no signed coefficient
        {CORE_UNSIGNED_16, CORE_UNSIGNED_16, {32767, 1, 0, 0}},
        {CORE_UNSIGNED_16, CORE_UNSIGNED_16, {65535, 65535, 65535, 65535}, true},
        {CORE_SIGNED_16, CORE_SIGNED_16, {32767, 32767, 1, 1}}, // reaches -2^31
        {CORE_SIGNED_16, CORE_SIGNED_16, {-32768, 32767, 32767, -32768}, true},
        {CORE_SIGNED_32, CORE_SIGNED_32, {1048576, -1048575, 3, 0}},
        {CORE_UNSIGNED_32, CORE_UNSIGNED_32, {1048576, 1, 1, 1}},
    };
    for (const auto &[source, type, weights, isLong] : cases)
        for (const std::uint32_t destination :
             {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_SIGNED_16, CORE_SIGNED_32})
            for (const std::int32_t factor : {1, 49, 32768})
                for (const bool saturate : {false, true}) {
                    Kernel kernel{type, 2, 2, weights};
                    kernel.factor = factor;
                    // Magnitude and saturation go together here, so the magnitude of -2^31, which
                    // is one more than a signed 32-bit number holds, must come out clamped to
                    // 2147483647 instead of turning negative again.
                    kernel.absolute = kernel.saturate = saturate;
                    // Shows in the factors 1 and 32768, the powers of two: with long sums their
                    // negative quotients round toward zero even if no 32-bit type takes part.
                    kernel.longSums = isLong;
                    kernel.check(source, destination, 60, 3);
                    if (HasFatalFailure())
                        return;
                }
}

TEST(Convolution, TreatsTheBorderByTheOverscanMode)
{
    std::mt19937 random(5);
    for (const std::int32_t overscan : {CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_CONSTANT, CORE_OVERSCAN_NONE})
        for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_16, CORE_FLOAT_32}) {
            // The centre (4, 1) lies in the last column and near the top, so the window reaches 4
            // pixels to the left, 1 up, none to the right and 5 down; sides that were mixed up
            // would show. Saturation is on, so the outcome doesn't depend on whether a tier clamps
            // by itself.
            Kernel kernel{CORE_SIGNED_8, 5, 7, randomWeights(35, -5, 9, random), 4, 1, 10, false, true, overscan, 77};
            // Only the float images are computed in strips, so borders within a strip and across
            // strips are both tried.
            pelx::test::cutIntoStrips(type == CORE_FLOAT_32 ? 9 : 0);
            // The smallest image is as large as the kernel: one single pixel has its whole window
            // inside, and with CORE_OVERSCAN_NONE it is the only one with a result.
            for (const std::int32_t width : {5, 6, 30})
                for (const std::int32_t height : {7, 30})
                    kernel.check(type, type, width, height);
            // Put back before the early return below, as otherwise a failure would leave the
            // setting on for the tests that follow.
            pelx::test::cutIntoStrips(0);
            if (HasFatalFailure())
                return;
        }
}

// The weight in row y and column x is column[y] * row[x], stored row by row: {1, 2} and {3, 4}
// give 3, 4, 6, 8. Such a kernel can be applied as one pass across and one down with the same
// sums. Kernels made from it must have row.size() as sizeX and column.size() as sizeY.
std::vector<Value> product(const std::vector<Value> &column, const std::vector<Value> &row)
{
    std::vector<Value> weights;
    for (const Value down : column)
        for (const Value across : row)
            weights.push_back(down * across);
    return weights;
}

TEST(Convolution, OfLargeImagesIsTheSameInOneAndTwoPasses)
{
    std::mt19937 random(6);
    // The sums take 16 and 32 bits.
    const std::vector<Value> ones(7, 1), mixed{-3, 0, 2, 5, -1, 1, 4}, large{100, 200, 50, 3, 0, 0, 12};
    // The local name single hides the function of that name for the rest of the test.
    const std::vector<Value> single{0, 0, 1, 0}, pair{1, 1, 0, 1}, difference{-1, 0, 1, 0};
    const std::vector<Value> factors[][2] = {{ones, single}, {mixed, difference}, {ones, pair}, {large, pair}};
    for (const auto &[column, row] : factors)
        for (const std::uint32_t source : {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_FLOAT_32})
            for (const std::uint32_t destination : {CORE_SIGNED_16, CORE_FLOAT_32}) {
                // The values after the weights are the centre (2, 5), a factor of 49, no magnitude
                // and saturation.
                Kernel kernel{CORE_SIGNED_16, 4, 7, product(column, row), 2, 5, 49, false, true};
                kernel.check(source, destination, 260, 64);
                // In rows of 4 these are the elements (0, 4), (1, 4) and (3, 5). With the first
                // pair of factors, row 4 turns from 0, 0, 1, 0 into 1, 1, 1, 0 and is no longer a
                // multiple of the others, so the same image must now be right without separate
                // passes.
                for (const std::size_t place : {16, 17, 23}) // now it is no product
                    ++kernel.weights[place];
                kernel.check(source, destination, 260, 64);
                if (HasFatalFailure())
                    return;
            }
}

// Equal coefficients beside or below each other have a way of their own, and so have sums that no integer holds.
TEST(Convolution, OfSeparableKernelsIsExactForAllTypes)
{
    // The shapes differ in where equal coefficients stand: runs of various lengths, runs after
    // zeros or after another value, runs with a gap, and none. large with binomial adds up to
    // 125536 * 1024, which even 8-bit pixels carry beyond 32 bits.
    const std::vector<Value> single{1}, ones(9, 1), many(31, 1), threes(6, -3), right{0, 0, 1, 1, 1, 1},
        binomial{1, 10, 45, 120, 210, 252, 210, 120, 45, 10, 1}, gaps{0, 1, 1, 0, 1, 1},
        large{0, 30000, 65535, 30000, 1}, hundreds(20, 129), pair{1, 1}, first{5, 1, 1, 1, 1, 1};
    const std::vector<Value> factors[][2] = {
        {ones, ones},     {threes, right},  {binomial, binomial}, {binomial, many},  {binomial, gaps},
        {threes, single}, {single, many},   {gaps, ones},         {right, binomial}, {large, binomial},
        {right, right},   {hundreds, pair}, {hundreds, single},   {first, ones}};
    for (const auto &[column, row] : factors)
        for (const std::uint32_t source : test::AllTypes) {
            const auto sizeX = static_cast<std::int32_t>(row.size()), sizeY = static_cast<std::int32_t>(column.size());
            // The centre lies in the bottom row, so the window reaches sizeY - 1 rows up and none
            // down, and a third of the way along the row.
            const Kernel kernel{CORE_SIGNED_32, sizeX, sizeY, product(column, row), sizeX / 3, sizeY - 1, 100};
            // At the first width just one column has its whole window inside, so the rest of each
            // row depends on the overscan.
            for (const std::int32_t width : {sizeX, sizeX + 20})
                kernel.check(source, CORE_FLOAT_32, width, 25);
            if (HasFatalFailure())
                return;
        }
}

// Only a part of such long rows is computed at once.
TEST(Convolution, OfWideImagesHasNoSeams)
{
    // Two pixels more than a multiple of 512, so that a very short piece is left at the end of
    // each row.
    constexpr std::int32_t width = 39 * 512 + 2, height = 50;
    // The factors keep each result within 8 bits: 49 * 255 / 64 is 195, the doubled first row
    // gives 56 * 255 / 64 = 223, and 3303 * 255 / 4096 is 205. Clamping and wrapping therefore
    // can't differ between tiers. The kernel of 1101 columns spans more than two stretches of 512
    // pixels.
    const struct {
        std::uint32_t type;
        std::int32_t sizeX, sizeY;
        Value first; // the coefficients of the first row; equal rows have a way of their own
        std::int32_t factor;
    } cases[] = {{CORE_UNSIGNED_8, 7, 7, 1, 64},
                 {CORE_UNSIGNED_16, 7, 7, 2, 64},
                 {CORE_FLOAT_32, 7, 7, 1, 64},
                 {CORE_FLOAT_32, 7, 7, 2, 64},
                 {CORE_UNSIGNED_8, 1101, 3, 1, 4096}};
    for (const auto &[type, sizeX, sizeY, first, factor] : cases) {
        // The noise is made in 8 bits and then put into images of the other types, so that these
        // hold the same small numbers and the limits above apply to them too.
        const Image noise(CORE_UNSIGNED_8, width, height);
        noise.putNoise(7);
        const Picture before = noise.get();
        std::vector<Value> weights(static_cast<std::size_t>(sizeX * sizeY), 1);
        std::fill_n(weights.begin(), sizeX, first);
        const Image image(type, width, height), kernel(CORE_UNSIGNED_8, sizeX, sizeY, weights, CORE_KERNEL);
        image.put(before);
        CoreBufControlNeighborhood(kernel, CORE_KERNEL_FACTOR, factor);
        // Source and destination are the same image, so the expected sums must come from the copy
        // taken before the call.
        PimConvolve(image, image, kernel);
        const Picture result = image.get();
        // Visits 0, 1, 511, 512, 513, 1023 and so on: the pixels next to each multiple of 512,
        // where a seam would show, and with them the last column of the row.
        for (std::int32_t x = 0; x < width; x += x % 512 == 0 || x % 512 == 511 ? 1 : 510)
            for (std::int32_t y = 0; y < height; ++y) {
                Value sum = 0;
                // k % sizeX is the column and k / sizeX the row of an element. Clamping the place
                // repeats the edge pixels, which the default overscan must do as well, since the
                // test sets none. The sizes are odd, so size / 2 equals the default centre.
                for (std::int32_t k = 0; k < sizeX * sizeY; ++k)
                    sum += weights[static_cast<std::size_t>(k)] *
                           before.at(std::clamp(x + k % sizeX - sizeX / 2, 0, width - 1),
                                     std::clamp(y + k / sizeX - sizeY / 2, 0, height - 1));
                ASSERT_EQ(result.at(x, y), test::isFloat(type) ? sum / factor : std::floor(sum / factor))
                    << test::nameOf(type) << " by " << sizeX << " x " << sizeY << " at " << x << ", " << y;
            }
    }
}

// The SIMD tiers clamp results even where the kernel doesn't ask for it. Which images they take depends on types,
// width, kernel size and the greatest sum.
TEST(Convolution, ClampsOrWrapsByTheProcessorTier)
{
    // The cases come close to each limit of the choice. For 3 x 3 elements of 14 the greatest sum
    // is 255 * 14 * 9 = 32130 and fits 16 bits; with 15 it is 34425 and doesn't. Widths are paired
    // likewise: 9 pixels clamp and 8 don't for size 3, while size 6 needs 10.
    const struct {
        std::uint32_t type, kernelType;
        std::int32_t width, size;
        Value weight;
        bool clamps;
    } cases[] = {
        {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 9, 3, 14, true},      {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 8, 3, 14, false},
        {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 9, 3, 15, false}, // sums above 32767
        {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 5, 2, 30, true},      {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 4, 2, 30, false},
        {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 9, 5, 5, true},       {CORE_UNSIGNED_8, CORE_UNSIGNED_16, 9, 5, 5, false},
        {CORE_UNSIGNED_8, CORE_UNSIGNED_16, 9, 4, 99, true}, // 32-bit sums
        {CORE_UNSIGNED_8, CORE_UNSIGNED_16, 9, 4, 40000, false}, {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 9, 6, 5, false},
        {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 10, 6, 5, true},      {CORE_SIGNED_16, CORE_SIGNED_8, 30, 4, 5, true},
        {CORE_SIGNED_16, CORE_SIGNED_8, 30, 3, 5, false},        {CORE_UNSIGNED_16, CORE_UNSIGNED_8, 30, 4, 5, false},
        {CORE_SIGNED_32, CORE_SIGNED_8, 30, 4, 5, false},        {CORE_UNSIGNED_8, CORE_UNSIGNED_8, 8, 5, 5, false},
    };
    for (const auto &[type, kernelType, width, size, weight, clamps] : cases) {
        const Image kernel(kernelType, size, size, std::vector<Value>(static_cast<std::size_t>(size * size), weight),
                           CORE_KERNEL);
        // Clamping a number beyond the range of each type listed gives the greatest pixel that the
        // type holds. The image is filled with it, so each window, even at the border, has the
        // same sum and the first pixel speaks for the rest.
        const Value greatest = test::clampTo(type, 1e10L), sum = greatest * weight * size * size;
        const Image image(type, width, size, std::vector<Value>(static_cast<std::size_t>(size * width), greatest));
        PimConvolve(image, image, kernel);
        // For 14 at a width of 8, the sum 32130 wraps to its low 8 bits, 130, while a clamped one
        // is 255.
        EXPECT_EQ(image.pixels()[0], clamps ? greatest : test::wrapTo(type, sum))
            << test::nameOf(type) << " by " << test::nameOf(kernelType) << ", " << width << " wide, " << size << " x "
            << size << " of " << weight;
    }
}

// Pixels that keep to a narrow range let a SIMD tier take 16-bit images, too.
TEST(Convolution, ClampsOrWrapsByTheRangeOfTheSource)
{
    // In the first cases 4095 * 2 * 16 = 131040 either wraps to 65504 or clamps to 65535,
    // depending on the highest value. In the last two, 15 weights of 4400 under pixels of 32767
    // reach 2162622000, above 2^31, and 15 of 4300 reach 2113471500, below it. Counting the lowest
    // value of 1000 under -30000 would bring the former below 2^31, too.
    const struct {
        Value pixel, weight;
        double highest;
        Value expected;
        double lowest = 0;
        Value last = weight; // coefficient
    } cases[] = {
        {4095, 2, 65535, 131040 - 65536},
        {4095, 2, 32768, 131040 - 65536},
        {4095, 2, 32767, 65535},
        {4095, 2, 4095, 65535},
        {60000, 30000, 4095, 65535}, // a pixel beyond its range overflows no sum
        // Sums reach 32 bits where the pixel under the negative coefficient may be 0. It may, whatever the range says.
        {1000, 4400, 32767, 36000000 % 65536, 1000, -30000},
        {1000, 4300, 32767, 65535, 1000, -30000},
    };
    for (const auto &test : cases) {
        // Fifteen equal weights and a last one, which is the same unless the case names another:
        // 1000 * (15 * 4400 - 30000) gives the 36000000 of the table.
        std::vector<Value> weights(16, test.weight);
        weights.back() = test.last;
        // Signed only where the last coefficient is negative, so the other cases can hold weights
        // of up to 65535.
        const Image kernel(test.last < 0 ? CORE_SIGNED_16 : CORE_UNSIGNED_16, 4, 4, weights, CORE_KERNEL);
        const Image image(CORE_UNSIGNED_16, 30, 4, std::vector<Value>(120, test.pixel));
        CoreBufControl(image, CORE_LOWEST, test.lowest);
        CoreBufControl(image, CORE_HIGHEST, test.highest);
        PimConvolve(image, image, kernel);
        EXPECT_EQ(image.pixels()[0], test.expected) << test.pixel << ", up to " << test.highest;
    }
}

// A missing pixel shows wherever it lies under a coefficient; in kernels of 3 x 3 and 5 x 5 elements under a zero, too.
TEST(Convolution, KeepsMissingPixelsInTheirWindows)
{
    constexpr std::int32_t side = 30, missing = 12;
    for (const std::int32_t size : {2, 3, 4, 5, 7})
        for (const Value others : {0, 2})
            for (const std::int32_t factor : {1, 0}) {
                // All pixels are 3 but one, which is NaN and stands for the missing one. The first
                // weight is 2 whatever the others are, so with others of 0 the kernel has a single
                // element that counts.
                std::vector<Value> weights(static_cast<std::size_t>(size * size), others), pixels(side * side, 3);
                weights.front() = 2;
                pixels[missing * side + missing] = NAN;
                const Image kernel(CORE_SIGNED_8, size, size, weights, CORE_KERNEL);
                // With the centre at (0, 0) the window reaches only right and down, so the missing
                // pixel spoils results to the left of and above itself.
                CoreBufControlNeighborhood(kernel, CORE_KERNEL_CENTRE_X, 0);
                CoreBufControlNeighborhood(kernel, CORE_KERNEL_CENTRE_Y, 0);
                CoreBufControlNeighborhood(kernel, CORE_KERNEL_FACTOR, factor);
                const Image image(CORE_FLOAT_32, side, side, pixels);
                PimConvolve(image, image, kernel);
                const Picture result = image.get();
                // The number of columns and rows that turn missing, counted back from the missing
                // pixel. Size 7 with weights of 2 spoils 6 to 12. Size 4 with zeros spoils only
                // 12, while size 5 spoils 8 to 12 even with zeros. With a factor of 0 no pixel
                // turns missing.
                const std::int32_t reach = factor == 0 ? 0 : others != 0 || size == 3 || size == 5 ? size : 1;
                const auto reaches = [=](std::int32_t from) { return from <= missing && from > missing - reach; };
                // The factor is 1 or 0, so multiplying by it stands for the division and also
                // gives the 0 of a zero factor. For size 7 with weights of 2 the sum is 3 * 98 =
                // 294.
                const Value sum = factor * 3 * (others == 0 ? 2 : 2 * size * size);
                // The comparison goes through test::same because NaN isn't equal to itself.
                for (std::int32_t y = 0; y < side; ++y)
                    for (std::int32_t x = 0; x < side; ++x)
                        ASSERT_PRED2(test::same, result.at(x, y), reaches(x) && reaches(y) ? NAN : sum)
                            << size << " x " << size << " / " << factor << " at " << x << ", " << y;
            }
}

// --- Predefined filters ---

using Pixel = std::function<Value(std::int32_t, std::int32_t)>;

// A predefined filter of 3 x 3 elements with the steps that follow its sum. Unlike a Kernel it has
// no factor or saturation setting: integer results are clamped at the end.
struct Filter {
    const char *name;
    std::uint32_t word;
    std::array<int, 9> weights, others = {}; // the gradient has two sums
    enum { Plain, Smooth, Absolute, Gradient } result = Plain;
    bool roundsRows = false; // with floats, the sum of each row is rounded to single precision first

    // What a pixel must hold.
    Value expected(std::uint32_t source, std::uint32_t destination, const Pixel &pixel) const
    {
        const bool real = test::isFloat(source) || test::isFloat(destination);
        const bool wide = !real && (isWide(source) || isWide(destination));
        // With 32-bit integers, sums are kept in 32 signed bits and wrap there; narrower ones
        // can't come near that limit.
        const auto wrapped = [&](Value value) { return wide ? test::wrapTo(CORE_SIGNED_32, value) : value; };
        // k counts the nine elements row by row: k = 5 is the pixel at (1, 0), right of the
        // centre. In real calculations each pixel is rounded to single precision before it is
        // multiplied.
        const auto sumOf = [&](const std::array<int, 9> &factors) {
            Value sum = 0;
            for (int k = 0; k < 9; ++k)
                sum += factors[static_cast<std::size_t>(k)] *
                       (real ? single(pixel(k % 3 - 1, k / 3 - 1)) : pixel(k % 3 - 1, k / 3 - 1));
            return wrapped(sum);
        };
        Value value = sumOf(weights);
        // Same sum in another order: all nine pixels are subtracted as three rounded row sums.
        // That takes the centre away once too often, so its weight is one higher: 8 becomes 9. The
        // result can differ from the first sum in the last bits, which an exact comparison would
        // notice.
        if (real && roundsRows) {
            value = (weights[4] + 1) * single(pixel(0, 0));
            for (const int y : {-1, 0, 1})
                value -= single(single(pixel(-1, y)) + single(pixel(0, y)) + single(pixel(1, y)));
        }
        // The weights add up to 16, so dividing by it keeps an even area as it is. A negative sum
        // of -5 gives -1 with narrow integers, which round down, and 0 with 32-bit ones, which
        // round toward zero.
        if (result == Smooth)
            value = real ? value / 16 : wide ? std::trunc(value / 16) : std::floor(value / 16);
        // The magnitude of -2^31 doesn't fit 32 signed bits and wraps to -2^31 again, which is why
        // it is wrapped once more.
        if (result == Absolute)
            value = wrapped(std::fabs(value));
        // Half the sum of the two magnitudes, each wrapped and their sum as well. Integers of any
        // width round down here: 3 and 4 give 3. The sum can turn negative by wrapping, so down
        // and toward zero aren't the same.
        if (result == Gradient) {
            value = wrapped(wrapped(std::fabs(value)) + wrapped(std::fabs(sumOf(others)))) / 2;
            value = real ? value : std::floor(value);
        }
        if (wide && isWide(destination))
            return test::clampTo(destination, value);
        // Real values are rounded to single precision before they are clamped, so an integer
        // destination gets what a float on its way would hold.
        return test::isFloat(destination) ? single(value) : test::clampTo(destination, real ? single(value) : value);
    }
};
// GoogleTest finds this by the type of its argument and prints the name of the filter in reports;
// without it the bytes of the struct would be shown.
void PrintTo(const Filter &filter, std::ostream *out) { *out << filter.name; }

class PredefinedFilter : public testing::TestWithParam<Filter> {};

TEST_P(PredefinedFilter, IsExactForAllTypes)
{
    const Filter &filter = GetParam();
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t destination : test::AllTypes)
            for (const std::uint32_t flags : {0u, PIM_INSIDE, PIM_ANY_BORDER}) {
                // Predefined filters are tried on pixels of 8 bits and more only; the expected
                // values aren't meant to describe 1-bit images.
                if (source == CORE_ONE_BIT || destination == CORE_ONE_BIT)
                    continue;
                // Both border flags are checked alike: pixels without a whole window are not
                // computed from repeated edges.
                const std::int32_t overscan = flags != 0 ? CORE_OVERSCAN_NONE : CORE_OVERSCAN_NEAREST;
                // The long rows are kept to the default border and equal types of source and
                // destination, which limits the running time. The width of 3 used for each case
                // has one column with a whole window.
                const bool large =
                    flags == 0 && source == destination && (source == CORE_UNSIGNED_8 || test::isFloat(source));
                for (const std::int32_t width : {3, large ? 2051 : 20})
                    test::check(
                        {filter.name,
                         source,
                         destination,
                         {1, 1, 1, 1},
                         overscan,
                         0,
                         [&](CoreIdentifier from, CoreIdentifier to) { PimConvolve(from, to, filter.word | flags); },
                         [&](const auto &pixel) { return filter.expected(source, destination, pixel); }},
                        width, 5);
                if (HasFatalFailure())
                    return;
            }
}

// The number added to PIM_GRADIENT returns as the middle coefficient, 64 or 255, in both sums. The
// last argument names the tests after the filters, so names must be unique and consist of letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    , PredefinedFilter,
    testing::Values(
        Filter{"smooth", PIM_SMOOTH, {1, 2, 1, 2, 4, 2, 1, 2, 1}, {}, Filter::Smooth},
        Filter{"laplacian_4", PIM_LAPLACIAN_4, {0, -1, 0, -1, 4, -1, 0, -1, 0}},
        Filter{"laplacian_8", PIM_LAPLACIAN_8, {-1, -1, -1, -1, 8, -1, -1, -1, -1}, {}, Filter::Plain, true},
        Filter{"sharpen_8", PIM_SHARPEN_8, {-1, -1, -1, -1, 9, -1, -1, -1, -1}, {}, Filter::Plain, true},
        Filter{"sharpen_4", PIM_SHARPEN_4, {0, -1, 0, -1, 5, -1, 0, -1, 0}},
        Filter{"horizontal_edge", PIM_HORIZONTAL_EDGE, {2, 2, 2, 0, 0, 0, -2, -2, -2}, {}, Filter::Absolute},
        Filter{"vertical_edge", PIM_VERTICAL_EDGE, {-2, 0, 2, -2, 0, 2, -2, 0, 2}, {}, Filter::Absolute},
        Filter{"sobel", PIM_SOBEL, {-1, 0, 1, -2, 0, 2, -1, 0, 1}, {1, 2, 1, 0, 0, 0, -1, -2, -1}, Filter::Gradient},
        Filter{
            "prewitt", PIM_PREWITT, {-1, 0, 1, -1, 0, 1, -1, 0, 1}, {1, 1, 1, 0, 0, 0, -1, -1, -1}, Filter::Gradient},
        Filter{"gradient_64",
               PIM_GRADIENT + 64,
               {-1, 0, 1, -64, 0, 64, -1, 0, 1},
               {1, 64, 1, 0, 0, 0, -1, -64, -1},
               Filter::Gradient},
        Filter{"gradient_255",
               PIM_GRADIENT + 255,
               {-1, 0, 1, -255, 0, 255, -1, 0, 1},
               {1, 255, 1, 0, 0, 0, -1, -255, -1},
               Filter::Gradient}),
    [](const auto &info) { return info.param.name; });

// --- Translation ---

// The source's pixel at a place between pixels; nothing where one of its neighbours is missing.
std::optional<Value> interpolate(const Picture &picture, Value x, Value y, std::uint32_t type)
{
    // Rounding down, not toward zero, keeps the fraction between 0 and 1 left of the image, too:
    // -0.25 gives the pixel -1 and a part of 0.75.
    const auto left = static_cast<std::int32_t>(std::floor(x)), top = static_cast<std::int32_t>(std::floor(y));
    const Value partX = x - left, partY = y - top;
    // A place exactly on a pixel needs no neighbour. In a row of 12 pixels, 11 is still inside
    // because right stays 11, while 11.5 needs pixel 12 and gives nothing.
    const std::int32_t right = left + (partX > 0), bottom = top + (partY > 0);
    if (left < 0 || top < 0 || right >= picture.width || bottom >= picture.height)
        return std::nullopt;
    // The nearer pixel weighs more: at 2.25, pixel 2 counts three quarters and pixel 3 one
    // quarter. The same is then done between the two rows.
    const Value upper = (1 - partX) * picture.at(left, top) + partX * picture.at(right, top);
    const Value lower = (1 - partX) * picture.at(left, bottom) + partX * picture.at(right, bottom);
    const Value value = (1 - partY) * upper + partY * lower;
    // 32-bit integers round toward zero and narrower ones down, which differs for negative values
    // only.
    return test::isFloat(type) ? single(value) : isWide(type) ? std::trunc(value) : std::floor(value);
}

TEST(Translation, MovesBySixteenthsOfAPixel)
{
    // Each distance is a multiple of 1/16, such as 2.0625 = 33/16, so none is rounded. With a view
    // 12 pixels wide, 11 leaves a single column of it in place and 12 and 40 none.
    constexpr double distances[] = {0, 3, -2, 0.5, -0.25, 2.0625, -3.4375, 11, 12, -10.5, 40};
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_16, CORE_UNSIGNED_32, CORE_FLOAT_32})
        for (const std::uint32_t mode : {PIM_DEFAULT, PIM_BILINEAR | PIM_INSIDE, PIM_BILINEAR | PIM_CLEAR_OUTSIDE})
            for (const double dx : distances)
                for (const double dy : distances)
                    for (const bool inPlace : {false, true}) {
                        // The source is a view: by default what lies around it moves in.
                        const Image parent(type, 20, 15), other(type, 17, 12);
                        parent.putNoise(7);
                        other.putNoise(7);
                        // The view starts at (4, 3) of its parent and has 12 x 9 pixels, so there
                        // are pixels on each side of it that can move in.
                        const Image source(parent, 4, 3, 12, 9);
                        const Image &destination = inPlace ? source : other;
                        // Both copies are taken before the call, because in place the translation
                        // overwrites the source.
                        const Picture around = parent.get(), view = source.get();
                        // Starts from what the destination holds, since pixels that nothing moves
                        // into must stay unless they are cleared.
                        Picture expected = destination.get();
                        for (std::int32_t y = 0; y < expected.height; ++y)
                            for (std::int32_t x = 0; x < expected.width; ++x) {
                                // A pixel comes from the place the distance before it, hence the
                                // minus. The default mode reads the parent, where the view's
                                // origin is (4, 3); the other modes find nothing outside the view.
                                const auto moved = mode == PIM_DEFAULT
                                                       ? interpolate(around, x - dx + 4, y - dy + 3, type)
                                                       : interpolate(view, x - dx, y - dy, type);
                                if (moved || (mode & PIM_CLEAR_OUTSIDE) != 0)
                                    expected.at(x, y) = moved.value_or(0);
                            }
                        PimTranslate(source, destination, dx, dy, mode);
                        ASSERT_EQ(CoreGetError(nullptr), 0);
                        ASSERT_EQ(destination.pixels(), expected.pixels)
                            << test::nameOf(type) << " by " << dx << ", " << dy << " in mode " << mode
                            << (inPlace ? ", in place" : "");
                    }
}

TEST(Translation, RoundsToTheNearestSixteenthAndClamps)
{
    // -50 and 300 don't fit the unsigned 8-bit destination and must become 0 and 255. Its own 1,
    // 2, 3, 4 show which pixels stay untouched.
    const Image source(CORE_SIGNED_16, 4, 1, {100, -50, 300, 20}), result(CORE_UNSIGNED_8, 4, 1, {1, 2, 3, 4});
    PimTranslate(source, result, 0.98, 0, PIM_DEFAULT); // as 1
    EXPECT_EQ(result.pixels(), (std::vector<Value>{1, 100, 0, 255}));
    // 1/32 lies exactly between 0 and 1/16 and goes to 0.
    PimTranslate(source, result, 1 / 32.0, 0, PIM_DEFAULT); // as 0: the first pixel moves, too
    EXPECT_EQ(result.pixels(), (std::vector<Value>{100, 0, 255, 20}));
    result.put({4, 1, {1, 2, 3, 4}});
    // 0.49 is 7.84 sixteenths and becomes 8. Halfway between the neighbours lie 25, 125 and 160,
    // and the first pixel has no left neighbour and stays.
    PimTranslate(source, result, 0.49, 0, PIM_DEFAULT); // as 0.5
    EXPECT_EQ(result.pixels(), (std::vector<Value>{1, 25, 125, 160}));
    // A distance that is no number is an error, while a huge one just moves the whole image away;
    // the destination stays the same in both cases.
    for (const double nowhere : {std::nan(""), -1e300, 1e300}) {
        PimTranslate(source, result, nowhere, 0, PIM_DEFAULT);
        test::expectError(std::isnan(nowhere) ? 45 : 0, std::isnan(nowhere) ? 9 : 0);
        EXPECT_EQ(result.pixels(), (std::vector<Value>{1, 25, 125, 160}));
    }
}

// --- Kernels, bands, errors, other systems ---

TEST(Translation, ClearsOnlyTheBandsThatTheSourceHas)
{
    const Image source(CORE_UNSIGNED_8, 3, 1, {1, 2, 3});
    const CoreIdentifier bands = CoreBufAllocColor(CORE_HOST_SYSTEM, 2, 3, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    // The 9 marks what the call leaves alone: the first band gets two cleared pixels and the 1,
    // the second has no counterpart in the source and keeps its 9s.
    CoreBufClear(bands, 9);
    PimTranslate(source, bands, 2, 0, PIM_BILINEAR | PIM_CLEAR_OUTSIDE);
    std::uint8_t pixels[6];
    CoreBufGet2d(bands, pixels);
    EXPECT_EQ(std::vector(pixels, pixels + 6), (std::vector<std::uint8_t>{0, 0, 1, 9, 9, 9}));
    CoreBufFree(bands);
}

TEST(Kernel, OfSeveralBandsHasOneForEachBandOfAnImage)
{
    const CoreIdentifier image = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 2, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    // Two kernel bands for three image bands: the last one serves the third band as well, so 5 and
    // 6 are multiplied by 20 and not by 10.
    const CoreIdentifier kernel = CoreBufAllocColor(CORE_HOST_SYSTEM, 2, 1, 1, CORE_UNSIGNED_8, CORE_KERNEL);
    const std::uint8_t pixels[6] = {1, 2, 3, 4, 5, 6}, weights[2] = {10, 20};
    CoreBufPut2d(image, pixels);
    CoreBufPut2d(kernel, weights);
    PimConvolve(image, image, kernel);
    std::uint8_t result[6];
    CoreBufGet2d(image, result);
    EXPECT_EQ(std::vector<int>(result, result + 6), (std::vector<int>{10, 20, 60, 80, 100, 120}));
    CoreBufFree(image);
    CoreBufFree(kernel);
}

TEST(Kernel, MayGetOtherSettingsWhileACallUsesIt)
{
    // Wherever the centre lies, the pixels of an even image stay as they are.
    const Image kernel(CORE_UNSIGNED_8, 5, 900, std::vector<Value>(4500, 1), CORE_KERNEL);
    const Image element(CORE_SIGNED_32, 3, 60, std::vector<Value>(180, 0), CORE_STRUCTURING_ELEMENT);
    // The factor equals the number of coefficients, so the sum 4500 * 7 gives 7 again for each
    // centre.
    CoreBufControlNeighborhood(kernel, CORE_KERNEL_FACTOR, 4500);
    std::atomic<bool> ready{false};
    std::thread other([&] {
        // Moves the centre between the first and the last row as fast as it can. A call that took
        // up a new centre halfway could read rows outside its borders or mix two results.
        for (std::int32_t round = 0; !ready; ++round)
            for (const Image *const changed : {&kernel, &element})
                CoreBufControlNeighborhood(*changed, CORE_KERNEL_CENTRE_Y, round % 2 * (changed->height - 1));
    });
    const Image image(CORE_UNSIGNED_8, 5, 900, std::vector<Value>(4500, 7)), result(CORE_UNSIGNED_8, 5, 900);
    // Only EXPECT is used in this loop. A fatal assertion would return while the thread still
    // runs, and destroying a joinable std::thread ends the program.
    for (int round = 0; round < 40; ++round) {
        PimConvolve(image, result, kernel);
        EXPECT_EQ(result.pixels(), image.pixels());
        PimMorphic(image, result, element, PIM_MORPHIC_DILATE, 1, PIM_GREY);
        EXPECT_EQ(result.pixels(), image.pixels());
        PimRank(image, result, element, 90, PIM_GREY);
        EXPECT_EQ(result.pixels(), image.pixels());
    }
    // Must come before join, which would otherwise wait forever for a loop that ends only by this
    // flag.
    ready = true;
    other.join();
}

TEST(Convolution, SaysWhatIsWrongAndLeavesTheDestination)
{
    const Image image(CORE_UNSIGNED_8, 6, 4, std::vector<Value>(24, 7)), narrow(CORE_UNSIGNED_8, 2, 4);
    const Image kernel(CORE_SIGNED_8, 5, 3, std::vector<Value>(15, 1), CORE_KERNEL);
    const Image offCentre(CORE_SIGNED_8, 3, 3, std::vector<Value>(9, 1), CORE_KERNEL);
    // Row 3 lies below the last row, 2, of the kernel. The first case expects PimConvolve to
    // report it.
    CoreBufControlNeighborhood(offCentre, CORE_KERNEL_CENTRE_Y, 3);
    // The second member is either the identifier of a buffer or a filter word, as PimConvolve
    // takes both in the same argument.
    const struct {
        CoreIdentifier source;
        std::uint32_t kernel;
        int number, subNumber;
    } cases[] = {
        {image, offCentre, 6, 1},
        {narrow, PIM_SMOOTH, 67, 3},
        {narrow, PIM_SOBEL | PIM_INSIDE, 67, 3},
        {narrow, kernel, 67, 3},
        {image, image, CORE_ERROR_KIND, 3},
        {image, 0, CORE_ERROR_IDENTIFIER, 3},
        {image, PIM_SHARPEN_8 + 10, CORE_ERROR_IDENTIFIER, 3}, // no filter has that word
        {image, PIM_FIRST_ORDER + 2, 87, 7},                   // no recursive filter has that operation
        {image, PIM_SECOND_ORDER + 15, 87, 9},
        {narrow, PIM_FIRST_ORDER + PIM_DX, 67, 3},
        {image, 0x91100000, 87, 7},
        {image, 0x92100000, 87, 8},
        {image, 0xA1100000, 87, 9},
        {image, 0xA2100000, 88, 1},
    };
    // The destination is the same image each time, so its 24 sevens show after each call that
    // nothing was written before the error was found.
    for (const auto &wrong : cases) {
        PimConvolve(wrong.source, image, wrong.kernel);
        test::expectError(wrong.number, wrong.subNumber);
        EXPECT_EQ(image.pixels(), std::vector<Value>(24, 7));
    }
    PimTranslate(image, image, 1, 1, PIM_BICUBIC);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    CoreBufControlNeighborhood(image, CORE_KERNEL_FACTOR, 2);
    EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_KIND);
    CoreBufControlNeighborhood(kernel, 1, 2);
    EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_ARGUMENT);
    // These settings take only particular constants, and 1 is none of them.
    for (const std::uint32_t setting : {CORE_KERNEL_ABSOLUTE, CORE_KERNEL_SATURATION, CORE_KERNEL_OVERSCAN,
                                        CORE_KERNEL_APPROXIMATION, CORE_KERNEL_KIND}) {
        CoreBufControlNeighborhood(kernel, setting, 1);
        test::expectError(CORE_ERROR_ARGUMENT, 13);
    }
}

TEST(Convolution, ThatFindsNoMemoryLeavesTheDestination)
{
    const Image source(CORE_FLOAT_32, 200, 100), result(CORE_FLOAT_32, 200, 100);
    source.putNoise(7);
    const Image kernel(CORE_UNSIGNED_8, 7, 7, std::vector<Value>(49, 1), CORE_KERNEL); // in doubles
    // The failure is set up for two different allocations in turn, so that giving up is tried at
    // an early and at a later point.
    for (int first = 0; first < 2; ++first) {
        pelx::test::failAllocations(first, 1);
        PimConvolve(source, result, kernel);
        EXPECT_EQ(CoreGetError(nullptr), 8);
        EXPECT_EQ(result.pixels(), std::vector<Value>(20000, 0));
    }
    // Reached even after a failed comparison, since EXPECT goes on; later tests then allocate as
    // usual.
    pelx::test::failAllocations(0, 0);
}

// A 1-bit image has nothing but 0 and 1 around it, too; clamped results are 1 from 1 on.
TEST(Convolution, OfOneBitImagesKeepsToTheirNumbers)
{
    const Image source(CORE_ONE_BIT, 3, 1), sums(CORE_UNSIGNED_8, 3, 1), bits(CORE_ONE_BIT, 3, 1);
    const Image ones(CORE_UNSIGNED_8, 3, 1, {1, 1, 1}, CORE_KERNEL), less(CORE_SIGNED_8, 1, 1, {-5}, CORE_KERNEL);
    CoreBufControlNeighborhood(ones, CORE_KERNEL_OVERSCAN, CORE_OVERSCAN_CONSTANT);
    CoreBufControlNeighborhood(ones, CORE_KERNEL_OVERSCAN_VALUE, 100);
    PimConvolve(source, sums, ones);
    // The 100 set for the surroundings counts as 1 around a 1-bit image, so the outer pixels sum
    // to 1 and the middle one, which sees only the zeros of the image, to 0.
    EXPECT_EQ(sums.pixels(), (std::vector<Value>{1, 0, 1}));
    CoreBufClear(source, 1);
    // Without saturation the lowest bit of -5 remains, which is 1; with saturation, below, the
    // negative sum becomes 0.
    PimConvolve(source, bits, less);
    EXPECT_EQ(bits.pixels(), std::vector<Value>(3, 1));
    CoreBufControlNeighborhood(less, CORE_KERNEL_SATURATION, CORE_ON);
    PimConvolve(source, bits, less);
    EXPECT_EQ(bits.pixels(), std::vector<Value>(3, 0));

    // 4 * 1073741824 is 2^32, whose low 32 bits are 0, so a result taken from these bits would be
    // 0 where 1 is expected.
    const Image large(CORE_UNSIGNED_32, 3, 1, {1073741824, 0, 2147483648}); // 4 times as much has no low bits
    const Image four(CORE_SIGNED_8, 1, 1, {4}, CORE_KERNEL);
    PimConvolve(large, bits, four);
    EXPECT_EQ(bits.pixels(), (std::vector<Value>{1, 0, 1}));
}

TEST(Convolution, RunsOnAnotherSystem)
{
    int received = 0;
    // The handler counts the records that reach the second system and then serves them, so the
    // test can tell that calls went there and not to the host.
    const pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        ++received;
        pelx::pim::ServeKernelRecord(record);
    });
    const Image source(CORE_UNSIGNED_8, 30, 20), here(CORE_SIGNED_16, 30, 20);
    const Image there(test::OnSystem{system.identifier}, CORE_SIGNED_16, 30, 20);
    source.putNoise(7);
    std::mt19937 random(8);
    const Image kernel(CORE_SIGNED_8, 4, 5, randomWeights(20, -9, 9, random), CORE_KERNEL);
    CoreBufControlNeighborhood(kernel, CORE_KERNEL_FACTOR, 3);
    // The kernel is converted explicitly because the elements of such a list must have one common
    // type.
    for (const std::uint32_t word : {std::uint32_t{kernel}, PIM_SMOOTH, PIM_SOBEL}) {
        PimConvolve(source, here, word);
        PimConvolve(source, there, word);
        EXPECT_EQ(there.pixels(), here.pixels()) << word;
    }
    PimTranslate(source, here, 2.5, -1.25, PIM_DEFAULT);
    PimTranslate(source, there, 2.5, -1.25, PIM_DEFAULT);
    EXPECT_EQ(there.pixels(), here.pixels());
    // Three convolutions and one translation, with one record each. Calls between host images add
    // none.
    EXPECT_EQ(received, 4);

    // 1-bit images are 1-bit images there, too: quotients by a power of two are rounded down.
    const Image bits(CORE_ONE_BIT, 10, 5, std::vector<Value>(50, 1)), quotientsHere(CORE_SIGNED_16, 10, 5);
    const Image quotientsThere(test::OnSystem{system.identifier}, CORE_SIGNED_16, 10, 5);
    // Nine coefficients of -1 over ones give -9, and -9 / 4 = -2.25 is -3 when rounded down. Had
    // the image been passed on as a wider type, the quotient could have come out as -2.
    const Image quarter(CORE_SIGNED_8, 3, 3, std::vector<Value>(9, -1), CORE_KERNEL);
    CoreBufControlNeighborhood(quarter, CORE_KERNEL_FACTOR, 4);
    PimConvolve(bits, quotientsHere, quarter);
    PimConvolve(bits, quotientsThere, quarter);
    EXPECT_EQ(quotientsHere.pixels(), std::vector<Value>(50, -3));
    EXPECT_EQ(quotientsThere.pixels(), quotientsHere.pixels());

    // The tier goes by the width of the images, not by that of the piece inside their border.
    const Image white(CORE_UNSIGNED_8, 10, 5), sumsHere(CORE_UNSIGNED_8, 10, 5);
    const Image sumsThere(test::OnSystem{system.identifier}, CORE_UNSIGNED_8, 10, 5);
    const Image ones(CORE_UNSIGNED_8, 3, 3, std::vector<Value>(9, 1), CORE_KERNEL);
    // Without overscan only the inner 8 x 3 pixels are computed. By the limits above, a width of
    // 10 clamps for this size and one of 8 doesn't: the sum 9 * 255 = 2295 must give 255, where
    // wrapping would give 247.
    CoreBufControlNeighborhood(ones, CORE_KERNEL_OVERSCAN, CORE_OVERSCAN_NONE);
    CoreBufClear(white, 255);
    PimConvolve(white, sumsHere, ones);
    PimConvolve(white, sumsThere, ones);
    EXPECT_EQ(sumsHere.get().at(5, 2), 255);
    EXPECT_EQ(sumsThere.pixels(), sumsHere.pixels());
}

} // namespace
