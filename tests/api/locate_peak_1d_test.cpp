// PimLocatePeak1d against a plain search.
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cmath>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// The position has its fraction in the lowest bits: with one fraction bit, 5 means 2.5. The
// intensity is the mean of the window, rounded down.
struct Peak {
    std::int64_t position, intensity;
};

// Slides a window over the line, keeps the one with the largest sum and returns its centre of
// gravity. For {0, 4, 8, 4}, width 3 and one fraction bit, the window at 1 wins with sum 16 and
// moment 0 * 4 + 1 * 8 + 2 * 4 = 16, so the position is 2 + 32 / 16 = 4, which means pixel 2, and
// the intensity is 16 / 3 = 5.
Peak expectedPeak(const std::vector<std::int64_t> &line, int width, double contrast, int fractionBits)
{
    // Starting below zero lets the first window win even if it holds nothing but zeros.
    std::int64_t most = -1, moment = 0, start = 0;
    for (int first = 0; first + width <= static_cast<int>(line.size()); ++first) {
        std::int64_t sum = 0, turning = 0;
        for (int k = 0; k < width; ++k) {
            sum += line[static_cast<std::size_t>(first + k)];
            turning += k * line[static_cast<std::size_t>(first + k)];
        }
        if (sum >= most) { // the last one of equals
            most = sum;
            moment = turning;
            start = first;
        }
    }
    // Comparing sums avoids rounding the mean: a contrast of 46.6 becomes 47, so a window of 4
    // needs a sum of 188. The test for 0 also keeps the division below from dividing by zero when
    // the contrast is 0.
    if (most == 0 || most < std::lround(contrast) * width)
        return {-1, 0};
    return {(start << fractionBits) + (moment << fractionBits) / most, most / width};
}

TEST(Peaks, AreFoundInRowsAndColumns)
{
    std::mt19937 random(1);
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_UNSIGNED_16})
        for (const std::uint32_t positionType : {CORE_UNSIGNED_8, CORE_UNSIGNED_16})
            for (const bool rows : {false, true})
                for (const int width : {1, 4, 69}) {
                    // Width 69 leaves just two window places in a line of 70. The fraction bits
                    // are 1, 1 and 0 for the three widths, so that even position 69 becomes at
                    // most 138 and fits a byte.
                    const int lines = 130, length = 70, fractionBits = width % 3;
                    const Image whole(type, 200, 200);
                    // A child that starts inside a larger image, so rows of the source don't
                    // follow each other directly in memory.
                    const Image image(whole, 3, 2, rows ? length : lines, rows ? lines : length);
                    Picture picture = image.get();
                    for (Value &pixel : picture.pixels)
                        pixel = random() % 3 == 0 ? test::randomPixel(type, random) : 5;
                    for (int k = 0; k < length; ++k) // a line without anything
                        (rows ? picture.at(k, 7) : picture.at(7, k)) = 0;
                    image.put(picture);

                    const double contrast = width == 1 ? 0 : 46.6;
                    // Both results are longer than the number of lines and have several rows,
                    // which shows whether anything beyond the 130 results in row 2 is touched.
                    const Image positions(positionType, lines + 2, 5), intensities(type, lines + 1, 3);
                    Picture expectedPositions = positions.get(), expectedIntensities = intensities.get();
                    for (Value &pixel : expectedPositions.pixels)
                        pixel = 77; // must stay, but for one row
                    positions.put(expectedPositions);
                    // Result number n stands in column n, whether the scanned lines are rows or
                    // columns.
                    for (int line = 0; line < lines; ++line) {
                        std::vector<std::int64_t> pixels;
                        for (int k = 0; k < length; ++k)
                            pixels.push_back(
                                static_cast<std::int64_t>(rows ? picture.at(k, line) : picture.at(line, k)));
                        const Peak peak = expectedPeak(pixels, width, contrast, fractionBits);
                        expectedPositions.at(line, 2) = test::wrapTo(positionType, peak.position);
                        expectedIntensities.at(line, 2) = peak.intensity;
                    }

                    const std::uint32_t control =
                        (rows ? PIM_SCAN_ROWS : PIM_SCAN_COLUMNS) | PIM_FRACTION_BITS(fractionBits);
                    PimLocatePeak1d(image, positions, intensities, 2, width, contrast, control, PIM_DEFAULT);
                    ASSERT_EQ(test::errorText(), "");
                    EXPECT_EQ(positions.pixels(), expectedPositions.pixels) << test::nameOf(type) << rows << width;
                    EXPECT_EQ(intensities.pixels(), expectedIntensities.pixels) << test::nameOf(type) << rows << width;
                }
}

// The columns have their 9 in rows 2, 1 and 0, so row 2 becomes 2, 1, 0. The 9 of the first column
// lies in that same row and has to be read before the 2 replaces it.
TEST(Peaks, MayBeWrittenIntoTheirImage)
{
    const Image image(CORE_UNSIGNED_8, 3, 4, {0, 0, 9, 0, 9, 0, 9, 0, 0, 0, 0, 0});
    PimLocatePeak1d(image, image, 0, 2, 1, 0, PIM_DEFAULT, PIM_DEFAULT);
    EXPECT_EQ(image.pixels(), (std::vector<Value>{0, 0, 9, 0, 9, 0, 2, 1, 0, 0, 0, 0}));
}

TEST(Peaks, SayWhatIsWrong)
{
    const Image image(CORE_UNSIGNED_8, 20, 300), positions(CORE_UNSIGNED_16, 20, 4), bytes(CORE_UNSIGNED_8, 20, 4);
    const Image negative(CORE_SIGNED_8, 20, 4), deep(CORE_UNSIGNED_32, 20, 300), narrow(CORE_UNSIGNED_16, 19, 4);
    // A plain identifier without an Image around it, so it has to be freed by hand at the end.
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 20, 4, CORE_UNSIGNED_16, CORE_IMAGE);
    // The first entry goes to the limits and must succeed: the last of 4 rows, a width of 299 in
    // columns of 300 and a contrast of 255. The others expect an error number and its sub-number.
    const struct {
        CoreIdentifier source, positions, intensities;
        std::int32_t row, width;
        double contrast;
        std::uint32_t control;
        double reserved;
        int number, subNumber;
    } cases[] = {
        {image, positions, bytes, 3, 299, 255, PIM_DEFAULT, PIM_DEFAULT, 0, 0},
        {image, colour, 0, 0, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 45, 1},
        {image, positions, negative, 0, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 45, 6},
        {image, positions, 0, 0, 3, 0, PIM_SCAN_ROWS | PIM_SCAN_COLUMNS, PIM_DEFAULT, 86, 9},
        {image, positions, 0, 0, 3, 0, PIM_SCAN_COLUMNS | 3, PIM_DEFAULT, 86, 9},
        {image, positions, 0, 0, 3, 0, PIM_SCAN_COLUMNS | 8, PIM_DEFAULT, 86, 9},
        {deep, positions, 0, 0, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 45, 4},
        {image, positions, positions, 0, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 45, 4},
        {image, bytes, 0, 0, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 45, 4}, // columns of 300 pixels
        {image, positions, 0, 4, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 6, 2},
        {image, positions, 0, -1, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 6, 2},
        {image, positions, 0, 0, 0, 0, PIM_DEFAULT, PIM_DEFAULT, 46, 5},
        {image, positions, 0, 0, 300, 0, PIM_DEFAULT, PIM_DEFAULT, 46, 5},
        {image, narrow, 0, 0, 3, 0, PIM_DEFAULT, PIM_DEFAULT, 6, 8},
        {image, positions, 0, 0, 3, 256, PIM_DEFAULT, PIM_DEFAULT, 6, 1},
        {image, positions, 0, 0, 3, NAN, PIM_DEFAULT, PIM_DEFAULT, 6, 1},
        {image, positions, 0, 0, 3, 0, PIM_DEFAULT, 0, 6, 1},
    };
    for (const auto &wrong : cases) {
        PimLocatePeak1d(wrong.source, wrong.positions, wrong.intensities, wrong.row, wrong.width, wrong.contrast,
                        wrong.control, wrong.reserved);
        // The index of the entry tells which one failed.
        SCOPED_TRACE(&wrong - cases);
        test::expectError(wrong.number, wrong.subNumber);
    }
    CoreBufFree(colour);
}

} // namespace
