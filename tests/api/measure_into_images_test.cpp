// PimHistogramEqualize, and PimLabel against a plain flood fill.
#include "core/test_controls.h"
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Numbers the regions of the pixels that aren't 0, in the order of their first pixels.
Picture floodFill(const Picture &source, bool eightNeighbours)
{
    // A label of 0 means background or not visited yet; the source tells which.
    Picture labels{source.width, source.height, std::vector<Value>(source.pixels.size())};
    int regions = 0;
    for (std::int32_t top = 0; top < source.height; ++top)
        for (std::int32_t left = 0; left < source.width; ++left) {
            // Scanning row by row means that the first pixel met of a region is its topmost, and
            // leftmost in that row, which fixes the order of the numbers.
            if (source.at(left, top) == 0 || labels.at(left, top) != 0)
                continue;
            labels.at(left, top) = ++regions;
            // A list of open pixels takes the place of recursion, so a large region can't exhaust
            // the call stack.
            for (std::vector<std::pair<std::int32_t, std::int32_t>> open{{left, top}}; !open.empty();) {
                const auto [x, y] = open.back();
                open.pop_back();
                for (std::int32_t dy = -1; dy <= 1; ++dy)
                    for (std::int32_t dx = -1; dx <= 1; ++dx) {
                        const std::int32_t u = x + dx, v = y + dy;
                        // With four neighbours one of the two offsets must be 0, which rules out
                        // the corners. The pixel itself passes that test but already has its
                        // label.
                        if ((eightNeighbours || dx == 0 || dy == 0) && u >= 0 && u < source.width && v >= 0 &&
                            v < source.height && source.at(u, v) != 0 && labels.at(u, v) == 0) {
                            // Labelled when found, not when taken from the list, so that no pixel
                            // enters the list twice.
                            labels.at(u, v) = regions;
                            open.emplace_back(u, v);
                        }
                    }
            }
        }
    return labels;
}

// The same regions, numbered anew by their first pixels.
Picture inOrder(Picture labels)
{
    // The 0 in front keeps the background at 0, and the place in this list becomes the new label:
    // 3 0 7 3 turns into 1 0 2 1.
    std::vector<Value> met{0};
    for (Value &label : labels.pixels) {
        const auto place = std::find(met.begin(), met.end(), label) - met.begin();
        if (place == static_cast<std::ptrdiff_t>(met.size()))
            met.push_back(label);
        label = static_cast<Value>(place);
    }
    return labels;
}

// A dot becomes 0, a # the foreground and a digit its own value. The rows must be equally long, as
// the width comes from the first one.
Picture draw(const std::vector<std::string> &rows, Value foreground = 1)
{
    Picture picture{static_cast<std::int32_t>(rows[0].size()), static_cast<std::int32_t>(rows.size()), {}};
    for (const std::string &row : rows)
        for (const char pixel : row)
            picture.pixels.push_back(pixel == '.' ? 0 : pixel == '#' ? foreground : pixel - '0');
    return picture;
}

// Noise, as dense as it takes for many regions that meet in many ways.
Picture noise(std::uint32_t type, std::int32_t width, std::int32_t height, std::mt19937 &random)
{
    Picture picture{width, height, {}};
    for (std::int32_t pixel = 0; pixel < width * height; ++pixel)
        picture.pixels.push_back(random() % 2 == 0 ? 0 : test::randomPixel(type, random));
    return picture;
}

std::vector<Value> label(const Image &source, const Image &destination, std::uint32_t control)
{
    // Checks for an error here, so that the callers need only compare pixels.
    PimLabel(source, destination, control);
    EXPECT_EQ(test::errorText(), "");
    return destination.pixels();
}

TEST(Labels, NumberTheRegionsOfAllPixelTypes)
{
    std::mt19937 random(1);
    for (const std::uint32_t from : test::AllTypes)
        for (const std::uint32_t to : test::AllTypes)
            for (const std::int32_t width : {1, 63, 64, 65, 150}) {
                // One bit holds no label above 1, and noise has many regions. One-bit destinations
                // have a test of their own below.
                if (to == CORE_ONE_BIT)
                    continue;
                SCOPED_TRACE(std::string(test::nameOf(from)) + " to " + test::nameOf(to) + ", " +
                             std::to_string(width));
                // The source starts at column 5 of a larger image, so a row of one-bit pixels
                // doesn't begin at a byte boundary.
                const Image larger(from, width + 7, 12), source(larger, 5, 1, width, 10), destination(to, width, 10);
                source.put(noise(from, width, 10, random));
                // Kept apart because labelling in place overwrites the source.
                const Picture before = source.get();
                for (const bool eight : {false, true}) {
                    Picture expected = floodFill(before, eight);
                    // A type may be too narrow for a label as counted here, so the expected
                    // numbers are wrapped to the destination type.
                    for (Value &number : expected.pixels)
                        number = test::wrapTo(to, number);
                    const std::uint32_t control = eight ? PIM_EIGHT_NEIGHBOURS : PIM_FOUR_NEIGHBOURS;
                    EXPECT_EQ(label(source, destination, control), expected.pixels);
                    // Only in the last round, as the source is lost afterwards.
                    if (eight && from == to) {
                        EXPECT_EQ(label(source, source, control), expected.pixels) << "in place";
                    }
                }
            }
}

TEST(Labels, FollowRegionsThroughLongDetours)
{
    // Arms that meet late, a ring with an island, a spiral, and corners that touch.
    const Picture picture = draw({"#.#.#.#...#######", "#.#.#.#...#.....#", "#.#.###.#.#.###.#", "#.#.....#.#.#.#.#",
                                  "#.#######.#.#...#", "#.........#.#####", "##########.......", "..#.#.#.#.#.#.#.#"});
    const Image source(CORE_UNSIGNED_8, picture.width, picture.height),
        destination(CORE_UNSIGNED_16, picture.width, picture.height);
    source.put(picture);
    EXPECT_EQ(label(source, destination, PIM_FOUR_NEIGHBOURS), floodFill(picture, false).pixels);
    // PIM_DEFAULT has to join pixels that touch only at their corners, as eight neighbours do.
    EXPECT_EQ(label(source, destination, PIM_DEFAULT), floodFill(picture, true).pixels);
}

TEST(Labels, AreJoinedWhereAnImageIsCutIntoPieces)
{
    std::mt19937 random(2);
    for (const std::uint32_t to : test::AllTypes)
        for (const std::int32_t rows : {1, 3, 7}) {
            if (to == CORE_ONE_BIT)
                continue;
            const Image source(CORE_UNSIGNED_8, 40, 20), destination(to, 45, 25);
            source.put(noise(source.type, 40, 20, random));
            // Ones outside the source's 40 by 20 pixels must survive; the check at (42, 22) looks
            // at one of them.
            CoreBufClear(destination, 1);
            const Image labels(destination, 0, 0, 40, 20);
            for (const bool eight : {false, true}) {
                pelx::test::cutIntoStrips(rows);
                PimLabel(source, destination, eight ? PIM_EIGHT_NEIGHBOURS : PIM_FOUR_NEIGHBOURS);
                // The setting outlasts the call, so each test sets it back to 0 before it goes on.
                pelx::test::cutIntoStrips(0);
                EXPECT_EQ(CoreGetError(nullptr), 0);
                // Joining pieces changes the order of the numbers, so only the shapes of the
                // regions are compared, after numbering them anew.
                EXPECT_EQ(inOrder(labels.get()).pixels, floodFill(source.get(), eight).pixels)
                    << test::nameOf(to) << ", " << rows << " rows, " << eight;
                EXPECT_EQ(destination.get().at(42, 22), 1) << "beside the source";
            }
        }

    // A joined region takes the place of its lowest part. Each of the two bands has regions of its own.
    const Image source(test::Bands{2}, CORE_UNSIGNED_8, 5, 2, draw({"#.#..", "#...#", "#.#..", "..#.#"}).pixels),
        destination(test::Bands{2}, CORE_UNSIGNED_8, 5, 2);
    pelx::test::cutIntoStrips(1);
    // In the first band the upper strip has the regions a and b, the lower one c and d. Region a
    // touches c and moves to its place, so the order is b, a with c, d, and these get 1, 2 and 3.
    // In the second band b touches c, which gives a, b with c, d. Counting starts again at 1
    // there.
    EXPECT_EQ(label(source, destination, PIM_EIGHT_NEIGHBOURS), draw({"2.1..", "2...3", "1.2..", "..2.3"}).pixels);
    pelx::test::cutIntoStrips(0);
}

TEST(Labels, OfMarkedPixelsLeaveTheOthersAlone)
{
    const std::vector<std::string> rows = {"##5#", "..5.", "1#.#"};
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_SIGNED_32}) {
        const Image source(type, 4, 3), destination(type, 4, 3), deeper(CORE_FLOAT_32, 4, 3);
        // Marked pixels have all bits set: 255 in unsigned bytes, -1 in signed types.
        source.put(draw(rows, test::wrapTo(type, -1)));
        const std::uint32_t control = PIM_FOUR_NEIGHBOURS | PIM_LABEL_MARKED;
        pelx::test::cutIntoStrips(1);
        // Only the # pixels are regions here. The 5s and the 1 in the corner keep their values,
        // and that 1 isn't a label.
        EXPECT_EQ(label(source, destination, control), draw({"1152", "..5.", "13.4"}).pixels);
        pelx::test::cutIntoStrips(0);
        // In a destination of another type every pixel other than 0 counts: the 5s join the whole
        // top row into region 1, and the corner 1 forms region 2 with its neighbour.
        EXPECT_EQ(label(source, deeper, control), draw({"1111", "..1.", "22.3"}).pixels) << "another depth";
        EXPECT_EQ(label(source, source, control), draw({"1152", "..5.", "13.4"}).pixels) << "in place";
    }
}

TEST(Labels, ThatRunOutAreAnError)
{
    // Every second pixel is a region.
    const auto labels = [](std::int32_t regions, std::int32_t expectedError) {
        const Image source(CORE_ONE_BIT, 2 * regions, 1), destination(CORE_UNSIGNED_8, 2 * regions, 1);
        Picture dots = source.get();
        // Single pixels with a gap between them: region n lies at index 2 * (n - 1) and should get
        // the label n.
        for (std::size_t x = 0; x < dots.pixels.size(); x += 2)
            dots.pixels[x] = 1;
        source.put(dots);
        PimLabel(source, destination, PIM_DEFAULT);
        EXPECT_EQ(CoreGetError(nullptr), expectedError) << test::errorText();
        return destination.pixels();
    };
    // 254 is the highest label in a byte that comes without an error.
    EXPECT_EQ(labels(254, 0)[2 * 253], 254);
    const std::vector<Value> tooMany = labels(300, 30);
    EXPECT_EQ(tooMany[2 * 253], 254);
    // The image is still filled after error 30: region 254 keeps its number, while region 300 gets
    // 255.
    EXPECT_EQ(tooMany[2 * 299], 255);
}

TEST(Labels, OfOneRegionFitAOneBitImage)
{
    // The six pixels of the region reach over four strips of two rows. Labels for the separate
    // pieces wouldn't fit one bit, but the joined region needs only 1.
    const Image source(CORE_UNSIGNED_8, 1, 9, {0, 5, 5, 5, 5, 5, 5, 0, 0}), bits(CORE_ONE_BIT, 1, 9);
    for (const bool second : {false, true}) {
        if (second)
            CoreBufClear(Image(source, 0, 8, 1, 1), 1);
        pelx::test::cutIntoStrips(2);
        PimLabel(source, bits, PIM_DEFAULT);
        pelx::test::cutIntoStrips(0);
        EXPECT_EQ(CoreGetError(nullptr), second ? 30 : 0);
        EXPECT_EQ(bits.pixels(), (std::vector<Value>{0, 1, 1, 1, 1, 1, 1, 0, Value(second)}));
    }
}

TEST(Labels, ThatFindNoMemoryAreAnError)
{
    const Image source(CORE_UNSIGNED_8, 3, 2, {1, 0, 1, 1, 1, 1}), destination(CORE_UNSIGNED_8, 3, 2);
    for (const std::int32_t rows : {0, 1}) {
        std::vector<std::int32_t> subNumbers;
        // Moves the failing allocation along from call to call. Once it lies beyond those that
        // PimLabel makes, the call succeeds and must give the right labels.
        for (int first = 0; first < 12; ++first) {
            // Fills the destination anew, so that labels from the round before can't pass for a
            // result.
            CoreBufClear(destination, 9);
            pelx::test::cutIntoStrips(rows);
            pelx::test::failAllocations(first, 1);
            PimLabel(source, destination, PIM_DEFAULT);
            // Switched off before the checks, which allocate memory themselves.
            pelx::test::failAllocations(0, 0);
            pelx::test::cutIntoStrips(0);
            CoreError error;
            if (CoreGetError(&error) == 0) {
                EXPECT_EQ(destination.pixels(), (std::vector<Value>{1, 0, 1, 1, 1, 1}));
                continue;
            }
            EXPECT_EQ(error.number, 8) << error.text;
            subNumbers.push_back(error.subNumber);
            if (rows == 0) {
                EXPECT_EQ(destination.pixels(), std::vector<Value>(6, 9)) << "the destination stays as it was";
            }
        }
        EXPECT_GT(std::ranges::count(subNumbers, 3), 0);
        // Sub-number 4 may appear only when the image is cut, as only then are there labels to
        // join.
        EXPECT_EQ(std::ranges::count(subNumbers, 4) > 0, rows == 1) << "no table to join the pieces' labels";
    }
}

TEST(Labels, RefuseWordsThatContradictThemselves)
{
    const Image image(CORE_UNSIGNED_8, 2, 2);
    // PIM_LABEL_MARKED alone names no neighbourhood, and the last word asks for marked pixels and
    // for all nonzero ones at once.
    for (const std::uint32_t control :
         {0u, 0x30u, 0x1230u, 0x40u, PIM_LABEL_MARKED, PIM_FOUR_NEIGHBOURS | PIM_LABEL_MARKED | PIM_LABEL_NONZERO}) {
        SCOPED_TRACE(control);
        PimLabel(image, image, control);
        test::expectError(6, 1);
    }
}

// --- Histogram equalisation ---

struct Equalized {
    std::int32_t distribution;
    // The alpha stays 0 here, as these distributions go by the minimum and maximum instead.
    double alpha, min, max;
    std::vector<Value> levels; // what becomes of 5, 10, 50, 100, 200 and 250, the middle ones being equally frequent
};

// Levels outside the range stay as they are. From 10 to 200, four equally frequent levels remain,
// so the uniform one maps 10 to 10 + 190 / 4 = 57.5, cut to 57. With cube roots from 0 there are
// five, and 5 becomes 200 * (1/5)^3 = 1.6, cut to 1. Logarithms have no finite start at 0, so
// there the image is expected unchanged.
const Equalized distributions[] = {
    {PIM_EQUALIZE_UNIFORM, 0, 10, 200, {5, 57, 105, 152, 200, 250}},
    {PIM_EQUALIZE_CUBE_ROOTS, 0, 10, 200, {5, 29, 64, 119, 200, 250}},
    {PIM_EQUALIZE_CUBE_ROOTS, 0, 0, 200, {1, 12, 43, 102, 200, 250}},
    {PIM_EQUALIZE_LOGARITHMS, 0, 10, 200, {5, 21, 44, 94, 200, 250}},
    {PIM_EQUALIZE_LOGARITHMS, 0, 0, 200, {5, 10, 50, 100, 200, 250}},
};

TEST(Equalization, SpreadsTheLevelsOfAllPixelTypes)
{
    for (const std::uint32_t type : test::AllTypes)
        for (const Equalized &wanted : distributions) {
            if (type == CORE_ONE_BIT)
                continue;
            Picture picture{6, 1, {5, 10, 50, 100, 200, 250}}, expected{6, 1, wanted.levels};
            // Signed types hold 200 as a negative number if they are too narrow, yet the range is
            // still passed as 10 to 200: their levels count by their unsigned values.
            for (Picture *const each : {&picture, &expected})
                for (Value &pixel : each->pixels)
                    pixel = test::wrapTo(type, pixel);
            const Image source(type, 6, 1), destination(type, 6, 1);
            source.put(picture);
            PimHistogramEqualize(source, destination, wanted.distribution, wanted.alpha, wanted.min, wanted.max);
            EXPECT_EQ(CoreGetError(nullptr), 0);
            EXPECT_EQ(destination.pixels(), expected.pixels) << test::nameOf(type) << ", " << wanted.distribution;
        }
}

TEST(Equalization, WithAlphaEndsAtTheHighestLevelOfTheType)
{
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_UNSIGNED_16}) {
        const Image source(type, 4, 1, {10, 50, 100, 200}), destination(type, 4, 1);
        const Value highest = test::wrapTo(type, -1);
        // The maximum of 0 plays no part. A quarter of the pixels gives 10 - ln(0.75) / 0.02 =
        // 24.4, so 24. For the last level the share is 1 and the logarithm infinite, which ends at
        // the highest value of the type.
        PimHistogramEqualize(source, destination, PIM_EQUALIZE_EXPONENTIAL, 0.02, 10, 0);
        EXPECT_EQ(destination.pixels(), (std::vector<Value>{24, 44, 79, highest}));
        // Here a quarter gives 10 + 50 * sqrt(-2 * ln(0.75)) = 47.9, so 47.
        PimHistogramEqualize(source, destination, PIM_EQUALIZE_RAYLEIGH, 50, 10, 0);
        EXPECT_EQ(destination.pixels(), (std::vector<Value>{47, 68, 93, highest}));
        // So small an alpha carries every level past the end of the type, where it must stop
        // instead of wrapping round.
        PimHistogramEqualize(source, destination, PIM_EQUALIZE_EXPONENTIAL, 1e-30, 10, 0);
        EXPECT_EQ(destination.pixels(), (std::vector<Value>{highest, highest, highest, highest}));
    }
}

TEST(Equalization, WritesATableInPlaceOfAnImage)
{
    const Image source(CORE_UNSIGNED_8, 4, 1, {2, 2, 3, 5});
    const CoreIdentifier table = CoreBufAlloc2d(CORE_HOST_SYSTEM, 7, 1, CORE_UNSIGNED_16, CORE_LOOK_UP_TABLE);
    PimHistogramEqualize(source, table, PIM_EQUALIZE_UNIFORM, 0, 2, 6);
    std::uint16_t entries[7];
    CoreBufGet2d(table, entries);
    // Entry n tells what becomes of level n. Half of the pixels are 2, which gives 2 + 4 / 2 = 4,
    // and 3 gives 5. No pixel is 4, so it gets the same as 3. Entries 0 and 1 lie below the range
    // and keep their own values.
    EXPECT_EQ(std::vector(entries, entries + 7), (std::vector<std::uint16_t>{0, 1, 4, 5, 5, 6, 6}));
    CoreBufFree(table);
}

TEST(Equalization, OfOneBandFillsAllBandsOfTheDestination)
{
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 2, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    const std::uint8_t before[6] = {0, 0, 10, 20, 0, 0};
    CoreBufPut2d(colour, before);
    // The source is the middle band of the destination, so it has to be read before the result
    // replaces it.
    const CoreIdentifier band = CoreBufChildColor2d(colour, 1, 0, 0, 2, 1);
    PimHistogramEqualize(band, colour, PIM_EQUALIZE_UNIFORM, 0, 0, 255);
    std::uint8_t after[6];
    CoreBufGet2d(colour, after);
    // Level 10 is half of the pixels and becomes 127, level 20 becomes 255, and all three bands
    // get this same result.
    EXPECT_EQ(std::vector(after, after + 6), (std::vector<std::uint8_t>{127, 255, 127, 255, 127, 255}));
    // The child goes first, while the buffer it lies in still exists.
    CoreBufFree(band);
    CoreBufFree(colour);
}

// Only the levels that occur count: no table of all of them fits the memory.
TEST(Equalization, ReachesTheHighestLevels)
{
    const Image source(CORE_UNSIGNED_32, 4, 1, {4294967295, 4000000000, 10, 4000000001}), bytes(CORE_UNSIGNED_8, 4, 1);
    PimHistogramEqualize(source, source, PIM_EQUALIZE_UNIFORM, 0, 4000000000, 4294967295);
    // Three levels share a range of 294967295, so each step adds a third: 4000000000 becomes
    // 4098322431. The 10 lies below the range and stays.
    EXPECT_EQ(source.pixels(), (std::vector<Value>{4294967295, 4098322431, 10, 4196644863}));
    // Works on the result of the call before. Only 10 is within 0 to 100 and becomes 100; the
    // others keep their values, which are clipped to 255.
    PimHistogramEqualize(source, bytes, PIM_EQUALIZE_UNIFORM, 0, 0, 100);
    EXPECT_EQ(bytes.pixels(), (std::vector<Value>{255, 255, 100, 255}));

    const Image negative(CORE_SIGNED_32, 2, 1, {-1, -3});
    PimHistogramEqualize(negative, negative, PIM_EQUALIZE_UNIFORM, 0, 0, 4294967295);
    // As unsigned numbers, -3 is the lower level and gets half of 4294967295, while -1 is the
    // maximum and stays.
    EXPECT_EQ(negative.pixels(), (std::vector<Value>{-1, 2147483647}));

    const Image floats(CORE_FLOAT_32, 2, 1, {4e9L, 10});
    PimHistogramEqualize(floats, floats, PIM_EQUALIZE_UNIFORM, 0, 1, 5e9); // a maximum above all levels
    // The upper level would become 5e9 but is held at the highest 32-bit number, whose nearest
    // float is 4294967296.
    EXPECT_EQ(floats.pixels(), (std::vector<Value>{4294967296, 2500000000}));
}

// 32-bit images with few levels go another way than those with many.
TEST(Equalization, OfDeepImagesGivesWhatNarrowOnesGet)
{
    std::mt19937 random(1);
    for (const std::uint32_t levels : {100u, 60000u})
        for (const std::uint32_t type : {CORE_UNSIGNED_32, CORE_SIGNED_32, CORE_FLOAT_32}) {
            Picture picture{9, 20, std::vector<Value>(180)};
            // Values below 60000 fit 16 bits, so the narrow image can hold the same picture and
            // serve as the reference.
            for (Value &pixel : picture.pixels)
                pixel = random() % levels;
            const Image narrow(CORE_UNSIGNED_16, 9, 20), deep(type, 9, 20);
            for (const Image *const image : {&narrow, &deep}) {
                image->put(picture);
                PimHistogramEqualize(*image, *image, PIM_EQUALIZE_UNIFORM, 0, 10, 50000);
            }
            EXPECT_EQ(deep.pixels(), narrow.pixels()) << test::nameOf(type) << ", " << levels << " levels";
        }
}

TEST(Equalization, ThatFindsNoMemoryLeavesAllBands)
{
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_UNSIGNED_32}) {
        const Image source(test::Bands{3}, type, 3, 1, {1, 2, 3, 4, 5, 6, 7, 8, 9});
        const Image result(test::Bands{3}, CORE_UNSIGNED_16, 3, 1);
        int first = 0;
        // Lets allocations fail from an ever later one on, until a call succeeds. The check at the
        // top sees what the failed call before it left, which must be zeros in all three bands.
        do {
            EXPECT_EQ(result.pixels(), std::vector<Value>(9, 0)) << "allocation " << first;
            pelx::test::failAllocations(first++, 99);
            PimHistogramEqualize(source, result, PIM_EQUALIZE_UNIFORM, 0, 0, 255);
            pelx::test::failAllocations(0, 0);
        } while (CoreGetError(nullptr) != 0);
        // At least three calls must have failed, or the loop would have shown little.
        EXPECT_GT(first, 3);
    }
}

TEST(Equalization, RefusesWhatItCantDo)
{
    struct Case {
        std::uint32_t type;
        std::int32_t distribution;
        double alpha, min, max;
        int expectedError;
    };
    // Where an alpha shapes the distribution, the maximum isn't checked, so 5 below a minimum of
    // 10 and 300 for bytes both pass. Signed bytes accept a range up to 255, as their levels count
    // unsigned.
    constexpr Case cases[] = {
        {CORE_UNSIGNED_8, 0, 1, 0, 255, 6},
        {CORE_UNSIGNED_8, 6, 1, 0, 255, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_UNIFORM, 0, -1, 255, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_UNIFORM, 0, 10, 10, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_UNIFORM, 0, 0, 300, 6},
        {CORE_SIGNED_8, PIM_EQUALIZE_UNIFORM, 0, 0, 255, 0},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_RAYLEIGH, 0, 0, 255, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_RAYLEIGH, 1, 10, 5, 0},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_EXPONENTIAL, 1, 0, 300, 0},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_EXPONENTIAL, NAN, 0, 255, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_RAYLEIGH, 1, NAN, 255, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_UNIFORM, 0, NAN, 255, 6},
        {CORE_UNSIGNED_8, PIM_EQUALIZE_UNIFORM, 0, 0, NAN, 6},
        {CORE_ONE_BIT, PIM_EQUALIZE_UNIFORM, 0, 0, 1, 6},
    };
    for (const Case &each : cases) {
        const Image image(each.type, 2, 1, {5, test::wrapTo(each.type, 4294967295)});
        const std::vector<Value> before = image.pixels();
        PimHistogramEqualize(image, image, each.distribution, each.alpha, each.min, each.max);
        EXPECT_EQ(CoreGetError(nullptr), each.expectedError) << test::errorText();
        // Source and destination are the same image, so a refused call must not have begun to
        // write.
        if (each.expectedError != 0) {
            EXPECT_EQ(image.pixels(), before);
        }
    }
}

} // namespace
