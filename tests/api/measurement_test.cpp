// Measurements of images, against plain scans over their pixels.
#include "core/test_controls.h"
#include "support/image.h"
#include "support/result.h"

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
    std::mt19937 random(3);
    for (const std::uint32_t type : test::AllTypes)
        for (const std::int32_t width : {1, 7, 33, 300})
            for (const int rows : {0, 5}) {
                const std::int32_t height = width == 300 ? 120 : 12;
                const Image whole(type, width + 5, height + 3), image(whole, 3, 1, width, height);
                Picture picture = whole.get();
                for (Value &pixel : picture.pixels)
                    pixel = test::randomPixel(type, random);
                whole.put(picture);
                SCOPED_TRACE(std::string(test::nameOf(type)) + ", width " + std::to_string(width) +
                             (rows != 0 ? ", in strips" : ""));
                pelx::test::cutIntoStrips(rows);
                check(image, image.get());
                pelx::test::cutIntoStrips(0);
                CoreError error;
                ASSERT_EQ(CoreGetError(&error), 0) << error.text;
                if (testing::Test::HasFailure())
                    return;
            }
}

TEST(Histogram, CountsThePixelsOfEachValue)
{
    for (const std::int32_t entries : {10, 255, 256, 70000}) {
        const Result histogram(PIM_HISTOGRAM_RESULT, entries);
        forEachImage([&](const Image &image, const Picture &picture) {
            std::vector<std::uint32_t> expected(static_cast<std::size_t>(entries));
            for (const Value pixel : picture.pixels) {
                const std::uint32_t unsignedType = image.type == CORE_FLOAT_32 ? CORE_UNSIGNED_32 : image.type & 0xFF;
                const Value bin = test::wrapTo(unsignedType, pixel);
                if (bin < entries)
                    ++expected[static_cast<std::size_t>(bin)];
            }
            PimHistogram(image, histogram);
            EXPECT_EQ(histogram.read(entries), expected);
        });
    }
}

TEST(Extremes, AreFoundInAllTypes)
{
    const Result integers(PIM_EXTREME_RESULT, 2), floats(PIM_EXTREME_RESULT_FLOAT, 2);
    forEachImage([&](const Image &image, const Picture &picture) {
        const auto [lowest, highest] = std::ranges::minmax(picture.pixels);
        std::vector<Value> magnitudes = picture.pixels;
        for (Value &pixel : magnitudes)
            pixel = std::fabs(pixel);
        const auto [lowestAbs, highestAbs] = std::ranges::minmax(magnitudes);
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
            PimFindExtreme(image, floats, wanted.which);
            PimFindExtreme(image, integers, wanted.which);
            const auto asFloats = floats.read<float>(count);
            const auto asIntegers = integers.read(count);
            for (std::size_t k = 0; k < wanted.expected.size(); ++k) {
                EXPECT_EQ(asFloats[k], static_cast<float>(wanted.expected[k])) << wanted.which;
                EXPECT_EQ(asIntegers[k], test::wrapTo(CORE_UNSIGNED_32, wanted.expected[k])) << wanted.which;
            }
        }
    });
}

// --- Errors ---

TEST(Measurement, SaysWhatIsWrong)
{
    const Image image(CORE_UNSIGNED_8, 4, 3);
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 4, 3, CORE_UNSIGNED_8, CORE_IMAGE);
    const Result histogram(PIM_HISTOGRAM_RESULT, 256), extremes(PIM_EXTREME_RESULT, 1);
    const struct {
        const char *name;
        std::function<void()> call;
        int number, subNumber;
    } cases[] = {
        {"histogram of bands", [&] { PimHistogram(colour, histogram); }, 44, 4},
        {"histogram into another result", [&] { PimHistogram(image, extremes); }, 4, 2},
        {"extremes of bands", [&] { PimFindExtreme(colour, extremes, PIM_FIND_MINIMUM); }, 44, 4},
        {"unknown extreme", [&] { PimFindExtreme(image, extremes, 6); }, 6, 1},
        {"two extremes", [&] { PimFindExtreme(image, extremes, PIM_FIND_BOTH); }, 6, 8},
    };
    for (const auto &wrong : cases) {
        wrong.call();
        CoreError error;
        EXPECT_EQ(CoreGetError(&error), wrong.number) << wrong.name;
        EXPECT_EQ(error.subNumber, wrong.subNumber) << wrong.name << ": " << error.text;
    }
    CoreBufFree(colour);
}

} // namespace
