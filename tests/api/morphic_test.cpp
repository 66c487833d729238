// PimMorphic, and PimRank in binary mode: every pixel against its definition.
#include "core/test_controls.h"
#include "support/error.h"
#include "support/neighbourhood_check.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Entries with this value take no part: forEach() skips them, so they add neither to the counts
// nor to the extremes.
constexpr Value none = CORE_DONT_CARE;
constexpr std::int32_t operations[] = {PIM_MORPHIC_ERODE, PIM_MORPHIC_DILATE, PIM_MORPHIC_THIN,
                                       PIM_MORPHIC_THICK, PIM_HIT_OR_MISS,    PIM_MATCH};

// What "true" looks like in an image of this type. Wrapping -1 sets all bits, so unsigned 8-bit
// gives 255 and unsigned 16-bit 65535, while float and 1-bit images hold a plain 1.
Value allOnes(std::uint32_t type) { return test::isFloat(type) || type == CORE_ONE_BIT ? 1 : test::wrapTo(type, -1); }

// One set of fields feeds both sides of a comparison: make() turns them into the buffer for the
// library, and grey() or binary() derive the expected pixel from them. A field changed later
// counts for the next make() or check(), but not for a buffer that was made before.
struct Element {
    std::uint32_t type;
    std::int32_t sizeX, sizeY;
    std::vector<Value> entries;
    // The centre rounds down, so 3 x 2 gives (1, 0) and 18 x 18 gives (8, 8). It is worked out
    // once, when the element is initialised; changing a size afterwards doesn't move it.
    std::int32_t centreX = (sizeX - 1) / 2, centreY = (sizeY - 1) / 2;
    std::int32_t overscan = CORE_OVERSCAN_NEAREST, overscanValue = 0;
    bool saturate = false;
    bool sparse = false;

    // The buffer for it.
    std::unique_ptr<Image> make() const
    {
        // The caller owns the buffer. In a call such as PimMorphic(..., *element.make(), ...) the
        // temporary lives until the call has returned, which is long enough.
        auto buffer = std::make_unique<Image>(type, sizeX, sizeY, entries, CORE_STRUCTURING_ELEMENT);
        CoreBufControlNeighborhood(*buffer, CORE_KERNEL_CENTRE_X, centreX);
        CoreBufControlNeighborhood(*buffer, CORE_KERNEL_CENTRE_Y, centreY);
        CoreBufControlNeighborhood(*buffer, CORE_KERNEL_OVERSCAN, overscan);
        CoreBufControlNeighborhood(*buffer, CORE_KERNEL_OVERSCAN_VALUE, overscanValue);
        CoreBufControlNeighborhood(*buffer, CORE_KERNEL_SATURATION, saturate ? CORE_ON : CORE_OFF);
        return buffer;
    }

    // Hands over each entry that counts with its offset from the centre, row by row. In a 3 x 2
    // element around (2, 0) the first entry is at (-2, 0) and the last one at (0, 1).
    template <class Visitor>
    void forEach(Visitor visitor) const
    {
        for (std::int32_t y = 0; y < sizeY; ++y)
            for (std::int32_t x = 0; x < sizeX; ++x)
                if (const Value entry = entries[static_cast<std::size_t>(y * sizeX + x)]; entry != none)
                    visitor(x - centreX, y - centreY, entry);
    }

    // What a pixel of a grey image must become, in numbers of its own type.
    template <class Pixel>
    Value grey(std::int32_t operation, std::uint32_t source, const Pixel &pixel) const
    {
        // Sums and differences stay in the range of the source type. Where the low byte of the
        // type is 32 they wrap, otherwise they are clamped: in unsigned 8-bit, 200 + 100 counts as
        // 255 and not as 44.
        const bool wide = (source & 0xFF) == 32;
        const Value centre = pixel(0, 0);
        // NaN means "nothing seen yet". fmax and fmin drop it for the first real number, and
        // comparisons with it are false, which the cases for thinning and thickening rely on when
        // an element has no zeros or nothing but zeros.
        Value count = 0, entryCount = 0, high = NAN, low = NAN, sum = NAN, difference = NAN;
        forEach([&](std::int32_t x, std::int32_t y, Value entry) {
            const Value under = pixel(x, y);
            const auto inRange = [&](Value value) {
                return wide ? test::wrapTo(source, value) : test::clampTo(source, value);
            };
            ++entryCount;
            // A match compares in the type of the source, so the entry is wrapped first: in
            // unsigned 8-bit, 300 matches a pixel of 44 and -3 one of 253. A NaN pixel equals
            // nothing and therefore never matches.
            count += under == test::wrapTo(source, entry);
            (entry == 0 ? high : low) = entry == 0 ? std::fmax(high, under) : std::fmin(low, under);
            // Each sum is brought into range before the largest is taken. Where sums wrap, the
            // order matters: in unsigned 32-bit, 4294967295 + 1 enters the comparison as 0.
            sum = std::fmax(sum, inRange(under + entry));
            difference = std::fmin(difference, inRange(under - entry));
        });
        switch (operation) {
        case PIM_MORPHIC_ERODE: return difference;
        case PIM_MORPHIC_DILATE: return sum;
        // The largest pixel under the zeros replaces the centre if it is below it and no pixel
        // under the other entries is lower than the centre. With a centre of 5, at most 3 under
        // zeros and at least 6 under the others, the result is 3. Without zeros high is NaN and
        // the centre stays.
        case PIM_MORPHIC_THIN: return high < centre && !(centre > low) ? high : centre;
        // The mirror image of thinning: the same 5, 3 and 6 give 6 here. Without an entry other
        // than 0, low is NaN and the centre stays.
        case PIM_MORPHIC_THICK: return !(high > centre) && centre < low ? low : centre;
        // This is 0 or 1; check() scales it to all ones of the destination.
        case PIM_HIT_OR_MISS: return count == entryCount;
        default: return count;
        }
    }

    // The same in binary mode: 0 or 1, but for the count. Missing pixels are NaN: they neither agree nor fail.
    template <class Pixel>
    Value binary(std::int32_t operation, const Pixel &pixel) const
    {
        const bool centre = pixel(0, 0) != 0;
        std::int32_t agreeing = 0, failing = 0, entryCount = 0;
        forEach([&](std::int32_t x, std::int32_t y, Value entry) {
            const Value under = pixel(x, y);
            ++entryCount;
            // A pixel that is there raises exactly one of the two counters. Under nine entries of
            // 1 in the corner of a filled mask without a border, 4 agree, none fail and 5 are left
            // out: erosion keeps the pixel, whereas hit-or-miss gives 0 because 4 is not 9.
            if (!std::isnan(under))
                ++((under != 0) == (entry != 0) ? agreeing : failing);
        });
        switch (operation) {
        // The centre pixel decides along with the entries, even where the element has no entry for
        // it: erosion and thinning can only clear pixels, dilation and thickening can only set
        // them.
        case PIM_MORPHIC_ERODE: return centre && failing == 0;
        case PIM_MORPHIC_DILATE: return centre || agreeing > 0;
        // Only a complete hit clears the pixel. An entry whose pixel is not there prevents the
        // hit, so the pixel stays.
        case PIM_MORPHIC_THIN: return centre && agreeing != entryCount;
        case PIM_MORPHIC_THICK: return centre || agreeing == entryCount;
        case PIM_HIT_OR_MISS: return agreeing == entryCount;
        default: return agreeing;
        }
    }

    // Runs PimMorphic on images of the given types and compares each pixel with grey() or
    // binary(). The element is a const object here, so one can serve for many combinations.
    void check(std::int32_t operation, std::uint32_t mode, std::uint32_t source, std::uint32_t destination,
               std::int32_t width, std::int32_t height) const
    {
        // A 1-bit source is worked on as a mask whatever the mode says, so PIM_GREY with such a
        // source is still held against binary().
        const bool isBinary = mode == PIM_BINARY || source == CORE_ONE_BIT;
        // Binary operations without overscan have results up to the edge, made from the pixels
        // that exist. They need other settings for the check than grey ones, for which the
        // overscan is passed on as it is.
        const bool ends = isBinary && overscan == CORE_OVERSCAN_NONE;
        const auto buffer = make();
        // The text names the case when a comparison fails. The four numbers after the types say
        // how far the element reaches to the left, up, right and down: 3 x 2 around (2, 0) gives
        // 2, 0, 0, 1.
        test::check({"operation " + std::to_string(operation) + (mode == PIM_BINARY ? ", binary, " : ", ") +
                         std::to_string(sizeX) + " x " + std::to_string(sizeY) + " around " + std::to_string(centreX) +
                         ", " + std::to_string(centreY) + ", border " + std::to_string(overscan),
                     source,
                     destination,
                     {centreX, centreY, sizeX - 1 - centreX, sizeY - 1 - centreY},
                     ends ? CORE_OVERSCAN_NEAREST : overscan,
                     overscanValue,
                     [&](CoreIdentifier from, CoreIdentifier to) { PimMorphic(from, to, *buffer, operation, 1, mode); },
                     [&](const auto &pixel) {
                         // The expected number is made in the source's terms first and converted
                         // to the destination afterwards.
                         const Value value = isBinary ? binary(operation, pixel) : grey(operation, source, pixel);
                         // Yes-or-no results become all ones, numbers are clamped or wrapped. A
                         // count is a number in binary mode too, and so 324 matches give 68 in an
                         // unsigned 8-bit destination that wraps.
                         const bool truth = operation == PIM_HIT_OR_MISS || (isBinary && operation != PIM_MATCH);
                         return truth      ? value * allOnes(destination)
                                : saturate ? test::clampTo(destination, value)
                                           : test::wrapTo(destination, value);
                     },
                     false,
                     sparse,
                     {},
                     ends || (isBinary && operation != PIM_MATCH),
                     ends},
                    width, height);
    }
};

TEST(Morphic, IsExactForAllTypes)
{
    // The entries cover what conversions can get wrong: a negative one, one beyond 8 bits, a gap,
    // and both zeros and other numbers for thinning and thickening. The centre sits in the right
    // column of the upper row, so a mirrored or transposed element would show.
    const Element element{CORE_SIGNED_32, 3, 2, {0, none, 1, -3, 0, 300}, 2, 0};
    for (const std::int32_t operation : operations)
        for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY})
            for (const std::uint32_t source : test::AllTypes)
                for (const std::uint32_t destination : test::AllTypes) {
                    // A width of 37 is no multiple of 8, so rows of a 1-bit image end within a
                    // byte.
                    element.check(operation, mode, source, destination, 37, 4);
                    // A fatal failure inside a called function leaves only that function. Without
                    // this test the loops would go on and report the same fault for each
                    // combination that follows.
                    if (HasFatalFailure())
                        return;
                }
}

// A disc whose entries are all alike.
Element discOf(std::int32_t size, Value entry)
{
    // The size must be odd, because the loops below add (2 * (size / 2) + 1) squared entries: 49
    // for a size of 7, but 81 instead of 64 for a size of 8. For 7 the rows hold 1, 5, 5, 7, 5, 5
    // and 1 entries that count.
    Element disc{CORE_SIGNED_32, size, size, {}};
    const std::int32_t radius = size / 2;
    for (std::int32_t y = -radius; y <= radius; ++y)
        for (std::int32_t x = -radius; x <= radius; ++x)
            disc.entries.push_back(x * x + y * y <= radius * radius ? entry : none);
    return disc;
}

// Without numbers of its own an element is an outline: here a disc, also one wider than the image.
TEST(Morphic, FollowsTheOutlineOfFlatElements)
{
    // With entries of 0 there is nothing to add or subtract, so dilation is the largest pixel
    // under the outline and erosion the smallest.
    const Element disc = discOf(7, 0), large = discOf(11, 0);
    for (const std::int32_t operation : {PIM_MORPHIC_ERODE, PIM_MORPHIC_DILATE}) {
        for (const std::uint32_t type : test::AllTypes)
            disc.check(operation, PIM_GREY, type, type, 37, 12);
        // Up to a width of 10 the disc of 11 is wider than the image, and with 3 rows it is always
        // higher, so it can stick out on all sides at once.
        for (std::int32_t width = 1; width <= 40; ++width)
            large.check(operation, PIM_GREY, CORE_UNSIGNED_8, CORE_UNSIGNED_8, width, 3);
    }
}

// Masks under entries that are all alike: discs, and a square.
TEST(Morphic, FollowsTheOutlineInMasks)
{
    // The two values are different cases, not two spellings of one. Entries of 0 ask for clear
    // pixels: a set centre disagrees with its own entry, so erosion clears the mask altogether,
    // and a clear centre agrees with it, so dilation fills it.
    for (const Value entry : {0, 1})
        for (Element element : {discOf(9, entry), Element{CORE_SIGNED_32, 3, 3, std::vector<Value>(9, entry)}})
            for (const std::int32_t overscan : {CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_NONE})
                for (const std::int32_t operation : operations) {
                    // The loop works on a copy of the element, so this field can be changed for
                    // each round.
                    element.overscan = overscan;
                    element.check(operation, PIM_BINARY, CORE_ONE_BIT, CORE_ONE_BIT, 37, 12);
                    // An image of 5 x 4 is smaller than the disc of 9. Its signed pixels count as
                    // set when they are not 0, and the float result holds 0 or 1.
                    element.check(operation, PIM_BINARY, CORE_SIGNED_8, CORE_FLOAT_32, 5, 4);
                    if (HasFatalFailure())
                        return;
                }
}

TEST(Morphic, LeavesMissingPixelsOut)
{
    // Only zeros, zeros with gaps, mixed numbers, and a single entry that is not 0: each leads
    // thinning and thickening to other combinations of high and low.
    for (const std::vector<Value> &entries :
         {std::vector<Value>(6, 0), {0, none, 0, none, 0, 0}, {0, none, 1, -3, 0, 300}, {0, 0, 0, 0, 0, 1}}) {
        Element element{CORE_SIGNED_32, 3, 2, entries};
        // Pixels may then be NaN, and the definition needs no case of its own for them: fmax and
        // fmin pass over them, they match no entry, and a NaN centre stays as it is in thinning
        // and thickening.
        element.sparse = true;
        for (const std::int32_t operation : operations)
            element.check(operation, PIM_GREY, CORE_FLOAT_32, CORE_FLOAT_32, 37, 12);
    }
    Element disc = discOf(7, 0);
    disc.sparse = true;
    for (const std::int32_t operation : {PIM_MORPHIC_ERODE, PIM_MORPHIC_DILATE})
        disc.check(operation, PIM_GREY, CORE_FLOAT_32, CORE_FLOAT_32, 37, 12);
}

TEST(Morphic, ClampsWhereTheElementSaysSo)
{
    // The entries reach beyond the 16-bit types. Even the lowest signed 16-bit pixel gives -32768
    // + 70000 = 37232, which is clamped to 32767 in the source type and then to 127 in a signed
    // 8-bit destination.
    Element element{CORE_FLOAT_32, 3, 2, {100, none, -100, 70000, 0.5L, -1e20L}, 1, 0};
    // Sets both sides: make() switches saturation on in the buffer, and check() clamps to the
    // destination instead of wrapping.
    element.saturate = true;
    for (const std::int32_t operation : {PIM_MORPHIC_ERODE, PIM_MORPHIC_DILATE})
        for (const std::uint32_t source : {CORE_UNSIGNED_8, CORE_SIGNED_16, CORE_UNSIGNED_16})
            for (const std::uint32_t destination : {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16}) {
                element.check(operation, PIM_GREY, source, destination, 37, 4);
                if (HasFatalFailure())
                    return;
            }
}

// Patterns that random pixels often meet: few entries, or pixels of few values.
TEST(Morphic, IsExactForEverySizeAndCentre)
{
    // A fixed seed gives the same elements in each run, so a failure can be repeated. Adding or
    // removing a draw changes all cases after it.
    std::mt19937 random(2);
    for (const auto &[sizeX, sizeY] : {std::pair{1, 1}, std::pair{2, 1}, std::pair{1, 4}, std::pair{3, 3},
                                       std::pair{5, 5}, std::pair{6, 2}, std::pair{18, 16}, std::pair{40, 2}})
        for (const std::int32_t overscan : {CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_CONSTANT, CORE_OVERSCAN_NONE}) {
            // Of these sizes only 18 x 16, with 288 entries, is over the limit; 40 x 2 has 80 and
            // runs with all three borders.
            if (sizeX * sizeY > 100 && overscan != CORE_OVERSCAN_CONSTANT)
                continue; // it takes long
            Element element{CORE_SIGNED_32, sizeX, sizeY, {}};
            const int kind = static_cast<int>(random() % 3); // all zeros, numbers, or mostly none
            // In the last kind three of four entries don't count on average. The others range from
            // -2 to 2; the cast comes before the subtraction because the random numbers are
            // unsigned and 0 - 2 would wrap.
            for (std::int32_t k = 0; k < sizeX * sizeY; ++k)
                element.entries.push_back(kind == 0                        ? 0
                                          : kind == 2 && random() % 4 != 0 ? none
                                                                           : static_cast<Value>(random() % 5) - 2);
            // Any place within the element, its edges included, but not beyond: a centre at sizeX
            // is refused, as RefusesWrongArguments expects.
            element.centreX = static_cast<std::int32_t>(random() % static_cast<unsigned>(sizeX));
            element.centreY = static_cast<std::int32_t>(random() % static_cast<unsigned>(sizeY));
            element.overscan = overscan;
            element.overscanValue = static_cast<std::int32_t>(random() % 2);
            for (const std::int32_t operation : operations) {
                // An element in which nothing counts has no expected value here: the extremes in
                // grey() would still be NaN. Small elements of the third kind can come out like
                // this.
                if (std::ranges::count(element.entries, none) == sizeX * sizeY)
                    continue;
                // Thickening takes its new value from under entries other than 0, thinning from
                // under zeros. Without such entries the grey operation is a plain copy, border
                // included, which the comparison for a given overscan doesn't cover.
                const bool copies =
                    (operation == PIM_MORPHIC_THICK &&
                     std::ranges::all_of(element.entries, [](Value entry) { return entry == 0 || entry == none; })) ||
                    (operation == PIM_MORPHIC_THIN && std::ranges::count(element.entries, 0) == 0);
                // The image is just larger than the element: it fits in at 6 x 3 places, whatever
                // its size, and all other pixels depend on the border.
                if (!copies) // below
                    element.check(operation, PIM_GREY, CORE_UNSIGNED_8, CORE_UNSIGNED_8, sizeX + 5, sizeY + 2);
                element.check(operation, PIM_BINARY, CORE_ONE_BIT, CORE_ONE_BIT, sizeX + 5, sizeY + 2);
            }
            if (HasFatalFailure())
                return;
        }
}

// A pixel spreads over the mirrored element, and a gap shrinks by it. The image is wider and higher than what is
// computed at a time.
TEST(Morphic, TakesFlatElementsOfAnySize)
{
    const auto rectangle = [](std::int32_t sizeX, std::int32_t sizeY) {
        return Element{CORE_SIGNED_32, sizeX, sizeY, std::vector<Value>(static_cast<std::size_t>(sizeX * sizeY), 0)};
    };
    // Filling 16 entries from index 8 removes the right half of the first row and the left half of
    // the second. The first row keeps columns 0 to 7 and the second 8 to 15, so the two share no
    // column.
    Element step = rectangle(16, 9);
    std::fill_n(step.entries.begin() + 8, 16, none); // the second row goes on where the first one ends
    for (Element element : {rectangle(7, 1), rectangle(1, 40), rectangle(15, 15), rectangle(26, 70), step,
                            discOf(15, 0), discOf(71, 0)}) {
        // Moves the centre off the middle, for example to column 2 of 7, so that the element and
        // its mirror image cover different pixels.
        element.centreX = element.sizeX / 3;
        for (const std::int32_t operation : {PIM_MORPHIC_DILATE, PIM_MORPHIC_ERODE}) {
            const Image source(CORE_UNSIGNED_8, 2100, 150), result(CORE_UNSIGNED_8, 2100, 150);
            // The same spot of 9 then wins in both directions: it is the largest pixel over 0 and
            // the smallest under 200.
            CoreBufClear(source, operation == PIM_MORPHIC_DILATE ? 0 : 200);
            Picture expected = source.get();
            // A result pixel looks at its own place plus the offset, so the spot is seen from its
            // place minus the offset. A row of 7 around column 2 has offsets -2 to 4 and marks
            // columns 2042 to 2048. The largest elements still end within the image here, so no
            // index is out of range.
            element.forEach([&](std::int32_t x, std::int32_t y, Value) { expected.at(2046 - x, 64 - y) = 9; });
            // The temporary image is a window of one pixel into the source, so clearing it writes
            // the spot. The expected picture was copied before and gets the spot only through the
            // offsets.
            CoreBufClear(Image(source, 2046, 64, 1, 1), 9);
            PimMorphic(source, result, *element.make(), operation, 1, PIM_GREY);
            EXPECT_TRUE(result.pixels() == expected.pixels)
                << element.sizeX << " x " << element.sizeY << ", operation " << operation;
        }
    }
}

TEST(Morphic, RanksInBinaryMode)
{
    const Element square{CORE_SIGNED_32, 5, 5, std::vector<Value>(25, 1)},
        any{CORE_SIGNED_32, 3, 2, {1, 0, none, 5, 1, 1}};
    for (const Element &element : {square, any})
        for (const std::uint32_t type : {CORE_ONE_BIT, CORE_SIGNED_16, CORE_FLOAT_32})
            for (const std::int32_t rank : {1, 3, 4, 5, 26, PIM_MEDIAN}) {
                const std::int32_t count = element.sizeX == 5 ? 25 : 5;
                // The pixel of that rank is set if enough entries agree: rank 1 of 25 needs all
                // 25, rank 3 needs 23, the median 13. A rank beyond the number of entries, such as
                // 26, still needs one.
                const std::int32_t threshold = std::max(1, count - (rank == PIM_MEDIAN ? (count + 1) / 2 : rank) + 1);
                // The buffer must outlive the check, since the word below is only its identifier
                // and doesn't keep it.
                const auto buffer = element.make();
                // The square is asked for by its predefined name, the irregular element through
                // its buffer, so both ways into PimRank are taken.
                const std::uint32_t word =
                    element.sizeX == 5 ? PIM_SQUARE_5 | PIM_INSIDE : static_cast<CoreIdentifier>(*buffer);
                // A reach of 2 to the right and down is exact for the square and more than the 3 x
                // 2 element needs, which reaches 1.
                test::check({"binary rank " + std::to_string(rank),
                             type,
                             type,
                             {element.centreX, element.centreY, 2, 2},
                             CORE_OVERSCAN_NEAREST,
                             0,
                             [&](CoreIdentifier from, CoreIdentifier to) { PimRank(from, to, word, rank, PIM_BINARY); },
                             [&](const auto &pixel) {
                                 return (element.binary(PIM_MATCH, pixel) >= threshold) * allOnes(type);
                             }},
                            40, 6);
                if (HasFatalFailure())
                    return;
            }
}

TEST(Morphic, CopiesWhereNothingCanChange)
{
    const Image source(CORE_UNSIGNED_8, 4, 2, {9, 1, 8, 2, 7, 3, 6, 4}), result(CORE_UNSIGNED_8, 4, 2);
    for (const std::int32_t operation : {PIM_MORPHIC_THICK, PIM_MORPHIC_THIN}) {
        // Only the centre counts, and with the value from which the operation takes nothing: 0 for
        // thickening, 1 for thinning.
        Element element{CORE_SIGNED_32, 3, 1, {none, operation == PIM_MORPHIC_THICK ? 0.0L : 1.0L, none}};
        element.overscan = CORE_OVERSCAN_NONE; // the border, too
        // 77 is not among the source's pixels, so a pixel that isn't written stands out.
        CoreBufClear(result, 77);
        PimMorphic(source, result, *element.make(), operation, 1, PIM_DEFAULT);
        EXPECT_EQ(result.pixels(), source.pixels());
    }
}

// 324 entries that all agree: more than a byte can count.
TEST(Morphic, CountsBeyond255)
{
    const Element element{CORE_UNSIGNED_8, 18, 18, std::vector<Value>(324, 7)};
    const Image source(CORE_UNSIGNED_8, 30, 30), narrow(CORE_UNSIGNED_8, 30, 30), wide(CORE_UNSIGNED_16, 30, 30);
    CoreBufClear(source, 7);
    // An iteration count of 0 doesn't stop a match or hit-or-miss, unlike the operations that
    // iterate. The source is 7 throughout, and the nearest border continues it, so all 324 entries
    // agree at each pixel.
    PimMorphic(source, narrow, *element.make(), PIM_MATCH, 0, PIM_GREY);
    PimMorphic(source, wide, *element.make(), PIM_MATCH, 0, PIM_GREY);
    EXPECT_EQ(narrow.pixels()[99], 324 - 256);
    EXPECT_EQ(wide.pixels()[99], 324);
    PimMorphic(source, wide, *element.make(), PIM_HIT_OR_MISS, 0, PIM_GREY);
    EXPECT_EQ(wide.pixels()[99], 65535);
    // A single wrong pixel under one of the entries is enough to turn a hit into a miss, here the
    // one under the centre.
    CoreBufClear(Image(source, 15, 15, 1, 1), 6);
    PimMorphic(source, wide, *element.make(), PIM_HIT_OR_MISS, 0, PIM_GREY);
    EXPECT_EQ(wide.pixels()[15 * 30 + 15], 0);
}

// A frame of entries that don't count changes nothing, and a 1-bit image gives what an 8-bit one gives.
TEST(Morphic, SeesMasksAlike)
{
    std::mt19937 random(3);
    std::vector<Value> entries, framed(25, none), pixels;
    // The nine entries go into the middle of the 5 x 5 frame: the first to index 6, the fifth to
    // 12 and the last to 18.
    for (std::size_t k = 0; k < 9; ++k) {
        entries.push_back(random() % 3 == 0 ? none : random() % 2);
        framed[(k / 3 + 1) * 5 + k % 3 + 1] = entries[k];
    }
    for (int k = 0; k < 40 * 9; ++k)
        pixels.push_back(random() % 4 == 0);
    const Image bits(CORE_ONE_BIT, 40, 9, pixels), bytes(CORE_UNSIGNED_8, 40, 9, pixels);
    for (const std::int32_t overscan : {CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_NONE})
        for (const std::int32_t operation : operations) {
            // The centres (1, 1) and (2, 2) are the same entry in both elements, so both look at
            // the same pixels.
            const Element element{CORE_SIGNED_32, 3, 3, entries, 1, 1, overscan},
                larger{CORE_SIGNED_32, 5, 5, framed, 2, 2, overscan};
            const Image a(CORE_UNSIGNED_8, 40, 9), b(CORE_UNSIGNED_8, 40, 9);
            // The 1-bit image is treated as a mask in spite of PIM_GREY, while the 8-bit one needs
            // PIM_BINARY for it.
            PimMorphic(bits, a, *element.make(), operation, 2, PIM_GREY);
            PimMorphic(bytes, b, *larger.make(), operation, 2, PIM_BINARY);
            EXPECT_EQ(a.pixels(), b.pixels()) << operation;
        }
}

TEST(Morphic, IteratesInPlaceAsThroughOtherImages)
{
    for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY})
        for (const std::int32_t operation :
             {PIM_MORPHIC_ERODE, PIM_MORPHIC_DILATE, PIM_MORPHIC_THIN, PIM_MORPHIC_THICK}) {
            // Zeros up and to the left, ones at the centre, to the right and below: the pattern
            // isn't symmetric, so reading pixels already overwritten in place would change the
            // outcome.
            const Element element{CORE_SIGNED_32, 3, 3, {0, 0, none, 0, 1, 1, none, 1, none}};
            // Seeded within the loops, so each operation starts from the same pixels.
            std::mt19937 random(4);
            std::vector<Value> pixels;
            for (int k = 0; k < 30 * 20; ++k)
                pixels.push_back(random() % 3 * 40);
            const Image parent(CORE_UNSIGNED_8, 30, 20, pixels), view(parent, 5, 3, 17, 11);
            const Image first(CORE_UNSIGNED_8, 17, 11), second(CORE_UNSIGNED_8, 17, 11), third(CORE_UNSIGNED_8, 17, 11);
            // The steps through other images must come first, because the run in place overwrites
            // the view they start from.
            PimMorphic(view, first, *element.make(), operation, 1, mode);
            PimMorphic(first, second, *element.make(), operation, 1, mode);
            PimMorphic(second, third, *element.make(), operation, 1, mode);
            PimMorphic(view, view, *element.make(), operation, 3, mode);
            EXPECT_EQ(view.pixels(), third.pixels()) << operation;
            // With no iterations these operations leave the destination alone; they don't copy the
            // source into it.
            CoreBufClear(first, 5);
            PimMorphic(view, first, *element.make(), operation, 0, mode);
            EXPECT_EQ(first.pixels(), std::vector<Value>(17 * 11, 5));
        }
}

// All pixels change, or none: what would only be faster with more memory does without it.
TEST(Morphic, ChangesAllPixelsOrNoneWhereMemoryEnds)
{
    const Image source(CORE_UNSIGNED_8, 20, 20), result(CORE_UNSIGNED_16, 20, 20);
    for (const Element &element : {Element{CORE_SIGNED_32, 9, 9, std::vector<Value>(81, 0)}, discOf(9, 0)})
        for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY})
            for (int first = 0; first < 12; ++first) {
                // Made before allocations are set to fail, so that the failure can only hit the
                // call under test.
                const auto buffer = element.make();
                CoreBufClear(result, 7);
                pelx::test::failAllocations(first, 1);
                PimMorphic(source, result, *buffer, PIM_MORPHIC_DILATE, 2, mode);
                // Switched off before anything else, because reading the pixels back may need
                // memory itself.
                pelx::test::failAllocations(0, 0);
                // Both outcomes are allowed, a mixture is not. After an error each pixel is still
                // 7. Otherwise the empty source gives 0 in grey mode, and in binary mode each
                // clear pixel agrees with its entry of 0 and becomes all ones.
                const Value expected = CoreGetError(nullptr) != 0 ? 7 : mode == PIM_GREY ? 0 : 65535;
                EXPECT_EQ(result.pixels(), std::vector<Value>(400, expected)) << "allocation " << first;
            }
}

// The first iteration makes a mask of numbers; those after it work on the mask, and on nothing beside it.
TEST(Morphic, IteratesFromNumbersIntoAOneBitImage)
{
    const Image numbers(CORE_SIGNED_16, 9, 7), frame(CORE_ONE_BIT, 20, 12), once(CORE_ONE_BIT, 9, 7);
    // The view starts at column 5, so its rows share bytes with pixels that aren't part of it.
    const Image view(frame, 5, 3, 9, 7);
    CoreBufClear(Image(numbers, 4, 3, 1, 1), 7);
    const auto square = Element{CORE_UNSIGNED_8, 3, 3, std::vector<Value>(9, 0)}.make();
    PimMorphic(numbers, view, *square, PIM_MORPHIC_DILATE, 1, PIM_GREY);
    // Entries of 0 look for clear pixels in a mask, and each clear pixel has one at its own place.
    // This second step therefore fills the view, and further steps can't change it, which is why 2
    // and 2147483647 iterations must agree.
    PimMorphic(view, once, *square, PIM_MORPHIC_DILATE, 1, PIM_BINARY);
    for (const std::int32_t iterations : {2, 2147483647}) { // they end when nothing changes any more
        PimMorphic(numbers, view, *square, PIM_MORPHIC_DILATE, iterations, PIM_GREY);
        EXPECT_EQ(view.pixels(), once.pixels());
    }
    // Once the view is cleared, a bit still set in the 20 x 12 frame can only come from a write
    // outside the view.
    CoreBufClear(view, 0);
    EXPECT_EQ(frame.pixels(), std::vector<Value>(240, 0)) << "writes beside its destination";
}

TEST(Morphic, LeavesBandsThatTheSourceLacks)
{
    const Image source(CORE_UNSIGNED_8, 6, 6);
    // The destination is wider than the source and has two more bands, so there are three kinds of
    // pixels that must keep their 50.
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 8, 6, CORE_UNSIGNED_8, CORE_IMAGE);
    CoreBufClear(colour, 50);
    // Each of the two iterations adds 1 to a source of zeros, hence the 2 expected below.
    PimMorphic(source, colour, *Element{CORE_SIGNED_32, 3, 3, std::vector<Value>(9, 1)}.make(), PIM_MORPHIC_DILATE, 2,
               PIM_GREY);
    std::vector<std::uint8_t> pixels(3 * 48);
    CoreBufGet2d(colour, pixels.data());
    // The bands follow one another with 48 bytes each. Only the first 6 of 8 columns in the first
    // band are covered by the source.
    for (std::size_t k = 0; k < pixels.size(); ++k)
        EXPECT_EQ(pixels[k], k < 48 && k % 8 < 6 ? 2 : 50) << k;
    CoreBufFree(colour);
}

// The first band's entries change nothing, the others serve the second band and those after it. All bands are there, or
// none where memory ends.
TEST(Morphic, ChangesEachBandByItsOwnEntries)
{
    constexpr std::int32_t no = CORE_DONT_CARE, entries[] = {no, no, no, no, no, no, no, no, no, //
                                                             0,  0,  0,  no, 1,  no, 1,  1,  1};
    const CoreIdentifier element =
        CoreBufAllocColor(CORE_HOST_SYSTEM, 2, 3, 3, CORE_SIGNED_32, CORE_STRUCTURING_ELEMENT);
    CoreBufPut2d(element, entries);
    std::mt19937 random(5);
    std::vector<Value> pixels;
    for (int k = 0; k < 3 * 180; ++k)
        pixels.push_back(random() % 3 * 40);
    const std::vector<Value> untouched(3 * 180, 7);
    const Image source(test::Bands{3}, CORE_UNSIGNED_8, 20, 9, pixels);
    // Stands for PimRank in the list below. It can't be mistaken for an operation of PimMorphic,
    // which refuses 0.
    constexpr std::int32_t rank = 0;
    for (const auto &[operation, mode] : {std::pair{PIM_MORPHIC_THIN, PIM_GREY}, std::pair{PIM_MORPHIC_THICK, PIM_GREY},
                                          std::pair{rank, PIM_GREY}, std::pair{rank, PIM_BINARY}}) {
        const auto run = [=, operation = operation, mode = mode](CoreIdentifier from, CoreIdentifier to,
                                                                 CoreIdentifier by) {
            operation == rank ? PimRank(from, to, by, 3, mode) : PimMorphic(from, to, by, operation, 2, mode);
        };
        std::vector<Value> expected;
        // Each band is run alone with its own entries, and the three results in a row are what the
        // run over all bands must give. The definition above isn't used, so this checks the
        // handling of bands and not the operations.
        for (std::int32_t band = 0; band < 3; ++band) {
            const auto first = pixels.begin() + band * 180;
            const Image alone(CORE_UNSIGNED_8, 20, 9, {first, first + 180}),
                result(CORE_FLOAT_32, 20, 9, std::vector<Value>(180, 7));
            // The element has two bands for three of the image: band 0 takes the first, bands 1
            // and 2 both take the second. The child is a buffer of its own and must be freed.
            const CoreIdentifier own = CoreBufChildColor2d(element, std::min(band, 1), 0, 0, 3, 3);
            run(alone, result, own);
            CoreBufFree(own);
            std::ranges::copy(result.pixels(), std::back_inserter(expected));
        }
        int first = 0;
        // Moves the failing allocation on by one until a run gets through. Each run starts with a
        // fresh destination, so nothing from an earlier one can pass for a result.
        for (bool failed = true; failed && first < 50; ++first) {
            const Image result(test::Bands{3}, CORE_FLOAT_32, 20, 9, untouched);
            pelx::test::failAllocations(first, 1);
            run(source, result, element);
            pelx::test::failAllocations(0, 0);
            failed = CoreGetError(nullptr) != 0;
            ASSERT_EQ(result.pixels(), failed ? untouched : expected) << "allocation " << first;
        }
        // The counter also goes up after the run that succeeds. More than 1 therefore means that
        // at least one run did fail, and less than 50 that one got through before the limit.
        EXPECT_GT(first, 1);
        EXPECT_LT(first, 50);
    }
    CoreBufFree(element);
}

TEST(Morphic, RefusesWrongArguments)
{
    const Image image(CORE_UNSIGNED_8, 8, 8);
    Element off{CORE_SIGNED_32, 3, 3, std::vector<Value>(9, 1)};
    const auto element = off.make();
    // Columns run from 0 to 2, so 3 is just outside. The first buffer already has its centre and
    // keeps it.
    off.centreX = 3;
    const auto outside = off.make();
    const auto expect = [&](std::int32_t number, std::int32_t subNumber, std::uint32_t word, std::int32_t operation,
                            std::int32_t count, std::uint32_t mode) {
        PimMorphic(image, image, word, operation, count, mode);
        test::expectError(number, subNumber);
    };
    // Each of these calls has one wrong argument and the rest valid, so the error can only come
    // from that one.
    expect(41, 4, *element, 0, 1, PIM_GREY);
    expect(41, 5, *element, PIM_MORPHIC_THIN, -1, PIM_GREY);
    expect(41, 6, *element, PIM_MORPHIC_THIN, 1, 0x100);
    // PimRank takes the predefined squares, but PimMorphic wants a buffer.
    expect(35, 3, PIM_SQUARE_3, PIM_MORPHIC_THIN, 1, PIM_GREY);
    expect(35, 3, PIM_SQUARE_5, PIM_MORPHIC_THIN, 1, PIM_GREY);
    expect(6, 1, *outside, PIM_MORPHIC_THIN, 1, PIM_GREY);
}

} // namespace
