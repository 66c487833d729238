// PimRank: every pixel against the sorted ones under the element.
#include "support/error.h"
#include "support/neighbourhood_check.h"

#include "core/test_controls.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Holds PimRank to answers found by brute force. An Element describes a neighbourhood; its check
// writes the description into a structuring element buffer and gives test::check both the call of
// PimRank and a function that collects, sorts and picks the pixels under the entries. The fields
// are read at each check, so a test can change them between calls. Later tests call PimRank
// directly: with failing allocations, on a scene whose result is known beforehand, beside erosion
// and dilation, and with arguments it refuses.
struct Element {
    std::uint32_t type;
    std::int32_t sizeX, sizeY;
    std::vector<Value> entries;
    // The default centre rounds down, so 4 columns have theirs at 1. It is worked out once, on
    // construction, from the sizes declared above it.
    std::int32_t centreX = (sizeX - 1) / 2, centreY = (sizeY - 1) / 2;
    std::int32_t overscan = CORE_OVERSCAN_NEAREST, overscanValue = 0;
    std::uint32_t word = 0; // of a predefined one
    bool sparse = false;

    void check(std::uint32_t source, std::uint32_t destination, std::int32_t rank, std::int32_t width,
               std::int32_t height) const
    {
        const Image buffer(type, sizeX, sizeY, entries, CORE_STRUCTURING_ELEMENT);
        CoreBufControlNeighborhood(buffer, CORE_KERNEL_CENTRE_X, centreX);
        CoreBufControlNeighborhood(buffer, CORE_KERNEL_CENTRE_Y, centreY);
        CoreBufControlNeighborhood(buffer, CORE_KERNEL_OVERSCAN, overscan);
        CoreBufControlNeighborhood(buffer, CORE_KERNEL_OVERSCAN_VALUE, overscanValue);
        // A predefined word replaces the buffer in the call, while the expected pixels still come
        // from entries, centre and overscan. These have to describe the same neighbourhood as the
        // word.
        const std::uint32_t element = word != 0 ? word : static_cast<CoreIdentifier>(buffer);
        test::check({"rank " + std::to_string(rank) + " of " + std::to_string(sizeX) + " x " + std::to_string(sizeY),
                     source,
                     destination,
                     {centreX, centreY, sizeX - 1 - centreX, sizeY - 1 - centreY},
                     overscan,
                     overscanValue,
                     [&](CoreIdentifier from, CoreIdentifier to) { PimRank(from, to, element, rank, PIM_GREY); },
                     [&](const auto &pixel) {
                         std::vector<Value> under;
                         // What an entry holds doesn't matter unless it is CORE_DONT_CARE: 0, -7
                         // and 32767 take their pixel in just as 1 does.
                         for (std::int32_t y = 0; y < sizeY; ++y)
                             for (std::int32_t x = 0; x < sizeX; ++x)
                                 if (entries[static_cast<std::size_t>(y * sizeX + x)] != CORE_DONT_CARE)
                                     under.push_back(pixel(x - centreX, y - centreY));
                         const std::size_t count = under.size();
                         // Places count from 1. The median of 9 pixels is the 5th and that of 4
                         // the 2nd, the lower of the middle two; a rank beyond the count becomes
                         // the last place. At least one entry and a rank from 1 on are needed,
                         // since place 0 would index before the first pixel.
                         const std::size_t place =
                             std::min(rank == PIM_MEDIAN ? (count + 1) / 2 : static_cast<std::size_t>(rank), count);
                         // Missing pixels go to the end that is farther away.
                         const int end = 2 * place > count + 1 ? -1 : 1;
                         // NaN has no order, which a sort needs, so a pair stands for it that goes
                         // before or after all numbers. For the 5th of 9 pixels the missing ones
                         // go last (10 is not above 10), for the 6th they go first (12 is).
                         std::ranges::sort(under, {}, [end](Value value) {
                             return std::isnan(value) ? std::pair(end, Value{0}) : std::pair(0, value);
                         });
                         return test::wrapTo(destination, under[place - 1]);
                     },
                     false,
                     sparse},
                    width, height);
    }
};

constexpr Value none = CORE_DONT_CARE;

TEST(Rank, IsExactForAllTypes)
{
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t destination : test::AllTypes) {
            // Four of the six entries count. The centre is the top right corner, so the margins
            // passed on are 2 on the left, 0 above, 0 on the right and 1 below.
            const Element any{CORE_SIGNED_32, 3, 2, {0, none, -7, 1, 32767, none}, 2, 0};
            any.check(source, destination, 3, 21, 4);
            const Element five{CORE_FLOAT_32, 1, 5, {1, 1, 0.5L, 1, -32768}, 0, 4};
            five.check(source, destination, PIM_MEDIAN, 21, 7);
            if (HasFatalFailure())
                return;
        }
}

TEST(Rank, FindsEveryRankOfTheUsualElements)
{
    const Element square{CORE_SIGNED_32, 3, 3, std::vector<Value>(9, 1), 1, 1, CORE_OVERSCAN_NEAREST, 0, PIM_SQUARE_3};
    const Element cross{
        CORE_SIGNED_32,          3, 3, {none, 1, none, 1, 1, 1, none, 1, none}, 1, 1, CORE_OVERSCAN_NONE, 0,
        PIM_CROSS_3 | PIM_INSIDE};
    const Element large{
        CORE_SIGNED_32, 5, 5, std::vector<Value>(25, 1), 2, 2, CORE_OVERSCAN_NONE, 0, PIM_SQUARE_5 | PIM_ANY_BORDER};
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_16, CORE_UNSIGNED_32, CORE_FLOAT_32, CORE_ONE_BIT}) {
        // Ranks 1 and 9 of this square are left to ExtremesOfTheSquareErodeAndDilate.
        for (std::int32_t rank = 2; rank <= 8; ++rank)
            square.check(type, type, rank, 40, 4);
        // The cross has 5 entries, so 6 and 2147483647 both mean the largest pixel.
        for (const std::int32_t rank : {1, 2, 3, 4, 5, 6, 2147483647})
            cross.check(type, type, rank, 40, 4);
        // 13 and PIM_MEDIAN name the same place among 25, and 26 falls back to 25.
        for (const std::int32_t rank : {1, 12, 13, 25, 26, PIM_MEDIAN})
            large.check(type, type, rank, 40, 7);
        if (HasFatalFailure())
            return;
    }
}

TEST(Rank, TakesElementsOfAnySize)
{
    std::mt19937 random(7);
    for (const auto &[sizeX, sizeY] :
         {std::pair{1, 1}, std::pair{2, 2}, std::pair{7, 7}, std::pair{17, 16}, std::pair{40, 3}})
        for (const std::int32_t overscan : {CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_CONSTANT, CORE_OVERSCAN_NONE}) {
            Element element{CORE_UNSIGNED_16, sizeX, sizeY, {}};
            // Entry 0 stays in, so that even the 1 x 1 element has one.
            for (std::int32_t k = 0; k < sizeX * sizeY; ++k)
                element.entries.push_back(k % 18 == 1 ? none : 1); // of 17 x 16 there are 256 left
            element.centreX = static_cast<std::int32_t>(random() % static_cast<unsigned>(sizeX));
            element.overscan = overscan;
            element.overscanValue = 50;
            for (const std::uint32_t type : {CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_FLOAT_32})
                element.check(type, type, overscan == CORE_OVERSCAN_NONE ? 4 : PIM_MEDIAN, sizeX + 6, sizeY + 1);
            if (overscan == CORE_OVERSCAN_NEAREST) // all pixels alike
                element.check(CORE_UNSIGNED_8, CORE_UNSIGNED_8, PIM_MEDIAN, 1, 1);
            if (HasFatalFailure())
                return;
        }
}

TEST(Rank, FindsMediansAtAnyWidth)
{
    const Element square{CORE_UNSIGNED_8, 5, 5, std::vector<Value>(25, 1)},
        cross{CORE_SIGNED_32, 3, 3, {none, 1, none, 1, 1, 1, none, 1, none}},
        row{CORE_UNSIGNED_8, 7, 1, {1, 1, 1, 1, 1, 1, 1}};
    // Goes from 1 to 40 one by one, then jumps by 2019 to 2059 and ends.
    for (std::int32_t width = 1; width <= 2059; width += width < 40 ? 1 : 2019) // the last one is done in several runs
        for (const Element &element : {square, cross, row}) {
            element.check(CORE_UNSIGNED_8, CORE_UNSIGNED_8, PIM_MEDIAN, width, 2);
            element.check(CORE_SIGNED_16, CORE_SIGNED_16, PIM_MEDIAN, width, 2);
            if (HasFatalFailure())
                return;
        }
}

TEST(Rank, TakesLargeRectangles)
{
    // Two ranks lie near the top, 199 of 200 entries and 34000 of 34200. The last element has
    // 65536 entries, one more than the largest 16-bit number.
    constexpr struct {
        std::int32_t sizeX, sizeY, rank, width, height;
    } cases[] = {
        {13, 12, PIM_MEDIAN, 530, 2}, // wider than what is ranked at a time
        {31, 31, PIM_MEDIAN, 9, 20},  {150, 1, 20, 9, 3},           {2, 100, 199, 20, 3}, //
        {190, 180, 34000, 2, 2},      {256, 256, PIM_MEDIAN, 1, 1}, // 16 bits don't hold the number of entries
    };
    for (const auto &[sizeX, sizeY, rank, width, height] : cases)
        for (const std::uint32_t type : {CORE_UNSIGNED_8, width > 1 ? CORE_SIGNED_8 : CORE_UNSIGNED_16}) {
            const Element element{CORE_UNSIGNED_8, sizeX, sizeY,
                                  std::vector<Value>(static_cast<std::size_t>(sizeX * sizeY), 1)};
            element.check(type, type, rank, width, height);
            if (HasFatalFailure())
                return;
        }
}

// In an image higher than what is ranked at a time.
TEST(Rank, LeavesMissingPixelsOut)
{
    Element any{CORE_SIGNED_32, 3, 2, {0, none, -7, 1, 32767, none}, 2, 0},
        square{CORE_SIGNED_32, 3, 3, std::vector<Value>(9, 1)};
    any.sparse = square.sparse = true;
    for (const std::int32_t rank : {1, 2, 3, 4, PIM_MEDIAN}) {
        any.check(CORE_FLOAT_32, CORE_FLOAT_32, rank, 21, 70);
        // Ranks 4 to 7 of nine lie on both sides of the turn after the 5th: missing pixels are
        // sorted last for 4 and 5, first for 6 and 7.
        square.check(CORE_FLOAT_32, CORE_FLOAT_32, rank + 3, 21, 4);
    }
}

// Where memory ends, all strips are done or none.
TEST(Rank, ThatFindsNoMemoryLeavesTheDestination)
{
    std::mt19937 random(3);
    const Image source(CORE_UNSIGNED_8, 600, 40), result(CORE_UNSIGNED_8, 600, 40);
    source.putNoise(random);
    const Image element(CORE_UNSIGNED_8, 13, 13, std::vector<Value>(169, 1), CORE_STRUCTURING_ELEMENT);
    PimRank(source, result, element, PIM_MEDIAN, PIM_GREY);
    const std::vector<Value> medians = result.pixels(), untouched(medians.size(), 7);
    pelx::test::cutIntoStrips(13);
    bool failed = true;
    // Each turn lets one more allocation succeed before the failures begin, until a run gets
    // through.
    for (int first = 0; failed && first < 20; ++first) {
        CoreBufClear(result, 7);
        pelx::test::failAllocations(first, 1000);
        PimRank(source, result, element, PIM_MEDIAN, PIM_GREY);
        // Failures end here, before pixels() needs memory of its own.
        pelx::test::failAllocations(0, 0);
        failed = CoreGetError(nullptr) != 0;
        ASSERT_EQ(result.pixels(), failed ? untouched : medians) << "allocation " << first;
        // The first two turns have to fail, which shows that the failures reach PimRank. After the
        // loop, failed must be false: a success ended it, not the limit of 20.
        EXPECT_TRUE(failed || first > 1);
    }
    EXPECT_FALSE(failed);
    pelx::test::cutIntoStrips(0);
}

TEST(Rank, RemovesSpecksAndKeepsEdges)
{
    const Image source(CORE_UNSIGNED_8, 40, 20), result(CORE_UNSIGNED_8, 40, 20);
    CoreBufClear(Image(source, 20, 0, 20, 20), 200);
    const std::vector<Value> clean = source.pixels();
    // The specks cover at most 2 of the nine pixels under the square, too few to reach the 5th
    // place. Beside the straight edge, 6 of nine lie on the pixel's own side, so the edge doesn't
    // move.
    CoreBufClear(Image(source, 5, 5, 1, 1), 255);
    CoreBufClear(Image(source, 30, 9, 1, 2), 0);
    PimRank(source, result, PIM_SQUARE_3, PIM_MEDIAN, PIM_GREY);
    EXPECT_EQ(result.pixels(), clean);
}

TEST(Rank, ExtremesOfTheSquareErodeAndDilate)
{
    for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY}) {
        const Image source(CORE_UNSIGNED_8, 9, 9), rank(CORE_UNSIGNED_8, 9, 9), steps(CORE_UNSIGNED_8, 9, 9);
        CoreBufClear(Image(source, 2, 3, 4, 5), 7);
        // Rank 1 of nine is the minimum and rank 9 the maximum. Whole images are compared, so the
        // border has to agree too: the square takes PIM_INSIDE beside the erosion and not beside
        // the dilation.
        PimRank(source, rank, PIM_SQUARE_3 | PIM_INSIDE, 1, mode);
        PimErode(source, steps, 1, mode);
        EXPECT_EQ(rank.pixels(), steps.pixels());
        PimRank(source, rank, PIM_SQUARE_3, 9, mode);
        PimDilate(source, steps, 1, mode);
        EXPECT_EQ(rank.pixels(), steps.pixels());
    }
}

TEST(Rank, RefusesWrongArguments)
{
    const Image image(CORE_UNSIGNED_8, 8, 8), result(CORE_UNSIGNED_8, 8, 8);
    const Image element(CORE_SIGNED_32, 3, 3, std::vector<Value>(9, none), CORE_STRUCTURING_ELEMENT);
    const auto expect = [&](std::int32_t number, std::uint32_t word, std::int32_t rank, std::uint32_t mode) {
        CoreBufClear(result, 9);
        PimRank(image, result, word, rank, mode);
        EXPECT_EQ(CoreGetError(nullptr), number) << test::errorText();
        EXPECT_EQ(result.pixels()[0], 9);
    };
    expect(6, PIM_SQUARE_3, 0, PIM_GREY);
    expect(6, PIM_SQUARE_3, -1, PIM_GREY);
    expect(6, PIM_SQUARE_3, 5, PIM_GREY | PIM_BINARY);
    expect(4, image, 5, PIM_GREY);
    expect(0, element, 5, PIM_GREY); // without any entry nothing changes
    // The columns run from 0 to 2, so 3 is the first centre outside. With its centre inside, the
    // same element was accepted just before.
    CoreBufControlNeighborhood(element, CORE_KERNEL_CENTRE_X, 3);
    expect(6, element, 5, PIM_GREY);
}

} // namespace
