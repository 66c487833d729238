// Measurements of images, against plain scans over their pixels.
#include "core/test_controls.h"
#include "support/error.h"
#include "support/image.h"
#include "support/result.h"
#include "support/tiers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

using test::Image;
using test::Picture;
using test::Result;
using test::Value;

// Runs the check on images of all types and several widths: views at odd places of larger images, whole and in strips.
void forEachImage(const std::function<void(const Image &, const Picture &)> &check)
{
    // The seed is fixed and the generator is made anew in each call, so a failing image comes back
    // with the same pixels on the next run.
    std::mt19937 random(3);
    for (const std::uint32_t type : test::AllTypes)
        for (const std::int32_t width : {1, 7, 33, 300})
            for (const int rows : {0, 5}) {
                // The widest images get 120 rows, 300 * 120 = 36000 pixels. Tests that size their
                // results must keep this in mind: the projections have 310 entries for at most 300
                // columns, and the event lists have 40000.
                const std::int32_t height = width == 300 ? 120 : 12;
                // The view starts at column 3 and row 1 and leaves two columns and two rows of the
                // larger image after it, so it has neighbours on all four sides and its rows don't
                // follow each other directly in memory.
                const Image whole(type, width + 5, height + 3), image(whole, 3, 1, width, height);
                // Noise goes into the larger image, not just the view. A function that reads past
                // the edge of the view then meets pixels that spoil its result.
                whole.putNoise(random);
                SCOPED_TRACE(std::string(test::nameOf(type)) + ", width " + std::to_string(width) +
                             (rows != 0 ? ", in strips" : ""));
                // The setting is global to the library, so it is put back to 0 after the check and
                // doesn't leak into code outside this loop.
                pelx::test::cutIntoStrips(rows);
                check(image, image.get());
                pelx::test::cutIntoStrips(0);
                ASSERT_EQ(test::errorText(), "");
                // HasFailure looks at the whole running test. After one failure the remaining
                // images are skipped, and a later call from the same test stops after its first
                // image.
                if (testing::Test::HasFailure())
                    return;
            }
}

TEST(Histogram, CountsThePixelsOfEachValue)
{
    // The sizes lie below the range of 8 bits, one short of it, just at it, and beyond the 65536
    // values of 16 bits.
    for (const std::int32_t entries : {10, 255, 256, 70000}) {
        const Result histogram(PIM_HISTOGRAM_RESULT, entries);
        forEachImage([&](const Image &image, const Picture &picture) {
            std::vector<std::uint32_t> expected(static_cast<std::size_t>(entries));
            for (const Value pixel : picture.pixels) {
                // Taking the low byte of the type drops its sign, so a signed pixel is counted
                // under its bit pattern: -1 in 8 bits goes to entry 255. Floats are cut towards
                // zero instead.
                const Value bin =
                    image.type == CORE_FLOAT_32 ? std::trunc(pixel) : test::wrapTo(image.type & 0xFF, pixel);
                // Pixels without an entry are not counted anywhere, not even in the last entry.
                // With 10 entries, a pixel of 255 leaves the histogram as it was.
                if (bin >= 0 && bin < entries)
                    ++expected[static_cast<std::size_t>(bin)];
            }
            PimHistogram(image, histogram);
            EXPECT_EQ(histogram.read(entries), expected);
        });
    }
}

TEST(Histogram, LeavesOutFloatsWithoutAnEntry)
{
    // Only two pixels have an entry: -0.5 is cut to 0 and 1.9 to 1. 4294967296 is 2 to the power
    // of 32 and would land in entry 0 if it were wrapped to 32 bits, which would make that count
    // 2.
    const Image image(CORE_FLOAT_32, 8, 1, {-0.5L, 1.9L, std::nanl(""), HUGE_VALL, -HUGE_VALL, 4294967296, -1, 2});
    const Result histogram(PIM_HISTOGRAM_RESULT, 2);
    PimHistogram(image, histogram);
    EXPECT_EQ(histogram.read(2), (std::vector<std::uint32_t>{1, 1}));
}

TEST(Extremes, MayBeInfinite)
{
    const Image image(CORE_FLOAT_32, 2, 1, {HUGE_VALL, HUGE_VALL});
    const Result extremes(PIM_EXTREME_RESULT_FLOAT, 2);
    PimFindExtreme(image, extremes, PIM_FIND_BOTH);
    // A search that starts from the largest finite float would report that number as the minimum
    // here, since no pixel lies below it.
    EXPECT_EQ(extremes.read<float>(2), std::vector<float>(2, HUGE_VALF));
    PimFindExtreme(image, extremes, PIM_FIND_MAXIMUM);
    EXPECT_EQ(extremes.read<float>(2), (std::vector<float>{HUGE_VALF, 0})) << "what the result held before is gone";
}

TEST(Extremes, AreFoundInAllTypes)
{
    const Result integers(PIM_EXTREME_RESULT, 2), floats(PIM_EXTREME_RESULT_FLOAT, 2);
    forEachImage([&](const Image &image, const Picture &picture) {
        const auto [lowest, highest] = std::ranges::minmax(picture.pixels);
        // Magnitudes are taken as Value and not in the pixel type, where the lowest signed number
        // has no positive partner: -128 in 8 bits must give 128.
        std::vector<Value> magnitudes = picture.pixels;
        for (Value &pixel : magnitudes)
            pixel = std::fabs(pixel);
        const auto [lowestAbs, highestAbs] = std::ranges::minmax(magnitudes);
        // The length of each expected list also tells how many entries to read back: one for a
        // single extreme, two for a pair, with the minimum first.
        const struct {
            std::int32_t which;
            std::vector<Value> expected;
        } cases[] = {
            {PIM_FIND_MINIMUM, {lowest}},         {PIM_FIND_MAXIMUM, {highest}},
            {PIM_FIND_BOTH, {lowest, highest}},   {PIM_FIND_MINIMUM_ABS, {lowestAbs}},
            {PIM_FIND_MAXIMUM_ABS, {highestAbs}}, {PIM_FIND_BOTH_ABS, {lowestAbs, highestAbs}},
        };
        for (const auto &wanted : cases) {
            const auto count = static_cast<std::int32_t>(wanted.expected.size());
            // Both kinds of result are filled from the same image, whatever its pixel type, so
            // conversion is tested along with the search.
            PimFindExtreme(image, floats, wanted.which);
            PimFindExtreme(image, integers, wanted.which);
            const auto asFloats = floats.read<float>(count);
            const auto asIntegers = integers.read(count);
            for (std::size_t k = 0; k < wanted.expected.size(); ++k) {
                // Large integers are rounded on their way into a float, 16777217 to 16777216 for
                // example, so the expected value has to be narrowed in the same way before an
                // exact comparison.
                EXPECT_EQ(asFloats[k], static_cast<float>(wanted.expected[k])) << wanted.which;
                // The integers are read as unsigned, so a negative extreme is expected as its
                // 32-bit pattern: -1 as 4294967295.
                EXPECT_EQ(asIntegers[k], test::wrapTo(CORE_UNSIGNED_32, wanted.expected[k])) << wanted.which;
            }
        }
    });
}

// --- Statistics ---

constexpr std::uint32_t statistics[] = {
    PIM_STAT_COUNT, PIM_STAT_MINIMUM, PIM_STAT_MAXIMUM,        PIM_STAT_MINIMUM_ABS, PIM_STAT_MAXIMUM_ABS,
    PIM_STAT_SUM,   PIM_STAT_SUM_ABS, PIM_STAT_SUM_OF_SQUARES, PIM_STAT_MEAN,        PIM_STAT_STANDARD_DEVIATION};

// Computes a statistic straight from its definition, over the pixels that the caller has already
// selected. It works in Value throughout and is slow but simple, which makes it fit to judge the
// library's results.
Value expectedStatistic(std::uint32_t statistic, const std::vector<Value> &pixels)
{
    const auto n = static_cast<Value>(pixels.size());
    const auto sumOf = [&](auto formula) {
        Value sum = 0;
        for (const Value pixel : pixels)
            sum += formula(pixel);
        return sum;
    };
    const auto smallest = [&](auto formula) {
        // The search starts from the first pixel, not from 0, which would be wrong when all pixels
        // are positive. It therefore needs at least one pixel.
        Value result = formula(pixels[0]);
        for (const Value pixel : pixels)
            result = std::min(result, formula(pixel));
        return result;
    };
    const auto value = [](Value pixel) { return pixel; };
    const auto negative = [](Value pixel) { return -pixel; };
    const auto magnitude = [](Value pixel) { return std::fabs(pixel); };
    // This must come before the switch: the searches read the first pixel and the mean divides by
    // the number of pixels. With no pixels, all statistics are expected to be 0.
    if (pixels.empty())
        return 0;
    switch (statistic) {
    case PIM_STAT_COUNT: return n;
    case PIM_STAT_MINIMUM: return smallest(value);
    // The maximum is the negated minimum of the negated pixels: 3 and -7 become -3 and 7, the
    // smallest is -3, and the result is 3.
    case PIM_STAT_MAXIMUM: return -smallest(negative);
    case PIM_STAT_MINIMUM_ABS: return smallest(magnitude);
    case PIM_STAT_MAXIMUM_ABS: return -smallest([&](Value pixel) { return -magnitude(pixel); });
    case PIM_STAT_SUM: return sumOf(value);
    case PIM_STAT_SUM_ABS: return sumOf(magnitude);
    case PIM_STAT_SUM_OF_SQUARES: return sumOf([](Value pixel) { return pixel * pixel; });
    case PIM_STAT_MEAN: return sumOf(value) / n;
    // What remains is the standard deviation of a sample, divided by n - 1. Pixels 1 and 3 have
    // mean 2 and squared deviations adding up to 2, which gives the square root of 2. A single
    // pixel would divide by zero and gives 0.
    default: {
        const Value mean = sumOf(value) / n;
        return n < 2 ? 0 : std::sqrt(sumOf([=](Value pixel) { return (pixel - mean) * (pixel - mean); }) / (n - 1));
    }
    }
}

// Reads all statistics from the result, including those that were not asked for. The latter must
// be 0, so numbers left from an earlier call with the same result are noticed.
void expectStatistics(const Result &result, std::uint32_t wanted, const std::vector<Value> &pixels)
{
    for (const std::uint32_t statistic : statistics) {
        // The count is expected even when it was not requested. PIM_STAT_ALL is compared as a
        // whole value, because it is a request of its own and can't be combined with single
        // statistics.
        const bool there = wanted == PIM_STAT_ALL || statistic == PIM_STAT_COUNT || (wanted & statistic) != 0;
        const Value expected = there ? expectedStatistic(statistic, pixels) : 0;
        const double value = result.read<double>(1, statistic)[0];
        // Deviations come from a difference of large sums.
        const Value tolerance = statistic == PIM_STAT_STANDARD_DEVIATION ? 1e-7L : 1e-14L;
        // The tolerance is relative: a sum of 1000 may be off by 1e-11. Where 0 is expected the
        // tolerance is 0 as well, so absent statistics have to match exactly.
        EXPECT_NEAR(value, static_cast<double>(expected), static_cast<double>(std::fabs(expected) * tolerance))
            << std::hex << statistic << " of " << wanted;
    }
}

TEST(Statistics, OfPixelsThatMeetACondition)
{
    const Result result(PIM_STAT_RESULT);
    forEachImage([&](const Image &image, const Picture &picture) {
        const bool bits = image.type == CORE_ONE_BIT;
        // Walking through the conditions by number relies on their constants being consecutive,
        // from PIM_ALL_PIXELS to PIM_LESS_OR_EQUAL.
        for (std::int32_t condition = PIM_ALL_PIXELS; condition <= PIM_LESS_OR_EQUAL; ++condition) {
            // Images of one bit refuse fractional limits, so they get 0 and 1.
            const double low = bits ? 0 : 17.8, high = bits ? 1 : 300;
            std::vector<Value> pixels;
            // The limits are wrapped to the pixel type before comparing, as PimStat is expected to
            // do: in 8 bits, 300 acts as 44. PimLocateEvent differs here and takes 300 as it is.
            for (const Value pixel : picture.pixels)
                if (test::meets(condition, pixel, test::wrapTo(image.type, low), test::wrapTo(image.type, high)))
                    pixels.push_back(pixel);
            PimStat(image, result, PIM_STAT_ALL, condition, low, high);
            expectStatistics(result, PIM_STAT_ALL, pixels);
        }
        // Partial requests over all pixels: the count alone, two statistics together, and two that
        // are derived from sums. The limits have no meaning here.
        for (const std::uint32_t wanted :
             {PIM_STAT_COUNT, PIM_STAT_MINIMUM | PIM_STAT_MAXIMUM_ABS, PIM_STAT_MEAN, PIM_STAT_SUM_OF_SQUARES}) {
            PimStat(image, result, wanted, PIM_DEFAULT, 0, 0);
            expectStatistics(result, wanted, picture.pixels);
        }
    });
}

TEST(Statistics, OfPixelsUnderAMaskOfAnyType)
{
    const Result result(PIM_STAT_RESULT);
    // The generator lives outside the loops, so each image gets a mask with a different pattern.
    std::mt19937 random(5);
    for (const std::uint32_t maskType : test::AllTypes)
        forEachImage([&](const Image &image, const Picture &picture) {
            // The mask is a view too, but at another row than the image and ending at the last
            // column and row of its parent, so the two can't be walked with one shared offset.
            const Image whole(maskType, image.width + 3, image.height + 2),
                mask(whole, 3, 2, image.width, image.height);
            // Not 0, though the low bits or the integer part may be.
            const Value set = maskType == CORE_FLOAT_32 ? 0.25L : test::wrapTo(maskType, 0x80);
            // Only the chosen pixels are written below. The others keep what a new image holds, so
            // the test depends on new images being all 0.
            Picture marks = mask.get();
            std::vector<Value> pixels;
            for (std::size_t index = 0; index < marks.pixels.size(); ++index)
                if (random() % 3 == 0) {
                    marks.pixels[index] = set;
                    pixels.push_back(picture.pixels[index]);
                }
            mask.put(marks);
            // The identifier of the mask travels in the place of the lower limit.
            PimStat(image, result, PIM_STAT_ALL, PIM_UNDER_MASK, mask, 0);
            expectStatistics(result, PIM_STAT_ALL, pixels);
        });
}

TEST(Statistics, OfFloatsLeaveOutWhatIsNotANumber)
{
    const Value nan = std::numeric_limits<Value>::quiet_NaN();
    // The first pixel is not a number. A search that took it as its starting value would never
    // replace it, since all comparisons with it are false.
    const Image image(CORE_FLOAT_32, 4, 1, {nan, 3, -7, nan});
    const Result result(PIM_STAT_RESULT);
    PimStat(image, result, PIM_STAT_ALL, PIM_ALL_PIXELS, 0, 0);
    EXPECT_EQ(result.read<double>(1, PIM_STAT_MINIMUM)[0], -7);
    EXPECT_EQ(result.read<double>(1, PIM_STAT_MAXIMUM_ABS)[0], 7);
    // The count and the sum treat such pixels differently from the extremes: all four are counted,
    // and the sum is spoilt by them.
    EXPECT_EQ(result.read<double>(1, PIM_STAT_COUNT)[0], 4);
    EXPECT_TRUE(std::isnan(result.read<double>(1, PIM_STAT_SUM)[0]));
    // With a condition, only 3 and -7 pass, however low the limit is, and the sum becomes a number
    // again.
    PimStat(image, result, PIM_STAT_ALL, PIM_GREATER, -1e300, 0);
    EXPECT_EQ(result.read<double>(1, PIM_STAT_SUM)[0], -4) << "they meet no condition but PIM_NOT_EQUAL";
}

// --- Projections ---

TEST(Projections, AreTheSumsOfColumnsAndRows)
{
    // More entries than the widest image has columns or rows. The comparison covers all of them,
    // so those beyond the image must be 0.
    constexpr std::int32_t entries = 310;
    const Result integers(PIM_PROJECTION_RESULT, entries), floats(PIM_PROJECTION_RESULT_FLOAT, entries);
    forEachImage([&](const Image &image, const Picture &picture) {
        for (const double angle : {PIM_COLUMNS, PIM_ROWS}) {
            std::vector<Value> sums(entries);
            for (std::int32_t y = 0; y < picture.height; ++y)
                for (std::int32_t x = 0; x < picture.width; ++x)
                    sums[static_cast<std::size_t>(angle == PIM_COLUMNS ? x : y)] += picture.at(x, y);
            if (image.type == CORE_FLOAT_32) {
                PimProject(image, floats, angle);
                const auto values = floats.read<float>(entries);
                // Float sums depend on the order of adding, so they may differ by an absolute 2
                // from the plain sum.
                for (std::size_t index = 0; index < entries; ++index)
                    EXPECT_NEAR(values[index], static_cast<double>(sums[index]), 2) << index;
            } else {
                // Integer sums wrap around at 32 bits: two pixels of 4000000000 give 8000000000,
                // which is kept as 3705032704. Negative sums become their unsigned pattern.
                for (Value &sum : sums)
                    sum = test::wrapTo(CORE_UNSIGNED_32, sum);
                PimProject(image, integers, angle);
                const auto values = integers.read(entries);
                EXPECT_EQ((std::vector<Value>{values.begin(), values.end()}), sums) << angle;
            }
        }
    });
}

TEST(Projections, OfFloatsAddUpInTheOrderOfTheTier)
{
    // Neighbouring floats near 1e8 are 8 apart, so a 1 added to 1e8 vanishes. The exact sum is 4,
    // and how much of it survives shows the order in which the pixels were added.
    const Image image(CORE_FLOAT_32, 8, 1, {1, 1e8, 1, -1e8, 1, 0, 1, 0});
    const Result result(PIM_PROJECTION_RESULT_FLOAT, 8);
    PimProject(image, result, PIM_ROWS);
    EXPECT_EQ(result.read<float>(1)[0], 4);
    const test::Offering only(test::Mmx);
    PimProject(image, result, PIM_ROWS);
    // Adding from left to right, the first two ones are lost in 1e8, -1e8 brings the sum back to
    // 0, and the last two ones make 2. The object above has to stay in scope until this call.
    EXPECT_EQ(result.read<float>(1)[0], 2);
}

// --- Differences ---

TEST(Differences, AreCountedBetweenAllTypes)
{
    const Result result(PIM_DIFFERENCE_RESULT);
    std::mt19937 random(5);
    for (const std::uint32_t type : test::AllTypes)
        forEachImage([&](const Image &image, const Picture &picture) {
            const Image other(type, image.width, image.height);
            Picture pixels = other.get();
            // About a third of the pixels are raised by 1, but wrapping to the other type makes
            // differences too: 300 becomes 44 in 8 bits. The expected count is therefore taken
            // from the values below, not from the number raised.
            for (std::size_t index = 0; index < pixels.pixels.size(); ++index)
                pixels.pixels[index] = test::wrapTo(type, picture.pixels[index] + (random() % 3 == 0 ? 1 : 0));
            other.put(pixels);

            std::uint32_t expected = 0;
            // True when exactly one of the two images has one bit. Two images of one bit are
            // compared like any other integers.
            const bool oneBit = (type == CORE_ONE_BIT) != (image.type == CORE_ONE_BIT);
            for (std::size_t index = 0; index < pixels.pixels.size(); ++index) {
                Value a = picture.pixels[index], b = pixels.pixels[index];
                if (oneBit) { // 0 or all ones, whatever the sign
                    const std::uint32_t deep = type == CORE_ONE_BIT ? image.type : type;
                    // A set bit stands for all ones in the deeper type, with the sign dropped on
                    // both sides. Against signed 8-bit pixels it becomes 255, and so does a pixel
                    // of -1, so the two are equal. Against floats it is just 1.
                    const std::uint32_t bits = deep == CORE_FLOAT_32 ? deep : deep & 0xFF;
                    const Value ones = deep == CORE_FLOAT_32 ? 1 : test::wrapTo(bits, -1);
                    Value &bit = type == CORE_ONE_BIT ? b : a;
                    Value &number = type == CORE_ONE_BIT ? a : b;
                    bit = bit == 0 ? 0 : ones;
                    number = test::wrapTo(bits, number);
                }
                // As soon as one image holds floats, both pixels are compared as floats, and
                // 16777217 equals 16777216. Integers are compared by value: a signed -1 differs
                // from an unsigned 255 though their bits are the same.
                if (type == CORE_FLOAT_32 || image.type == CORE_FLOAT_32)
                    expected += static_cast<float>(a) != static_cast<float>(b);
                else
                    expected += a != b;
            }
            PimCountDifference(image, other, result);
            EXPECT_EQ(result.read(1)[0], expected) << test::nameOf(type);
        });
}

// The other kind of result takes the same numbers, converted.
TEST(Measurement, OfFloatsFillsResultsOfIntegersAndTheOtherWayRound)
{
    const Image numbers(CORE_FLOAT_32, 2, 2, {1.5, 2, 1.5, 4}), bytes(CORE_UNSIGNED_8, 2, 2, {1, 2, 3, 4});
    const Image large(CORE_UNSIGNED_32, 1, 1, {4000000000});
    const Result sums(PIM_PROJECTION_RESULT, 2), floatSums(PIM_PROJECTION_RESULT_FLOAT, 2);
    PimProject(numbers, sums, PIM_COLUMNS);
    // The sum is converted, not the single pixels: 1.5 + 1.5 gives 3, while cutting each pixel
    // first would give 2.
    EXPECT_EQ(sums.read(2), (std::vector<std::uint32_t>{3, 6}));
    PimProject(bytes, floatSums, PIM_ROWS);
    EXPECT_EQ(floatSums.read<float>(2), (std::vector<float>{3, 7}));
    const Image differences(CORE_SIGNED_8, 2, 2, {2, 5, -6, 1});
    PimProject(differences, floatSums, PIM_COLUMNS);
    EXPECT_EQ(floatSums.read<float>(2), (std::vector<float>{-4, 6}));

    const Result events(PIM_EVENT_RESULT, 2), floatEvents(PIM_EVENT_RESULT_FLOAT, 2);
    PimLocateEvent(numbers, events, PIM_GREATER, 3, 0);
    // Only the 4 in the second row passes, so the second entry holds the filler -1.
    EXPECT_EQ(events.read<std::int32_t>(2, PIM_EVENT_VALUE), (std::vector<std::int32_t>{4, -1}));
    EXPECT_EQ(events.read<std::int32_t>(2, PIM_EVENT_Y), (std::vector<std::int32_t>{1, -1}));
    PimLocateEvent(large, floatEvents, PIM_GREATER, 3, 0);
    // 4000000000 doesn't fit a signed 32-bit number, so it would arrive negative if the pixel were
    // read as signed. A float holds it exactly.
    EXPECT_EQ(floatEvents.read<float>(2, PIM_EVENT_VALUE), (std::vector<float>{4e9f, -1}));
    EXPECT_EQ(floatEvents.read<double>(1, PIM_EVENT_COUNT)[0], 1);
}

// --- Events ---

TEST(Events, AreListedInOrderUntilTheResultIsFull)
{
    // With 5 entries the list fills up early for many conditions. With 40000 it never does, since
    // the largest image has 36000 pixels.
    for (const std::int32_t capacity : {5, 40000}) {
        const Result integers(PIM_EVENT_RESULT, capacity), floats(PIM_EVENT_RESULT_FLOAT, capacity);
        forEachImage([&](const Image &image, const Picture &picture) {
            for (std::int32_t condition = PIM_IN_RANGE; condition <= PIM_LESS_OR_EQUAL; ++condition) {
                const bool isFloat = image.type == CORE_FLOAT_32;
                // The call below passes 0.5 and 300.9. Among integers these act as 0 and 300, cut
                // towards zero, and among floats the upper one is first rounded to a float.
                const Value low = isFloat ? 0.5L : 0, high = isFloat ? 300.9f : 300;
                std::vector<Value> x, y, values;
                for (std::int32_t row = 0; row < picture.height; ++row)
                    for (std::int32_t column = 0; column < picture.width; ++column)
                        if (test::meets(condition, picture.at(column, row), low, high) &&
                            x.size() < static_cast<std::size_t>(capacity)) {
                            x.push_back(column);
                            y.push_back(row);
                            values.push_back(picture.at(column, row));
                        }
                // The number found has to be saved before the lists are padded with -1 to full
                // length. It never exceeds the capacity, as the scan stops adding there.
                const auto found = static_cast<std::uint32_t>(x.size());
                for (std::vector<Value> *const list : {&x, &y, &values})
                    list->resize(static_cast<std::size_t>(capacity), -1);

                const Result &result = isFloat ? floats : integers;
                PimLocateEvent(image, result, condition, 0.5, 300.9);
                EXPECT_EQ(result.read<double>(1, PIM_EVENT_COUNT)[0], found) << condition;
                const auto expectList = [&](std::uint32_t what, const std::vector<Value> &expected) {
                    std::vector<Value> list;
                    if (isFloat)
                        for (const float entry : result.read<float>(capacity, what))
                            list.push_back(entry);
                    else
                        for (const std::uint32_t entry : result.read(capacity, what)) {
                            // Unsigned 32-bit pixels may have the same pattern as the filler:
                            // 4294967295 is a pixel among the events found, but -1 behind them.
                            // Other types are read as signed all the way.
                            const bool large = image.type == CORE_UNSIGNED_32 && list.size() < found;
                            list.push_back(test::wrapTo(large ? CORE_UNSIGNED_32 : CORE_SIGNED_32, entry));
                        }
                    EXPECT_TRUE(list == expected) << condition << ", list " << std::hex << what;
                };
                expectList(PIM_EVENT_X, x);
                expectList(PIM_EVENT_Y, y);
                expectList(PIM_EVENT_VALUE, values);
            }
        });
    }
}

TEST(Events, AreCountedBeyondWhatFloatsCount)
{
    // 16777217, the first whole number that a float can't hold.
    constexpr std::int32_t many = (1 << 24) + 1;
    const Result events(PIM_EVENT_RESULT, many);
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_FLOAT_32}) {
        const Image image(type, many, 1);
        // The new image is all 0, so every pixel is an event and the list is filled exactly.
        PimLocateEvent(image, events, PIM_EQUAL, 0, 0);
        EXPECT_EQ(events.read(1, PIM_EVENT_COUNT)[0], std::uint32_t{many}) << test::nameOf(type);
    }

    // A float can't say so exactly, but it never says more than there are entries.
    const Image image(CORE_ONE_BIT, many + 2, 1);
    const Result floats(PIM_EVENT_RESULT_FLOAT, many + 2);
    PimLocateEvent(image, floats, PIM_EQUAL, 0, 0);
    float count = 0;
    PimGetResult(floats, PIM_EVENT_COUNT, &count);
    // 16777219 lies halfway between the floats 16777218 and 16777220, and the usual rounding picks
    // the higher. The count must be rounded down instead, or a caller would read past the last
    // entry.
    EXPECT_EQ(count, many + 1);
}

TEST(Events, CompareWithLimitsBeyondThePixelType)
{
    // 44 is what 300 becomes when wrapped to 8 bits. Wrapped limits would find it equal to 300 and
    // would count fewer than three pixels below 300.
    const Image image(CORE_UNSIGNED_8, 3, 1, {0, 44, 255});
    const Result result(PIM_EVENT_RESULT, 3);
    const struct {
        std::int32_t condition;
        double limit;
        std::uint32_t count;
    } cases[] = {{PIM_LESS, 300, 3},    {PIM_GREATER, -1, 3}, {PIM_GREATER, 300, 0},  {PIM_EQUAL, 300, 0},
                 {PIM_GREATER, NAN, 0}, {PIM_LESS, NAN, 0},   {PIM_NOT_EQUAL, NAN, 3}};
    for (const auto &asked : cases) {
        PimLocateEvent(image, result, asked.condition, asked.limit, 0);
        EXPECT_EQ(result.read(1, PIM_EVENT_COUNT)[0], asked.count) << asked.condition << " " << asked.limit;
    }
    const Image negative(CORE_SIGNED_8, 3, 1, {-4, -3, -2});
    // Limits that were not cut would let only -3 through and count 1.
    PimLocateEvent(negative, result, PIM_IN_RANGE, -3.5, -2.5); // as -3 and -2
    EXPECT_EQ(result.read(1, PIM_EVENT_COUNT)[0], 2u);
}

// Limits that can't be cut down to a pixel type act as they are, whoever takes them.
TEST(Conditions, TakeInfinityAndNoNumberAmongPixelsOfAllTypes)
{
    constexpr double limits[] = {-HUGE_VAL, 10, HUGE_VAL, NAN};
    const Result statistic(PIM_STAT_RESULT), integers(PIM_EVENT_RESULT, 4), floats(PIM_EVENT_RESULT_FLOAT, 4);
    for (const std::uint32_t type : test::AllTypes)
        for (std::int32_t condition = PIM_IN_RANGE; type != CORE_ONE_BIT && condition <= PIM_LESS_OR_EQUAL; ++condition)
            for (const double low : limits)
                for (const double high : limits) {
                    // Limits in disorder are an error for ranges. Comparisons with NAN are false,
                    // so pairs that contain it stay in, and 13 of the 16 pairs are tried.
                    if (low > high)
                        continue;
                    // The pixels fit all types, even signed 8 bits with its 127. One equals the
                    // finite limit and one lies just above it, which tells the strict conditions
                    // from those that include the limit.
                    const Image image(type, 4, 1, {0, 10, 11, 120}), binary(CORE_ONE_BIT, 4, 1);
                    std::vector<Value> expected;
                    for (const Value pixel : image.pixels())
                        expected.push_back(test::meets(condition, pixel, low, high));
                    const auto count = std::ranges::count(expected, 1);
                    SCOPED_TRACE(std::string(test::nameOf(type)) + ", condition " + std::to_string(condition) + ", " +
                                 std::to_string(low) + " to " + std::to_string(high));
                    // Three functions judge the same pixels and have to agree: here on each pixel,
                    // below on how many there are.
                    PimBinarize(image, binary, condition, low, high);
                    EXPECT_EQ(binary.pixels(), expected);
                    PimStat(image, statistic, PIM_STAT_COUNT, condition, low, high);
                    EXPECT_EQ(statistic.read<double>(1, PIM_STAT_COUNT)[0], count);
                    const Result &events = type == CORE_FLOAT_32 ? floats : integers;
                    PimLocateEvent(image, events, condition, low, high);
                    EXPECT_EQ(events.read<double>(1, PIM_EVENT_COUNT)[0], count);
                }
}

// --- Errors ---

TEST(Measurement, SaysWhatIsWrong)
{
    const Image image(CORE_UNSIGNED_8, 4, 3);
    // Allocated by a direct call and not held by an Image, so it must be freed by hand at the end.
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 4, 3, CORE_UNSIGNED_8, CORE_IMAGE);
    const Image bits(CORE_ONE_BIT, 4, 3), small(CORE_UNSIGNED_8, 3, 3);
    // The results are small on purpose: one entry for extremes is too few for a pair, and three
    // for projections are too few for four columns.
    const Result histogram(PIM_HISTOGRAM_RESULT, 256), extremes(PIM_EXTREME_RESULT, 1), statistic(PIM_STAT_RESULT),
        projection(PIM_PROJECTION_RESULT, 3), differences(PIM_DIFFERENCE_RESULT), events(PIM_EVENT_RESULT, 3);
    // Builds a call to run later from the table. The arguments are copied, because they are gone
    // when this function returns, while the result is taken by reference and outlives the table.
    const auto stat = [&](CoreIdentifier source, std::uint32_t what, std::int32_t condition, double low, double high) {
        return [&, source, what, condition, low, high] { PimStat(source, statistic, what, condition, low, high); };
    };
    // Each row makes a single call go wrong and gives the number and the sub-number of the error
    // it must raise.
    const struct {
        const char *name;
        std::function<void()> call;
        int number, subNumber;
    } cases[] = {
        {"histogram of bands", [&] { PimHistogram(colour, histogram); }, 44, 4},
        {"histogram into another result", [&] { PimHistogram(image, extremes); }, 4, 2},
        {"extremes of bands", [&] { PimFindExtreme(colour, extremes, PIM_FIND_MINIMUM); }, 44, 4},
        {"unknown extreme", [&] { PimFindExtreme(image, extremes, 6); }, 6, 1},
        {"statistics of bands", stat(colour, PIM_STAT_SUM, 0, 0, 0), 44, 4},
        {"no statistic", stat(image, 0, 0, 0, 0), 6, 1},
        {"unknown statistic", stat(image, PIM_STAT_SUM | 2, 0, 0, 0), 6, 1},
        {"all statistics and one", stat(image, PIM_STAT_ALL | PIM_STAT_SUM, 0, 0, 0), 6, 1},
        {"unknown condition", stat(image, PIM_STAT_SUM, 9, 0, 0), 6, 1},
        {"limits of bits", stat(bits, PIM_STAT_SUM, PIM_GREATER, 0.5, 0), 6, 1},
        {"limits in disorder", stat(image, PIM_STAT_SUM, PIM_OUT_OF_RANGE, 2, 1), 6, 1},
        {"mask of another size", stat(image, PIM_STAT_SUM, PIM_UNDER_MASK, small, 0), 86, 1},
        {"no mask", stat(image, PIM_STAT_SUM, PIM_UNDER_MASK, 0, 0), 3, 5},
        {"slanting projection", [&] { PimProject(image, projection, 45); }, 6, 1},
        {"short projection", [&] { PimProject(image, projection, PIM_COLUMNS); }, 6, 8},
        {"events of bands", [&] { PimLocateEvent(colour, events, PIM_LESS, 0, 0); }, 44, 4},
        {"events without condition", [&] { PimLocateEvent(image, events, PIM_ALL_PIXELS, 0, 0); }, 6, 1},
        {"events between no limits", [&] { PimLocateEvent(image, events, PIM_IN_RANGE, 2, 1); }, 6, 1},
        {"difference of bands", [&] { PimCountDifference(image, colour, differences); }, 44, 4},
        {"two extremes", [&] { PimFindExtreme(image, extremes, PIM_FIND_BOTH); }, 6, 8},
    };
    for (const auto &wrong : cases) {
        SCOPED_TRACE(wrong.name);
        wrong.call();
        test::expectError(wrong.number, wrong.subNumber);
    }
    CoreBufFree(colour);
}

TEST(Measurement, StaysInItsResultWhenNobodyChecks)
{
    const Image image(CORE_UNSIGNED_8, 3000, 200);
    CoreBufClear(image, 1);
    const Result projection(PIM_PROJECTION_RESULT, 5), extremes(PIM_EXTREME_RESULT, 1), statistic(PIM_STAT_RESULT);
    // The setting belongs to the library and not to this test, so it has to be switched on again
    // at the end, or later tests that wait for errors would fail.
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    PimProject(image, projection, PIM_COLUMNS);
    // Each of the 3000 columns adds up to 200, and only the first five have room in the result.
    // The rest must be dropped, not written behind it.
    EXPECT_EQ(projection.read(5), std::vector<std::uint32_t>(5, 200));
    PimProject(image, projection, PIM_ROWS);
    EXPECT_EQ(projection.read(5), std::vector<std::uint32_t>(5, 3000));
    PimFindExtreme(image, extremes, PIM_FIND_BOTH);
    // With room for one of the two extremes, the minimum is kept, as it comes first.
    EXPECT_EQ(extremes.read(1)[0], 1u);
    // Condition 9 doesn't exist. Without the check no pixel meets it, and the count is 0.
    PimStat(image, statistic, PIM_STAT_ALL, 9, 0, 0);
    EXPECT_EQ(statistic.read<double>(1, PIM_STAT_COUNT)[0], 0);
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

} // namespace
