// Point operations, checked against plain formulas on every combination of pixel types.
#include "support/error.h"
#include "support/operation_check.h"

#include "core/test_controls.h"

#include <gtest/gtest.h>
#include <pelxim/pelxim.h>

#include <cmath>

namespace {

using test::Value;

// A value as a pixel of that type: rounded, then clamped.
Value nearest(std::uint32_t type, Value value)
{
    // Zero is judged after rounding: 0.3 becomes 0, while 0.6 and -7 become 1.
    if (type == CORE_ONE_BIT) // a mask survives: 1 unless 0
        return std::nearbyint(value) != 0;
    // Floats keep their fraction. Other types round first, and under the default rounding mode
    // halves go to the even neighbour: 2.5 becomes 2 and 99.5 becomes 100.
    return test::clampTo(type, test::isFloat(type) ? value : std::nearbyint(value));
}

// Runs a point operation on every pair of types and compares its pixels with expected(source type, destination type,
// pixel).
template <class Run, class Expected>
void checkAllTypes(const std::string &name, Run run, Expected expected)
{
    // Source and destination types vary independently, so run and expected must cope with each
    // mixture, including a type paired with itself.
    for (const std::uint32_t from : test::AllTypes)
        for (const std::uint32_t to : test::AllTypes) {
            test::check({name,
                         {from},
                         to,
                         [&](const auto &sources, CoreIdentifier destination) { run(sources[0], destination); },
                         [&](const auto &sources, int x, int y) { return expected(from, to, sources[0].at(x, y)); }});
            // A fatal failure inside a called function ends only that function. Without this test
            // the remaining pairs would still run and bury the first message.
            if (testing::Test::HasFatalFailure())
                return;
        }
}

// --- Clipping ---

TEST(Clipping, IsExactForAllTypes)
{
    // Also limits between pixels and limits that the pixels of some types never reach.
    constexpr struct {
        // writeHigh matters only for PIM_OUT_OF_RANGE. With equal limits, as in {1, 1, 2.6, 0}, a
        // range shrinks to a single value, and 2.6 shows the rounding of written values: 3 in
        // integers, 1 in a mask, 2.6 in floats.
        double low, high, writeLow, writeHigh;
    } cases[] = {{0, 1, 1, 0},     {-20, 99.5, -7, 300}, {1, 1, 2.6, 0},
                 {127, 255, 5, 6}, {300, 70000, 5, 6},   {-300, -200, 5, 6}};
    // With checks on, a limit such as 99.5 for a 1-bit source or a written value such as 300 for a
    // 1-bit destination would be refused, as the error test below shows for 0.5 and 255.
    CoreControl(CORE_CHECK_ARGUMENTS, 0); // 1-bit images take more than the checks let through
    // The inner loop counts through the conditions, so their constants must be consecutive from
    // PIM_IN_RANGE to PIM_LESS_OR_EQUAL.
    for (const auto &c : cases)
        for (int condition = PIM_IN_RANGE; condition <= PIM_LESS_OR_EQUAL; ++condition) {
            checkAllTypes(
                "condition " + std::to_string(condition) + " with " + std::to_string(c.low),
                [&](CoreIdentifier source, CoreIdentifier destination) {
                    PimClip(source, destination, condition, c.low, c.high, c.writeLow, c.writeHigh);
                },
                [&](std::uint32_t, std::uint32_t to, Value pixel) {
                    // A pixel that doesn't meet the condition isn't replaced, but it is still
                    // converted to the destination type.
                    if (!test::meets(condition, pixel, c.low, c.high))
                        return nearest(to, pixel);
                    // Only this condition has two written values. With limits -20 and 99.5, a
                    // pixel of 100 gets 300, which an unsigned byte clamps to 255, and a pixel of
                    // -21 gets -7, which it clamps to 0.
                    const bool above = condition == PIM_OUT_OF_RANGE && pixel > c.high;
                    return nearest(to, above ? c.writeHigh : c.writeLow);
                });
            // Leaves the loop instead of returning, so that the line which switches the checks on
            // again is still reached.
            if (HasFatalFailure())
                break;
        }
    // The setting outlasts this test, and the tests of errors need the checks to be on.
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

// Comparisons with NaN are false except "not equal", which is true. The expected pixels follow
// from that, both for NaN among the pixels and for NaN as a limit.
TEST(Clipping, TreatsWhatIsNoNumberByTheRules)
{
    const Value infinity = std::numeric_limits<Value>::infinity();
    const test::Image source(CORE_FLOAT_32, 3, 1, {-infinity, std::nanl(""), infinity}), result(CORE_FLOAT_32, 3, 1);
    // Minus infinity lies below 0 and gets 0, infinity lies above 1 and gets 1. NaN is on neither
    // side and stays.
    PimClip(source, result, PIM_OUT_OF_RANGE, 0, 1, 0, 1);
    EXPECT_EQ(result.pixels()[0], 0);
    // NaN differs even from itself, so it can't be compared with EXPECT_EQ.
    EXPECT_TRUE(std::isnan(result.pixels()[1]));
    EXPECT_EQ(result.pixels()[2], 1);
    // Both minus infinity and NaN differ from infinity and are replaced by 7. Only infinity itself
    // is kept.
    PimClip(source, result, PIM_NOT_EQUAL, infinity, 0, 7, 0);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{7, 7, infinity}));

    // Nothing lies beyond a limit that is no number.
    const test::Image bytes(CORE_SIGNED_8, 3, 1, {-4, 0, 4});
    for (const std::int32_t condition : {PIM_GREATER, PIM_LESS}) {
        // The pixels are signed and the result is a float image, so an unchanged -4 can be told
        // from a clamped one.
        PimClip(bytes, result, condition, std::nan(""), 0, 9, 9);
        EXPECT_EQ(result.pixels(), bytes.pixels()) << condition;
    }
    // Only the upper limit can be passed here: 0 and 4 lie above -2 and get 9, -4 is kept, and the
    // 8 for pixels below the lower limit is never written.
    PimClip(bytes, result, PIM_OUT_OF_RANGE, std::nan(""), -2, 8, 9);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{-4, 9, 9}));
}

TEST(Clipping, OfFloatsIntoOneBitKeepsFractions)
{
    // Kept pixels become 1 whenever they aren't exactly 0, so 0.3 and -0.1 give 1 where nearest()
    // would give 0. The 5 exceeds the limit of 4 and is replaced by 0.
    const test::Image source(CORE_FLOAT_32, 4, 1, {0, 0.3L, -0.1L, 5}), result(CORE_ONE_BIT, 4, 1);
    PimClip(source, result, PIM_GREATER, 4, 0, 0, 0);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{0, 1, 1, 0}));
}

// --- Look-up mapping ---

// The entry that a pixel names.
std::size_t entryOf(std::uint32_t type, Value pixel, std::size_t entries)
{
    // A negative integer is read as the unsigned number with the same bits; the low byte of the
    // type is used as their count. A signed 8-bit -100 names entry 156, and -1 names 255, which is
    // past 200 entries and so takes the last. Negative floats take entry 0.
    if (pixel < 0)
        pixel = test::isFloat(type) ? 0 : pixel + std::exp2(static_cast<Value>(type & 0xFF));
    // Fractions are cut off, so 2.7 names entry 2. The comparison comes before the conversion
    // because a huge value wouldn't fit into std::size_t; NaN fails it too and takes the last
    // entry.
    return pixel < static_cast<Value>(entries) ? static_cast<std::size_t>(pixel) : entries - 1;
}

TEST(LookUpMapping, IsExactForAllTypes)
{
    // Fewer than the 256 values of a byte, so that even 8-bit pixels run past the end of the
    // table.
    constexpr std::size_t entries = 200; // beyond them, pixels take the last one
    // The fixed seed gives the same tables in each run, so a failure can be repeated.
    std::mt19937 random(3);
    for (const std::uint32_t tableType : test::AllTypes) {
        std::vector<Value> values(entries);
        for (Value &value : values)
            value = test::randomPixel(tableType, random);
        // The expected pixels are taken from values and not read back from the table, so each
        // value must be one that the table type holds exactly.
        const test::Image table(tableType, entries, 1, values, CORE_LOOK_UP_TABLE);
        checkAllTypes(
            std::string("table of ") + test::nameOf(tableType),
            [&](CoreIdentifier source, CoreIdentifier destination) { PimLutMap(source, destination, table); },
            [&](std::uint32_t from, std::uint32_t to, Value pixel) {
                // The entry is converted from the table type straight to the destination type; the
                // source type only decides which entry is meant.
                return nearest(to, values[entryOf(from, pixel, entries)]);
            });
        if (HasFatalFailure())
            return;
    }
}

TEST(LookUpMapping, TakesEachBandThroughItsOwnTable)
{
    // Pixels are listed band after band: three bands of {0, 1}, then two tables of {10, 11} and
    // {20, 21}. The third band finds no table of its own.
    const test::Image image(test::Bands{3}, CORE_UNSIGNED_8, 2, 1, {0, 1, 0, 1, 0, 1});
    const test::Image tables(test::Bands{2}, CORE_UNSIGNED_8, 2, 1, {10, 11, 20, 21}, CORE_LOOK_UP_TABLE);
    // Source and destination are the same image, so this covers mapping in place as well.
    PimLutMap(image, image, tables);
    EXPECT_EQ(image.pixels(), (std::vector<Value>{10, 11, 20, 21, 20, 21})) << "the last one serves further bands";
}

TEST(LookUpMapping, OfFloatsIntoOneBitKeepsFractions)
{
    // As with clipping, an entry of 0.3 or -0.1 gives 1 in a mask since it isn't exactly 0,
    // although rounding would make it 0.
    const test::Image table(CORE_FLOAT_32, 3, 1, {0, 0.3L, -0.1L}, CORE_LOOK_UP_TABLE);
    const test::Image source(CORE_UNSIGNED_8, 3, 1, {0, 1, 2}), result(CORE_ONE_BIT, 3, 1);
    PimLutMap(source, result, table);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{0, 1, 1}));
}

// --- Shifting ---

TEST(Shifting, IsExactForAllTypes)
{
    // Positive counts shift left, negative ones right. The list has values on both sides of the
    // bounds at 31 and -31, where the formula below changes.
    for (const int count : {-40, -31, -9, -1, 0, 1, 7, 31, 32}) {
        checkAllTypes(
            "shift by " + std::to_string(count),
            [&](CoreIdentifier source, CoreIdentifier destination) { PimShift(source, destination, count); },
            [&](std::uint32_t from, std::uint32_t to, Value pixel) -> Value {
                // A shift by 0 is a plain conversion: the pixel isn't truncated first as it is for
                // other counts.
                if (count == 0)
                    return test::wrapTo(to, pixel);
                // Left shifts beyond 31 leave nothing. Right shifts beyond 31 are not treated here
                // but limited to 31 below, since a negative pixel must end at -1 and not at 0.
                if (count > 31 || (from == CORE_ONE_BIT && to == CORE_ONE_BIT))
                    return 0;
                // Truncating first and taking the floor afterwards matches an arithmetic shift of
                // an integer: 5 shifted by -1 gives 2, -5 gives -3. A float of -2.7 shifted by 1
                // counts as -2 and gives -4.
                const Value shifted = std::floor(std::ldexp(std::trunc(pixel), std::max(count, -31)));
                // For a mask the result is wrapped to 32 bits before it is compared with 0, so
                // bits pushed out don't count: 2 shifted by 31 is 2^32, which wraps to 0.
                return to == CORE_ONE_BIT ? test::wrapTo(CORE_SIGNED_32, shifted) != 0 : test::wrapTo(to, shifted);
            });
        if (HasFatalFailure())
            return;
    }
}

// --- Scaling ---

TEST(Scaling, CopiesExactlyByAFactorOf1)
{
    for (const std::uint32_t mode : {PIM_DEFAULT, PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC, PIM_AVERAGE, PIM_BEST}) {
        checkAllTypes(
            "mode " + std::to_string(mode),
            [&](CoreIdentifier source, CoreIdentifier destination) {
                // One scale is given as 1 and the other is left to PIM_FIT, which must come out as
                // 1 too for the pixels to stay in place.
                PimResize(source, destination, 1, PIM_FIT, mode);
            },
            [&](std::uint32_t, std::uint32_t to, Value pixel) { return nearest(to, pixel); });
        if (HasFatalFailure())
            return;
    }
}

// Pixel x of the result has its centre at (x + 0.5) / scale - 0.5 in the source. Doubling {0, 100}
// puts pixel 1 at 0.25, hence 25. At 9 / 14, pixel 4 falls on 6.5, and the tie goes to the higher
// neighbour, 8.
TEST(Scaling, InterpolatesBetweenPixelCentres)
{
    using Pixels = std::vector<Value>;
    const struct {
        const char *name;
        Pixels source;
        double scale;
        std::uint32_t mode;
        // Rounded results. For "average of parts" each pixel covers 7 / 3 source pixels: (30 + 60
        // + 90 / 3) / (7 / 3) is 51.4, so 51. In the bicubic case 228 exceeds the largest source
        // pixel; the matching undershoot would be negative and is cut to 0.
        Pixels result;
    } cases[] = {
        {"nearest, up", {1, 2}, 3, PIM_NEAREST, {1, 1, 1, 2, 2, 2}},
        {"nearest, down", {1, 2, 3, 4, 5, 6}, 1 / 3.0, PIM_NEAREST, {2, 5}},
        {"nearest, right between two",
         {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14},
         9 / 14.0,
         PIM_NEAREST,
         {1, 3, 4, 6, 8, 9, 11, 12, 14}},
        {"bilinear, up", {0, 100}, 2, PIM_BILINEAR, {0, 25, 75, 100}},
        {"bicubic, up, with overshoot", {0, 0, 200, 200}, 2, PIM_BICUBIC, {0, 0, 0, 50, 150, 228, 209, 200}},
        {"average", {1, 2, 10, 20, 5}, 0.5, PIM_AVERAGE, {2, 15}},
        {"average of parts", {30, 60, 90, 0, 0, 0, 70}, 3 / 7.0, PIM_AVERAGE, {51, 26, 30}},
        {"best, down", {1, 3, 10, 20}, 0.5, PIM_BEST, {2, 15}},
        {"best, up", {0, 0, 200, 200}, 2, PIM_BEST, {0, 0, 0, 50, 150, 228, 209, 200}},
        {"smaller than a pixel", {1, 2, 6}, 0.1, PIM_AVERAGE, {3}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const auto size = static_cast<int>(c.source.size());
        // The destination is 10 pixels long and starts filled with 9. Past the scaled pixels the 9
        // must remain, or turn into 0 with PIM_CLEAR_OUTSIDE. No expected result may be longer
        // than 10, or resize would cut it.
        Pixels kept = c.result, cleared = c.result;
        kept.resize(10, 9);
        cleared.resize(10, 0);

        const test::Image row(CORE_UNSIGNED_8, size, 1, c.source), wide(CORE_UNSIGNED_8, 10, 1, Pixels(10, 9));
        PimResize(row, wide, c.scale, 1, c.mode);
        EXPECT_EQ(wide.pixels(), kept);
        PimResize(row, wide, c.scale, 1, c.mode | PIM_CLEAR_OUTSIDE);
        EXPECT_EQ(wide.pixels(), cleared);

        // The same pixels as a column, with the two scales swapped, must give the same numbers, so
        // the vertical direction is held to the horizontal one.
        const test::Image column(CORE_UNSIGNED_8, 1, size, c.source), high(CORE_UNSIGNED_8, 1, 10, Pixels(10, 9));
        PimResize(column, high, 1, c.scale, c.mode);
        EXPECT_EQ(high.pixels(), kept);
    }
}

TEST(Scaling, AveragesTwoColumnsAndTwoOrThreeRows)
{
    for (const std::uint32_t mode : {PIM_AVERAGE, PIM_BILINEAR, PIM_BEST})
        for (const std::uint32_t from : test::AllTypes)
            for (const std::uint32_t to : test::AllTypes) {
                // At a scale of 1 / 2 a bilinear sample falls midway between two pixels and equals
                // their average. At 1 / 3 it would hit the middle row alone, so three rows are
                // left to PIM_BEST.
                const int rows = mode == PIM_BEST ? 3 : 2;
                test::check({"mode " + std::to_string(mode),
                             {from},
                             to,
                             [&](const auto &sources, CoreIdentifier destination) {
                                 PimResize(sources[0], destination, 0.5, 1.0 / rows, mode | PIM_CLEAR_OUTSIDE);
                             },
                             [&](const auto &sources, int x, int y) -> Value {
                                 const test::Picture &source = sources[0]; // three rows high: a single one is left
                                 // Scaling leaves one row and half the columns, but at least one
                                 // column. The rest is 0 because of PIM_CLEAR_OUTSIDE.
                                 if (y > 0 || x >= std::max(source.width / 2, 1))
                                     return 0;
                                 // In a source one pixel wide, the single column is counted twice,
                                 // which leaves the average unchanged.
                                 const int right = std::min(2 * x + 1, source.width - 1);
                                 Value sum = 0;
                                 for (int row = 0; row < rows; ++row)
                                     sum += source.at(2 * x, row) + source.at(right, row);
                                 return nearest(to, sum / (2 * rows));
                             }});
                if (HasFatalFailure())
                    return;
            }
}

TEST(Scaling, GoesOnThroughLongRows)
{
    std::mt19937 random(8);
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_UNSIGNED_16, CORE_FLOAT_32}) {
        const test::Image source(type, 20000, 2), result(type, 10000, 1), expected(type, 100, 1);
        // Views of the last 200 source columns and the last 100 result columns. They match because
        // 19800 * 0.5 is 9900. Both share the pixels of their parents, so the noise put into
        // source afterwards shows up in sourceEnd.
        const test::Image sourceEnd(source, 19800, 0, 200, 2), resultEnd(result, 9900, 0, 100, 1);
        source.putNoise(random);
        PimResize(source, result, 0.5, 0.5, PIM_AVERAGE);
        // Scaling the short end by itself gives the reference: the long rows must end in the same
        // pixels.
        PimResize(sourceEnd, expected, 0.5, 0.5, PIM_AVERAGE);
        EXPECT_EQ(resultEnd.pixels(), expected.pixels()) << test::nameOf(type);
    }
}

// Where memory ends, all bands are done or none.
TEST(Scaling, WorksInPlaceAndBandByBand)
{
    const std::vector<Value> pixels{1, 2, 3, 4, 50, 60, 70, 80}, scaled{1, 1, 2, 2, 50, 50, 60, 60};
    bool failed = true;
    // Each round lets a later allocation fail, until a round reports no error because the call got
    // by without the failing one.
    for (int first = 0; failed && first < 20; ++first) {
        // Made anew in each round, and before the failure is armed, so that only the allocations
        // of PimResize are hit.
        const test::Image colours(test::Bands{2}, CORE_UNSIGNED_8, 4, 1, pixels);
        pelx::test::failAllocations(first, 1);
        PimResize(colours, colours, 2, 1, PIM_NEAREST);
        // Disarmed before anything else runs, since reading the pixels may allocate too.
        pelx::test::failAllocations(0, 0);
        failed = CoreGetError(nullptr) != 0;
        EXPECT_EQ(colours.pixels(), failed ? pixels : scaled) << "allocation " << first;
    }
    // Without a round that succeeds, the scaled pixels would never have been compared.
    EXPECT_FALSE(failed);
}

// Sums of narrow pixels are made in types that suit them, those of floats in doubles.
TEST(Scaling, GivesNarrowPixelsWhatTheirFloatCopyGives)
{
    const struct {
        double scale;
        std::uint32_t mode;
        int most; // by which a pixel may differ: at uneven scales a half may fall to either side
    } cases[] = {{0.5, PIM_AVERAGE, 0}, {0.5, PIM_BILINEAR, 0},    {2, PIM_BILINEAR, 0},   {0.3, PIM_AVERAGE, 1},
                 {0.7, PIM_AVERAGE, 1}, {1 / 3.0, PIM_AVERAGE, 1}, {0.7, PIM_BILINEAR, 1}, {1.7, PIM_BILINEAR, 1},
                 {3, PIM_BILINEAR, 1},  {0.5, PIM_BICUBIC, 1},     {1.7, PIM_BICUBIC, 1},  {2, PIM_BICUBIC, 1}};
    std::mt19937 random(25);
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_SIGNED_16}) {
        const test::Image source(type, 1100, 45), copy(CORE_FLOAT_32, 1100, 45); // several blocks, and parts of some
        source.putNoise(random);
        // A 32-bit float holds each 8-bit and 16-bit integer exactly, so both sources have equal
        // pixels and only the arithmetic differs.
        copy.put(source.get());
        for (const auto &c : cases) {
            SCOPED_TRACE(std::string(test::nameOf(type)) + ", scale " + std::to_string(c.scale) + ", mode " +
                         std::to_string(c.mode));
            // The conversion cuts fractions off: 45 rows at a scale of 1.7 are 76.5 and give 76.
            const auto width = static_cast<int>(1100 * c.scale), height = static_cast<int>(45 * c.scale);
            const test::Image result(type, width, height), expected(type, width, height);
            PimResize(source, result, c.scale, c.scale, c.mode);
            PimResize(copy, expected, c.scale, c.scale, c.mode);
            const std::vector<Value> pixels = result.pixels(), right = expected.pixels();
            std::size_t others = 0;
            for (std::size_t i = 0; i < pixels.size(); ++i) {
                ASSERT_LE(std::fabs(pixels[i] - right[i]), c.most) << "pixel " << i;
                others += pixels[i] != right[i];
            }
            // Single steps of difference must also be rare, at most one pixel in 50: at a scale of
            // 3 that is 8910 of 3300 * 135 pixels.
            EXPECT_LE(others, pixels.size() / 50);
        }
    }
}

TEST(Scaling, KeepsWholeNumbersInLongSums)
{
    // The sums are 200000 * 253 = 50,600,000 and 3000 * 65533 = 196,599,000. Both exceed 2^24,
    // above which a 32-bit float no longer holds every whole number, so a sum kept in one could
    // drift off the level.
    for (const auto &[type, size, level] :
         {std::tuple{CORE_UNSIGNED_8, 200000, 253.0}, std::tuple{CORE_UNSIGNED_16, 3000, 65533.0}}) {
        const test::Image line(type, size, 1), result(type, 1, 1);
        CoreBufClear(line, level);
        PimResize(line, result, PIM_FIT, 1, PIM_AVERAGE);
        EXPECT_EQ(result.pixels(), std::vector<Value>{level});
    }
}

// --- Errors ---

TEST(PointOperations, SayWhatIsWrongAndLeaveTheDestination)
{
    const test::Image bytes(CORE_UNSIGNED_8, 2, 1, {1, 2}), bits(CORE_ONE_BIT, 2, 1, {1, 0});
    const test::Image result(CORE_UNSIGNED_8, 2, 1, {3, 4});
    const struct {
        std::function<void()> call;
        // Number 0 marks a call that must succeed: limits of 10 and 5 are the wrong way round only
        // for a range, while PIM_EQUAL doesn't use the second one.
        int number, subNumber;
    } cases[] = {
        {[&] { PimClip(bytes, result, 0, 0, 0, 0, 0); }, 6, 1},
        {[&] { PimClip(bytes, result, 9, 0, 0, 0, 0); }, 6, 1},
        {[&] { PimClip(bits, result, PIM_EQUAL, 0.5, 0, 0, 0); }, 6, 1},
        {[&] { PimClip(bytes, bits, PIM_EQUAL, 1, 0, 0, 255); }, 6, 1},
        {[&] { PimClip(bytes, result, PIM_IN_RANGE, 10, 5, 0, 0); }, 6, 1},
        {[&] { PimClip(bytes, result, PIM_EQUAL, 10, 5, 0, 0); }, 0, 0},
        {[&] { PimLutMap(bytes, result, bytes); }, CORE_ERROR_KIND, 3},
        {[&] { PimResize(bytes, result, 0.0001, 1, PIM_NEAREST); }, 6, 9},
        {[&] { PimResize(bytes, result, 1, 10000, PIM_NEAREST); }, 6, 9},
        {[&] { PimResize(bytes, result, std::nan(""), 1, PIM_NEAREST); }, 6, 9},
        {[&] { PimResize(bytes, result, 1, 2, PIM_AVERAGE); }, 6, 9},
        {[&] { PimResize(bytes, result, 1, 1, PIM_AVERAGE | PIM_BICUBIC); }, 37, 6},
        {[&] { PimResize(bytes, result, 1, 1, 0); }, 37, 6},
        {[&] { PimShift(bytes, 0, 1); }, CORE_ERROR_IDENTIFIER, 2},
    };
    for (const auto &wrong : cases) {
        // Restored before each call, because the accepted call may change the pixels that the next
        // one is compared with.
        result.put({2, 1, {3, 4}});
        wrong.call();
        test::expectError(wrong.number, wrong.subNumber);
        EXPECT_TRUE(wrong.number == 0 || result.pixels() == (std::vector<Value>{3, 4})) << test::errorText();
    }
}

TEST(PointOperations, StayInsideTheImagesWhenNobodyChecks)
{
    const test::Image source(CORE_UNSIGNED_8, 5, 3), result(CORE_UNSIGNED_8, 4, 2);
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    // Besides zeros, negatives and NaN, this has 1e-320, whose reciprocal overflows to infinity,
    // and 1e300, which makes sizes far beyond any integer type.
    for (const double scale : {std::nan(""), 0.0, -0.0, -2.0, 1e-320, 1e300, HUGE_VAL})
        for (const std::uint32_t mode : {0u, PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC, PIM_AVERAGE, PIM_BEST, ~0u}) {
            PimResize(source, result, scale, scale, mode);
            // With the checks off, even senseless scales and modes must pass without an error.
            // What the pixels become is left open.
            EXPECT_EQ(CoreGetError(nullptr), 0);
        }
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

} // namespace
