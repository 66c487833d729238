// PdigFocus with a simulated lens.
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cmath>

namespace {

using test::Image;

// A camera that looks at a chessboard, the less clearly the further the lens is from its best position.
struct Camera {
    // The digitizer keeps the address of this camera for its callback, so a Camera must stay where
    // it is; that is why it cannot be copied.
    explicit Camera(std::int32_t best, std::uint32_t type = CORE_UNSIGNED_16)
        : best(best), image(type, 32, 24), identifier(CoreDigitizerAlloc(grab, this))
    {
    }
    ~Camera() { CoreDigitizerFree(identifier); }
    Camera(const Camera &) = delete;
    Camera &operator=(const Camera &) = delete;

    static void grab(CoreIdentifier image, void *userData)
    {
        auto &camera = *static_cast<Camera *>(userData);
        ++camera.grabs;
        // The contrast falls by 100 for each step away from the best position. Even at the far end
        // of 0 to 255 it is 30000 - 25500 = 4500, so it stays positive and there is still a slope
        // to follow.
        const int contrast = 30000 - 100 * std::abs(camera.best - camera.lens);
        std::vector<std::uint16_t> pixels;
        for (int y = 0; y < 24; ++y)
            for (int x = 0; x < 32; ++x)
                pixels.push_back(static_cast<std::uint16_t>((x / 8 + y / 8) % 2 * contrast));
        CoreBufPut2d(image, pixels.data());
    }

    static void move(std::int32_t event, std::int32_t position, void *userData)
    {
        auto &camera = *static_cast<Camera *>(userData);
        // Whatever the function does has an error of its own.
        EXPECT_EQ(CoreGetError(nullptr), 0);
        // Makes an error on purpose. The check above it shows on the next call that the error has
        // gone, and focus() shows that it does not reach the caller of PdigFocus.
        PimShift(0, 0, 1);
        EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_IDENTIFIER);
        // This event only reports the result. It does not count as a visit, so visited holds just
        // the positions at which the lens was placed.
        if (event == PIM_FOCUS_FOUND) {
            camera.found = position;
            return;
        }
        camera.lens = position;
        camera.visited.push_back(position);
    }

    std::int32_t focus(std::uint32_t mode, std::int32_t lowest = 0, std::int32_t start = PIM_DEFAULT,
                       std::int32_t highest = 255, std::int32_t step = PIM_DEFAULT)
    {
        std::int32_t result = -1;
        // Only the records of the last search are cleared; lens and found keep their values from
        // one search to the next.
        grabs = 0;
        visited.clear();
        PdigFocus(identifier, image, PIM_DEFAULT, move, this, lowest, start, highest, step, mode, &result);
        EXPECT_EQ(test::errorText(), "");
        return result;
    }

    std::int32_t best, lens = 0, found = -1, grabs = 0;
    std::vector<std::int32_t> visited;
    Image image;
    CoreIdentifier identifier;
};

TEST(Focus, FindsTheSharpestPosition)
{
    for (const std::uint32_t mode : {PIM_DEFAULT, PIM_FOCUS_BISECT, PIM_FOCUS_STEP_BY_STEP | 3,
                                     PIM_FOCUS_COARSE_TO_FINE | PIM_FOCUS_FULL_SIZE | PIM_FOCUS_UNSMOOTHED}) {
        int grabs = 0;
        // Six cameras, from 0 to 255 in steps of 51, so both ends of the range are tried as the
        // best position.
        for (std::int32_t best = 0; best <= 255; best += 51) {
            Camera camera(best);
            EXPECT_EQ(camera.focus(mode), best) << std::hex << mode;
            EXPECT_EQ(camera.found, best);
            grabs += camera.grabs;
        }
        if (mode == PIM_DEFAULT || mode == PIM_FOCUS_BISECT) {
            // On average 22 images are enough for a search, where trying each position would take
            // 256.
            EXPECT_LE(grabs, 6 * 22);
        }
    }
}

TEST(Focus, VisitsEachPositionOnce)
{
    using Positions = std::vector<std::int32_t>;
    Camera camera(4);
    EXPECT_EQ(camera.focus(PIM_FOCUS_EVERY_POSITION, 0, 2, 6), 4);
    // The search goes from the start down to the lowest position first, then from the start up to
    // the highest.
    EXPECT_EQ(camera.visited, (Positions{2, 1, 0, 3, 4, 5, 6}));
    camera.focus(PIM_FOCUS_STEP_BY_STEP, 0, 2, 9);
    EXPECT_EQ(camera.visited, (Positions{2, 1, 0, 3, 4, 5, 6})); // two drops end it
    camera.focus(PIM_FOCUS_STEP_BY_STEP, 3, 3, 4);
    EXPECT_EQ(camera.visited, (Positions{3, 4}));
    camera.focus(PIM_FOCUS_COARSE_TO_FINE, 0, 10, 12, 4);
    // Steps of 4 visit 10, 12, 6, 2 and 0, where the limits replace 14 and -2. Both 6 and 2 lie
    // two away from the best position, and the search goes on around 6, which came first: steps of
    // 2 add 4 and 8, and steps of 1 around 4 add 5 and 3.
    EXPECT_EQ(camera.visited, (Positions{10, 12, 6, 2, 0, 4, 8, 5, 3}));
}

TEST(Focus, KeepsTheStartWhereNothingIsSharp)
{
    Camera camera(0);
    std::int32_t result = -1;
    // Without a digitizer nothing fills the image, so all positions are equally sharp and the
    // start wins over the lowest one.
    PdigFocus(0, camera.image, PIM_DEFAULT, Camera::move, &camera, 5, 7, 9, 1, PIM_FOCUS_EVERY_POSITION, &result);
    EXPECT_EQ(result, 7);
    EXPECT_EQ(camera.grabs, 0);
}

TEST(Focus, TellsHowSharpAnImageIs)
{
    const auto scoreOf = [](CoreIdentifier image, CoreIdentifier part, std::uint32_t mode) {
        std::int32_t score = -1;
        PdigFocus(0, image, part, nullptr, nullptr, 0, 0, 0, 0, PIM_FOCUS_SCORE_ONLY | mode, &score);
        EXPECT_EQ(CoreGetError(nullptr), 0);
        return score;
    };
    // So many pixels that change by so much, as a share of the largest change.
    const auto expected = [](int pixels, int change, int of, double largest) {
        // Each change counts with the power 1.5, and the largest int32 stands for an image in
        // which each pixel has the largest change.
        return static_cast<std::int32_t>(2147483647.0 * (pixels * change * std::sqrt(change)) /
                                         (of * largest * std::sqrt(largest)));
    };
    constexpr std::uint32_t plain = PIM_FOCUS_FULL_SIZE | PIM_FOCUS_UNSMOOTHED;
    const Image bytes(CORE_UNSIGNED_8, 3, 2, {0, 255, 255, 0, 255, 255});
    // In both rows one pixel differs from its right neighbour by 255. Half of that, rounded down,
    // is 127, and two of the six pixels have it.
    EXPECT_EQ(scoreOf(bytes, PIM_DEFAULT, plain), expected(2, 127, 6, 255));
    EXPECT_EQ(scoreOf(bytes, PIM_DEFAULT, PIM_FOCUS_UNSMOOTHED), expected(2, 127, 6, 255)) << "too small to be reduced";
    const Image corner(CORE_UNSIGNED_8, 2, 2, {0, 255, 255, 255});
    EXPECT_EQ(scoreOf(corner, PIM_DEFAULT, plain), expected(1, 127 + 127, 4, 255)) << "each half is rounded down";
    const Image part(bytes, 1, 0, 2, 2);
    EXPECT_EQ(scoreOf(bytes, part, plain), 0);
    const Image negative(CORE_SIGNED_16, 2, 2, {-32768, 32767, -32768, -32768});
    EXPECT_EQ(scoreOf(negative, PIM_DEFAULT, plain), expected(2, 32767, 4, 65535)); // one to the right, one below

    // Reduced: the averages of 4 x 4 pixels, or one of them.
    Image large(CORE_UNSIGNED_8, 8, 4);
    test::Picture picture = large.get();
    for (std::int32_t y = 0; y < 4; ++y)
        for (std::int32_t x = 4; x < 8; ++x)
            picture.at(x, y) = x % 2 == 0 ? 200 : 100;
    large.put(picture);
    // The right half has the average 150, and half of its difference from 0 is 75. A single pixel
    // of 200 or 100 would give 100 or 50 instead.
    EXPECT_EQ(scoreOf(large, PIM_DEFAULT, 0), expected(1, 75, 2, 255));

    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 3, 2, CORE_UNSIGNED_8, CORE_IMAGE);
    CoreBufPut2d(
        colour,
        std::vector<std::uint8_t>{0, 255, 255, 0, 255, 255, 0, 255, 255, 0, 255, 255, 0, 255, 255, 0, 255, 255}.data());
    // All three bands hold the same pixels as the grey image above, so the score has to be the
    // same as well.
    EXPECT_EQ(scoreOf(colour, PIM_DEFAULT, plain), expected(2, 127, 6, 255));
    CoreBufFree(colour);
}

TEST(Focus, SaysWhatIsWrong)
{
    const Image bytes(CORE_UNSIGNED_8, 8, 8), other(CORE_UNSIGNED_8, 8, 8), bits(CORE_ONE_BIT, 8, 8);
    const Image deep(CORE_FLOAT_32, 8, 8);
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 8, 8, CORE_SIGNED_8, CORE_IMAGE);
    const CoreIdentifier pair = CoreBufAllocColor(CORE_HOST_SYSTEM, 2, 8, 8, CORE_UNSIGNED_8, CORE_IMAGE);
    const PimFocusFunction nothing = [](std::int32_t, std::int32_t, void *) {};
    const struct {
        CoreIdentifier image, part;
        PimFocusFunction function;
        std::int32_t lowest, start, highest, step;
        std::uint32_t mode;
        int number, subNumber;
    } cases[] = {
        {bits, PIM_DEFAULT, nothing, 0, 0, 9, 1, PIM_DEFAULT, 44, 7},
        {deep, PIM_DEFAULT, nothing, 0, 0, 9, 1, PIM_DEFAULT, 46, 1},
        {colour, PIM_DEFAULT, nothing, 0, 0, 9, 1, PIM_DEFAULT, 45, 6},
        {pair, PIM_DEFAULT, nothing, 0, 0, 9, 1, PIM_DEFAULT, 37, 4},
        {bytes, other, nothing, 0, 0, 9, 1, PIM_DEFAULT, 36, 3},
        {bytes, bytes, nothing, 0, 0, 9, 1, PIM_FOCUS_BISECT | PIM_FOCUS_STEP_BY_STEP, 46, 6},
        {bytes, bytes, nothing, 0, 0, 9, 1, PIM_FOCUS_STEP_BY_STEP | 10, 46, 6},
        {bytes, bytes, nothing, 0, 0, 9, 1, PIM_FOCUS_EVERY_POSITION | 5, 46, 6},
        {bytes, bytes, nothing, 0, 0, 9, 0, PIM_DEFAULT, 46, 5},
        {bytes, bytes, nothing, -1, 0, 9, 1, PIM_DEFAULT, 46, 5},
        {bytes, bytes, nothing, 3, 2, 9, 1, PIM_DEFAULT, 46, 5},
        {bytes, bytes, nothing, 0, 10, 9, 1, PIM_DEFAULT, 46, 5},
        {bytes, bytes, nothing, 9, 9, 9, 1, PIM_FOCUS_BISECT, 46, 5},
        {bytes, bytes, nullptr, 0, 0, 9, 1, PIM_DEFAULT, 14, 2},
    };
    CoreControl(CORE_CHECK_ARGUMENTS, 0); // these rules always hold
    for (const auto &wrong : cases) {
        // The 77 has to survive, since a refused call must not write a result.
        std::int32_t result = 77;
        PdigFocus(0, wrong.image, wrong.part, wrong.function, nullptr, wrong.lowest, wrong.start, wrong.highest,
                  wrong.step, wrong.mode, &result);
        // Names the failing case by its index in the list.
        SCOPED_TRACE(&wrong - cases);
        test::expectError(wrong.number, wrong.subNumber);
        EXPECT_EQ(result, 77);
    }
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    CoreBufFree(colour);
    CoreBufFree(pair);
}

} // namespace
