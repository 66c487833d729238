// Thinning, thickening and area filters: what becomes of figures in an image.
#include "core/test_controls.h"
#include "core/thread_context.h"
#include "morphology/blob_module.h"
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace {

using test::Image;
using test::Picture;
using test::Value;
using Pixels = std::vector<Value>;

void expectNoError() { EXPECT_EQ(test::errorText(), ""); }

// Compares by test::same and not by ==, because some expected lists hold NAN, which == would call
// different from itself.
void expectPixels(const Image &image, const Pixels &must)
{
    const Pixels are = image.pixels();
    EXPECT_TRUE(std::ranges::equal(are, must, test::same)) << testing::PrintToString(are);
}

// Few levels, so that there are figures.
Picture randomPicture(std::uint32_t type, std::int32_t width, std::int32_t height, std::mt19937 &random)
{
    Picture picture{width, height, Pixels(static_cast<std::size_t>(width * height))};
    // Integers get five levels, 40 apart: 0 to 160 without a sign and -80 to 80 with one, so they
    // fit into 8 bits too.
    const Value step = test::isFloat(type) ? 0.3f : 40, lowest = (type & pelx::SignedFlag) != 0 ? -2 * step : 0;
    for (Value &pixel : picture.pixels)
        pixel = type == CORE_ONE_BIT ? random() % 2 : lowest + step * static_cast<float>(random() % 5);
    return picture;
}

// --- Thinning and thickening ---

constexpr const char *thinningMasks[] = {"000X1X111", "1X01101X0", "111X1X000", "0X10110X1",
                                         "X1X110X00", "X1X01100X", "00X011X1X", "X00110X1X"};
// The nine characters are a 3 x 3 neighbourhood, row by row: 0 for a pixel that has to be dark, 1
// for a bright one, X for one that does not matter. The centre is 1 in each thinning mask and 0 in
// each thickening mask, and the comparisons in applyMask rely on that.
constexpr const char *thickeningMasks[] = {"X1XX0X000", "0XX0010XX", "000X0XX1X", "XX0100XX0",
                                           "X1X00100X", "00X001X1X", "X00100X1X", "X1X100X00"};

// One mask, pixel by pixel. All around the image is bright for thinning, and dark for thickening.
Picture applyMask(const Picture &before, const char *mask, bool thin)
{
    // Pixels are read from before and written to after, so a change made by this mask is not seen
    // by the neighbours until the next mask.
    Picture after = before;
    for (std::int32_t y = 0; y < before.height; ++y)
        for (std::int32_t x = 0; x < before.width; ++x) {
            Value high = -INFINITY, low = INFINITY;
            for (std::int32_t entry = 0; entry < 9; ++entry) {
                const std::int32_t atX = x + entry % 3 - 1, atY = y + entry / 3 - 1;
                const bool inside = atX >= 0 && atX < before.width && atY >= 0 && atY < before.height;
                // Infinity outside blocks one kind of entry. In thinning, a 0 entry outside makes
                // high infinite, and no pixel lies above that; in thickening, a 1 entry outside
                // does the same to low. Entries of the other kind have no effect there.
                const Value pixel = inside ? before.at(atX, atY) : thin ? INFINITY : -INFINITY;
                if (mask[entry] == '0')
                    high = std::max(high, pixel);
                else if (mask[entry] == '1')
                    low = std::min(low, pixel);
            }
            const Value pixel = before.at(x, y);
            // The centre is itself a 1 entry, so low is at most the pixel, and equality means that
            // no other 1 entry is darker. If the brightest 0 entry is 2 and the 1 entries are 5
            // (the centre) and 7, the pixel falls to 2.
            if (thin && high < pixel && pixel <= low)
                after.at(x, y) = high;
            // Here the centre is a 0 entry, so no other 0 entry may be brighter. A pixel of 2
            // whose 1 entries are 5 and 7 rises to 5, the darker of them.
            if (!thin && high <= pixel && pixel < low)
                after.at(x, y) = low;
        }
    return after;
}

TEST(Figures, ChangeByEightMasksInTurn)
{
    std::mt19937 random(1);
    for (const std::uint32_t type : test::AllTypes)
        for (const bool thin : {false, true})
            for (const std::int32_t width : {3, 4, 17, 40})
                for (const std::int32_t iterations : {1, 3, PIM_UNTIL_STABLE}) {
                    SCOPED_TRACE(std::string(test::nameOf(type)) + (thin ? ", thin" : ", thick") + ", width " +
                                 std::to_string(width) + ", " + std::to_string(iterations) + " iterations");
                    // The view leaves two columns at its left, one at its right and a row above
                    // and below. They hold random pixels too, so an operation that read them
                    // instead of stopping at the edge of the view would differ from the model.
                    const Image image(type, width + 3, 9), view(image, 2, 1, width, 7), wide(CORE_FLOAT_32, width, 7);
                    image.put(randomPicture(type, width + 3, 9, random));
                    // Read back from the image, so that the model starts from the levels as the
                    // type has stored them.
                    Picture expected = view.get();
                    Picture before;
                    // The empty picture in before lets the first round run. Later, a round of
                    // eight masks that changes nothing ends the loop; that is the end
                    // PIM_UNTIL_STABLE asks for, and fixed counts lose nothing by it.
                    for (std::int32_t done = 0; done != iterations && before.pixels != expected.pixels; ++done) {
                        before = expected;
                        for (int mask = 0; mask < 8; ++mask)
                            expected = applyMask(expected, (thin ? thinningMasks : thickeningMasks)[mask], thin);
                    }
                    (thin ? PimThin : PimThick)(view, wide, iterations, PIM_GREY);
                    expectNoError();
                    // The call into another image has to come first, because the one in place
                    // overwrites the source of both.
                    ASSERT_EQ(wide.pixels(), expected.pixels) << "into another type";
                    (thin ? PimThin : PimThick)(view, view, iterations, PIM_GREY);
                    ASSERT_EQ(view.pixels(), expected.pixels) << "in place";
                }
}

// A change needs a strict difference between the pixel and its neighbours, and a flat image has
// none, even at infinite levels. The calls must also come to an end although the NAN in the middle
// is not equal to itself.
TEST(Figures, AreNoneInFlatImages)
{
    for (const Value level : {0.5L, Value{INFINITY}, -Value{INFINITY}})
        for (const auto operation : {PimThin, PimThick}) {
            Pixels pixels(25, level);
            pixels[12] = NAN;
            const Image image(CORE_FLOAT_32, 5, 5, pixels);
            operation(image, image, PIM_UNTIL_STABLE, PIM_GREY);
            expectPixels(image, pixels);
        }
}

TEST(Figures, ChangeByTwoTablesInBinaryMode)
{
    // Draws rows of text into a 16-bit image, runs the operation in place and turns the result
    // back into text. A pixel that is neither 0 nor 65535 becomes a question mark, which no
    // expected row contains.
    const auto run = [](auto operation, std::int32_t iterations, const std::vector<std::string> &rows) {
        const auto width = static_cast<std::int32_t>(rows[0].size()), height = static_cast<std::int32_t>(rows.size());
        const Image image(CORE_UNSIGNED_16, width, height);
        Picture picture{width, height, {}};
        for (const std::string &row : rows)
            for (const char pixel : row)
                picture.pixels.push_back(pixel == '#' ? 7 : 0);
        image.put(picture);
        operation(image, image, iterations, PIM_BINARY);
        expectNoError();
        std::vector<std::string> result(rows.size());
        const Pixels pixels = image.pixels();
        for (std::size_t index = 0; index < pixels.size(); ++index)
            result[index / rows[0].size()] += pixels[index] == 65535 ? '#' : pixels[index] == 0 ? '.' : '?';
        return result;
    };
    using Rows = std::vector<std::string>;
    EXPECT_EQ(run(PimThin, PIM_UNTIL_STABLE, {"###", "###", "###"}), (Rows{"...", ".#.", "..."}));
    EXPECT_EQ(run(PimThin, 1, {"....", ".##.", ".##.", "...."}), (Rows{"....", ".#..", "....", "...."}));
    EXPECT_EQ(run(PimThin, PIM_UNTIL_STABLE, {"#....", ".#...", "..###"}), (Rows{"#....", ".#...", "..###"}));
    // With only two rows or two columns, nothing is thinned, not even a full image.
    for (const Rows &small : {Rows{"###", "###"}, {"##", "##", "##"}})
        EXPECT_EQ(run(PimThin, 1, small), small);
    // The pair grows upwards, downwards and to the right, but not to the left, so a mirrored
    // result would fail.
    EXPECT_EQ(run(PimThick, 1, {"......", "......", "..##..", "......", "......"}),
              (Rows{"......", "..###.", "..###.", "..##..", "......"}));

    // Noise has all neighbourhoods that there are.
    std::mt19937 random(1);
    const Image noise(CORE_ONE_BIT, 300, 300), result(CORE_ONE_BIT, 300, 300);
    noise.putNoise(random);
    const auto pixelsAfter = [&](auto operation) {
        operation(noise, result, 1, PIM_BINARY);
        const Pixels pixels = result.pixels();
        return std::ranges::count(pixels, 1);
    };
    // No model computes these counts. They belong to this seed, this size and the way putNoise
    // uses the generator, so a change to one of those needs new numbers.
    EXPECT_EQ(pixelsAfter(PimThin), 35655);
    EXPECT_EQ(pixelsAfter(PimThick), 52218);
}

TEST(Figures, ThinToConnectedSkeletons)
{
    // A ring with a bar through it.
    constexpr std::int32_t size = 60;
    Picture figure{size, size, {}};
    for (std::int32_t y = 0; y < size; ++y)
        for (std::int32_t x = 0; x < size; ++x) {
            // The distance is squared: the ring lies between radii of about 17 and 25 around (30,
            // 30). The bar follows the diagonal from corner to corner, up to 3 pixels to either
            // side.
            const std::int32_t distance = (x - 30) * (x - 30) + (y - 30) * (y - 30);
            figure.pixels.push_back((distance < 625 && distance > 300) || std::abs(x - y) < 4 ? 255 : 0);
        }
    for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY})
        for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_ONE_BIT}) {
            const Image image(type, size, size), again(type, size, size), labels(CORE_UNSIGNED_8, size, size);
            image.put(figure);
            const Pixels before = image.pixels();
            // The first call leaves the skeleton in image. The second one thins that skeleton
            // again and must find nothing to change, and the labels are made from it as well.
            PimThin(image, image, PIM_UNTIL_STABLE, mode);
            PimThin(image, again, PIM_UNTIL_STABLE, mode);
            PimLabel(image, labels, PIM_DEFAULT);
            expectNoError();
            const Pixels skeleton = image.pixels(), regions = labels.pixels();
            EXPECT_EQ(again.pixels(), skeleton);
            // A highest label of 1 means a single region: thinning has not torn the figure apart.
            EXPECT_EQ(*std::ranges::max_element(regions), 1);
            const auto left = std::ranges::count_if(skeleton, [](Value pixel) { return pixel != 0; });
            // The diagonal has 60 pixels and a circle of radius 21 about 120, so some 180 should
            // be left. The limits catch a skeleton that is eaten away as well as one that is still
            // thick.
            EXPECT_GT(left, 150);
            EXPECT_LT(left, 300);
            for (std::size_t index = 0; index < skeleton.size(); ++index)
                ASSERT_LE(skeleton[index], before[index]);
        }
}

TEST(Figures, RefuseUnknownModesAndCounts)
{
    const Image image(CORE_UNSIGNED_8, 4, 4), other(CORE_UNSIGNED_8, 4, 4, Pixels(16, 9));
    // Error 0 with 0 stands for success, so the same check also serves the call without
    // iterations. The nines in other show that no call has written to it.
    const auto fails = [&](std::int32_t iterations, std::uint32_t mode, int number, int subNumber) {
        for (const auto operation : {PimThick, PimThin}) {
            operation(image, other, iterations, mode);
            test::expectError(number, subNumber);
            EXPECT_EQ(other.pixels(), Pixels(16, 9));
        }
    };
    fails(1, PIM_GREY | PIM_INSIDE, 41, 4);
    fails(-2, PIM_GREY, 6, 1);
    fails(0, PIM_GREY, 0, 0); // the destination stays
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    fails(1, 1, 41, 4);
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    pelx::test::failAllocations(1, 2);
    fails(1, PIM_GREY, 8, 3);
    pelx::test::failAllocations(0, 0);
}

TEST(Figures, LeaveTheTierThatServedThem)
{
    // The path is set to 0 before the call, so that a 0 afterwards means that this call has
    // recorded none, and not what an earlier one left in the thread.
    const auto tierOf = [](std::uint32_t to, std::uint32_t from, std::int32_t width, std::int32_t iterations,
                           std::uint32_t mode) {
        const Image source(from, width, 5), destination(to, width, 5);
        pelx::currentThread().LastSimdPath = 0;
        PimThin(source, destination, iterations, mode);
        return pelx::currentThread().LastSimdPath;
    };
    // This call gets 0x18. The ones below differ from it in width, iterations, types or mode, and
    // each of them ends with another value.
    EXPECT_EQ(tierOf(CORE_UNSIGNED_8, CORE_UNSIGNED_8, 17, 1, PIM_GREY), 0x18);
    EXPECT_EQ(tierOf(CORE_UNSIGNED_8, CORE_UNSIGNED_8, 16, 1, PIM_GREY), 0x17);
    EXPECT_EQ(tierOf(CORE_UNSIGNED_8, CORE_UNSIGNED_8, 17, PIM_UNTIL_STABLE, PIM_GREY), 0x17);
    EXPECT_EQ(tierOf(CORE_SIGNED_8, CORE_UNSIGNED_8, 17, 1, PIM_GREY), 0x17);
    EXPECT_EQ(tierOf(CORE_SIGNED_32, CORE_SIGNED_32, 17, 1, PIM_GREY), 0x17);
    EXPECT_EQ(tierOf(CORE_FLOAT_32, CORE_FLOAT_32, 17, 1, PIM_GREY), 0);
    EXPECT_EQ(tierOf(CORE_UNSIGNED_8, CORE_UNSIGNED_8, 17, 1, PIM_BINARY), 0);
}

// --- Area filters ---

// How many pixels of that level or beyond are connected with one.
std::int32_t areaAround(const Picture &picture, std::int32_t x, std::int32_t y, Value level, bool opening, bool corners)
{
    std::vector<bool> seen(picture.pixels.size());
    std::int32_t area = 0;
    // A std::function lets the lambda call itself. Marking a pixel before its neighbours are
    // visited ends the recursion, which can get as deep as the picture has pixels: 81 at most
    // here.
    const std::function<void(std::int32_t, std::int32_t)> visit = [&](std::int32_t atX, std::int32_t atY) {
        if (atX < 0 || atY < 0 || atX >= picture.width || atY >= picture.height)
            return;
        const auto index = static_cast<std::size_t>(atY * picture.width + atX);
        const Value pixel = picture.pixels[index];
        if (seen[index] || (opening ? pixel < level : pixel > level))
            return;
        seen[index] = true;
        ++area;
        for (std::int32_t dy = -1; dy <= 1; ++dy)
            for (std::int32_t dx = -1; dx <= 1; ++dx)
                if (corners || dx == 0 || dy == 0)
                    visit(atX + dx, atY + dy);
    };
    visit(x, y);
    return area;
}

// The highest level (the lowest for a closing) at which there are enough.
Value filteredPixel(const Picture &picture, std::int32_t x, std::int32_t y, std::int32_t area, bool opening,
                    bool corners)
{
    Value best = opening ? -INFINITY : INFINITY;
    // Connected parts change only at levels that occur in the picture, so no others are tried. In
    // the row 0, 5, 7, 3, opened with an area of 2, the 7 stands alone at level 7 but has a
    // neighbour at level 5, so it becomes 5.
    for (const Value level : picture.pixels)
        if ((opening ? level > best && level <= picture.at(x, y) : level < best && level >= picture.at(x, y)) &&
            areaAround(picture, x, y, level, opening, corners) >= area)
            best = level;
    return best;
}

TEST(AreaFilters, KeepWhatIsLargeEnough)
{
    std::mt19937 random(2);
    for (const std::uint32_t type : test::AllTypes)
        for (const auto &[width, height] : {std::pair{1, 9}, {6, 5}, {9, 9}})
            for (const std::int32_t area : {1, 2, 4, 9, 30})
                for (const int choice : {0, 1, 2, 3}) {
                    const bool opening = (choice & 1) != 0, corners = (choice & 2) != 0;
                    if (area > width * height)
                        continue;
                    const std::int32_t left = static_cast<std::int32_t>(random() % 40); // any bit offset
                    const Image image(type, width + left + 3, height + 1), view(image, left, 1, width, height);
                    const Image other(CORE_FLOAT_32, width, height);
                    image.put(randomPicture(type, image.width, image.height, random));
                    const Picture before = view.get();
                    // While expected covers the view, around is the whole image with that result
                    // put into it. The comparison in place thus also finds writes outside the
                    // view.
                    Picture expected = before, around = image.get();
                    for (std::int32_t y = 0; y < height; ++y)
                        for (std::int32_t x = 0; x < width; ++x) {
                            const Value pixel = filteredPixel(before, x, y, area, opening, corners);
                            expected.at(x, y) = std::isinf(pixel) ? !opening : pixel; // in a 1-bit image all may go
                            around.at(x + left, y + 1) = expected.at(x, y);
                        }
                    SCOPED_TRACE(std::string(test::nameOf(type)) + ", " + std::to_string(width) + " x " +
                                 std::to_string(height) + ", area " + std::to_string(area) +
                                 (opening ? ", opening" : ", closing") + (corners ? ", corners" : ""));
                    // The element decides what is connected: the square joins diagonal neighbours
                    // and the cross does not, like corners in the model.
                    const std::uint32_t element = corners ? PIM_SQUARE_3 : PIM_CROSS_3;
                    const std::int32_t operation = opening ? PIM_MORPHIC_AREA_OPEN : PIM_MORPHIC_AREA_CLOSE;
                    PimMorphic(view, other, element, operation, area, PIM_GREY);
                    expectNoError();
                    ASSERT_EQ(other.pixels(), expected.pixels);
                    PimMorphic(view, view, element, operation, area, PIM_DEFAULT);
                    ASSERT_EQ(image.pixels(), around.pixels) << "in place";
                }
}

TEST(AreaFilters, LeaveMissingPixelsOut)
{
    // The NANs cut the row into 1 1 1, a single 5 and 2 7 2. The 5 never reaches an area of 2 and
    // becomes NAN. Opening lowers the 7 to 2, and closing raises each 2 to 7, since at level 2
    // both stand alone.
    const Image image(CORE_FLOAT_32, 9, 1, {1, 1, 1, NAN, 5, NAN, 2, 7, 2}), result(CORE_FLOAT_32, 9, 1);
    PimMorphic(image, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 2, PIM_GREY);
    expectPixels(result, {1, 1, 1, NAN, NAN, NAN, 2, 2, 2});
    PimMorphic(image, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_CLOSE, 2, PIM_GREY);
    expectPixels(result, {1, 1, 1, NAN, NAN, NAN, 7, 7, 7});
}

TEST(AreaFilters, TreatDeeperImagesAsOneBitInBinaryMode)
{
    // All values but 0 count as set, -1 too. Opening keeps the pair at the left and drops the
    // single 5. Closing fills the last zero, which stands alone, and keeps the two zeros in the
    // middle.
    const Image image(CORE_SIGNED_16, 6, 1, {3, -1, 0, 0, 5, 0}), result(CORE_UNSIGNED_8, 6, 1);
    PimMorphic(image, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 2, PIM_BINARY);
    EXPECT_EQ(result.pixels(), (Pixels{255, 255, 0, 0, 0, 0}));
    PimMorphic(image, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_CLOSE, 2, PIM_BINARY);
    EXPECT_EQ(result.pixels(), (Pixels{255, 255, 0, 0, 255, 255}));
    // An area of 7 is more than the six pixels there are, so the result is the lowest level of the
    // source type. In hexadecimal that is 0x8000, whose low byte is 0.
    PimMorphic(image, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 7, PIM_GREY);
    EXPECT_EQ(result.pixels(), Pixels(6, 0)) << "the low bits of -32768";
}

TEST(AreaFilters, NeedTheBlobModuleForOneBitImages)
{
    const Image image(CORE_ONE_BIT, 40, 3, Pixels(120, 1)), result(CORE_ONE_BIT, 40, 3);
    const auto filter = [&](std::uint32_t element, std::int32_t area) {
        PimMorphic(image, result, element, PIM_MORPHIC_AREA_OPEN, area, PIM_GREY);
    };
    // After a failed load the filter has no module to work with and reports that. The right one
    // has to be loaded again after the loop, for the rest of this test and for others.
    for (const char *const other : {"libmissing.so", "libpelx.so.0"}) { // the second one lacks the functions
        EXPECT_FALSE(pelx::pim::LoadBlobModule(other));
        filter(PIM_SQUARE_3, 5);
        test::expectError(74, 2);
    }
    EXPECT_EQ(result.pixels(), Pixels(120, 0));
    EXPECT_TRUE(pelx::pim::LoadBlobModule("libpelxblob.so.0"));

    const Image deeper(CORE_UNSIGNED_8, 40, 3);
    // Each round lets one allocation fail, a later one each time. The destination may then hold
    // its old pixels or the complete result, but no mixture.
    for (int first = 0; first < 12; ++first) {
        pelx::test::failAllocations(first, 1);
        filter(PIM_SQUARE_3, 5);
        if (CoreGetError(nullptr) != 0) {
            EXPECT_EQ(result.pixels(), Pixels(120, 0)) << "without memory for allocation " << first;
        }
        pelx::test::failAllocations(0, 0);
        CoreBufClear(result, 0);

        // A 7 is neither of the levels the filter writes here, so an untouched destination can be
        // told from a result.
        CoreBufClear(deeper, 7);
        pelx::test::failAllocations(first, 1);
        PimMorphic(image, deeper, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 5, PIM_GREY);
        pelx::test::failAllocations(0, 0);
        EXPECT_EQ(deeper.pixels(), Pixels(120, CoreGetError(nullptr) != 0 ? 7 : 255)) << "allocation " << first;
    }
    filter(PIM_SQUARE_3, 0);
    test::expectError(41, 5);
    filter(image, 5); // an image is no element
    test::expectError(4, 3);
    // Area filters refuse an element of one's own, even of 3 x 3 entries, and also a larger
    // predefined square.
    const Image element(CORE_SIGNED_32, 3, 3, Pixels(9, 0), CORE_STRUCTURING_ELEMENT);
    for (const CoreIdentifier other : {CoreIdentifier{element}, PIM_SQUARE_5}) {
        filter(other, 5);
        test::expectError(35, 3);
    }
}

} // namespace
