// Speed of skeletons and area filters.
#include "bench.h"

#include <cmath>

namespace {

// Letters on a grid of 64 x 64 pixels: an E, an O and an X with strokes of 8 to 10 pixels.
int text(int x, int y)
{
    // Cells along a falling diagonal differ: the letter number grows by 1 with each cell to the
    // right or down, modulo 3. Column and row count from the corner of the letter's 44 x 48 box,
    // so x = 70 gives column -4, which is background.
    const int letter = (x / 64 + y / 64) % 3, column = x % 64 - 10, row = y % 64 - 8;
    if (column < 0 || column >= 44 || row < 0 || row >= 48)
        return 0;
    const double distance = std::hypot(column - 22, row - 24);
    // The X keeps 13 pixels of a row around each diagonal, about 9 measured across the stroke.
    const bool stroke = letter == 0   ? column < 9 || row < 8 || row >= 40 || (row >= 20 && row < 28)
                        : letter == 1 ? distance < 22 && distance >= 12
                                      : std::abs(column - row) < 7 || std::abs(column + row - 44) < 7;
    return stroke ? 255 : 0;
}

double blobs(int x, int y) { return std::sin(0.03 * x) * std::sin(0.02 * y); }
// The product of sines stays within -1 and 1, so values run from 7 to 247 and need no clamping.
int greyBlobs(int x, int y) { return static_cast<int>(127 + 120 * blobs(x, y)); }

int noisyBlobs(int x, int y)
{
    // Static, so that the sequence runs on from pixel to pixel; a generator made anew in each call
    // would add the same noise everywhere.
    static std::mt19937 random(1);
    static std::normal_distribution<double> noise(0, 5);
    // Noise can leave the range of 8 bits: 247 + 10 becomes 255.
    return static_cast<int>(std::min(std::max(greyBlobs(x, y) + noise(random), 0.0), 255.0));
}

bool thinning(const char *name, std::uint32_t type, std::uint32_t mode, double limit)
{
    const CoreIdentifier source = bench::image(text, type), result = bench::image(text, type);
    return bench::inCopies(name, limit, [=] { PimThin(source, result, PIM_UNTIL_STABLE, mode); });
}

bool areaOpening(const char *name, CoreIdentifier source, double limit)
{
    // The result takes the source's type, so one function serves grey and 1-bit images.
    const auto type = static_cast<std::uint32_t>(CoreBufInquire(source, CORE_PIXEL_TYPE));
    const CoreIdentifier result = bench::image(text, type);
    return bench::inCopies(name, limit,
                           [=] { PimMorphic(source, result, PIM_SQUARE_3, PIM_MORPHIC_AREA_OPEN, 100, PIM_GREY); });
}

const bool registered[] = {
    thinning("thinning of text by masks", CORE_UNSIGNED_8, PIM_GREY, 310),
    thinning("thinning of text by tables", CORE_ONE_BIT, PIM_BINARY, 230),
    areaOpening("area opening of blobs", bench::image(greyBlobs), 2400),
    areaOpening("area opening of blobs under noise", bench::image(noisyBlobs), 4300),
    areaOpening("area opening of blobs, 1 bit",
                bench::image([](int x, int y) { return blobs(x, y) > 0.1; }, CORE_ONE_BIT), 215),
};

} // namespace
