// PimConvert: colour matrices, and hue, saturation and lightness.
#include "core/call.h"
#include "core/system.h"
#include "layers/record_server.h"
#include "support/error.h"
#include "support/image.h"
#include "support/tiers.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cmath>

namespace {

using test::Bands;
using test::Image;
using test::Picture;
using test::Value;
using Pixels = std::vector<Value>;

// A float image used as a matrix, kept alive for as long as its word is needed.
struct Matrix {
    Image entries;

    // The number of rows follows from the number of values, so 12 values in 4 columns make 3 rows.
    // The values must fill whole rows.
    Matrix(std::int32_t columns, const Pixels &values)
        : entries(CORE_FLOAT_32, columns, static_cast<std::int32_t>(values.size()) / columns, values, CORE_MATRIX)
    {
    }
    // The word carries just the identifier, so the matrix must outlive the call. A temporary does,
    // as it lasts until the end of the full expression.
    std::uint32_t word() const { return PIM_MATRIX | entries; }
};

// Compares the text instead of the number, so a failure prints the message.
void expectNoError() { EXPECT_EQ(test::errorText(), ""); }

// Applies a matrix to views inside larger images, in place where the types are the same, and compares every pixel with
// the exact sum.
void checkMatrix(std::uint32_t to, std::uint32_t from, std::int32_t bands, std::int32_t width, bool inPlace)
{
    constexpr std::int32_t height = 3;
    // Static, so each call continues the sequence with new noise, while a whole run stays
    // repeatable.
    static std::mt19937 random(1);
    // Three rows of four: a weight for each source band, then an offset. The second row just
    // copies the first band.
    const Pixels m = {0.5, 0.25, -0.375, 3, 1, 0, 0, 0, -0.7f, 0.9f, 0.3f, -20.5};
    const Matrix matrix(4, m);
    // The images are larger than the views, which leaves three columns to the left, two to the
    // right and a row above where stray writes can be seen.
    const Image source(Bands{3}, from, width + 5, height + 1), other(Bands{bands}, to, width + 5, height + 1);
    source.putNoise(random);
    other.putNoise(random);
    const Image &destination = inPlace ? source : other;
    // Taken before the conversion, which overwrites the source when it works in place.
    const Picture before = source.get();
    Picture expected = destination.get();

    const Image fromView(source, 3, 1, width, height), toView(destination, 3, 1, width, height);
    PimConvert(fromView, toView, matrix.word());
    expectNoError();

    const Picture result = destination.get();
    for (std::int32_t band = 0; band < bands; ++band)
        for (std::int32_t y = 0; y < height; ++y)
            for (std::int32_t x = 0; x < width; ++x) {
                // A picture holds its bands below one another, each height + 1 rows tall, and the
                // view starts one row down. The first row of band 2 is therefore 2 * 4 + 1 = 9.
                const auto row = [=](std::int32_t of) { return of * (height + 1) + y + 1; };
                // The sum starts with the offset. The terms add up the sizes of the products,
                // because large products that cancel out leave a small sum with a large rounding
                // error.
                Value sum = m[static_cast<std::size_t>(4 * band + 3)], terms = 1;
                for (std::int32_t read = 0; read < 3; ++read) {
                    const Value term = m[static_cast<std::size_t>(4 * band + read)] * before.at(x + 3, row(read));
                    sum += term;
                    terms += std::fabs(term);
                }
                const bool real = test::isFloat(to) || test::isFloat(from);
                const Value is = result.at(x + 3, row(band));
                // One-bit pixels are set from a half upwards, floats are clamped without rounding,
                // and other types are rounded first and then clamped.
                const Value must = to == CORE_ONE_BIT  ? sum >= 0.5L
                                   : test::isFloat(to) ? test::clampTo(to, sum)
                                                       : test::clampTo(to, std::round(sum));
                // Integers may be one level off, as not every path rounds alike. Where floats take
                // part, the error may also grow with the terms: 1000 of them allow 0.0003.
                const Value tolerance = (test::isFloat(to) ? 0 : 1) + (real ? terms * 3e-7L : 0);
                ASSERT_LE(std::fabs(is - must), tolerance) << "band " << band << ", pixel " << x << ", " << y;
                // Accepted pixels are copied into the expectation, so the comparison at the end
                // can fail only on pixels outside the view.
                expected.at(x + 3, row(band)) = is;
            }
    ASSERT_EQ(result.pixels, expected.pixels) << "pixels beside the destination";
}

TEST(ColourMatrix, MixesBandsOfAllTypes)
{
    for (const bool portable : {false, true}) {
        // Limits the conversion to one set of implementations while it lives, so the whole grid
        // runs once for each of the two.
        const test::Offering only(portable ? test::Portable : test::Extended);
        for (const std::uint32_t to : test::AllTypes)
            for (const std::uint32_t from : test::AllTypes)
                for (const std::int32_t width : {1, 4, 5, 33})
                    for (const std::int32_t bands : {1, 3})
                        for (const bool inPlace : {false, true}) {
                            // In place there is one image, so both types must agree and all three
                            // bands are written.
                            if (inPlace && (to != from || bands != 3))
                                continue;
                            SCOPED_TRACE(std::string(test::nameOf(to)) + " <- " + test::nameOf(from) + ", width " +
                                         std::to_string(width) + ", " + std::to_string(bands) + " bands" +
                                         (inPlace ? ", in place" : "") + (portable ? ", portable" : ""));
                            if (bands == 1) {
                                // A matrix of three rows for one band is an error, unless nobody checks.
                                CoreControl(CORE_CHECK_ARGUMENTS, 0);
                            }
                            checkMatrix(to, from, bands, width, inPlace);
                            // Switched on again before the return below, or a failure here would
                            // leave later tests unchecked.
                            CoreControl(CORE_CHECK_ARGUMENTS, 1);
                            if (testing::Test::HasFatalFailure())
                                return;
                        }
    }
}

TEST(ColourMatrix, MixesLongRows)
{
    // The grid above ends at a width of 33, so this is where long rows are covered.
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_UNSIGNED_16, CORE_FLOAT_32, CORE_ONE_BIT})
        checkMatrix(type, type, 3, 4100, true);
}

TEST(ColourMatrix, RoundsAsItsArithmeticDoes)
{
    constexpr auto U8 = CORE_UNSIGNED_8, S8 = CORE_SIGNED_8, U16 = CORE_UNSIGNED_16, S16 = CORE_SIGNED_16,
                   S32 = CORE_SIGNED_32;
    const struct {
        std::uint32_t from, to;
        Pixels row;
        // The pixel fills the source; the other two are the results expected without a limit on
        // the implementations and with the portable ones alone. They differ where a half is met:
        // -5 * 0.5 = -2.5 becomes -2 or, rounded away from zero, -3.
        Value pixel, usual, portable;
    } cases[] = {
        {U8, S8, {-0.5, 0, 0}, 5, -2, -2}, // halves go up in integers
        {S8, S8, {0.5, 0, 0}, -5, -2, -2},
        {S16, S16, {0.5, 0, 0}, -5, -2, -3}, // in doubles away from zero
        {S32, S16, {0.5, 0, 0}, -5, -3, -3},
        {U16, U16, {0.5, 0.5, 0}, 3, 3, 3}, // each product is rounded down on its own
        {U8, U8, {0.299L, 0.587L, 0.114L}, 51, 51, 51},
        {U8, U8, {0.299L, 0.587L, 0.114L, 0.46875}, 2, 2, 2},
        {U16, U8, {1, 1, 1}, 85, 255, 255},
        {U8, U16, {200, 0, 0}, 255, 51000, 51000},
        {U8, S16, {200, 0, 0}, 255, 32767, 32767},
        {U8, S16, {-8192, 0, 0}, 1, -8192, -8192},
        {S8, U16, {-1, 0, 0}, -128, 128, 128},
        {U8, U16, {0, 0, 0, 40000.7L}, 9, 40001, 40001},
        {U8, S16, {0, 0, 0, -3.5}, 9, -3, -3},
        {U8, S8, {0, 0, 0, -0.8L}, 9, -1, -1},
        {U16, S16, {0, 0, 0, -0.5}, 9, 0, 0},
        {U16, U16, {0.5, 0.5, 0, 0.49999L}, 65535, 65535, 65535}, // the sum reaches 2 to the power of 31
        {U8, S32, {1000000, 0, 0}, 255, 255000000, 255000000},
        {U8, S16, {1.1L, 0, 0}, 5, 5, 6}, // few bits of fraction
        {U8, S32, {1.1L, 0, 0}, 5, 6, 6},
    };
    for (const auto &[from, to, row, pixel, usual, portable] : cases) {
        // A row of four values has an offset as its last, a row of three has none.
        const Matrix matrix(static_cast<std::int32_t>(row.size()), row);
        // The source has one band, which stands in for all three: weights of 1, 1 and 1 turn 85
        // into 255.
        const Image source(from, 5, 1, Pixels(5, pixel)), destination(to, 5, 1);
        PimConvert(source, destination, matrix.word());
        EXPECT_EQ(destination.pixels(), Pixels(5, usual)) << testing::PrintToString(row);
        // Declared after the first conversion, so it limits just the second one and ends with this
        // round.
        const test::Offering only(test::Portable);
        PimConvert(source, destination, matrix.word());
        EXPECT_EQ(destination.pixels(), Pixels(5, portable)) << testing::PrintToString(row) << ", portable";
    }
}

TEST(ColourMatrix, KeepsSumsThatPassTheirLanes)
{
    // The sums come as near to a power of two as they may, and the quantised ones go beyond.
    const Image source(Bands{3}, CORE_SIGNED_8, 8, 1, Pixels(24, 127)), result(CORE_SIGNED_16, 8, 1);
    for (int step = 0; step < 400; ++step) {
        // With all pixels at 127 the sum is 381 times the weight. It starts at 8191 and grows by
        // about 0.19 a step, so it passes 8192 at step 6 and ends near 8267.
        const float weight = 8191.0f / 127 / 3 + static_cast<float>(step) / 2000;
        const Matrix matrix(3, {weight, weight, weight});
        PimConvert(source, result, matrix.word());
        const Value exact = Value{3} * 127 * weight;
        // Stops at the first weight that fails instead of reporting hundreds.
        ASSERT_LE(std::fabs(result.pixels()[0] - exact), 1) << weight;
    }
}

TEST(ColourMatrix, ClampsToTheRangeOfTheDestination)
{
    const Image source(CORE_UNSIGNED_8, 6, 1, {0, 50, 100, 150, 200, 255}), result(CORE_UNSIGNED_16, 6, 1);
    const Image floats(CORE_FLOAT_32, 6, 1, source.pixels());
    const Matrix by20(3, {20, 0, 0}), by200(3, {200, 0, 0});
    // The fraction of the limit is dropped: 255 * 20 = 5100 ends at 4095.
    CoreBufControl(result, CORE_HIGHEST, 4095.9);
    PimConvert(source, result, by20.word());
    EXPECT_EQ(result.pixels(), (Pixels{0, 1000, 2000, 3000, 4000, 4095}));
    // The highest value is raised first, since a lowest of 40000 would lie above the 4095 still in
    // force.
    CoreBufControl(result, CORE_HIGHEST, 50000);
    CoreBufControl(result, CORE_LOWEST, 40000);
    // Times 200 the pixels are 0, 10000, 20000, 30000, 40000 and 51000, so the first four are
    // raised and the last is lowered.
    const Pixels clamped{40000, 40000, 40000, 40000, 40000, 50000};
    PimConvert(source, Image(result, 0, 0, 6, 1), by200.word());
    EXPECT_EQ(result.pixels(), clamped) << "a view has its parent's range";
    // A plain copy obeys the range as well: all source pixels are below 40000.
    PimConvert(source, result, PIM_DEFAULT);
    EXPECT_EQ(result.pixels(), Pixels(6, 40000));
    PimConvert(floats, result, by200.word());
    EXPECT_EQ(result.pixels(), clamped);
    PimConvert(source, result, PIM_TO_LIGHTNESS);
    EXPECT_EQ(result.pixels(), clamped);
    // The two views overlap, shifted by one pixel. The 50000 at the end moves one to the left and
    // also stays where it was, outside the destination.
    PimConvert(Image(result, 1, 0, 5, 1), Image(result, 0, 0, 5, 1), PIM_TO_LIGHTNESS);
    EXPECT_EQ(result.pixels(), (Pixels{40000, 40000, 40000, 40000, 50000, 50000})) << "so does the copy that is read";

    // Refused in turn for being below the type, above the type, below the lowest value of 40000,
    // and not a number.
    for (const double value : {-1.0, 65536.0, 39999.0, std::nan("")}) {
        CoreBufControl(result, CORE_HIGHEST, value);
        EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_ARGUMENT) << value;
    }
}

TEST(ColourMatrix, FromUncheckedArgumentsTouchesNothingElse)
{
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    // The second image has two bands, one fewer than the matrices have rows, so the third row must
    // go unused instead of writing past the image.
    const Image colour(Bands{3}, CORE_UNSIGNED_8, 6, 2, Pixels(36, 7)), two(Bands{2}, CORE_UNSIGNED_8, 6, 2);
    const Matrix infinite(3, {INFINITY, 0, 0, NAN, 0, 0, 1, -INFINITY, 0}), identity(3, {1, 0, 0, 0, 1, 0, 0, 0, 1});
    const auto errorOf = [](CoreIdentifier from, CoreIdentifier to, std::uint32_t word) {
        PimConvert(from, to, word);
        return CoreGetError(nullptr);
    };
    EXPECT_EQ(errorOf(colour, two, identity.word()), 0);
    EXPECT_EQ(two.pixels(), Pixels(24, 7));
    EXPECT_EQ(errorOf(colour, two, infinite.word()), 0);
    // An infinite weight saturates the pixel at the top of its type.
    EXPECT_EQ(two.pixels()[0], 255);
    // Some mistakes are still reported without checking: a source of two bands, a matrix of the
    // wrong shape and an unknown word. None of these calls may change the colour image.
    EXPECT_EQ(errorOf(two, colour, identity.word()), 37);
    EXPECT_EQ(errorOf(colour, colour, Matrix(3, Pixels(6, 1)).word()), 98) << "two rows";
    EXPECT_EQ(errorOf(colour, colour, Matrix(5, Pixels(15, 1)).word()), 98) << "five columns";
    EXPECT_EQ(errorOf(colour, colour, 77), 41);
    EXPECT_EQ(errorOf(colour, colour, PIM_MATRIX), 0);
    EXPECT_EQ(colour.pixels(), Pixels(36, 7));
    // The switch outlasts this test, so it has to be set back.
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

TEST(Colours, BecomeGreyAndBack)
{
    // Pixels are listed band by band, so these are pure red, green and blue, a grey of 9, and
    // (200, 100, 50).
    const Image colour(Bands{3}, CORE_UNSIGNED_8, 5, 1, {255, 0, 0, 9, 200, 0, 255, 0, 9, 100, 0, 0, 255, 9, 50});
    const Image grey(CORE_UNSIGNED_8, 5, 1), back(Bands{3}, CORE_UNSIGNED_8, 5, 1);
    // Weighted 0.299, 0.587 and 0.114, the last pixel gives 59.8 + 58.7 + 5.7 = 124.2, hence 124.
    const Pixels expected{76, 150, 29, 9, 124};
    for (const std::uint32_t word : {PIM_RGB_TO_LUMINANCE, PIM_DEFAULT}) {
        // Cleared so that the second word can't pass on the result of the first. PIM_DEFAULT picks
        // the conversion by the number of bands.
        CoreBufClear(grey, 0);
        PimConvert(colour, grey, word);
        EXPECT_EQ(grey.pixels(), expected);
    }
    Pixels thrice = expected;
    for (int band = 1; band < 3; ++band)
        thrice.insert(thrice.end(), expected.begin(), expected.end());
    for (const std::uint32_t word : {PIM_GREY_TO_RGB, PIM_DEFAULT}) {
        CoreBufClear(back, 0);
        PimConvert(grey, back, word);
        EXPECT_EQ(back.pixels(), thrice);
    }
    // With three bands on both sides, the default is a copy.
    PimConvert(colour, back, PIM_DEFAULT);
    EXPECT_EQ(back.pixels(), colour.pixels());

    // A band of the destination may be the source, and floats needn't be numbers that a matrix can weigh.
    const Image real(CORE_FLOAT_32, 3, 1, {-INFINITY, INFINITY, 300}), bands(Bands{3}, CORE_UNSIGNED_8, 3, 1);
    PimConvert(real, bands, PIM_GREY_TO_RGB);
    EXPECT_EQ(bands.pixels(), (Pixels{0, 255, 255, 0, 255, 255, 0, 255, 255}));
    // The source is the middle band of the destination, so its pixels have to survive until all
    // three bands are filled.
    const CoreIdentifier green = CoreBufChildColor2d(colour, 1, 0, 0, 5, 1);
    PimConvert(green, colour, PIM_GREY_TO_RGB);
    CoreBufFree(green);
    EXPECT_EQ(colour.pixels(), (Pixels{0, 255, 0, 9, 100, 0, 255, 0, 9, 100, 0, 255, 0, 9, 100}));
}

TEST(ColourMatrix, TravelsToAnotherSystemWithTheRangesOfTheImages)
{
    int arguments = 0;
    // Registers a system whose server notes the size of each record before it serves it as usual.
    const pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        arguments = record.count;
        pelx::pim::ServeKernelRecord(record);
    });
    const Image source(CORE_UNSIGNED_8, 2, 1, {100, 200}), there(test::OnSystem{system.identifier}, source.type, 2, 1);
    // The limit is set on the destination alone, and 200 must still arrive as 150 after the
    // journey.
    CoreBufControl(there, CORE_HIGHEST, 150);
    PimConvert(source, there, Matrix(3, {1, 0, 0}).word());
    EXPECT_EQ(there.pixels(), (Pixels{100, 150}));
    // As many as PimConvert has itself, so neither the matrix nor the range is sent as a further
    // argument.
    EXPECT_EQ(arguments, 3);
}

TEST(Colours, HaveHueSaturationAndLightness)
{
    // Red, yellow, green, cyan, blue, magenta, a dark red, grey, and a red that is nearly a whole turn.
    const Image colour(Bands{3}, CORE_UNSIGNED_8, 9, 1, {255, 255, 0,   0,   0,   255, 128, 77, 255, //
                                                         0,   255, 255, 255, 0,   0,   0,   77, 0,   //
                                                         0,   0,   0,   255, 255, 255, 0,   77, 1});
    // A whole turn counts 256 steps: yellow, at a sixth, is 42.7 and becomes 43. The last red is
    // at 255.8, which rounds to 256 and wraps to 0. Lightness is the middle of the largest and
    // smallest band, so 127.5 becomes 128.
    const Pixels hue{0, 43, 85, 128, 171, 213, 0, 0, 0}, lightness{128, 128, 128, 128, 128, 128, 64, 77, 128};
    Pixels all = hue;
    // Saturation is relative to the lightness, so the dark red is as saturated as the bright one,
    // and grey has none.
    all.insert(all.end(), {255, 255, 255, 255, 255, 255, 255, 0, 255});
    all.insert(all.end(), lightness.begin(), lightness.end());
    const Image hsl(Bands{3}, CORE_UNSIGNED_8, 9, 1), one(CORE_UNSIGNED_8, 9, 1);
    PimConvert(colour, hsl, PIM_RGB_TO_HSL_APART);
    EXPECT_EQ(hsl.pixels(), all);
    PimConvert(colour, one, PIM_RGB_TO_HUE);
    EXPECT_EQ(one.pixels(), hue);
    PimConvert(colour, one, PIM_RGB_TO_LIGHTNESS);
    EXPECT_EQ(one.pixels(), lightness);
    // A single band is its own lightness, so converting it in place changes nothing.
    PimConvert(one, one, PIM_TO_LIGHTNESS);
    EXPECT_EQ(one.pixels(), lightness) << "grey";

    // The last two are black and white.
    const Image real(Bands{3}, CORE_FLOAT_32, 4, 1, {0, 0.25, 0, 1, 0.5, 0.75, 0, 1, 0.25, 0.25, 0, 1}),
        fractions(Bands{3}, real.type, 4, 1);
    PimConvert(real, fractions, PIM_RGB_TO_HSL);
    // Floats run from 0 to 1. The first pixel is (0, 0.5, 0.25): green is largest, so its hue is
    // (2 + 0.25 / 0.5) / 6 = 5/12, and its lightness is 0.25. Black and white get hue and
    // saturation 0.
    const Pixels exact{5.0L / 12, 1.0L / 3, 0, 0, 1, 0.5, 0, 0, 0.25, 0.5, 0, 1};
    for (std::size_t index = 0; index < exact.size(); ++index)
        EXPECT_NEAR(static_cast<double>(fractions.pixels()[index]), static_cast<double>(exact[index]), 1e-6) << index;
}

TEST(Colours, ComeBackFromHueSaturationAndLightness)
{
    // Every third level of each band.
    constexpr std::int32_t levels = 86, pixels = levels * levels * levels;
    const CoreIdentifier image =
        CoreBufAllocColor(CORE_HOST_SYSTEM, 3, levels * levels, levels, CORE_UNSIGNED_8, CORE_IMAGE);
    std::vector<std::uint8_t> colours(3 * pixels), back(colours.size());
    // The index is read as three digits to the base 86, one for each band, so each combination
    // occurs once. The highest level is 3 * 85 = 255.
    for (std::int32_t index = 0; index < pixels; ++index) {
        colours[static_cast<std::size_t>(index)] = static_cast<std::uint8_t>(3 * (index % levels));
        colours[static_cast<std::size_t>(pixels + index)] = static_cast<std::uint8_t>(3 * (index / levels % levels));
        colours[static_cast<std::size_t>(2 * pixels + index)] =
            static_cast<std::uint8_t>(3 * (index / levels / levels));
    }
    CoreBufPut2d(image, colours.data());
    // Both conversions work in place, so each must read all bands of a pixel before it writes one.
    PimConvert(image, image, PIM_RGB_TO_HSL);
    PimConvert(image, image, PIM_HSL_TO_RGB);
    CoreBufGet2d(image, back.data());
    CoreBufFree(image);
    int farthest = 0, spoiltGreys = 0;
    for (std::size_t index = 0; index < colours.size(); ++index)
        farthest = std::max(farthest, std::abs(colours[index] - back[index]));
    // Greys are the indices with three equal digits: level 1 is at 1 + 86 + 7396 = 7483, where
    // each band holds 3.
    for (std::size_t level = 0; level < levels; ++level)
        for (std::size_t band = 0; band < 3; ++band)
            spoiltGreys += back[band * pixels + level * (1 + levels + levels * levels)] != 3 * level;
    // Eight bits for hue, saturation and lightness can't keep each colour exactly, so a few levels
    // of error are allowed. Greys have no saturation and must return unchanged.
    EXPECT_LE(farthest, 4);
    EXPECT_EQ(spoiltGreys, 0);
}

TEST(Colours, AreRefusedWhereTheyCantBeConverted)
{
    const Image colour(Bands{3}, CORE_UNSIGNED_8, 2, 1, {1, 2, 3, 4, 5, 6}), other(Bands{3}, CORE_UNSIGNED_8, 2, 1);
    const Image grey(CORE_UNSIGNED_8, 2, 1), table(CORE_UNSIGNED_8, 2, 1, {1, 2}, CORE_LOOK_UP_TABLE);
    // A matrix needs a row for each band of the destination. The identity has too many for the
    // grey image, the single row too few for a colour one, and two rows fit neither.
    const Matrix identity(3, {1, 0, 0, 0, 1, 0, 0, 0, 1}), row(3, {1, 0, 0}), wrong(3, {1, 0, 0, 0, 1, 0});
    const struct {
        CoreIdentifier from, to;
        std::uint32_t word;
        // The error number and the sub-number that goes with it; one number can come with several
        // sub-numbers, depending on the argument at fault.
        int number, subNumber;
    } cases[] = {
        {table, colour, PIM_RGB_TO_HSL, 47, 4},
        {colour, table, PIM_RGB_TO_HSL, 47, 6},
        {colour, other, 7, 41, 3},
        {colour, other, PIM_MATRIX | 0x3FFFF, 35, 3},
        {colour, other, PIM_MATRIX | table, 36, 3},
        {colour, other, wrong.word(), 98, 6},
        {colour, grey, identity.word(), 37, 5},
        {colour, other, row.word(), 48, 5},
        {grey, grey, PIM_RGB_TO_LUMINANCE, 37, 4},
        {colour, other, PIM_RGB_TO_LUMINANCE, 48, 5},
        {grey, grey, PIM_RGB_TO_HUE, 37, 4},
        {colour, other, PIM_GREY_TO_RGB, 48, 8},
        {grey, grey, PIM_GREY_TO_RGB, 37, 5},
        {colour, grey, PIM_RGB_TO_HSL, 37, 3},
        {grey, colour, PIM_HSL_TO_RGB, 37, 3},
        {colour, colour, PIM_RGB_TO_HSL_APART, 46, 3},
    };
    for (const auto &[from, to, word, number, subNumber] : cases) {
        PimConvert(from, to, word);
        test::expectError(number, subNumber);
    }
    // Several of the refused calls had this image as their destination. The last one would work in
    // place, which PIM_RGB_TO_HSL may do but PIM_RGB_TO_HSL_APART may not.
    EXPECT_EQ(colour.pixels(), (Pixels{1, 2, 3, 4, 5, 6}));
}

} // namespace
