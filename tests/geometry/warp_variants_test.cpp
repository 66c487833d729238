// Warps that add, count, note and derive, and those that spread pixels over an image.
#include "geometry/warp_variants.h"

#include <gtest/gtest.h>

namespace {

using namespace pelx;
using namespace pelx::pim;

// A few pixels and the piece over them.
template <class T>
struct Grid {
    // Values that are not given become 0: a grid of 17 x 2 may list its first four pixels only.
    Grid(std::int32_t width, std::int32_t height, std::vector<T> values = {}) : pixels(std::move(values))
    {
        pixels.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
        // The piece points into the vector, so it is made after the resize, which may move the
        // pixels. For the same reason the vector must not grow later, and a copy of a grid would
        // still point at the pixels of the first one.
        piece = pieceOver(pixels.data(), width, height);
    }

    std::vector<T> pixels;
    HostBuffer piece;
};

// One row of destination pixels, with the entries of both tables in steps of 2^-bits.
struct Tables {
    Tables(std::vector<std::int16_t> columns, std::vector<std::int16_t> rows)
        : x(static_cast<std::int32_t>(columns.size()), 1, columns), y(static_cast<std::int32_t>(rows.size()), 1, rows)
    {
    }
    Mapping mapping(int bits) const { return mappingOf(x.piece, y.piece, bits); }

    Grid<std::int16_t> x, y;
};

// With one fractional bit the entries -4, 0, 3, 2 are the columns -2, 0, 1.5 and 1. The first lies
// outside and leaves its sum alone. After 257 passes a count kept in a byte is back at 1, and
// 65530 + 257 * 30 has become 7704.
TEST(WarpVariants, AddCountAndNoteWhatWasWritten)
{
    const Grid<std::uint8_t> source(4, 2, {10, 20, 30, 40, 50, 60, 70, 80});
    Grid<std::uint16_t> sums(5, 2, {0, 0, 0, 0, 0, 0, 0, 65530, 0, 0});
    Grid<std::uint8_t> counts(5, 2);
    Grid<std::int16_t> x(5, 2, {-4, 0, 3, 2, 99, -9, 99, 4, 99, 99}), y(5, 2);
    Extent extent;
    WarpExtras extras;
    extras.added = true;
    extras.counts = &counts.piece;
    extras.extent = &extent;
    for (int pass = 0; pass < 257; ++pass)
        warp(sums.piece, source.piece, mappingOf(x.piece, y.piece, 1), Interpolation::Bilinear, extras);
    // Pixel 0 and, halfway between two, 25; the one at 65530 wraps around.
    EXPECT_EQ(sums.pixels, (std::vector<std::uint16_t>{0, 2570, 257 * 25, 257 * 20, 0, 0, 0, 257 * 30 - 6, 0, 0}));
    EXPECT_EQ(counts.pixels, (std::vector<std::uint8_t>{0, 1, 1, 1, 0, 0, 0, 1, 0, 0})) << "256 counts as 0";
    EXPECT_EQ(extent.firstRow, 0);
    EXPECT_EQ(extent.lastRow, 1);
    EXPECT_EQ(extent.firstColumns, (std::vector<std::int32_t>{1, 2}));
    EXPECT_EQ(extent.lastColumns, (std::vector<std::int32_t>{3, 2}));

    // The extent describes the last call alone. As this one writes nothing, its last row lies
    // before its first and the columns are -1.
    warp(sums.piece, source.piece, mappingOf(x.piece, y.piece, 1), Interpolation::None, extras);
    EXPECT_EQ(extent.lastRow, -1);
    EXPECT_EQ(extent.firstColumns, (std::vector<std::int32_t>{-1, -1}));
}

TEST(WarpVariants, Slopes)
{
    const struct {
        std::vector<std::uint8_t> block;
        bool whole;
        std::int8_t slopeX, slopeY;
    } cases[] = {
        {{0, 255, 0, 255}, true, 127, 0}, {{10, 21, 10, 21}, true, 11, 0},   {{10, 21, 10, 21}, false, 6, 0},
        {{21, 10, 21, 10}, false, -5, 0}, {{0, 255, 0, 255}, false, 127, 0}, {{255, 0, 255, 0}, false, -127, 0},
        {{0, 0, 100, 100}, false, 0, 50}, {{7, 7, 7, 7}, false, 0, 0},
    };
    for (const auto &test : cases) {
        const Grid<std::uint8_t> source(2, 2, test.block);
        Grid<std::uint8_t> value(1, 1);
        Grid<std::int8_t> slopeX(1, 1), slopeY(1, 1);
        // One half in both directions, the point between all four pixels.
        const Tables centre({1}, {1});
        WarpExtras extras;
        extras.slopesX = &slopeX.piece;
        extras.slopesY = &slopeY.piece;
        extras.wholeSlopes = test.whole;
        warp(value.piece, source.piece, centre.mapping(1), Interpolation::Bilinear, extras);
        EXPECT_EQ(slopeX.pixels[0], test.slopeX) << &test - cases;
        EXPECT_EQ(slopeY.pixels[0], test.slopeY) << &test - cases;
    }
}

// Beside the source pixels count as 0, two columns far; beyond that nothing is written.
TEST(WarpVariants, SlopesAtTheBorder)
{
    const Grid<float> source(2, 2, {200, 201, 200, 201});
    // The 7 shows which pixels were left alone; a written one may well be 0.
    Grid<float> values(6, 1, {7, 7, 7, 7, 7, 7}), slopesX(6, 1), slopesY(6, 1);
    // These are columns -2.5, -2, -0.5, 0.5, 1.5 and 3. At -0.5 the value is (0 + 200) / 2 and the
    // slope half the difference, both 100. At 1.5 they are 100.5 and -100.5.
    const Tables tables({-5, -4, -1, 1, 3, 6}, {0, 0, 0, 0, 0, 0});
    WarpExtras extras;
    extras.slopesX = &slopesX.piece;
    extras.slopesY = &slopesY.piece;
    warp(values.piece, source.piece, tables.mapping(1), Interpolation::Bilinear, extras);
    EXPECT_EQ(values.pixels, (std::vector<float>{7, 0, 100, 200.5, 100.5, 7}));
    EXPECT_EQ(slopesX.pixels, (std::vector<float>{0, 0, 100, 0.5, -100.5, 0}));
    EXPECT_EQ(slopesY.pixels, std::vector<float>(6));
}

TEST(WarpVariants, SpreadPixelsByTables)
{
    const Grid<std::uint8_t> values(4, 1, {100, 10, 3, 50});
    Grid<std::uint8_t> image(3, 2, {0, 0, 250, 0, 0, 0});
    // Between four pixels; twice onto one, which wraps around; outside.
    const Tables tables({1, 4, 4, 9}, {1, 0, 0, 0});
    // The first pixel gives 100 / 4 to each of its four neighbours. The next two meet the 250: 250
    // + 10 + 3 - 256 = 7.
    spread(image.piece, values.piece, tables.mapping(1), Interpolation::Bilinear);
    EXPECT_EQ(image.pixels, (std::vector<std::uint8_t>{25, 25, 7, 25, 25, 0}));

    const Grid<float> floats(1, 1, {8});
    Grid<float> sums(2, 2, {1, 1, 1, 1});
    // A quarter in both directions splits 8 into 4.5, 1.5, 1.5 and 0.5, which are added to the
    // ones already there.
    spread(sums.piece, floats.piece, Tables({1}, {1}).mapping(2), Interpolation::Bilinear);
    EXPECT_EQ(sums.pixels, (std::vector<float>{5.5, 2.5, 2.5, 1.5}));
}

// Half a pixel to the right, there and back.
TEST(WarpVariants, AffineMapping)
{
    const Mapping mapping = mappingOf({{{1, 0, 0.5}, {0, 1, 0}}}, 20);
    const Grid<std::uint16_t> source(17, 2, {0, 1000, 65535, 65535});
    Grid<std::uint16_t> result(4, 1), image(17, 2);
    Grid<std::int16_t> slopesX(4, 1), slopesY(4, 1);
    WarpExtras extras;
    extras.slopesX = &slopesX.piece;
    extras.slopesY = &slopesY.piece;
    // The second pixel is (1000 + 65535) / 2 = 33267.5, rounded up, and its slope 64535 / 2 is
    // too. The last slope, -32767.5, becomes -32767, which just fits.
    warp(result.piece, source.piece, mapping, Interpolation::Bilinear, extras);
    EXPECT_EQ(result.pixels, (std::vector<std::uint16_t>{500, 33268, 65535, 32768}));
    EXPECT_EQ(slopesX.pixels, (std::vector<std::int16_t>{500, 32268, 0, -32767}));

    const Grid<std::uint16_t> row(3, 1, {65535, 100, 0});
    // Each share is rounded by itself: 65535 leaves 32768 in columns 0 and 1, together one more
    // than there was. Column 1 also gets 50, half of the 100.
    spread(image.piece, row.piece, mapping, Interpolation::Bilinear);
    EXPECT_EQ(std::vector(image.pixels.begin(), image.pixels.begin() + 4),
              (std::vector<std::uint16_t>{32768, 32818, 50, 0}));
}

// A sample is taken up to half a pixel beyond the outermost centres, with the nearest pixels
// repeated there. The limits themselves, -0.5 and 2.5, are outside already.
TEST(WarpVariants, OneSample)
{
    const Grid<std::int8_t> source(3, 2, {-1, 0, 10, -1, 0, 10});
    const auto sample = [&](double x, double y) {
        // A sample from outside leaves the 77 as it is.
        Grid<std::int16_t> pixel(1, 1, {77});
        interpolatePixel(pixel.piece, source.piece, x, y);
        return pixel.pixels[0];
    };
    // The mean of -1 and 0 is -0.5, which becomes 0 and not -1.
    EXPECT_EQ(sample(0.5, 0), 0) << "halves are rounded up";
    EXPECT_EQ(sample(1.75, 0.25), 8);
    EXPECT_EQ(sample(2.4, 1.4), 10);
    EXPECT_EQ(sample(2.5, 0), 77);
    EXPECT_EQ(sample(-0.5, 0), 77);
    EXPECT_EQ(sample(-0.4, 0), -1);
}

} // namespace
