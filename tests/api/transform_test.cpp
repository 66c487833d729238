// PimTransform: spectra against the plain sums that define them, and the way there and back for all pixel types.
#include "support/error.h"
#include "support/image.h"

#include "core/system.h"
#include "core/test_controls.h"
#include "core/thread_context.h"
#include "layers/record_server.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <functional>
#include <numbers>
#include <string>

namespace {

using test::Image;
using test::Picture;
using test::Value;
using Complex = std::complex<double>;

// Noise over the whole range of the type; of floats from -1000 to 1000.
Picture noise(std::uint32_t type, std::int32_t width, std::int32_t height)
{
    // Static, so each call goes on with the sequence. With a new generator the real and imaginary
    // parts of a pair would get the same noise.
    static std::mt19937 random(3);
    Picture result{width, height, {}};
    // For floats, 0 to 200000 becomes -1000 to 1000 in steps of 0.01.
    for (std::int32_t k = 0; k < width * height; ++k)
        result.pixels.push_back(type == CORE_FLOAT_32 ? static_cast<float>(random() % 200001) / 100.0F - 1000
                                                      : test::wrapTo(type, static_cast<std::int32_t>(random())));
    return result;
}
// A const reference is enough, since put changes the pixels and not the object.
const Image &filled(const Image &image)
{
    image.put(noise(image.type, image.width, image.height));
    return image;
}

// A complex image, as an application has it: two images.
struct Pair {
    // Both parts get the same type and size, so an index into one fits the other.
    Pair(std::uint32_t type, std::int32_t width, std::int32_t height) : re(type, width, height), im(type, width, height)
    {
    }
    Complex at(std::int32_t x, std::int32_t y) const { return values()[static_cast<std::size_t>(y * re.width + x)]; }
    // Reads both images anew on each call, row by row: the element at x, y has the index y * width
    // + x.
    std::vector<Complex> values() const
    {
        const std::vector<Value> a = re.pixels(), b = im.pixels();
        std::vector<Complex> result;
        for (std::size_t k = 0; k < a.size(); ++k)
            result.emplace_back(a[k], b[k]);
        return result;
    }
    Image re, im;
};

// Element k of a line is the sum of x[i] e^(2 pi i k / n).
std::vector<Complex> transformed(std::vector<Complex> image, std::int32_t width, std::int32_t height, bool rows,
                                 bool columns)
{
    // One pass over all lines of a direction. Element i of a line is at line * step + i * stride:
    // rows start width apart and their elements are neighbours, columns start 1 apart and their
    // elements are width apart.
    const auto alongLines = [&](std::int32_t lines, std::int32_t step, std::int32_t length, std::int32_t stride) {
        // Each sum needs the whole line as it was, while image is already being overwritten.
        const std::vector<Complex> from = image;
        for (std::int32_t line = 0; line < lines; ++line)
            for (std::int32_t k = 0; k < length; ++k) {
                Complex sum = 0;
                // i * k % length drops whole turns, which keeps the angle small and exact: for
                // length 4 and i = k = 3, 9 % 4 = 1 is a quarter turn.
                for (std::int32_t i = 0; i < length; ++i)
                    sum += from[static_cast<std::size_t>(line * step + i * stride)] *
                           std::polar(1.0, 2 * std::numbers::pi * (i * k % length) / length);
                image[static_cast<std::size_t>(line * step + k * stride)] = sum;
            }
    };
    // The columns then work on what the rows have left, which gives the sum over both directions.
    if (rows)
        alongLines(height, width, width, 1);
    if (columns)
        alongLines(width, 1, height, width);
    return image;
}

// Sizes 1 and 2 are special in the centred order. The plain sum takes length squared steps for
// each line, so the largest size stays small.
constexpr std::int32_t Sizes[] = {1, 2, 4, 8, 64};

// Every size and every combination of words, complex and real, and the way back.
TEST(FourierTransform, IsThePlainSum)
{
    for (const std::int32_t width : Sizes)
        for (const std::int32_t height : Sizes)
            for (const std::uint32_t along : {0U, PIM_ALONG_ROWS, PIM_ALONG_COLUMNS})
                for (const std::uint32_t words : {0U, PIM_NORMALIZED, PIM_CENTRED}) {
                    // Picks the real cases by a sum, so both kinds meet many sizes without a
                    // further loop. The imaginary image isn't filled then and has to be zero,
                    // because the expected sums read it as well.
                    const bool real = (width + height + static_cast<std::int32_t>(words)) % 3 == 0;
                    SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height) + ", control " +
                                 std::to_string(along | words) + (real ? ", real" : ""));
                    const Pair source(CORE_FLOAT_32, width, height), spectrum(CORE_FLOAT_32, width, height),
                        back(CORE_FLOAT_32, width, height);
                    filled(source.re);
                    if (!real)
                        filled(source.im);
                    PimTransform(source.re, real ? 0 : source.im, spectrum.re, spectrum.im, PIM_FFT,
                                 PIM_FORWARD | along | words);
                    // The way back gets the same words, as it has to undo the scale and the order
                    // of this spectrum.
                    PimTransform(spectrum.re, spectrum.im, back.re, real ? 0 : back.im, PIM_FFT,
                                 PIM_INVERSE | along | words);
                    ASSERT_EQ(test::errorText(), "");

                    // No direction named means both.
                    const bool rows = along != PIM_ALONG_COLUMNS, columns = along != PIM_ALONG_ROWS;
                    const std::vector<Complex> expected = transformed(source.values(), width, height, rows, columns);
                    // A normalized spectrum is divided by the number of elements in each sum: 8 x
                    // 4 gives 32, along the rows alone 8.
                    const double divisor = words == PIM_NORMALIZED ? (rows ? width : 1) * (columns ? height : 1) : 1;
                    // With both directions and a size of 1, even a centred spectrum keeps its
                    // plain order.
                    const bool centred = words == PIM_CENTRED && !(rows && columns && std::min(width, height) == 1);
                    // Tells where a frequency lies in the centred spectrum. For size 8, index 0
                    // goes to 0 + 4 - 1 = 3 and index 5 to 8 % 8 = 0; sizes 1 and 2 don't move.
                    const auto moved = [=](std::int32_t index, std::int32_t size, bool axis) {
                        return centred && axis && size > 2 ? (index + size / 2 - 1) % size : index;
                    };
                    // Rounding errors follow the largest element and not the one compared, which
                    // may be nearly 0. So the tolerance is a fraction of the largest.
                    double largest = 0;
                    for (const Complex &value : expected)
                        largest = std::max(largest, std::abs(value) / divisor);
                    const std::vector<Complex> result = spectrum.values(), restored = back.values(),
                                               original = source.values();
                    for (std::int32_t y = 0; y < height; ++y)
                        for (std::int32_t x = 0; x < width; ++x) {
                            const auto here = static_cast<std::size_t>(y * width + x);
                            const std::int32_t to = moved(y, height, columns) * width + moved(x, width, rows);
                            ASSERT_LE(std::abs(result[static_cast<std::size_t>(to)] - expected[here] / divisor),
                                      5e-6 * largest)
                                << "frequency " << x << ", " << y;
                            // An absolute limit will do here, since the pixels lie between -1000
                            // and 1000.
                            ASSERT_LE(std::abs(restored[here] - original[here]), 2e-3) << "pixel " << x << ", " << y;
                        }
                }
}

// Through a spectrum of that type and back, forward with one call and with the other back.
std::int32_t largestChange(std::uint32_t type, std::uint32_t spectrumType, std::int32_t size, std::uint32_t transform,
                           std::uint32_t words)
{
    const Image image(type, size, size), back(type, size, size);
    filled(image);
    const Pair spectrum(spectrumType, size, size);
    // The cosine transform has no imaginary part, but it gets the second image all the same and
    // must not report an error for it.
    PimTransform(image, 0, spectrum.re, spectrum.im, transform, PIM_FORWARD | words);
    PimTransform(spectrum.re, spectrum.im, back, 0, transform, PIM_INVERSE | words);
    EXPECT_EQ(test::errorText(), "");
    const std::vector<Value> before = image.pixels(), after = back.pixels();
    Value change = 0;
    for (std::size_t k = 0; k < before.size(); ++k)
        change = std::max(change, std::fabs(before[k] - after[k]));
    // Drops the fraction, which loses nothing for whole pixels; in a float image a change of 0.9
    // would count as 0.
    return static_cast<std::int32_t>(change);
}

TEST(FrequencyTransforms, GivePixelsBack)
{
    struct Case {
        std::uint32_t type, spectrum;
        std::int32_t size;
        std::uint32_t transform, words;
        std::int32_t change; // at most
    };
    // 264 is 33 * 8 and no power of two, which suits a cosine transform in blocks of 8 x 8. The
    // pixels must come back exactly except in two cases through integer spectra, which may be off
    // by 1 and by 65.
    constexpr Case cases[] = {
        {CORE_UNSIGNED_8, CORE_FLOAT_32, 512, PIM_FFT, 0, 0},
        {CORE_SIGNED_16, CORE_FLOAT_32, 512, PIM_FFT, PIM_NORMALIZED, 0},
        {CORE_UNSIGNED_16, CORE_FLOAT_32, 64, PIM_FFT, PIM_CENTRED, 0},
        {CORE_ONE_BIT, CORE_FLOAT_32, 64, PIM_FFT, 0, 0},
        {CORE_UNSIGNED_8, CORE_SIGNED_32, 64, PIM_FFT, PIM_NORMALIZED, 0},
        {CORE_UNSIGNED_8, CORE_SIGNED_32, 256, PIM_FFT, PIM_NORMALIZED | PIM_CENTRED, 1},
        {CORE_UNSIGNED_8, CORE_FLOAT_32, 264, PIM_DCT, 0, 0},
        {CORE_SIGNED_16, CORE_FLOAT_32, 264, PIM_DCT, PIM_NORMALIZED, 0},
        {CORE_UNSIGNED_8, CORE_SIGNED_32, 264, PIM_DCT, 0, 0},
        {CORE_SIGNED_8, CORE_SIGNED_32, 264, PIM_DCT, PIM_NORMALIZED, 0},
        {CORE_ONE_BIT, CORE_SIGNED_32, 64, PIM_DCT, PIM_NORMALIZED, 0},
        {CORE_SIGNED_16, CORE_SIGNED_32, 264, PIM_DCT, PIM_NORMALIZED, 65},
    };
    for (const Case &here : cases)
        EXPECT_LE(largestChange(here.type, here.spectrum, here.size, here.transform, here.words), here.change)
            << test::nameOf(here.type) << " through " << test::nameOf(here.spectrum) << ", " << here.size
            << ", transform " << here.transform << ", words " << here.words;
}

TEST(FourierTransform, IntegerSpectraHoldFixedPointNumbers)
{
    constexpr std::uint32_t words = PIM_FORWARD | PIM_NORMALIZED;
    // The factor that keeps the fraction depends on the type of the pixels, not on that of the
    // spectrum, which is the same in all three cases.
    for (const auto &[type, scale] : {std::pair{CORE_UNSIGNED_8, 512}, {CORE_UNSIGNED_16, 128}, {CORE_SIGNED_32, 1}}) {
        // Normalized, this gives (100 + 97) / 2 = 98.5 and (100 - 97) / 2 = 1.5. From 8 bits these
        // are stored as 50432 and 768.
        const Image image(type, 2, 1, {100, 97});
        const Pair spectrum(CORE_SIGNED_32, 2, 1);
        PimTransform(image, 0, spectrum.re, spectrum.im, PIM_FFT, words);
        // 98.5 and 1.5, rounded where there is no fraction.
        EXPECT_EQ(spectrum.re.pixels(),
                  (std::vector<Value>{std::nearbyint(98.5L * scale), std::nearbyint(1.5L * scale)}))
            << test::nameOf(type);
    }
}

TEST(FourierTransform, MagnitudesAndPhases)
{
    constexpr std::int32_t size = 8;
    const Pair source(CORE_FLOAT_32, size, size), plain(CORE_FLOAT_32, size, size), polar(CORE_FLOAT_32, size, size);
    filled(source.re);
    filled(source.im);
    PimTransform(source.re, source.im, plain.re, plain.im, PIM_FFT, PIM_FORWARD);
    const std::vector<Complex> spectrum = plain.values();

    struct Case {
        std::uint32_t type;
        double lowest;
    };
    // The two types differ in the range of their phases, which starts at -90 degrees for one and
    // at -180 for the other.
    for (const auto &[type, lowest] : {Case{PIM_FFT, -90}, {PIM_FFT_SIGNED_PHASE, -180}}) {
        PimTransform(source.re, source.im, polar.re, polar.im, type, PIM_FORWARD | PIM_MAGNITUDE | PIM_PHASE);
        const std::vector<Complex> result = polar.values();
        for (std::size_t k = 0; k < spectrum.size(); ++k) {
            double phase = std::arg(spectrum[k]) * 180 / std::numbers::pi;
            // std::arg gives -180 to 180 degrees. For PIM_FFT, what lies below -90 moves up by a
            // turn: -135 becomes 225.
            phase += phase < lowest ? 360 : 0;
            EXPECT_NEAR(result[k].real(), std::abs(spectrum[k]), 1e-3);
            EXPECT_NEAR(result[k].imag(), phase, 1e-4);
        }
    }
    // The way back from both.
    const Pair back(CORE_FLOAT_32, size, size);
    // polar now holds the signed phases of the last round. PIM_FFT takes them as well, because a
    // whole turn doesn't change the number they stand for.
    PimTransform(polar.re, polar.im, back.re, back.im, PIM_FFT, PIM_INVERSE | PIM_MAGNITUDE | PIM_PHASE);
    for (std::size_t k = 0; k < spectrum.size(); ++k)
        EXPECT_LT(std::abs(back.values()[k] - source.values()[k]), 2e-3);

    // One of them alone: the other destination may be missing, or holds its part of the plain spectrum.
    const Image alone(CORE_FLOAT_32, size, size);
    // Compared with polar from the last round, so the type has to be the one with signed phases.
    PimTransform(source.re, source.im, alone, 0, PIM_FFT_SIGNED_PHASE, PIM_FORWARD | PIM_MAGNITUDE);
    EXPECT_EQ(alone.pixels(), polar.re.pixels());
    PimTransform(source.re, source.im, 0, alone, PIM_FFT_SIGNED_PHASE, PIM_FORWARD | PIM_PHASE);
    EXPECT_EQ(alone.pixels(), polar.im.pixels());
    // Magnitudes are the same for both types, so those in polar serve for PIM_FFT too.
    PimTransform(source.re, source.im, back.re, back.im, PIM_FFT, PIM_FORWARD | PIM_MAGNITUDE);
    EXPECT_EQ(back.re.pixels(), polar.re.pixels());
    EXPECT_EQ(back.im.pixels(), plain.im.pixels());
    EXPECT_EQ(test::errorText(), "");
}

// Elements whose phase is easily wrong. One column along the rows is left as it is.
TEST(FourierTransform, PhasesOfSingleNumbers)
{
    // A line of one element is its own transform. The source numbers reach the conversion
    // unchanged, and their phases can be compared exactly.
    const Pair source(CORE_FLOAT_32, 1, 8), polar(CORE_FLOAT_32, 1, 8);
    // The second number has a real part of -0, the last an imaginary part of -0. std::atan2 would
    // give 180 and -180 degrees for them; 0 and 180 are expected.
    source.re.put({1, 8, {0, -0.0L, -1, -1, 0, -2e38L, 1, -1}});
    source.im.put({1, 8, {0, 0, 0, -1, -2, 2e38L, -1, -0.0L}});
    constexpr std::uint32_t words = PIM_FORWARD | PIM_ALONG_ROWS | PIM_MAGNITUDE | PIM_PHASE;
    PimTransform(source.re, source.im, polar.re, polar.im, PIM_FFT, words);
    EXPECT_EQ(polar.im.pixels(), (std::vector<Value>{0, 0, 180, 225, -90, 135, -45, 180}));
    // The magnitude itself, about 2.83e38, still fits a float, which ends near 3.4e38.
    EXPECT_NEAR(polar.re.pixels()[5] / 2.8284271e38L, 1, 1e-6) << "its square is larger than any float";
    PimTransform(source.re, source.im, polar.re, polar.im, PIM_FFT_SIGNED_PHASE, words);
    // Only the fourth phase differs from those above: 225 - 360 = -135.
    EXPECT_EQ(polar.im.pixels(), (std::vector<Value>{0, 0, 180, -135, -90, 135, -45, 180}));
}

TEST(FourierTransform, DisplayScale)
{
    const Image image(CORE_UNSIGNED_8, 2, 2, {200, 100, 50, 0}), shown(CORE_FLOAT_32, 2, 2);
    constexpr std::uint32_t words = PIM_FORWARD | PIM_MAGNITUDE | PIM_DISPLAY_SCALE;
    PimTransform(image, 0, shown, 0, PIM_FFT, words);
    const std::vector<Value> pixels = shown.pixels();
    // The magnitudes before scaling: 200 + 100 + 50 + 0 = 350, 200 - 100 + 50 - 0 = 150, 200 + 100
    // - 50 - 0 = 250 and 200 - 100 - 50 + 0 = 50.
    const Value expected[] = {350, 150, 250, 50};
    // The logarithm is stretched so that the largest magnitude, 350, becomes 255; 150 becomes
    // about 218.3.
    for (std::size_t k = 0; k < 4; ++k)
        EXPECT_NEAR(pixels[k], 255 * std::log(1 + expected[k]) / std::log(351.0L), 1e-4);

    // In a black image the largest magnitude is 0, and the divisor log(1 + 0) would be 0 too. The
    // result has to be 0 and not a NaN.
    CoreBufClear(image, 0);
    PimTransform(image, 0, shown, 0, PIM_FFT, words);
    EXPECT_EQ(shown.pixels(), std::vector<Value>(4, 0));
}

// Sources may be destinations, also the other way round; a view has its surroundings.
TEST(FourierTransform, InPlace)
{
    const Pair source(CORE_FLOAT_32, 16, 8), spectrum(CORE_FLOAT_32, 16, 8);
    filled(source.re);
    filled(source.im);
    // Has to come first, because the next call overwrites its sources.
    PimTransform(source.re, source.im, spectrum.re, spectrum.im, PIM_FFT, PIM_FORWARD);
    // The real part goes where the imaginary one is read, and the other way round. A result
    // written too early would spoil the input of the other.
    PimTransform(source.re, source.im, source.im, source.re, PIM_FFT, PIM_FORWARD);
    EXPECT_EQ(source.im.pixels(), spectrum.re.pixels());
    EXPECT_EQ(source.re.pixels(), spectrum.im.pixels());

    const Image whole(CORE_UNSIGNED_8, 24, 24);
    filled(whole);
    const Picture before = whole.get();
    // The view is 16 x 8 pixels at 3, 5, and its rows are shorter than those of whole.
    const Image view(whole, 3, 5, 16, 8);
    PimTransform(view, 0, spectrum.re, spectrum.im, PIM_FFT, PIM_FORWARD);
    // Cleared, so that the old pixels can't pass for the result of the way back.
    CoreBufClear(view, 0);
    PimTransform(spectrum.re, spectrum.im, view, 0, PIM_FFT, PIM_INVERSE);
    // Comparing whole also shows a write outside the view.
    EXPECT_EQ(whole.pixels(), before.pixels);
}

// One band serves three; it may lie in one of the destinations.
TEST(FrequencyTransforms, OneBandIntoThree)
{
    for (const std::uint32_t type : {PIM_FFT, PIM_DCT}) {
        const CoreIdentifier colours = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 8, 8, CORE_FLOAT_32, CORE_IMAGE);
        const CoreIdentifier imaginary = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 8, 8, CORE_FLOAT_32, CORE_IMAGE);
        // A child shares the memory of its parent, so first is the source and also the first band
        // of the destination colours. The transform must be done with reading it before it writes
        // there.
        const CoreIdentifier first = CoreBufChildColor2d(colours, 0, 0, 0, 8, 8);
        const Image source(CORE_FLOAT_32, 8, 8), expected(CORE_FLOAT_32, 8, 8), unused(CORE_FLOAT_32, 8, 8);
        filled(source);
        CoreBufCopy(source, first);
        // source lies apart from colours, so this result comes from a call without overlap.
        PimTransform(source, 0, expected, unused, type, PIM_FORWARD);
        PimTransform(first, 0, colours, imaginary, type, PIM_FORWARD);
        EXPECT_EQ(test::errorText(), "");
        // The bands follow one another with 64 values each, so k % 64 is the place within a band.
        // All three must equal the single transform.
        std::vector<float> pixels(3 * 64);
        CoreBufGet2d(colours, pixels.data());
        for (std::size_t k = 0; k < pixels.size(); ++k)
            EXPECT_EQ(pixels[k], expected.pixels()[k % 64]) << "transform " << type << ", value " << k;
        // The child is freed before its parent.
        for (const CoreIdentifier buffer : {first, colours, imaginary})
            CoreBufFree(buffer);
    }
}

// --- Cosine transform ---

// The orthonormal transform of a block, by its definition.
double coefficient(const std::vector<Value> &block, int u, int v)
{
    // u counts the waves down the block and v those across it, in the order in which coefficients
    // are stored.
    double sum = 0;
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x)
            sum += static_cast<double>(block[static_cast<std::size_t>(8 * y + x)]) *
                   std::cos((2 * y + 1) * u * std::numbers::pi / 16) *
                   std::cos((2 * x + 1) * v * std::numbers::pi / 16);
    // The factors make the transform orthonormal. For a block of one value c the first sum is 64
    // c, and 64 c / 4 * 1/2 = 8 c.
    return sum / 4 * (u == 0 ? std::numbers::sqrt2 / 2 : 1) * (v == 0 ? std::numbers::sqrt2 / 2 : 1);
}

TEST(CosineTransform, BlocksHaveTheCoefficientsOfTheDefinition)
{
    constexpr std::int32_t width = 272, height = 16; // more than one run of blocks
    const Image image(CORE_UNSIGNED_8, width, height), exact(CORE_FLOAT_32, width, height),
        integer(CORE_SIGNED_32, width, height), eightfold(CORE_FLOAT_32, width, height);
    filled(image);
    // With PIM_NORMALIZED floats are the coefficients themselves and integers from 8-bit pixels
    // are 512 times as large; without it floats are 8 times as large.
    PimTransform(image, 0, exact, 0, PIM_DCT, PIM_FORWARD | PIM_NORMALIZED);
    PimTransform(image, 0, integer, 0, PIM_DCT, PIM_FORWARD | PIM_NORMALIZED);
    PimTransform(image, 0, eightfold, 0, PIM_DCT, PIM_FORWARD);
    ASSERT_EQ(test::errorText(), "");
    const Picture pixels = image.get(), floats = exact.get(), integers = integer.get(), eight = eightfold.get();
    for (std::int32_t top = 0; top < height; top += 8)
        for (std::int32_t left = 0; left < width; left += 8) {
            std::vector<Value> block;
            // k goes through the block row by row: k % 8 is the column, k / 8 the row. Below, the
            // same split gives v and u.
            for (std::int32_t k = 0; k < 64; ++k)
                block.push_back(pixels.at(left + k % 8, top + k / 8));
            for (std::int32_t k = 0; k < 64; ++k) {
                const double expected = coefficient(block, k / 8, k % 8);
                ASSERT_NEAR(floats.at(left + k % 8, top + k / 8), expected, 0.05);
                // Eight times the value has eight times the tolerance: 8 * 0.05 = 0.4.
                ASSERT_NEAR(eight.at(left + k % 8, top + k / 8), 8 * expected, 0.4);
                ASSERT_NEAR(integers.at(left + k % 8, top + k / 8) / 512, expected, 0.6);
            }
        }
}

// Stored coefficients must mean the same for ever: these follow from the integer steps, whose constants aren't all
// rounded.
TEST(CosineTransform, IntegerCoefficientsAreExact)
{
    const Image image(CORE_SIGNED_32, 8, 8), result(CORE_SIGNED_32, 8, 8);
    std::vector<Value> pixels;
    // A fixed pattern between -2000 and 2000, because the numbers expected below belong to these
    // pixels alone. For k = 1 it is 48 - 2000 = -1952.
    for (int k = 0; k < 64; ++k)
        pixels.push_back((k * k * 37 + k * 11) % 4001 - 2000);
    image.put({8, 8, pixels});
    PimTransform(image, 0, result, 0, PIM_DCT, PIM_FORWARD);
    // Compared without a tolerance, so that a changed constant or rounding step shows even in the
    // last digit.
    EXPECT_EQ(result.pixels(),
              (std::vector<Value>{-16896, -9263,  15761,  1605,   -9664, 122,    2868,   -6322,  658,   -141,  -1827,
                                  -3060,  -2053,  -5345,  -7290,  4599,  -22202, -10144, -1172,  -1062, 906,   -717,
                                  -5182,  13050,  -16150, 10630,  2583,  8574,   -12000, 14064,  14433, 395,   -4480,
                                  -17845, -9564,  -5905,  4000,   2851,  8307,   -9337,  -15130, -2981, 1683,  -5317,
                                  18001,  -11715, -8203,  -12251, 3814,  -17501, 10839,  855,    12653, -6773, -6828,
                                  -3430,  -21285, 1463,   -6614,  -2071, 10207,  1476,   -1503,  10091}));
    PimArith(image, 10, image, PIM_MUL_CONST); // large enough for the last digits of the constants
    // The way back starts from the enlarged pixels and not from result, so a mistake forward can't
    // cancel one backward.
    PimTransform(image, 0, result, 0, PIM_DCT, PIM_INVERSE);
    EXPECT_EQ(
        result.pixels(),
        (std::vector<Value>{-2047, 354,   2360,  -114,  -1226, -251, 175,   -933,  693,   -548,  -795,  -484, 640,
                            -1048, -2380, 649,   -3935, 580,   233,  286,   -1041, 153,   -1155, 1647,  -391, 1439,
                            147,   1001,  -3415, 1847,  1763,  1503, -1840, -2163, -1380, -1248, -1081, 50,   1322,
                            -496,  -1985, 1183,  -1024, 139,   1349, -499,  186,   -2021, -859,  -2453, 2039, -589,
                            2423,  -930,  125,   -1746, -4071, 126,  -1720, -179,  1916,  -271,  -658,  619}));
}

TEST(CosineTransform, SixteenBitsDontOverflow)
{
    const Image image(CORE_SIGNED_16, 8, 8), coefficients(CORE_SIGNED_16, 8, 8);
    // A flat block has only its first coefficient, 8 * 300 = 2400. Stored eightfold it is 19200
    // and fits 16 bits.
    CoreBufClear(image, 300);
    PimTransform(image, 0, coefficients, 0, PIM_DCT, PIM_FORWARD | PIM_NORMALIZED);
    EXPECT_EQ(coefficients.pixels()[0], 300 * 8 * 8) << "eight times the coefficient";
    PimTransform(coefficients, 0, image, 0, PIM_DCT, PIM_INVERSE | PIM_NORMALIZED);
    EXPECT_EQ(image.pixels(), std::vector<Value>(64, 300));
    // Now the first coefficient would be 30000 * 64 = 1920000, far beyond 32767.
    CoreBufClear(image, 30000);
    PimTransform(image, 0, coefficients, 0, PIM_DCT, PIM_FORWARD | PIM_NORMALIZED);
    EXPECT_EQ(coefficients.pixels()[0], 32767) << "clamped, not wrapped around";
}

// --- Without argument checks ---

struct Unchecked {
    // The check stays off for the lifetime of the object and comes back when the test is left,
    // also by a failed ASSERT. It comes back as 1 whatever it was before, so these objects can't
    // be nested.
    Unchecked() { CoreControl(CORE_CHECK_ARGUMENTS, 0); }
    ~Unchecked() { CoreControl(CORE_CHECK_ARGUMENTS, 1); }
};

TEST(CosineTransform, OfAWholeImage)
{
    // The argument check refuses type 3 with 48, 6, so this transform can be reached only with the
    // check off.
    const Unchecked unchecked;
    // small is less than a block of 8 x 8, and PIM_DCT then transforms it as a whole, too.
    const Image image(CORE_UNSIGNED_8, 8, 8), result(CORE_FLOAT_32, 8, 8),
        small(CORE_UNSIGNED_8, 4, 2, {7, 7, 7, 7, 7, 7, 7, 7}), integers(CORE_SIGNED_32, 4, 2);
    filled(image);
    PimTransform(image, 0, result, 0, 3, PIM_FORWARD);
    // Nearly that of a block: 0.7 stands for the square root of 1/2.
    const std::vector<Value> pixels = image.pixels(), coefficients = result.pixels();
    for (int u = 0; u < 8; ++u)
        for (int v = 0; v < 8; ++v) {
            // 0.7 instead of the square root of 1/2 makes a factor of about 0.98995, once for each
            // index that is 0.
            const double root = 0.7 * std::numbers::sqrt2;
            EXPECT_NEAR(coefficients[static_cast<std::size_t>(8 * u + v)],
                        coefficient(pixels, u, v) * (u == 0 ? root : 1) * (v == 0 ? root : 1), 1e-2);
        }
    PimTransform(small, 0, integers, 0, PIM_DCT, PIM_FORWARD);
    // 0.1225 is 0.7 * 0.7 / 4, and the eight pixels sum up to 56. 512 * 6.86 = 3512.32 is rounded
    // to 3512.
    EXPECT_EQ(integers.pixels(), (std::vector<Value>{std::nearbyint(512 * 0.1225L * 7 * 8), 0, 0, 0, 0, 0, 0, 0}));
    // There is no way back from such a small image: the call ends with an error.
    PimTransform(integers, 0, small, 0, PIM_DCT, PIM_INVERSE);
    test::expectError(48, 6);
}

TEST(FrequencyTransforms, WhatCantBeTransformedStaysAsItIs)
{
    const Unchecked unchecked;
    // 12 is no power of two and differs from the 16 of the destinations. With the check off, the
    // operation has to refuse this itself.
    const Image odd(CORE_UNSIGNED_8, 12, 8), result(CORE_FLOAT_32, 16, 8), imaginary(CORE_FLOAT_32, 16, 8);
    filled(odd);
    filled(result);
    const std::vector<Value> before = result.pixels();
    PimTransform(odd, 0, result, imaginary, PIM_FFT, PIM_FORWARD);
    test::expectError(44, 9);
    PimTransform(odd, 0, result, imaginary, 3, PIM_FORWARD);
    test::expectError(44, 9);
    PimTransform(odd, 0, result, imaginary, 77, PIM_FORWARD);
    test::expectError(48, 6);
    PimTransform(odd, 0, 0, 0, PIM_FFT, PIM_FORWARD);
    test::expectError(6, 1);
    PimTransform(odd, 0, 0, 0, PIM_DCT, PIM_FORWARD);
    test::expectError(6, 1);
    // None of the refused calls may have written to result, which still has its noise.
    EXPECT_EQ(result.pixels(), before);

    const Image source(CORE_UNSIGNED_8, 16, 8);
    std::int32_t failures = 0;
    // Lets one more allocation through in each round before one fails, until a run gets by without
    // reaching the failure.
    for (std::int32_t first = 0, error = 1; error != 0; ++first) {
        pelx::test::failAllocations(first, 1);
        PimTransform(source, 0, result, imaginary, PIM_FFT, PIM_FORWARD);
        pelx::test::failAllocations(0, 0);
        error = CoreGetError(nullptr);
        if (error != 0) {
            ++failures;
            test::expectError(8, 3);
            // Memory may run out at a late step too, and even then no part of the spectrum may
            // have been written.
            EXPECT_EQ(result.pixels(), before);
        }
    }
    // Without this limit the loop would also pass if no allocation had failed at all.
    EXPECT_GE(failures, 4);
}

// On another system: it gets the words of this operation, and what is missing.
TEST(FrequencyTransforms, OnAnotherSystem)
{
    std::vector<std::uint32_t> words;
    // The handler notes the control word, the last argument of the record, and then has the work
    // done. It holds a reference to words, which must live as long as work is sent.
    const pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        words.push_back(static_cast<std::uint32_t>(record[record.count - 1].integer));
        pelx::pim::ServeKernelRecord(record);
    });
    const Image source(CORE_UNSIGNED_8, 8, 8), expected(CORE_FLOAT_32, 8, 8), coefficients(CORE_FLOAT_32, 8, 8);
    const Image there(test::OnSystem{system.identifier}, CORE_FLOAT_32, 8, 8),
        imaginary(test::OnSystem{system.identifier}, CORE_FLOAT_32, 8, 8);
    filled(source);
    // Runs on the host as the reference and sends no record.
    PimTransform(source, 0, expected, 0, PIM_FFT, PIM_FORWARD | PIM_MAGNITUDE);
    // The defaults for type and direction must give the same as PIM_FFT and PIM_FORWARD above.
    PimTransform(source, 0, there, 0, PIM_DEFAULT, PIM_DEFAULT | PIM_MAGNITUDE);
    EXPECT_EQ(there.pixels(), expected.pixels());
    // Only the control word of this call is checked; its pixels are overwritten by the cosine
    // transform.
    PimTransform(source, source, there, imaginary, PIM_FFT_SIGNED_PHASE,
                 PIM_FORWARD | PIM_ALONG_ROWS | PIM_ALONG_COLUMNS);
    PimTransform(source, 0, coefficients, 0, PIM_DCT, PIM_FORWARD);
    PimTransform(source, 0, there, 0, PIM_DCT, PIM_FORWARD);
    EXPECT_EQ(there.pixels(), coefficients.pixels());
    EXPECT_EQ(test::errorText(), "");
    // One word for each of the three calls that write to the other system, in their order.
    EXPECT_EQ(words, (std::vector<std::uint32_t>{0x10002141, 0x1, 0x41}));
}

// --- Rules ---

TEST(FrequencyTransforms, Rules)
{
    const Image u8(CORE_UNSIGNED_8, 16, 16), s16(CORE_SIGNED_16, 16, 16), s32(CORE_SIGNED_32, 16, 16),
        f32(CORE_FLOAT_32, 16, 16), other(CORE_FLOAT_32, 16, 16), odd(CORE_FLOAT_32, 20, 16);
    struct Case {
        CoreIdentifier source1, source2, destination1, destination2;
        std::uint32_t type, control;
        // Number and sub-number in one: 4507 is 45, 7, and 0 means no error.
        std::int32_t error;
    };
    constexpr std::uint32_t polar = PIM_MAGNITUDE | PIM_PHASE;
    // Integer spectra of the Fourier transform need PIM_NORMALIZED in both directions, and so does
    // the cosine transform from 16 to 16 bits. A destination may be missing only if its part isn't
    // needed: with PIM_PHASE alone the first may be 0, with both words this gives 6, 1.
    const Case cases[] = {
        {f32, 0, f32, other, PIM_FFT, 0, 4507},
        {f32, 0, f32, other, PIM_DEFAULT, PIM_DEFAULT, 0},
        {odd, 0, f32, other, PIM_FFT, 1, 4409},
        {f32, 0, odd, 0, PIM_DCT, 1, 6701},
        {f32, 0, f32, 0, 3, 1, 4806},
        {f32, 0, f32, 0, 77, 1, 4806},
        {f32, 0, 0, f32, PIM_FFT, 1 | PIM_PHASE, 0},
        {f32, 0, 0, f32, PIM_FFT, 1 | polar, 601},
        {f32, f32, 0, f32, PIM_FFT, 4, 601},
        {f32, 0, f32, 0, PIM_FFT, 1, 601},
        {s32, f32, f32, 0, PIM_FFT, 4 | polar, 4804},
        {f32, 0, f32, 0, PIM_FFT, 4, 4506},
        {s32, f32, f32, 0, PIM_FFT, 4, 4506},
        {f32, 0, f32, s32, PIM_FFT, 1, 4506},
        {f32, 0, s16, s16, PIM_FFT, 1, 4506},
        {f32, other, f32, s32, PIM_FFT, 4, 4802},
        {s32, s32, u8, 0, PIM_FFT, 4, 4807},
        {s32, s32, u8, 0, PIM_FFT, 4 | PIM_NORMALIZED, 0},
        {u8, s16, f32, other, PIM_FFT, 1, 4801},
        {u8, 0, s32, s32, PIM_FFT, 1, 4807},
        {u8, 0, s32, s32, PIM_FFT, 1 | PIM_NORMALIZED, 0},
        {u8, 0, s32, s32, PIM_FFT, 1 | PIM_NORMALIZED | PIM_MAGNITUDE, 4804},
        {u8, 0, f32, other, PIM_FFT, 1 | PIM_DISPLAY_SCALE, 601},
        {f32, other, f32, 0, PIM_FFT, 4 | PIM_MAGNITUDE, 601},
        {u8, 0, f32, 0, PIM_DCT, 1 | PIM_CENTRED, 4702},
        {u8, 0, 0, f32, PIM_DCT, 1, 601},
        {s16, 0, s16, 0, PIM_DCT, 1, 4807},
        {s16, 0, s16, 0, PIM_DCT, 1 | PIM_NORMALIZED, 0},
        {u8, 0, s16, 0, PIM_DCT, 1, 4506},
        {u8, 0, f32, 0, PIM_DCT, 4, 4506},
        {s32, 0, u8, 0, PIM_DCT, 4, 0},
    };
    // The accepted cases really run and overwrite the shared images. Only the types, sizes and
    // errors count here, so later cases don't mind.
    for (const Case &here : cases) {
        PimTransform(here.source1, here.source2, here.destination1, here.destination2, here.type, here.control);
        SCOPED_TRACE(&here - cases);
        test::expectError(here.error / 100, here.error % 100);
    }
}

// The tier that ran, as other systems report it, too.
TEST(FrequencyTransforms, NoteTheirTier)
{
    const Pair large(CORE_FLOAT_32, 16, 8), small(CORE_FLOAT_32, 8, 8);
    // Transforms in place and returns what the call noted for this thread. A further operation may
    // replace the note, so it is read at once.
    const auto tierOf = [](const Pair &images, std::uint32_t type) {
        PimTransform(images.re, 0, images.re, images.im, type, PIM_FORWARD);
        return pelx::currentThread().LastSimdPath;
    };
    // Large, small and large again: the note has to change in both directions and must not keep
    // the first or the highest value.
    EXPECT_EQ(tierOf(large, PIM_FFT), 0x18);
    EXPECT_EQ(tierOf(small, PIM_FFT), 1000);
    EXPECT_EQ(tierOf(large, PIM_FFT), 0x18);
    // The cosine transform has to replace the 0x18 just noted, although the image is the same.
    EXPECT_EQ(tierOf(large, PIM_DCT), 1000);
}

} // namespace
