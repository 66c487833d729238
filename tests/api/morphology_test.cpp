// PimErode, PimDilate, PimOpen, PimClose and PimConnectMap: every pixel against its definition.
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

using Iterated = void (*)(CoreIdentifier, CoreIdentifier, std::int32_t, std::uint32_t);

// The result of so many steps: the best pixel that is so far away at most. Those beyond the image stand for the
// nearest ones, which take part anyway.
void checkSteps(bool erode, std::uint32_t source, std::uint32_t destination, std::int32_t iterations,
                std::uint32_t mode, std::int32_t width, std::int32_t height, bool sparse = false)
{
    const Iterated operation = erode ? PimErode : PimDilate;
    // The mode can carry a border flag as well, so the bit is tested instead of comparing the
    // whole.
    const bool binary = (mode & PIM_BINARY) != 0;
    // After as many steps as the longer side has pixels, each pixel has been seen from everywhere.
    // The limit keeps the loops below finite: 2147483647 steps on 3 x 31 pixels are checked as 31.
    const std::int32_t reach = std::min(iterations, std::max(width, height));
    test::check({std::string(erode ? "erosion, " : "dilation, ") + std::to_string(iterations) +
                     (binary ? " times, binary" : " times"),
                 source,
                 destination,
                 {reach, reach, reach, reach},
                 CORE_OVERSCAN_NEAREST,
                 0,
                 [&](CoreIdentifier from, CoreIdentifier to) { operation(from, to, iterations, mode); },
                 [&](const auto &pixel) {
                     // In binary mode a pixel is reduced to 0 or 1 before the comparison, so -5
                     // and 300 count the same.
                     const auto seen = [&](std::int32_t x, std::int32_t y) {
                         return binary ? pixel(x, y) != 0 : pixel(x, y);
                     };
                     // One step looks at 3 x 3 pixels, so n steps look at a square of 2n + 1: 9 x
                     // 9 after four. fmin and fmax pass over NaN, and the result is NaN only if
                     // the whole square is.
                     Value best = seen(0, 0);
                     for (std::int32_t y = -reach; y <= reach; ++y)
                         for (std::int32_t x = -reach; x <= reach; ++x)
                             best = erode ? std::fmin(best, seen(x, y)) : std::fmax(best, seen(x, y));
                     // Wrapping turns -1 into all ones for any integer type, such as 255 in
                     // unsigned 8-bit. A float has no such pattern and takes 1.
                     const Value allOnes = test::isFloat(destination) ? 1 : -1;
                     return test::wrapTo(destination, binary ? best * allOnes : best);
                 },
                 true,
                 sparse},
                width, height);
}

TEST(Morphology, ErodesAndDilatesAllTypes)
{
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t destination : test::AllTypes)
            for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY | PIM_ANY_BORDER})
                for (const std::int32_t iterations : {1, 4}) {
                    // Each combination runs either the erosion or the dilation, picked from the
                    // count and the mode.
                    checkSteps(iterations + mode % 7 > 4, source, destination, iterations, mode, 37, 5);
                    if (HasFatalFailure())
                        return;
                }
}

TEST(Morphology, TakesAnyNumberOfSteps)
{
    for (const std::uint32_t type : {CORE_SIGNED_16, CORE_FLOAT_32, CORE_ONE_BIT})
        for (const std::int32_t iterations : {2, 3, 5, 8, 2147483647})
            for (const auto &[width, height] : {std::pair{3, 31}, std::pair{35, 4}, std::pair{13, 9}})
                for (const std::int32_t rows : {0, 3}) {
                    // A setting outside the call, so it has to go back to 0 before the test can
                    // return, or later tests would run with it.
                    pelx::test::cutIntoStrips(rows);
                    // Even counts erode, odd ones dilate, the largest one included.
                    checkSteps(iterations % 2 == 0, type, type, iterations, PIM_GREY, width, height);
                    pelx::test::cutIntoStrips(0);
                    if (HasFatalFailure())
                        return;
                }
}

// A single dark pixel in a wide, low image, in place: it must reach both ends.
TEST(Morphology, EndsAtOnceWithTheLargestCount)
{
    const Image image(CORE_UNSIGNED_8, 100000, 4);
    CoreBufClear(image, 9);
    // From column 300 the pixel has to travel 99699 columns to the right end, one for each step.
    Image(image, 300, 2, 1, 1).put({1, 1, {5}});
    PimErode(image, image, 2147483647, PIM_GREY);
    const std::vector<Value> pixels = image.pixels();
    EXPECT_TRUE(std::ranges::all_of(pixels, [](Value pixel) { return pixel == 5; }));
}

TEST(Morphology, LeavesMissingPixelsOut)
{
    // Only float pixels can be NaN, so this is the one type to try.
    for (const bool erode : {false, true})
        for (const std::int32_t iterations : {1, 2, 5})
            checkSteps(erode, CORE_FLOAT_32, CORE_FLOAT_32, iterations, PIM_GREY, 37, 5, true);
}

// Letters, bridges and specks of random size.
Image randomShapes(std::uint32_t type)
{
    std::mt19937 random(5);
    Picture picture{60, 45, std::vector<Value>(60 * 45)};
    // Later rectangles overwrite earlier ones, also with 0, which cuts notches and holes. They are
    // 1 to 9 pixels long on each side and are cut off at the right and lower edge.
    for (int k = 0; k < 60; ++k) {
        const auto next = [&](int limit) { return static_cast<std::int32_t>(random() % static_cast<unsigned>(limit)); };
        const std::int32_t left = next(60), top = next(45), right = left + next(9), bottom = top + next(9);
        const Value value = type == CORE_ONE_BIT ? next(2) : next(200);
        for (std::int32_t y = top; y <= std::min(bottom, 44); ++y)
            for (std::int32_t x = left; x <= std::min(right, 59); ++x)
                picture.at(x, y) = value;
    }
    return Image(type, 60, 45, picture.pixels);
}

TEST(Morphology, OpeningsAndClosingsChangeNothingTheSecondTime)
{
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_ONE_BIT})
        for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY})
            for (const Iterated operation : {PimOpen, PimClose}) {
                const Image source = randomShapes(type), once(type, 60, 45), again(type, 60, 45), half(type, 60, 45);
                operation(source, once, 2, mode);
                operation(once, again, 2, mode);
                EXPECT_EQ(once.pixels(), again.pixels());
                // Without this an operation that does nothing would pass, too.
                EXPECT_NE(once.pixels(), source.pixels());

                // It is one half after the other, in place and without memory for an image between them, too.
                (operation == PimOpen ? PimErode : PimDilate)(source, half, 2, mode);
                (operation == PimOpen ? PimDilate : PimErode)(half, half, 2, mode);
                EXPECT_EQ(once.pixels(), half.pixels());
                // The run in place without memory is left out for 8-bit images in binary mode. It
                // overwrites the source and must therefore be the last to use it.
                if (type == CORE_ONE_BIT || mode == PIM_GREY) {
                    pelx::test::failAllocations(0, 1);
                    operation(source, source, 2, mode);
                    EXPECT_EQ(CoreGetError(nullptr), 0);
                    EXPECT_EQ(once.pixels(), source.pixels());
                }
                // Outside the condition, so that no round can leave the failure switched on for
                // the next.
                pelx::test::failAllocations(0, 0);
            }
}

TEST(Morphology, LacksMemoryBeforeItWrites)
{
    const Image source(CORE_UNSIGNED_16, 40, 40), result(CORE_UNSIGNED_8, 40, 40);
    CoreBufClear(source, 3);
    // The destination gets a value that the operations can't produce from a source of 3, so even
    // one early write would show.
    CoreBufClear(result, 77);
    for (const Iterated operation : {PimErode, PimOpen}) {
        pelx::test::failAllocations(0, 1);
        operation(source, result, 5, PIM_GREY);
        pelx::test::failAllocations(0, 0);
        test::expectError(8, 3);
        EXPECT_EQ(result.pixels()[0], 77);
    }
}

TEST(Morphology, CopiesWithoutSteps)
{
    const Image source(CORE_SIGNED_16, 4, 1, {0, 300, -5, 7}), result(CORE_UNSIGNED_8, 4, 1);
    for (const Iterated operation : {PimOpen, PimClose}) {
        // Without steps numbers are clamped to the destination: 300 becomes 255 and -5 becomes 0.
        // The steps in checkSteps() wrap instead.
        operation(source, result, 0, PIM_GREY);
        EXPECT_EQ(result.pixels(), (std::vector<Value>{0, 255, 0, 7}));
        // As a mask each pixel other than 0 becomes 255, the negative one included.
        operation(source, result, 0, PIM_BINARY);
        EXPECT_EQ(result.pixels(), (std::vector<Value>{0, 255, 255, 255}));
    }
}

TEST(Morphology, RefusesWrongArguments)
{
    // Nine pixels make 512 combinations, so a table of 511 is one entry short.
    const Image image(CORE_UNSIGNED_8, 8, 8), low(CORE_UNSIGNED_8, 8, 2),
        table(CORE_UNSIGNED_8, 511, 1, std::vector<Value>(511), CORE_LOOK_UP_TABLE),
        good(CORE_UNSIGNED_8, 512, 1, std::vector<Value>(512), CORE_LOOK_UP_TABLE), narrow(CORE_UNSIGNED_8, 2, 2);
    const auto expect = [](std::int32_t number, std::int32_t subNumber, auto &&call) {
        call();
        test::expectError(number, subNumber);
    };
    expect(6, 1, [&] { PimErode(image, image, 1, 0x1200); });
    expect(6, 1, [&] { PimClose(image, image, -1, PIM_GREY); });
    // Two rows are too few for PimDilate, but PimOpen accepts them, as the next call expects no
    // error.
    expect(67, 3, [&] { PimDilate(low, image, 1, PIM_GREY); });
    expect(0, 0, [&] { PimOpen(low, image, 1, PIM_GREY); });
    // The source is too small as well; the complaint about the table comes first.
    expect(37, 1, [&] { PimConnectMap(narrow, image, table); });
    expect(45, 2, [&] { PimConnectMap(image, narrow, good); });
    expect(45, 3, [&] { PimConnectMap(low, image, good); });
    // An ordinary image isn't accepted in place of a look-up table.
    expect(4, 3, [&] { PimConnectMap(image, image, image); });
}

// --- Connectivity map ---

TEST(ConnectMap, LooksUpEveryNeighbourhood)
{
    std::mt19937 random(6);
    for (const std::uint32_t source : {CORE_ONE_BIT, CORE_SIGNED_16})
        for (const std::uint32_t destination : test::AllTypes)
            for (const std::uint32_t type : test::AllTypes) {
                std::vector<Value> entries;
                for (int entry = 0; entry < 512; ++entry)
                    entries.push_back(test::randomPixel(type, random));
                const Image table(type, 512, 1, entries, CORE_LOOK_UP_TABLE);
                test::check({"connectivity map",
                             source,
                             destination,
                             {1, 1, 1, 1},
                             CORE_OVERSCAN_CONSTANT,
                             0,
                             [&](CoreIdentifier from, CoreIdentifier to) { PimConnectMap(from, to, table); },
                             [&](const auto &pixel) {
                                 // The order gives each pixel its bit: it starts on the right with
                                 // bit 0, goes round by way of the upper row to the lower right
                                 // with bit 7, and ends at the centre with bit 8. If only the
                                 // centre and its right neighbour are set, the index is 256 + 1 =
                                 // 257. Pixels beyond the image count as 0.
                                 constexpr std::int32_t places[][2] = {{1, 0},  {1, -1}, {0, -1}, {-1, -1}, {-1, 0},
                                                                       {-1, 1}, {0, 1},  {1, 1},  {0, 0}};
                                 std::size_t index = 0;
                                 for (std::size_t bit = 0; bit < 9; ++bit)
                                     index |= std::size_t{pixel(places[bit][0], places[bit][1]) != 0} << bit;
                                 // Entries are converted by wrapping, whatever the type of the
                                 // table.
                                 return test::wrapTo(destination, entries[index]);
                             },
                             true},
                            75, 6);
                if (HasFatalFailure())
                    return;
            }
}

// Areas without a look-up: large ones of 0 and 1, with an edge between them.
TEST(ConnectMap, FillsEvenAreas)
{
    std::vector<Value> entries(512, 1);
    // Index 0 means that all nine pixels are clear, 511 that all are set. Every mixture gives 1,
    // so the result shows where the edges are.
    entries[0] = 20;
    entries[511] = 30;
    const Image table(CORE_UNSIGNED_8, 512, 1, entries, CORE_LOOK_UP_TABLE), source(CORE_ONE_BIT, 300, 9),
        result(CORE_UNSIGNED_8, 300, 9);
    CoreBufClear(Image(source, 100, 0, 200, 9), 1);
    PimConnectMap(source, result, table);
    const Picture picture = result.get();
    // Row 4 is far from the upper and lower border. Columns 99 and 100 see both sides of the edge,
    // and column 299 sees clear pixels beyond the image; column 0 sees them too, but there they
    // match the area.
    for (std::int32_t x = 0; x < 300; ++x)
        EXPECT_EQ(picture.at(x, 4), x < 99 ? 20 : x < 101 || x == 299 ? 1 : 30) << x;
}

} // namespace
