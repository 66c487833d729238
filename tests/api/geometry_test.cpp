// PimRotate and PimWarp: where each pixel comes from, how it is interpolated, and what is refused.
#include "support/error.h"
#include "support/tiers.h"
#include "support/warp_check.h"

#include "core/system.h"
#include "core/test_controls.h"
#include "core/thread_context.h"
#include "layers/record_server.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <array>
#include <cmath>

namespace {

using test::Image;
using test::Value;

// A pair of tables that tell positions in steps of 2^-bits.
struct Tables {
    // Each entry is the position times 2^bits, rounded down. With 4 bits, position 1.3 becomes
    // 20.8 and is stored as 20, which reads back as 1.25. The word passed to PimWarp has to name
    // the same number of bits, or the entries would be read at another scale.
    Tables(std::uint32_t type, test::Size size, int bits,
           const std::function<test::Warp::Position(std::int32_t, std::int32_t)> &position)
        : x(test::OnSystem{CORE_HOST_SYSTEM}, type, size.width, size.height, CORE_LOOK_UP_TABLE),
          y(test::OnSystem{CORE_HOST_SYSTEM}, type, size.width, size.height, CORE_LOOK_UP_TABLE),
          word(bits == 0 ? PIM_TABLES : PIM_FIXED_TABLES(static_cast<std::uint32_t>(bits)))
    {
        test::Picture columns = x.get(), rows = y.get();
        for (std::int32_t row = 0; row < size.height; ++row)
            for (std::int32_t column = 0; column < size.width; ++column) {
                const auto [atX, atY] = position(column, row);
                // Rounding down goes towards minus infinity, not towards 0. With 0 bits, a
                // position of -0.3 is stored as -1, which lies outside the source, where
                // truncation would give pixel 0.
                columns.at(column, row) = std::floor(std::ldexp(atX, bits));
                rows.at(column, row) = std::floor(std::ldexp(atY, bits));
            }
        x.put(columns);
        y.put(rows);
    }

    Image x, y;
    std::uint32_t word;
};

TEST(WarpByTables, TakesPixelsFromWhereTheTablesSay)
{
    // The number of bits is bound by the range of the type. The lens below reaches about column
    // 465, which times 2^4 still fits 16 bits and times 2^20 still fits 32 bits.
    const struct {
        std::uint32_t type;
        int bits;
    } cases[] = {{CORE_SIGNED_16, 0}, {CORE_SIGNED_16, 4}, {CORE_SIGNED_32, 14}, {CORE_SIGNED_32, 20}};
    for (const auto &[type, bits] : cases) {
        // A lens that bulges, wider than a run; whole positions are rounded down.
        const test::Size size{264, 6};
        const auto lens = [](std::int32_t x, std::int32_t y) -> test::Warp::Position {
            // The point 20, 3 stays where it is, and the factor grows with the distance from it.
            // At column 263, dx is 243 and the factor about 1.82, so the position is far to the
            // right of a source that is 60 wide. The run thus covers pixels from inside and from
            // outside.
            const Value dx = x - 20, dy = y - 3;
            const Value grows = 0.9L + 0.001L * (dx * dx / 64 + dy * dy);
            return {20 + dx * grows, 3 + dy * grows};
        };
        // These are the positions that the tables really hold, rounded as in Tables, so that the
        // check doesn't expect more precision than an entry has. The bits come in under a name of
        // their own because a lambda can't capture a structured binding before C++20.
        const auto stored = [&, steps = bits](std::int32_t x, std::int32_t y) -> test::Warp::Position {
            const auto at = lens(x, y);
            return {std::ldexp(std::floor(std::ldexp(at.x, steps)), -steps),
                    std::ldexp(std::floor(std::ldexp(at.y, steps)), -steps)};
        };
        const Tables tables(type, size, bits, lens);
        test::check({"tables with " + std::to_string(bits) + " bits of " + test::nameOf(type),
                     {60, 9},
                     size,
                     [&](CoreIdentifier source, CoreIdentifier destination, std::uint32_t mode) {
                         PimWarp(source, destination, tables.x, tables.y, tables.word, mode);
                     },
                     stored});
    }
}

// One row of positions, along which the source holds 10 20 30 40 in both of its rows.
TEST(WarpByTables, RoundsHalvesAndKeepsLargeEntriesApart)
{
    // With 2 bits an entry counts quarters of a pixel. 6 is 1.5 and goes to column 2, which holds
    // 30; -2 is -0.5 and goes to column 0; -3 is -0.75 and goes to column -1, outside. With 8
    // bits, 13 is 0.051, which gives 10.51 and so 11. With 31 bits, 1073741824 is exactly 0.5, and
    // the entry one below it must still be told apart from it.
    const struct {
        std::uint32_t image, table, word, mode;
        std::vector<Value> columns, expected;
    } cases[] = {
        // Halves go to the right, below 0, too; 7 stays.
        {CORE_UNSIGNED_8, CORE_SIGNED_16, PIM_FIXED_TABLES(2), PIM_NEAREST, {6, -2, -3, 13, 14}, {30, 10, 7, 40, 7}},
        {CORE_FLOAT_32, CORE_SIGNED_32, PIM_FIXED_TABLES(2), PIM_NEAREST, {6, -2, -3, 13, 14}, {30, 10, 7, 40, 7}},
        // Without fractions every mode takes whole pixels; the bit 0x20 of the word counts for nothing.
        {CORE_UNSIGNED_8, CORE_SIGNED_16, PIM_TABLES, PIM_BICUBIC, {0, 3, 4, -1, 1}, {10, 40, 7, 7, 20}},
        {CORE_UNSIGNED_8, CORE_SIGNED_16, PIM_FIXED_TABLES(32 + 1), PIM_NEAREST, {0, 2, 4, 6, 8}, {10, 20, 30, 40, 7}},
        // Between two pixels halves are rounded up, in 32-bit images away from 0.
        {CORE_SIGNED_8,
         CORE_SIGNED_16,
         PIM_FIXED_TABLES(8),
         PIM_BILINEAR,
         {13, 256, 640, 768, 895},
         {11, 20, 35, 40, 40}},
        // The largest entries, whose halves pass 32 bits.
        {CORE_UNSIGNED_16,
         CORE_SIGNED_32,
         PIM_FIXED_TABLES(31),
         PIM_NEAREST,
         {0, 1073741823, 1073741824, 2147483647, -2147483648.0L},
         {10, 10, 20, 20, 7}},
        {CORE_UNSIGNED_16,
         CORE_SIGNED_32,
         PIM_FIXED_TABLES(31),
         PIM_BILINEAR,
         {0, 1073741823, 1073741824, 2147483647, -2147483648.0L},
         {10, 15, 15, 20, 7}},
        {CORE_SIGNED_32,
         CORE_SIGNED_32,
         PIM_FIXED_TABLES(30),
         PIM_BICUBIC,
         {0, 1073741823, 1073741824, 2147483647, -2147483648.0L},
         {10, 20, 20, 30, 7}},
    };
    for (const auto &test : cases) {
        // The result starts as 7 everywhere, so a 7 among the expected values is a pixel that was
        // left alone because its position is outside the source.
        const Image source(test.image, 4, 2, {10, 20, 30, 40, 10, 20, 30, 40}),
            result(test.image, 5, 1, {7, 7, 7, 7, 7});
        const Image x(test.table, 5, 1, test.columns, CORE_LOOK_UP_TABLE);
        const Image y(test.table, 5, 1, {0, 0, 0, 0, 0}, CORE_LOOK_UP_TABLE);
        PimWarp(source, result, x, y, test.word, test.mode);
        EXPECT_EQ(result.pixels(), test.expected) << test::nameOf(test.image) << ", word " << test.word;
    }
}

TEST(WarpByTables, OfWholePixelsMakesMasksInAnyMode)
{
    // Any value other than 0 must set the bit. 0.4 shows this: rounding or truncating it to a
    // whole number before the test would give 0.
    const Image source(CORE_FLOAT_32, 3, 1, {0.4L, -2, 0}),
        columns(CORE_SIGNED_16, 3, 1, {0, 1, 2}, CORE_LOOK_UP_TABLE),
        rows(CORE_SIGNED_16, 3, 1, {0, 0, 0}, CORE_LOOK_UP_TABLE);
    for (const std::uint32_t mode : {PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC}) {
        // A new mask for each mode, so that bits set by the mode before can't make a later one
        // pass.
        const Image mask(CORE_ONE_BIT, 3, 1);
        PimWarp(source, mask, columns, rows, PIM_TABLES, mode);
        EXPECT_EQ(mask.pixels(), (std::vector<Value>{1, 1, 0}));
    }
}

// As against the colour fringes of a lens.
TEST(WarpByTables, GivesEachBandItsOwn)
{
    // The image is source and destination at once, so the pixels must be read before they are
    // overwritten. Reversing the second band in place from left to right would give 26 25 24 23 24
    // 25 26, as the last three columns would read what was just written.
    const Image image(test::Bands{3}, CORE_UNSIGNED_8, 7, 1,
                      {10, 11, 12, 13, 14, 15, 16, 20, 21, 22, 23, 24, 25, 26, 30, 31, 32, 33, 34, 35, 36});
    // Two bands of columns for three bands of pixels: the first sends every pixel to column 0, the
    // second reverses the row. The rows come from a table with a single band, which serves all
    // three.
    const Image x(test::Bands{2}, CORE_SIGNED_16, 7, 1, {0, 0, 0, 0, 0, 0, 0, 6, 5, 4, 3, 2, 1, 0}, CORE_LOOK_UP_TABLE);
    const Image y(CORE_SIGNED_16, 7, 1, std::vector<Value>(7), CORE_LOOK_UP_TABLE);
    PimWarp(image, image, x, y, PIM_TABLES, PIM_NEAREST);
    EXPECT_EQ(image.pixels(),
              (std::vector<Value>{10, 10, 10, 10, 10, 10, 10, 26, 25, 24, 23, 22, 21, 20, 36, 35, 34, 33, 32, 31, 30}))
        << "the third takes the last";
}

TEST(WarpByTables, NotesTheTierThatRuns)
{
    // Runs one warp and returns the path that it noted for this thread. The type is that of the
    // pixels; the tables are 16 bits wide in each call.
    const auto pathOf = [](std::uint32_t type, std::int32_t width, std::uint32_t warp, std::uint32_t mode) {
        const Image source(type, 8, 1), result(type, width, 1);
        const Image table(test::OnSystem{CORE_HOST_SYSTEM}, CORE_SIGNED_16, width, 1, CORE_LOOK_UP_TABLE);
        // Without this reset, a call that notes nothing would show the path of the call before it.
        pelx::currentThread().LastSimdPath = 0;
        PimWarp(source, result, table, table, warp, mode);
        return pelx::currentThread().LastSimdPath;
    };
    EXPECT_EQ(pathOf(CORE_UNSIGNED_8, 5, PIM_TABLES, PIM_BICUBIC), 0x18); // whole pixels whatever the mode
    // A 0 means that the warp noted no path. That is expected of rows of 4 pixels where 5 are
    // enough, of 15 bits where 14 are still taken, of 32-bit pixels as soon as they are
    // interpolated, and of floating-point pixels.
    EXPECT_EQ(pathOf(CORE_UNSIGNED_8, 4, PIM_TABLES, PIM_NEAREST), 0);
    EXPECT_EQ(pathOf(CORE_SIGNED_16, 5, PIM_FIXED_TABLES(14), PIM_BILINEAR), 0x18);
    EXPECT_EQ(pathOf(CORE_SIGNED_16, 5, PIM_FIXED_TABLES(15), PIM_BILINEAR), 0);
    EXPECT_EQ(pathOf(CORE_SIGNED_32, 5, PIM_FIXED_TABLES(3), PIM_NEAREST), 0x18);
    EXPECT_EQ(pathOf(CORE_SIGNED_32, 5, PIM_FIXED_TABLES(3), PIM_BILINEAR), 0);
    EXPECT_EQ(pathOf(CORE_FLOAT_32, 5, PIM_TABLES, PIM_NEAREST), 0);
}

TEST(WarpByTables, SaysWhatIsWrong)
{
    // The source is 4 x 4 but the result 4 x 3, so that tables of the size of the source can be
    // told from tables of the size of the destination. The latter are the ones that fit.
    const Image source(CORE_UNSIGNED_8, 4, 4), result(CORE_UNSIGNED_8, 4, 3, std::vector<Value>(12, 9));
    const auto table = [](std::uint32_t type, std::int32_t width, std::int32_t height) {
        return Image(test::OnSystem{CORE_HOST_SYSTEM}, type, width, height, CORE_LOOK_UP_TABLE);
    };
    const Image good = table(CORE_SIGNED_16, 4, 3), wide = table(CORE_SIGNED_16, 5, 3);
    const Image high = table(CORE_SIGNED_16, 4, 4), deep = table(CORE_SIGNED_32, 4, 3),
                odd = table(CORE_UNSIGNED_16, 4, 3);
    // The pair of numbers is the error and its sub-number. Among the tables, a differing width
    // gives 2, a differing height 3, and both a mixture of 16 and 32 bits and unsigned entries
    // give 6. The images are held by reference, so they must outlive this list.
    const struct {
        const Image &x, &y;
        std::uint32_t word, mode;
        std::int32_t number, subNumber;
    } cases[] = {
        {good, good, 0x500000, PIM_NEAREST, 45, 8},
        {good, good, PIM_TABLES | 8, PIM_NEAREST, 45, 8},
        {good, good, PIM_TABLES, PIM_BEST, 37, 6},
        {good, good, PIM_TABLES, PIM_NEAREST | PIM_CLEAR_OUTSIDE | PIM_INSIDE, 37, 6},
        {good, wide, PIM_TABLES, PIM_NEAREST, 45, 2},
        {high, good, PIM_TABLES, PIM_NEAREST, 45, 3},
        {good, deep, PIM_TABLES, PIM_NEAREST, 45, 6},
        {odd, odd, PIM_TABLES, PIM_NEAREST, 45, 6},
    };
    for (const auto &test : cases) {
        PimWarp(source, result, test.x, test.y, test.word, test.mode);
        test::expectError(test.number, test.subNumber);
    }
    // One look after all the calls is enough: any refused call that had written a pixel would have
    // left something other than 9.
    EXPECT_EQ(result.pixels(), std::vector<Value>(12, 9));
}

// Turns images around a point of the source that goes to one of the destination.
void checkRotation(double angle, test::Size source, test::Size destination, test::Warp::Position from,
                   test::Warp::Position to)
{
    const Value radians = angle * std::acos(-1.0L) / 180, cosine = std::cos(radians), sine = std::sin(radians);
    test::check({"rotation by " + std::to_string(angle), source, destination,
                 [=](CoreIdentifier image, CoreIdentifier result, std::uint32_t mode) {
                     PimRotate(image, result, angle, static_cast<double>(from.x), static_cast<double>(from.y),
                               static_cast<double>(to.x), static_cast<double>(to.y), mode);
                 },
                 [=](std::int32_t x, std::int32_t y) -> test::Warp::Position {
                     // The way back from the destination to the source: the offset from one centre
                     // is turned and added to the other. At 90 degrees the pixel to the right of
                     // the destination's centre, offset 1, 0, gets offset 0, 1, the pixel below
                     // the source's centre. As rows count downwards, the picture turns
                     // counterclockwise.
                     const Value dx = x - to.x, dy = y - to.y;
                     return {cosine * dx - sine * dy + from.x, sine * dx + cosine * dy + from.y};
                 }});
}

TEST(Rotation, TurnsByAnyAngle)
{
    for (const double angle : {17.0, 89.9999, -160.0})
        checkRotation(angle, {40, 33}, {40, 33}, {19.3, 16}, {20, 15});
    checkRotation(-15, {600, 60}, {600, 60}, {299.5, 29.5}, {299.5, 29.5}); // covered rows begin and end anywhere
    // 630 is 360 + 270, so a quarter turn must also be found beyond a full one. With whole centres
    // every position is a pixel. With the fractional ones it isn't, even without turning: at 0
    // degrees, column x reads from x - 1.7 and has to be interpolated.
    for (const double angle : {0.0, 90.0, 180.0, 630.0}) {
        checkRotation(angle, {40, 33}, {40, 33}, {19, 16}, {20, 17});
        checkRotation(angle, {21, 70}, {22, 19}, {10.3, 40}, {12, 9.4});
    }
}

// A warp by a matrix of 2 or 3 rows.
void checkMatrix(const std::string &name, test::Size source, test::Size destination, const std::vector<float> &m)
{
    // Six entries make two rows, nine make three; the third row brings the depth.
    const auto rows = static_cast<std::int32_t>(m.size() / 3);
    const Image matrix(CORE_FLOAT_32, 3, rows, {m.begin(), m.end()}, CORE_MATRIX);
    test::check({name, source, destination,
                 [&](CoreIdentifier from, CoreIdentifier to, std::uint32_t mode) {
                     PimWarp(from, to, matrix, 0, PIM_WARP_MATRIX, mode);
                 },
                 [&](std::int32_t x, std::int32_t y) -> test::Warp::Position {
                     const auto sum = [&](std::size_t row) -> Value {
                         // The entries stay single precision, as the matrix image holds them, but
                         // the products and sums are formed in the wider type, so that the
                         // expected position adds no rounding of its own that would matter.
                         return static_cast<Value>(m[row]) * x + static_cast<Value>(m[row + 1]) * y + m[row + 2];
                     };
                     // Both coordinates are divided by the depth. In the perspective below, column
                     // 50 of row 0 has depth 0.004 * 50 + 1 = 1.2, so it reads from 50 / 1.2 =
                     // 41.67 and 7.5 / 1.2 = 6.25.
                     const Value depth = rows == 3 ? sum(6) : 1;
                     return {sum(0) / depth, sum(3) / depth};
                 }});
}

TEST(WarpByMatrix, FollowsAnyMatrix)
{
    for (const test::Tiers &tiers : {test::Extended, test::Portable}) {
        const test::Offering only(tiers); // positions go in steps, which each tier corrects in its own way
        checkMatrix("a shear into a wide image", {50, 20}, {400, 7}, {0.123f, 0.31f, 1.7f, 0.01f, 1.1f, 3.3f});
    }
    // The negative entry reads the source from the bottom up. In column 0, row 11 reads from 85 -
    // 80.3 = 4.7 and row 12 from -2.6, which is outside.
    checkMatrix("a reduction", {200, 90}, {30, 30}, {9.1f, 0.2f, -20, 0.1f, -7.3f, 85});
    // All 12 x 12 pixels read from within about a thousandth of a pixel around 3.2, 4.3.
    checkMatrix("a strong enlargement", {20, 20}, {12, 12}, {0.0001f, 0, 3.2f, 0.0001f, -0.0001f, 4.3f});
    checkMatrix("a strong reduction", {20, 20}, {12, 12}, {9999, 3, -49985, 2, -10001, 60010});
    checkMatrix("a shift", {30, 20}, {30, 20}, {1, 0, 2.3f, 0, 1, -1.6f});
    // Every pixel reads from column 15.2, as the other two entries of that row are too small to
    // move it. The determinant is still 0.89 * seen, not 0, so the matrix has an inverse and must
    // be accepted.
    for (const float seen : {1e-14f, 6e-17f, 1e-30f}) // a plane that is seen edge-on
        checkMatrix("a squeeze", {30, 24}, {60, 50}, {-0.5f * seen, -0.8f * seen, 15.2f, 0.8f, -0.5f, -4.3f});
    checkMatrix("a perspective", {50, 40}, {60, 50}, {0.9f, 0.1f, 5, 0.05f, 0.95f, 5, 0.004f, 0.002f, 1});
    // The horizon runs through the destination, beside what comes from the source.
    checkMatrix("a steep perspective", {50, 40}, {80, 30}, {1, 0.2f, -9, 0.3f, 1.5f, 2, -0.02f, 0.001f, 1});
    // The depth is 8.5 - x, which reaches 0 half a pixel beyond the last column. Column 6 reads
    // from 30 / 2.5 = 12, column 7 from 35 / 1.5 = 23.3, already outside, and column 8 from 80.
    checkMatrix("a horizon along the border", {20, 20}, {9, 9}, {5, 0, 0, 0, 5, 0, -1, 0, 8.5f});
}

TEST(Rotation, MovesPixelsByQuarterTurnsUnchanged)
{
    const Image source(CORE_FLOAT_32, 3, 2, {1, 2, 3, 4, 5, 6}), upright(CORE_FLOAT_32, 2, 3);
    // The default centres are the middles of both images, here 1, 0.5 and 0.5, 1, so the turned
    // picture fills the result exactly. The first pixel has offset -0.5, -1, which turns into 1,
    // -0.5 and leads to column 2, row 0, the 3.
    PimRotate(source, upright, 90, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT);
    EXPECT_EQ(upright.pixels(), (std::vector<Value>{3, 6, 2, 5, 1, 4}));
    PimRotate(source, upright, -90, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_BICUBIC);
    EXPECT_EQ(upright.pixels(), (std::vector<Value>{4, 1, 5, 2, 6, 3}));

    // A centre very near to a pixel is that pixel.
    const Image square(CORE_FLOAT_32, 3, 3, {1, 2, 3, 4, 5, 6, 7, 8, 9}), turned(CORE_FLOAT_32, 3, 3);
    // In floating-point pixels even a share of 0.0009 of a neighbour would show in an exact
    // comparison, so whole values here mean that the centre was taken as 1, 1.
    PimRotate(square, turned, 90, 1.0009, 0.9991, 1, 1, PIM_BILINEAR);
    EXPECT_EQ(turned.pixels(), (std::vector<Value>{3, 6, 9, 2, 5, 8, 1, 4, 7}));

    // Larger than the blocks that are turned at once, and not a multiple of them.
    std::mt19937 random(3);
    for (const std::uint32_t type : test::AllTypes) {
        const Image image(type, 150, 150);
        image.putNoise(random);
        const std::vector<Value> before = image.pixels();
        // The angles add up to 720 degrees, two full turns, so each pixel must be back in its
        // place. The image is square, so no quarter turn loses any of it, and it is turned in
        // place.
        for (const double angle : {90, 180, 270, 180})
            PimRotate(image, image, angle, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_BEST);
        EXPECT_EQ(image.pixels(), before) << test::nameOf(type);
    }
}

TEST(Rotation, ChangesAllPixelsOrNoneWhereMemoryEnds)
{
    const Image source(test::Bands{3}, CORE_UNSIGNED_8, 4, 4, std::vector<Value>(48, 1));
    const Image result(test::Bands{3}, CORE_UNSIGNED_16, 4, 4);
    for (const auto &[angle, mode] :
         {std::pair{90, PIM_NEAREST}, {90, PIM_BICUBIC | PIM_CLEAR_OUTSIDE}, {30, PIM_NEAREST}})
        for (int first = 0; first < 8; ++first) {
            // The source holds 1 and the result 7, so any pixel that gets written shows. A failure
            // after some of the bands would appear as a changed result together with an error.
            CoreBufClear(result, 7);
            const std::vector<Value> before = result.pixels();
            // Lets a later allocation fail in each round. Once the number passes what a rotation
            // needs, it succeeds, so both outcomes can be met in the same loop.
            pelx::test::failAllocations(first, 1);
            PimRotate(source, result, angle, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, mode);
            // This must come before the checks, which need memory themselves.
            pelx::test::failAllocations(0, 0);
            const bool done = CoreGetError(nullptr) == 0;
            EXPECT_EQ(result.pixels() != before, done) << angle << " degrees, allocation " << first;
            // Index 5 within a band of 16 is column 1 of row 1, which comes from inside the source
            // at 30 degrees, too. Looking into each band shows that none was skipped.
            for (int band = 0; done && band < 3; ++band)
                EXPECT_EQ(result.pixels()[static_cast<std::size_t>(16 * band + 5)], 1) << "band " << band;
        }
}

TEST(Rotation, TurnsTheWidestImagesExactly)
{
    // The last column is 2^24 + 1, which single precision would round to 2^24. Column 0 has to
    // land precisely there, so an error of one column shows in the last four pixels.
    constexpr std::int32_t width = (1 << 24) + 2; // its last column is a number that single precision doesn't have
    const Image image(CORE_UNSIGNED_8, width, 1);
    // A child image over the first four columns, through which the parent gets its pixels.
    Image(image, 0, 0, 4, 1).put({4, 1, {1, 2, 3, 4}});
    PimRotate(image, image, 180, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT, PIM_DEFAULT);
    EXPECT_EQ(Image(image, width - 4, 0, 4, 1).pixels(), (std::vector<Value>{4, 3, 2, 1}));
}

TEST(Rotation, TakesFiniteNumbersOnly)
{
    const Image image(CORE_UNSIGNED_8, 2, 1, {1, 2});
    for (const double number : {std::nan(""), HUGE_VAL}) {
        // First the angle isn't a number or infinite, then the column of the destination's centre.
        // Either must be refused before a pixel changes.
        PimRotate(image, image, number, 0, 0, 0, 0, PIM_DEFAULT);
        test::expectError(45, 9);
        PimRotate(image, image, 0, 0, 0, number, 0, PIM_DEFAULT);
        test::expectError(45, 9);
    }
    EXPECT_EQ(image.pixels(), (std::vector<Value>{1, 2}));
}

TEST(Rotation, KeepsWhiteWhite)
{
    // The four weights of this position add up to a little more than 1.
    const Image source(CORE_UNSIGNED_16, 9, 9, std::vector<Value>(81, 65535)), result(CORE_UNSIGNED_16, 9, 9);
    PimRotate(source, result, 0, 0.00390625, 0.001953125, 0, 0, PIM_BILINEAR);
    EXPECT_EQ(result.pixels(), source.pixels());
}

TEST(Rotation, RoundsHalves)
{
    // Just moved by half a pixel.
    const Image source(CORE_SIGNED_32, 5, 2, {-4, -3, -2, -1, 0, -4, -3, -2, -1, 0}), result(CORE_SIGNED_32, 4, 1);
    PimRotate(source, result, 0, 0.5, 0, 0, 0, PIM_NEAREST);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{-3, -2, -1, 0})) << "to the right";
    PimRotate(source, result, 0, 0.5, 0, 0, 0, PIM_BILINEAR);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{-4, -3, -2, -1})) << "away from 0";
}

// Positions at the limits of where all 4 x 4 pixels are there. Between pixels that rise evenly lie their means.
TEST(WarpByMatrix, InterpolatesAsFarAsPixelsReach)
{
    const Image source(CORE_UNSIGNED_8, 5, 5), result(CORE_UNSIGNED_8, 9, 9);
    test::Picture ramp = source.get();
    for (std::int32_t k = 0; k < 25; ++k)
        ramp.at(k % 5, k / 5) = 20 * (k % 5 + k / 5);
    source.put(ramp);
    const Image matrix(CORE_FLOAT_32, 3, 2, {0.5, 0, 0, 0, 0.5, 0}, CORE_MATRIX);
    PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, PIM_BICUBIC);
    // The argument is the position doubled, so positions above 1 and up to 3 are interpolated. At
    // column 3, row 4 the position is 1.5, 2 and the result 10 * 7 = 70, the mean of 60 and 80. At
    // column 1, row 4 it is 0.5, 2, too near the border, and the nearest pixel is taken, with
    // halves going up: 60 and not the mean of 50.
    const auto isInside = [](std::int32_t twice) { return twice > 2 && twice <= 6; };
    for (std::int32_t y = 0; y < 9; ++y)
        for (std::int32_t x = 0; x < 9; ++x)
            EXPECT_EQ(result.get().at(x, y),
                      isInside(x) && isInside(y) ? 10 * (x + y) : 20 * ((x + 1) / 2 + (y + 1) / 2))
                << x << ", " << y;
}

// Halfway between two pixels: along 0 10 20 30, each of them twice as wide, moved by half a pixel.
TEST(WarpByMatrix, RoundsHalves)
{
    // Columns 0 to 4 read from 0, 0.5, 1, 1.5 and 2. Between -3 and -2 the mean is -2.5: narrow
    // 8-bit images and 32-bit ones round it away from 0 to -3, wide 8-bit ones up to -2, and
    // floating-point ones keep it.
    const struct {
        std::uint32_t type, mode;
        std::int32_t width; // narrow images are computed exactly, wide ones in steps
        std::vector<Value> expected;
    } cases[] = {
        {CORE_SIGNED_8, PIM_NEAREST, 5, {-3, -2, -2, -1, -1}},
        {CORE_SIGNED_8, PIM_NEAREST, 20, {-3, -2, -2, -1, -1}},
        {CORE_FLOAT_32, PIM_NEAREST, 20, {-3, -2, -2, -1, -1}},
        {CORE_SIGNED_8, PIM_BILINEAR, 5, {-3, -3, -2, -2, -1}},
        {CORE_SIGNED_8, PIM_BILINEAR, 20, {-3, -2, -2, -1, -1}},
        {CORE_SIGNED_32, PIM_BILINEAR, 20, {-3, -3, -2, -2, -1}},
        {CORE_FLOAT_32, PIM_BILINEAR, 20, {-3, -2.5, -2, -1.5, -1}},
    };
    const Image matrix(CORE_FLOAT_32, 3, 2, {0.5, 0, 0, 0, 1, 0}, CORE_MATRIX);
    for (const auto &test : cases) {
        const Image source(test.type, 4, 3, {-3, -2, -1, 0, -3, -2, -1, 0, -3, -2, -1, 0});
        const Image result(test.type, test.width, 3);
        PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, test.mode);
        const test::Picture picture = result.get();
        // Five columns are compared whatever the width, as the wide results soon run past the 4
        // columns of the source. The middle row has neighbours above and below.
        for (std::int32_t x = 0; x < 5; ++x)
            EXPECT_EQ(picture.at(x, 1), test.expected[static_cast<std::size_t>(x)])
                << test::nameOf(test.type) << ", mode " << test.mode << ", width " << test.width << ", column " << x;
    }
}

TEST(WarpByMatrix, RefusesWhatHasNoInverse)
{
    const Value infinite = HUGE_VALL;
    // The last number is what the destination holds afterwards, not a sub-number. 9 means that it
    // was refused untouched. 0 stands for pixels that were cleared or taken from the source, which
    // the horizon case reaches in spite of its error.
    const struct {
        std::vector<Value> matrix;
        std::int32_t number;
        Value left; // in the destination
    } cases[] = {
        {{1, 2, 0, 2, 4, 0}, 45, 9},
        {{1, 0, infinite, 0, 1, 0}, 45, 9},
        {{1, 0, 0, 0, 1, 0, 0, NAN, 1}, 45, 9},
        {{1, 0, 0, 0, 1, 0, 0, 0, 0}, 45, 9},
        {{0.1L, 0.2L, 0.3L, 0.7L, 0.4L, 0.9L, 0.1L, 0.2L, 0.3L}, 45, 9}, // only rounding gives it a determinant
        {{1, 0, 0, 0, 1, 0, -0.3L, 0.3L, 1}, 45, 0}, // its horizon cuts both images, which only shows on the way
        {{1, 0, 1e12L, 0, 1, 0}, 0, 0},              // everything comes from outside
        {{0.5L, 0, -1e12L, 0.1L, 1, 0}, 0, 0},
    };
    const Image source(test::Bands{2}, CORE_UNSIGNED_8, 9, 9);
    for (const auto &test : cases) {
        const Image result(test::Bands{2}, CORE_UNSIGNED_8, 9, 9, std::vector<Value>(162, 9));
        const Image matrix(CORE_FLOAT_32, 3, static_cast<std::int32_t>(test.matrix.size() / 3), test.matrix,
                           CORE_MATRIX);
        PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, PIM_NEAREST | PIM_CLEAR_OUTSIDE);
        EXPECT_EQ(CoreGetError(nullptr), test.number);
        EXPECT_EQ(result.pixels(), std::vector<Value>(162, test.left));
    }
}

TEST(WarpByMatrix, ReadsADepthFromThreeRowsOnly)
{
    const Image source(CORE_UNSIGNED_8, 4, 1, {1, 2, 3, 4}), result(CORE_UNSIGNED_8, 4, 1);
    // With four rows the third isn't taken as a depth, and the matrix counts as one of two rows:
    // column x reads from x + 1, which gives 2 3 4 and then nothing. Dividing by the 2 in the
    // third row would give 2 2 3 3.
    const Image matrix(CORE_FLOAT_32, 3, 4, {1, 0, 1, 0, 1, 0, 0, 0, 2, 9, 9, 9}, CORE_MATRIX);
    // With the checks on, the four rows might not get as far as the warp. They must be switched on
    // again right after it, since the setting outlasts the call.
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, PIM_NEAREST);
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    EXPECT_EQ(result.pixels(), (std::vector<Value>{2, 3, 4, 0}));
}

// Nothing outside the images is touched, whatever the matrix: sanitizers watch.
TEST(WarpByMatrix, TakesAnyNumbers)
{
    std::mt19937 random(5);
    // Numbers from -1 to 0.999, scaled by powers of two from 2^-25 to 2^34, with one in eight set
    // to 0. Matrices without an inverse and horizons within the image are thus likely to come up.
    // The exponent is made signed before 25 is taken off, as it would wrap around otherwise.
    const auto anyNumber = [&]() -> Value {
        const auto size = static_cast<Value>(random() % 2000) / 1000 - 1;
        return random() % 8 == 0 ? 0 : std::ldexp(size, static_cast<int>(random() % 60) - 25);
    };
    for (int i = 0; i < 2000; ++i) {
        const auto size = [&] { return static_cast<std::int32_t>(random() % 40 + 1); };
        const std::uint32_t type = test::AllTypes[random() % 8];
        const Image source(type, size(), size()), result(type, size(), size());
        const std::int32_t rows = 2 + i % 2;
        std::vector<Value> entries;
        for (std::int32_t entry = 0; entry < 3 * rows; ++entry)
            entries.push_back(anyNumber());
        const Image matrix(CORE_FLOAT_32, 3, rows, entries, CORE_MATRIX);
        const std::uint32_t mode = std::array{PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC}[random() % 3];
        PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, mode);
        const std::int32_t error = CoreGetError(nullptr);
        // A matrix may be refused for having no inverse or for its horizon, which is 45 in both
        // cases. Any other error is a failure.
        ASSERT_TRUE(error == 0 || error == 45);
        PimRotate(source, result, static_cast<double>(anyNumber()), static_cast<double>(anyNumber()), 3,
                  static_cast<double>(anyNumber()), 3, mode);
        // A rotation by finite numbers can always be undone, so unlike a matrix it has no reason
        // to be refused, however large its angle or centres.
        ASSERT_EQ(CoreGetError(nullptr), 0);
    }
}

TEST(Warps, RunOnAnotherSystem)
{
    // The added system hands every record that it gets to ServeKernelRecord, so the warps go
    // through the record on their way instead of being called directly.
    const pelx::SystemObject &system =
        pelx::addSystem(1001, [](const CallObject &record) { pelx::pim::ServeKernelRecord(record); });
    const Image source(CORE_UNSIGNED_8, 4, 2, {1, 2, 3, 4, 5, 6, 7, 8}), here(CORE_UNSIGNED_8, 4, 2);
    const Image there(test::OnSystem{system.identifier}, CORE_UNSIGNED_8, 4, 2);
    const Image matrix(CORE_FLOAT_32, 3, 2, {0.5, 0.1, 0.3, 0, 1, 0.2}, CORE_MATRIX);
    // Serves for columns and rows at once, so the entries lead to pixel 0, 0 or 1, 1, which hold 1
    // and 6.
    const Image table(CORE_SIGNED_16, 4, 2, {1, 0, 1, 0, 1, 1, 0, 0}, CORE_LOOK_UP_TABLE);
    // Runs the same operation into an image of each system. The source, matrix and tables stay
    // where they are, so just the place of the destination differs, and the pixels must not.
    const auto compare = [&](const auto &operation) {
        operation(here);
        operation(there);
        EXPECT_EQ(there.pixels(), here.pixels());
    };
    compare([&](CoreIdentifier result) { PimWarp(source, result, matrix, 0, PIM_WARP_MATRIX, PIM_BILINEAR); });
    compare([&](CoreIdentifier result) { PimWarp(source, result, table, table, PIM_TABLES, PIM_NEAREST); });
    compare([&](CoreIdentifier result) { PimRotate(source, result, 30, 1, 1, 1, 1, PIM_BICUBIC); });
}

} // namespace
