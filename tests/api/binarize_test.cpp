/*
 * Checks how PimBinarize turns images into two levels, first with given limits for each pair of
 * types in test::AllTypes, then with thresholds that it finds by itself. A call with destination 0
 * asks for the threshold alone, which automaticThreshold wraps for the tests that look at the
 * number. Others compare the written image, because the returned number is whole and can't show a
 * threshold between two fractions. The last tests cover failed allocations and refused arguments,
 * which must leave the destination as it was.
 */
#include "support/error.h"
#include "support/operation_check.h"

#include "core/test_controls.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

namespace {

using test::Image;
using test::Value;

TEST(Binarize, WritesAllOnesWhereTheConditionHolds)
{
    // The innermost loop relies on the conditions from PIM_IN_RANGE to PIM_LESS_OR_EQUAL being
    // consecutive numbers.
    for (const std::uint32_t from : test::AllTypes)
        for (const std::uint32_t to : test::AllTypes)
            for (std::int32_t condition = PIM_IN_RANGE; condition <= PIM_LESS_OR_EQUAL; ++condition) {
                // Limits of 8- and 16-bit images are cut down to their type.
                const bool isNarrow = from != CORE_ONE_BIT && (from & 0xFF) < 32;
                // Both limits have a fraction, and 356.5 is more than 8 bits can hold, so the
                // limits expected for narrow types differ from those passed.
                const double low = from == CORE_ONE_BIT ? 1 : 1.75, high = 356.5;
                const Value lowest = isNarrow ? test::wrapTo(from, low) : low;
                const Value highest = isNarrow ? test::wrapTo(from, high) : high;
                // All bits set is -1 cut to the type, so 255 for unsigned 8-bit pixels; floats get
                // a plain 1 instead.
                const Value allOnes = test::isFloat(to) ? 1 : test::wrapTo(to, -1);
                test::check({"condition " + std::to_string(condition),
                             {from},
                             to,
                             [=](const auto &sources, CoreIdentifier destination) {
                                 // The call gets the raw limits while the expectation uses the cut
                                 // ones, so the cutting has to happen inside PimBinarize.
                                 PimBinarize(sources[0], destination, condition, low, high);
                             },
                             [=](const auto &sources, std::int32_t x, std::int32_t y) {
                                 return test::meets(condition, sources[0].at(x, y), lowest, highest) ? allOnes : 0;
                             }});
                // A fatal failure only leaves the function it occurs in, so each round has to ask
                // for it.
                if (HasFatalFailure())
                    return;
            }
}

// Destination 0 means that nothing is written and the threshold comes back as the return value.
// EXPECT is used because ASSERT needs a function without a result.
std::int32_t automaticThreshold(const Image &image)
{
    const std::int32_t threshold = PimBinarize(image, 0, PIM_DEFAULT, PIM_DEFAULT, 0);
    EXPECT_EQ(CoreGetError(nullptr), 0);
    return threshold;
}

TEST(AutomaticThreshold, LiesBetweenTwoLevels)
{
    struct Case {
        std::uint32_t type;
        Value dark, bright;
        std::int32_t lowest, highest; // where the threshold may lie
    };
    // Where the middle is a whole number of a narrow type it must be met exactly: 40 and 200 give
    // 120. 0 and 255 have 127.5 between them, so both neighbours pass. For 4000000000 and
    // 4000000020 the middle 4000000010 reads as -294967286 when signed, give or take one.
    constexpr Case cases[] = {
        {CORE_UNSIGNED_8, 40, 200, 120, 120},
        {CORE_UNSIGNED_8, 0, 255, 127, 128},
        {CORE_UNSIGNED_8, 0, 1, 1, 1}, // binarized, the image stays as it is
        {CORE_UNSIGNED_8, 7, 7, 7, 7},
        {CORE_SIGNED_8, -100, 60, -20, -20},
        {CORE_UNSIGNED_16, 1000, 9000, 5000, 5000},
        {CORE_SIGNED_16, -3000, -1000, -2000, -2000},
        {CORE_SIGNED_32, -50, 150, 49, 50},
        {CORE_SIGNED_32, -2000000000, 2000000000, -100000, 100000},
        {CORE_UNSIGNED_32, 4000000000, 4000000020, -294967287, -294967285}, // as a signed number
        {CORE_UNSIGNED_32, 77, 77, 77, 77},
        {CORE_FLOAT_32, -50, 150, 49, 51},
        {CORE_FLOAT_32, 0, 3.6L, 2, 2}, // the nearest whole number
        {CORE_FLOAT_32, 1e6, 3e6, 1990000, 2010000},
        {CORE_ONE_BIT, 0, 1, 1, 1},
    };
    for (const Case &each : cases) {
        const Image image(each.type, 4, 1, {each.dark, each.bright, each.bright, each.dark});
        const std::int32_t threshold = automaticThreshold(image);
        EXPECT_GE(threshold, each.lowest) << test::nameOf(each.type) << " " << each.dark;
        EXPECT_LE(threshold, each.highest) << test::nameOf(each.type) << " " << each.dark;
    }
    // 3 parts 0 and 2 from 4 and 5. The means of these pairs are 1 and 4.5, and their middle,
    // 2.75, rounds to 3.
    EXPECT_EQ(automaticThreshold(Image(CORE_UNSIGNED_8, 4, 1, {0, 2, 4, 5})), 3);
}

TEST(AutomaticThreshold, OfFourLevelsIsTheSameOnEveryScale)
{
    for (std::int32_t range = 66660; range < 66680; ++range) {
        // The levels lie evenly around the middle: a range of 66661 gives 0, 26664, 39996 and
        // 66661, and the threshold must be within 2 of 33330.
        const Value levels[] = {0, std::trunc(0.4L * range), std::trunc(0.6L * range), Value(range)};
        test::Picture picture{4, 8, {}};
        for (int row = 0; row < 8; ++row)
            picture.pixels.insert(picture.pixels.end(), std::begin(levels), std::end(levels));
        const Image image(CORE_UNSIGNED_32, 4, 8);
        image.put(picture);
        EXPECT_NEAR(automaticThreshold(image), range / 2, 2);
    }
}

TEST(AutomaticThreshold, SeparatesPartsFromTheirNoisyBackground)
{
    // A few bright pixels on a dark background, in the usual ranges of floats too.
    struct Case {
        std::uint32_t type;
        double dark, bright, noise;
    };
    // The two levels are at least ten standard deviations of the noise apart, so a threshold
    // halfway leaves five on either side and the result can be compared exactly.
    constexpr Case cases[] = {{CORE_UNSIGNED_8, 60, 170, 9},      {CORE_SIGNED_16, -900, 4000, 90},
                              {CORE_FLOAT_32, 0.25, 0.75, 0.05},  {CORE_FLOAT_32, 0, 1, 0.1},
                              {CORE_FLOAT_32, 1e-9, 5e-9, 3e-10}, {CORE_SIGNED_32, 100000, 900000, 40000}};
    std::mt19937 random(1);
    for (const Case &each : cases) {
        std::normal_distribution<double> noise(0, each.noise);
        const Image source(each.type, 100, 60), result(CORE_UNSIGNED_8, 100, 60);
        test::Picture picture = source.get(), expected = picture;
        for (std::size_t index = 0; index < picture.pixels.size(); ++index) {
            expected.pixels[index] = index % 5 == 0 ? 255 : 0;
            picture.pixels[index] = (index % 5 == 0 ? each.bright : each.dark) + noise(random);
        }
        if (test::isFloat(each.type)) {
            // Pixel 0 is a bright one and pixel 1 a dark one, so the infinities still fall on the
            // expected sides.
            picture.pixels[0] = HUGE_VALL; // the threshold comes from the finite ones
            picture.pixels[1] = -HUGE_VALL;
        }
        source.put(picture);
        PimBinarize(source, result, PIM_DEFAULT, PIM_DEFAULT, 0);
        EXPECT_EQ(result.pixels(), expected.pixels) << test::nameOf(each.type) << " " << each.dark;
    }
}

TEST(AutomaticThreshold, FillsInEitherEndOfARange)
{
    const Image source(CORE_UNSIGNED_8, 5, 1, {40, 200, 50, 40, 200}), result(CORE_UNSIGNED_8, 5, 1);
    const std::int32_t threshold = automaticThreshold(source);
    // Otherwise the next call couldn't show what happens to a threshold above the given upper end.
    EXPECT_GT(threshold, 50);
    // The threshold would be the lower end but lies above 50, so it is brought down to 50 and just
    // the pixel of 50 is in range.
    PimBinarize(source, result, PIM_IN_RANGE, PIM_DEFAULT, 50);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{0, 0, 255, 0, 0})) << "50 to 50";
    PimBinarize(source, result, PIM_IN_RANGE, 45, PIM_DEFAULT);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{0, 0, 255, 0, 0}));
    // Here the threshold is below the given lower end and is raised to 200, which leaves the
    // pixels of 200 as the ones inside.
    PimBinarize(source, result, PIM_OUT_OF_RANGE, 200, PIM_DEFAULT);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{255, 0, 255, 255, 0})) << "200 to 200";
}

TEST(AutomaticThreshold, IsEachColoursOwn)
{
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 2, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    const std::uint8_t pixels[6] = {10, 50, 100, 90, 200, 255};
    std::uint8_t result[6];
    CoreBufPut2d(colour, pixels);
    // No single threshold gives this result: 50 in the first band is set while 90 in the second
    // isn't. Working in place, each band must be measured before it is overwritten.
    PimBinarize(colour, colour, PIM_GREATER, PIM_DEFAULT, 0);
    CoreBufGet2d(colour, result);
    EXPECT_EQ(std::vector(result, result + 6), (std::vector<std::uint8_t>{0, 255, 255, 0, 0, 255}));
    CoreBufFree(colour);
}

TEST(AutomaticThreshold, ThatFindsNoMemoryLeavesAllBands)
{
    std::vector<Value> pixels(300);
    for (std::size_t index = 0; index < pixels.size(); ++index)
        pixels[index] = index % 2 * 100 + index / 100;
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_ONE_BIT}) {
        const Image source(test::Bands{3}, type, 10, 10, pixels), result(test::Bands{3}, CORE_FLOAT_32, 10, 10);
        int first = 0;
        // Each round lets the failure begin one allocation later, until a call succeeds. The check
        // at the top sees what the failed call before it left behind, so a band written too early
        // shows up.
        do {
            EXPECT_EQ(result.pixels(), std::vector<Value>(300, 0)) << "allocation " << first;
            pelx::test::failAllocations(first++, 99);
            PimBinarize(source, result, PIM_DEFAULT, PIM_DEFAULT, 0);
            // Switched off before the error and the pixels are read, as reading the pixels
            // allocates too.
            pelx::test::failAllocations(0, 0);
        } while (CoreGetError(nullptr) != 0);
        // The last call succeeds, so more than 3 calls mean that at least three different
        // allocations were made to fail.
        EXPECT_GT(first, type == CORE_ONE_BIT ? 1 : 3);
    }
}

TEST(Binarize, RefusesImpossibleConditions)
{
    const Image image(CORE_UNSIGNED_8, 1, 1, {5});
    // PIM_GREATER takes the same limits that PIM_IN_RANGE refuses, since it has no use for the
    // second. It has to stay last, because it turns the pixel from 5 into 255.
    for (const auto &[condition, low, high, expected] :
         {std::tuple{0, 1.0, 2.0, 6}, {9, 1.0, 2.0, 6}, {PIM_IN_RANGE, 2.0, 1.0, 6}, {PIM_GREATER, 2.0, 1.0, 0}}) {
        PimBinarize(image, image, condition, low, high);
        EXPECT_EQ(CoreGetError(nullptr), expected) << test::errorText();
        EXPECT_EQ(image.pixels()[0], expected == 0 ? 255 : 5);
    }
    EXPECT_EQ(PimBinarize(image, image, PIM_DEFAULT, 42.5, 0), 42);
}

} // namespace
