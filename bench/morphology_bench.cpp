// Speed of morphology and of rank filters.
#include "bench.h"

#include <cmath>

namespace {

// Times erosion, rank filters, connectivity maps, morphology with structuring elements, and
// thinning, on 8-bit, float and 1-bit images. Helpers build the test images and the elements;
// `median` and `morphic` wrap the calls that differ only in a few arguments. Everything is built
// during static initialisation from top to bottom, so the shared buffers must stay above the array
// that registers the benchmarks. This function allocates without filling, for buffers that are
// written before they are read.
CoreIdentifier image(std::uint32_t type = CORE_UNSIGNED_8)
{
    return CoreBufAlloc2d(CORE_HOST_SYSTEM, bench::Size, bench::Size, type, CORE_IMAGE);
}

// Half of the pixels are 1.
CoreIdentifier randomBits()
{
    const CoreIdentifier result = image(CORE_ONE_BIT);
    // 128 of the 256 possible values are greater than 127.
    PimBinarize(bench::randomImage(), result, PIM_GREATER, 127, 0);
    return result;
}

// Strokes of letters, 9 pixels wide, on a grid of 64 x 64.
CoreIdentifier text()
{
    return bench::image(
        [](std::int32_t x, std::int32_t y) {
            // `shape` picks one of four letters for each cell. It steps by 5, that is by 1 modulo
            // 4, from one cell to the next on the right, so all four take turns.
            const int letterX = x % 64, letterY = y % 64, shape = (x / 64 * 5 + y / 64 * 3) % 4;
            // A letter covers 40 x 48 pixels of its cell, which leaves a gap to its neighbours.
            const bool inside = letterX >= 10 && letterX < 50 && letterY >= 8 && letterY < 56;
            // The left stroke and the middle bar, rows 27 to 35, are in every letter. Odd shapes
            // add the right stroke, shapes 2 and 3 the top bar, so shape 1 looks like an H and
            // shape 3 like an A.
            return inside && (letterX < 19 || (shape % 2 != 0 && letterX >= 41) || (shape > 1 && letterY < 17) ||
                              std::abs(letterY - 31) < 5);
        },
        CORE_ONE_BIT);
}

CoreIdentifier randomTable()
{
    // 512 is 2 to the power of 9: an entry for each pattern that 3 x 3 bits can form.
    const CoreIdentifier table = CoreBufAlloc2d(CORE_HOST_SYSTEM, 512, 1, CORE_UNSIGNED_8, CORE_LOOK_UP_TABLE);
    std::vector<char> entries;
    std::mt19937 random(3);
    for (int entry = 0; entry < 512; ++entry)
        entries.push_back(random() % 2 != 0);
    CoreBufPut2d(table, entries.data());
    return table;
}

bool median(const char *name, double limit, std::uint32_t element, CoreIdentifier source, CoreIdentifier result)
{
    return bench::inCopies(name, limit, [=] { PimRank(source, result, element, PIM_MEDIAN, PIM_GREY); });
}

// An element whose entries are these, over and over.
CoreIdentifier element(std::int32_t size, const std::vector<std::int32_t> &values)
{
    // Entries run on from row to row: {0, 1} in 3 x 3 gives 0 1 0, 1 0 1, 0 1 0. `values` must not
    // be empty, as its size is the divisor. A capture by reference is enough because the image is
    // filled before this call returns.
    return bench::image<std::int32_t>(
        [&](std::int32_t x, std::int32_t y) { return values[static_cast<std::size_t>(y * size + x) % values.size()]; },
        CORE_SIGNED_32, CORE_STRUCTURING_ELEMENT, size);
}

// A disc of zeros.
CoreIdentifier disc(std::int32_t size)
{
    // Sizes should be odd, so that the disc is centred on an element: 31 gives a radius of 15 on
    // both sides.
    const std::int32_t radius = size / 2;
    return bench::image<std::int32_t>(
        [=](std::int32_t x, std::int32_t y) {
            const std::int32_t right = x - radius, down = y - radius;
            // With a radius of 15, (15, 0) just belongs to the disc as 225 <= 225, while (11, 11)
            // with 242 does not and is left out of the element.
            return right * right + down * down <= radius * radius ? 0 : CORE_DONT_CARE;
        },
        CORE_SIGNED_32, CORE_STRUCTURING_ELEMENT, size);
}

// `inPlace` is separate because eroding it in place changes it, while `source` has to keep its
// random pixels for the other benchmarks. The narrow images are windows into `source` and
// `result`, not copies.
const CoreIdentifier source = bench::randomImage(), result = bench::randomImage(), inPlace = bench::randomImage(),
                     floats = bench::randomImage(CORE_FLOAT_32), floatResult = image(CORE_FLOAT_32),
                     noise = randomBits(), bits = image(CORE_ONE_BIT), letters = text(), table = randomTable(),
                     narrow = CoreBufChild2d(source, 0, 0, 63, 1000),
                     narrowResult = CoreBufChild2d(result, 0, 0, 63, 1000),
                     square7 = CoreBufAlloc2d(CORE_HOST_SYSTEM, 7, 7, CORE_UNSIGNED_8, CORE_STRUCTURING_ELEMENT);

bool morphic(const char *name, double limit, std::int32_t operation, CoreIdentifier entries)
{
    return bench::inCopies(name, limit, [=] { PimMorphic(source, result, entries, operation, 1, PIM_GREY); });
}

// Rank 225 of 15 x 15 pixels is the largest one, the same result as dilating with zeros of that
// size, and both have the limit 12.3. The elements are made here, at registration, and do not
// count as work.
const bool registered[] = {
    bench::inCopies("erode 3 x 3", 2.5, [] { PimErode(source, result, 1, PIM_GREY); }),
    bench::inCopies("erode 3 x 3, in place", 4.5, [] { PimErode(inPlace, inPlace, 1, PIM_GREY); }),
    bench::inCopies("erode 3 x 3, 10 times", 13, [] { PimErode(source, result, 10, PIM_GREY); }),
    bench::inCopies("erode 3 x 3, 1-bit", 2, [] { PimErode(noise, bits, 1, PIM_GREY); }),
    bench::inCopies("erode 3 x 3, float, 10 times", 72, [] { PimErode(floats, floatResult, 10, PIM_GREY); }),
    median("median 3 x 3", 9, PIM_SQUARE_3, source, result),
    median("median 5 x 5", 48, PIM_SQUARE_5, source, result),
    median("median 7 x 7", 370, square7, source, result),
    median("median 51 x 51", 900, element(51, {1}), source, result),
    median("median 5 x 5, 63 columns", 3, PIM_SQUARE_5, narrow, narrowResult),
    median("median 5 x 5, 1-bit", 21, PIM_SQUARE_5, noise, bits),
    median("median 7 x 7, 1-bit", 350, square7, noise, bits),
    median("median 3 x 3, float", 53, PIM_SQUARE_3, floats, floatResult),
    median("median 7 x 7, float", 4700, square7, floats, floatResult),
    bench::inCopies("last rank, 15 x 15", 12.3,
                    [large = element(15, {1})] { PimRank(source, result, large, 225, PIM_GREY); }),
    bench::inCopies("connectivity map, 1-bit noise", 34, [] { PimConnectMap(noise, bits, table); }),
    bench::inCopies("connectivity map, 1-bit text", 20, [] { PimConnectMap(letters, bits, table); }),
    morphic("dilate with zeros, 3 x 3", 5.3, PIM_MORPHIC_DILATE, element(3, {0})),
    morphic("dilate with zeros, 5 x 5", 8, PIM_MORPHIC_DILATE, element(5, {0})),
    morphic("dilate with zeros, 15 x 15", 12.3, PIM_MORPHIC_DILATE, element(15, {0})),
    morphic("dilate with zeros, 40 x 40", 22, PIM_MORPHIC_DILATE, element(40, {0})),
    morphic("dilate with a disc, 31 x 31", 60, PIM_MORPHIC_DILATE, disc(31)),
    morphic("dilate with a disc, 61 x 61", 120, PIM_MORPHIC_DILATE, disc(61)),
    bench::inCopies(
        "dilate with a disc, 31 x 31, float", 240,
        [entries = disc(31)] { PimMorphic(floats, floatResult, entries, PIM_MORPHIC_DILATE, 1, PIM_GREY); }),
    morphic("dilate with heights, 3 x 3", 8, PIM_MORPHIC_DILATE, element(3, {1, -2, 5, 7})),
    morphic("dilate with heights, 5 x 5", 20, PIM_MORPHIC_DILATE, element(5, {1, -2, 5, 7})),
    morphic("thicken with a mask", 6, PIM_MORPHIC_THICK,
            element(3, {1, 1, 1, CORE_DONT_CARE, 0, CORE_DONT_CARE, 0, 0, 0})),
    morphic("hit-or-miss, 3 x 3", 7.3, PIM_HIT_OR_MISS, element(3, {0, 1})),
    bench::inCopies("dilate a 1-bit image, 3 x 3", 12,
                    [ones = element(3, {1})] { PimMorphic(noise, bits, ones, PIM_MORPHIC_DILATE, 1, PIM_GREY); }),
    bench::inCopies("dilate a 1-bit image, 31 x 31", 30,
                    [ones = element(31, {1})] { PimMorphic(noise, bits, ones, PIM_MORPHIC_DILATE, 1, PIM_GREY); }),
    bench::inCopies("thin a 1-bit image by masks, 5 times", 240, [] { PimThin(noise, bits, 5, PIM_GREY); }),
};

} // namespace
