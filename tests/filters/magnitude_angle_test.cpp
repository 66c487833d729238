// PimTransform with PIM_MAGNITUDE_AND_ANGLE: lengths and angles of vectors against a plain formula.
#include "support/error.h"
#include "support/image.h"

#include "core/test_controls.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Runs PimTransform on pairs of images that hold the x and y components of vectors and compares
// the results with hypot and atan2. Vectors supplies the random components, angleOf the exact
// angle and between the distance of two angles on the circle. The other tests cover images of
// three bands, results that overlap their sources, and calls that fail.
constexpr std::int32_t Width = 41, Height = 37;

bool isSigned(std::uint32_t type) { return (type & 0x80000000) != 0; }

// Vectors up to `length` long, in all directions that the type can hold.
struct Vectors {
    // Both start without pixels; the constructor appends one component to each for every position.
    Picture x{Width, Height, {}}, y = x;

    Vectors(std::uint32_t type, Value length)
    {
        // The fixed seed gives the same vectors in every run, so a failure can be repeated.
        std::mt19937 random(5);
        const auto component = [&] {
            // Goes from 0 to `length` in 20000 parts, both ends included. Clamping 1e40 gives the
            // largest value of the type, which no component may exceed. As each component can
            // reach `length`, the vector itself can be up to 1.41 times as long.
            const Value part = std::fmin(length * (random() % 20001) / 20000, test::clampTo(type, 1e40L));
            const Value signedPart = isSigned(type) && random() % 2 != 0 ? -part : part;
            return test::wrapTo(type, signedPart);
        };
        for (std::int32_t k = 0; k < Width * Height; ++k) {
            x.pixels.push_back(component());
            y.pixels.push_back(component());
        }
    }
};

// Units of 1/256 turn between two angles.
Value between(Value a, Value b) { return std::fabs(std::remainder(a - b, Value{256})); }
// Turns radians into 1/256 turn, with y pointing down. (0, 1) gives -64, which `between` takes as
// equal to 192.
Value angleOf(Value x, Value y) { return std::atan2(-y, x) * 128 / std::acos(Value{-1}); }

TEST(VectorTransform, GivesLengthsAndAnglesInAllTypes)
{
    const struct {
        std::uint32_t source, magnitude, angle;
        Value length;
    } cases[] = {
        {CORE_UNSIGNED_8, CORE_UNSIGNED_16, CORE_UNSIGNED_8, 255},
        {CORE_SIGNED_8, CORE_SIGNED_32, CORE_SIGNED_16, 127},
        {CORE_SIGNED_16, CORE_UNSIGNED_16, CORE_UNSIGNED_8, 32767},
        {CORE_SIGNED_16, CORE_UNSIGNED_16, CORE_UNSIGNED_8, 30}, // small vectors in deep images
        {CORE_UNSIGNED_16, CORE_SIGNED_32, CORE_SIGNED_8, 65535},
        {CORE_UNSIGNED_16, CORE_SIGNED_16, CORE_UNSIGNED_8, 65535}, // clamped
        {CORE_SIGNED_32, CORE_UNSIGNED_32, CORE_UNSIGNED_32, 2147483647},
        {CORE_UNSIGNED_32, CORE_UNSIGNED_16, CORE_UNSIGNED_8, 3000000},
        {CORE_FLOAT_32, CORE_FLOAT_32, CORE_FLOAT_32, 1e10L},
    };
    for (const auto &[source, magnitude, angle, length] : cases) {
        SCOPED_TRACE(testing::Message() << test::nameOf(magnitude) << " and " << test::nameOf(angle) << " <- "
                                        << test::nameOf(source) << ", up to " << length);
        const Vectors vectors(source, length);
        const Image x(source, Width, Height), y(source, Width, Height);
        x.put(vectors.x);
        y.put(vectors.y);
        const Image magnitudes(magnitude, Width, Height), angles(angle, Width, Height);
        PimTransform(x, y, magnitudes, angles, PIM_MAGNITUDE_AND_ANGLE, PIM_DEFAULT);
        ASSERT_EQ(test::errorText(), "");

        // Integers are seen in steps, of which 1024 cover them.
        const bool real = test::isFloat(source);
        // 1024 steps from -length to length make each one length / 512 wide, but never less than
        // 1: about 64 for 32767, and 1 for 30. Floats have no steps and get a relative tolerance
        // instead.
        const Value step = real ? 0 : std::fmax(1, length / 512);
        const Picture lengths = magnitudes.get(), turns = angles.get();
        for (std::size_t k = 0; k < vectors.x.pixels.size(); ++k) {
            const Value dx = vectors.x.pixels[k], dy = vectors.y.pixels[k], exact = std::hypot(dx, dy);
            // The exact length is clamped as well, since it may exceed what the result's type
            // holds.
            ASSERT_NEAR(lengths.pixels[k], test::clampTo(magnitude, exact), real ? exact * 1e-6L : 2 * step)
                << dx << ", " << dy;
            // In short vectors one step turns the direction too far to compare. At 30 steps it is
            // 1/30 radian, or about 1.4 units, which is within the 3 allowed.
            if (exact > 30 * step) {
                ASSERT_LE(between(turns.pixels[k], angleOf(dx, dy)), real ? 1e-4L : 3) << dx << ", " << dy;
            }
        }
    }
}

TEST(VectorTransform, TakesAnyImagesOfOneAndThreeBands)
{
    const auto colour = [](std::uint32_t type, std::int32_t bands) {
        return CoreBufAllocColor(CORE_HOST_SYSTEM, bands, 4, 2, type, CORE_IMAGE);
    };
    const CoreIdentifier x = colour(CORE_SIGNED_16, 3), y = colour(CORE_SIGNED_16, 3);
    std::int16_t right[24], down[24];
    for (int k = 0; k < 24; ++k) {
        // A band has 4 * 2 = 8 pixels, so k / 8 is the band, and the three bands hold 0, 2048 and
        // 4096.
        right[k] = static_cast<std::int16_t>(2048 * (k / 8));
        down[k] = 0;
    }
    CoreBufPut2d(x, right);
    CoreBufPut2d(y, down);

    // Band by band; the results are the sources.
    PimTransform(y, x, x, y, PIM_MAGNITUDE_AND_ANGLE, PIM_FORWARD);
    std::int16_t lengths[24], angles[24];
    CoreBufGet2d(x, lengths);
    CoreBufGet2d(y, angles);
    for (int k = 0; k < 24; ++k) {
        EXPECT_NEAR(lengths[k], 2048 * (k / 8), 1);
        // The zero image is passed as x and the other as y, so vectors point straight down, at
        // three quarters of a turn. The first band has no length and gets angle 0.
        EXPECT_EQ(angles[k], k / 8 == 0 ? 0 : 192);
    }

    // Together: the length is that of all three, (0, 2048, 4096).
    CoreBufPut2d(x, right);
    // Both images were overwritten by the results above and need their components again.
    CoreBufPut2d(y, down);
    const CoreIdentifier one = colour(CORE_UNSIGNED_16, 1), turns = colour(CORE_UNSIGNED_8, 1);
    PimTransform(y, x, one, turns, PIM_MAGNITUDE_AND_ANGLE, PIM_FORWARD);
    std::uint16_t length[8];
    std::uint8_t turn[8];
    CoreBufGet2d(one, length);
    CoreBufGet2d(turns, turn);
    for (int k = 0; k < 8; ++k) {
        EXPECT_NEAR(length[k], std::hypot(2048, 4096), 1);
        // Together the bands have an orientation within half a turn, so 192 becomes 192 - 128 =
        // 64.
        EXPECT_EQ(turn[k], 64);
    }
    for (const CoreIdentifier image : {x, y, one, turns})
        CoreBufFree(image);
}

TEST(VectorTransform, ReadsSourcesBeforeItsResultsSpoilThem)
{
    // Results in views that lie beside the sources, in images of more rows than are brought over at once.
    constexpr std::int32_t width = 500, height = 200;
    const Vectors vectors(CORE_SIGNED_16, 900);
    const Image a(CORE_SIGNED_16, width, height), b(CORE_SIGNED_16, width, height);
    Picture x{width, height, {}}, y = x;
    for (std::size_t k = 0; k < width * height; ++k) {
        // The 1517 vectors repeat along rows of 500 pixels, so neighbouring rows differ and a
        // source row read too late would show.
        x.pixels.push_back(vectors.x.pixels[k % vectors.x.pixels.size()]);
        y.pixels.push_back(vectors.y.pixels[k % vectors.y.pixels.size()]);
    }
    // Fills the sources anew each time, as a run without images of its own writes its results over
    // them.
    const auto run = [&](std::int32_t offset, const Image *magnitudes, const Image *angles) {
        a.put(x);
        b.put(y);
        const Image dx(a, 0, 0, width, height - 4), dy(b, 0, 0, width, height - 4);
        // The views have 196 of the 200 rows, so they may start up to 4 rows lower. With offset 3,
        // result row 0 lies on source row 3, which must have been read before it is written.
        const Image first(magnitudes != nullptr ? *magnitudes : a, 0, offset, width, height - 4);
        const Image second(angles != nullptr ? *angles : b, 0, offset, width, height - 4);
        PimTransform(dx, dy, first, second, PIM_MAGNITUDE_AND_ANGLE, PIM_DEFAULT);
        return std::pair(first.pixels(), second.pixels());
    };
    const Image magnitudes(CORE_SIGNED_16, width, height), angles(CORE_SIGNED_16, width, height);
    // Separate result images cannot disturb the sources, so this run gives the values that the
    // overlapping ones must match.
    const auto expected = run(0, &magnitudes, &angles);
    for (const std::int32_t offset : {0, 3})
        EXPECT_TRUE(run(offset, nullptr, nullptr) == expected) << offset;
}

TEST(VectorTransform, SaysWhatIsWrongAndLeavesTheImages)
{
    const Image bytes(CORE_UNSIGNED_8, 20, 5), words(CORE_UNSIGNED_16, 20, 5), bits(CORE_ONE_BIT, 20, 5),
        floats(CORE_FLOAT_32, 20, 5);
    // Each row has the error number and sub-number that its call must report. The last one is
    // valid and expects 0 for both, so the errors before it must not linger.
    const struct {
        CoreIdentifier x, y, magnitude, angle;
        std::uint32_t control;
        std::int32_t number, subNumber;
    } cases[] = {{bytes, bytes, words, bytes, 0, 45, 7},
                 {bytes, 0, words, bytes, 1, 6, 1},
                 {bytes, bytes, 0, bytes, 1, 6, 1},
                 {bits, bits, words, bytes, 1, 45, 4},
                 {bytes, words, words, bytes, 1, 48, 1},
                 {floats, floats, floats, bytes, 1, 94, 1},
                 {bytes, bytes, bytes, bytes, 1, 47, 6},
                 {words, words, words, bits, 1, 47, 6},
                 {bytes, bytes, words, bytes, 1 | 0x80, 46, 3},
                 {bytes, bytes, words, bytes, PIM_INVERSE, 46, 3},
                 {bytes, bytes, words, bytes, PIM_DEFAULT, 0, 0}};
    for (const auto &[x, y, magnitude, angle, control, number, subNumber] : cases) {
        PimTransform(x, y, magnitude, angle, PIM_MAGNITUDE_AND_ANGLE, control);
        test::expectError(number, subNumber);
    }

    // The same image is both sources and the magnitude. A result written before the failure would
    // show, because the length of (7, 7) is about 9.9 and not 7.
    words.put({20, 5, std::vector<Value>(100, 7)});
    // Lets the first, second, third and fourth allocation fail in turn; each failure must be
    // reported and leave the pixels as they were.
    for (int first = 0; first < 4; ++first) {
        pelx::test::failAllocations(first, 1);
        PimTransform(words, words, words, bytes, PIM_MAGNITUDE_AND_ANGLE, PIM_DEFAULT);
        EXPECT_EQ(CoreGetError(nullptr), 8);
        EXPECT_EQ(words.pixels(), std::vector<Value>(100, 7));
    }
    // No failures from here on, so that nothing is left over for later tests.
    pelx::test::failAllocations(0, 0);
}

} // namespace
