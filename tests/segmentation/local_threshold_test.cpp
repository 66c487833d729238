// PimThreshold against windows that grow around each pixel alone.
#include "support/error.h"
#include "support/image.h"
#include "support/result.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using test::Image;
using test::Picture;
using test::Value;

struct Settings : test::Context {
    Settings() : Context(PIM_THRESHOLD_CONTEXT) {}
};

// These must equal the defaults of a new threshold context, since half of the random runs below
// compare the two without setting anything.
struct Method {
    int contrast = 20, startSize = 1, maxSize = 7, percent = 33;
};

// The threshold of each pixel. Seeds spread as labels of a watershed, which are 1 to 254.
Picture surface(const Picture &source, const Method &method)
{
    const Image dark(CORE_UNSIGNED_8, source.width, source.height),
        bright(CORE_UNSIGNED_8, source.width, source.height);
    Picture darkSeeds = dark.get(), brightSeeds = bright.get();
    // Each pixel tries windows of 2 * size + 1 pixels a side, beginning one above the start size:
    // 5 x 5 for a start size of 1. The limit by the largest size matters if both are equal: with 3
    // and 3, one window of 7 x 7 is still tried.
    for (int y = 0; y < source.height; ++y)
        for (int x = 0; x < source.width; ++x)
            for (int size = std::min(method.startSize + 1, method.maxSize); size <= method.maxSize; ++size) {
                // A window that leaves the image ends the search, as larger ones would too. Pixels
                // near the edge therefore get no seed and depend on the spreading below.
                if (x < size || y < size || x + size >= source.width || y + size >= source.height)
                    break;
                Value low = 255, high = 0;
                for (int v = y - size; v <= y + size; ++v)
                    for (int u = x - size; u <= x + size; ++u) {
                        low = std::min(low, source.at(u, v));
                        high = std::max(high, source.at(u, v));
                    }
                if (high - low < method.contrast)
                    continue;
                // A percent of 100 would reach halfway from each end. With 33, low 60 and high 255
                // the distance is 195 * 0.165 = 32.175, so pixels below 92 are dark and those
                // above 223 are bright.
                const double distance = static_cast<double>(high - low) * (method.percent * 0.005);
                if (source.at(x, y) < std::floor(static_cast<double>(low) + distance))
                    darkSeeds.at(x, y) = std::max<Value>(low, 1);
                else if (source.at(x, y) > std::ceil(static_cast<double>(high) - distance))
                    brightSeeds.at(x, y) = std::min<Value>(high, 254);
                // The first window with enough contrast decides, even if the pixel lies between
                // the two bounds and gets no seed.
                break;
            }
    dark.put(darkSeeds);
    bright.put(brightSeeds);
    // Source, marker and destination are one image, so the seeds are replaced by the labels that
    // spread from them.
    for (const Image *const seeds : {&dark, &bright})
        PimWatershed(*seeds, *seeds, *seeds, 1, PIM_WATERSHED_LABELS | PIM_WATERSHED_MARKER_LABELS);
    const std::vector<Value> brightPixels = bright.pixels();
    Picture result = dark.get();
    // Halfway between the two surfaces: 60 and 254 give 157.
    for (std::size_t pixel = 0; pixel < result.pixels.size(); ++pixel)
        result.pixels[pixel] = std::floor((result.pixels[pixel] + brightPixels[pixel]) / 2);
    return result;
}

void expectThresholds(const Image &source, const Settings &settings, const Method &method)
{
    const Picture pixels = source.get(), thresholds = surface(pixels, method);
    // One surface serves all types and steps, as neither changes the thresholds. Step 1 writes the
    // threshold, 2 the source minus the threshold, and 3 all ones where that difference isn't
    // negative.
    for (const std::uint32_t type : test::AllTypes)
        for (const int steps : {1, 2, 3}) {
            PimControl(settings, PIM_THRESHOLD_STEPS, steps);
            const Image destination(type, source.width, source.height);
            PimThreshold(settings, source, destination, 0, PIM_DEFAULT);
            ASSERT_EQ(test::errorText(), "");
            std::vector<Value> expected;
            for (std::size_t pixel = 0; pixel < thresholds.pixels.size(); ++pixel) {
                const Value threshold = thresholds.pixels[pixel], difference = pixels.pixels[pixel] - threshold;
                const Value allOnes = type == CORE_FLOAT_32 ? 1 : test::wrapTo(type, -1);
                expected.push_back(steps == 1        ? test::clampTo(type, threshold)
                                   : steps == 2      ? test::clampTo(type, difference)
                                   : difference >= 0 ? allOnes
                                                     : 0);
            }
            ASSERT_EQ(destination.pixels(), expected) << test::nameOf(type) << ", steps " << steps;
        }
}

TEST(LocalThreshold, FollowsTheLight)
{
    std::mt19937 random(1);
    // A failed ASSERT in expectThresholds leaves just that function, so the loop has to ask for
    // it.
    for (int run = 0; run < 24 && !HasFatalFailure(); ++run) {
        const std::int32_t width = 1 + random() % 40, height = 1 + random() % 40;
        // The source is a part of a larger image, so its rows don't follow each other without
        // gaps.
        const Image parent(CORE_UNSIGNED_8, width + 3, height + 1), source(parent, 2, 1, width, height);
        Picture picture = source.get();
        for (std::int32_t y = 0; y < height; ++y)
            for (std::int32_t x = 0; x < width; ++x) {
                // A slope, a checkerboard with cells of 5 x 6 pixels and some noise. The sum stays
                // below 78 + 100 + 15, so it fits in 8 bits; the stretched variant has to be
                // clamped.
                const Value light = 2 * x + (x / 5 + y / 6) % 2 * (run % 3 * 40 + 20) + random() % (1 + run % 15);
                // Every other picture has too much contrast.
                picture.at(x, y) = run / 2 % 2 == 0 ? light : std::clamp<Value>(4 * light - 200, 0, 255);
            }
        source.put(picture);

        const Settings settings;
        Method method;
        // Settings change with each run and the kind of picture after two, so both kinds meet
        // default and random settings.
        if (run % 2 != 0) {
            method.contrast = random() % 120;
            method.startSize = 1 + random() % 3;
            method.maxSize = method.startSize + random() % 6;
            method.percent = random() % 101;
            PimControl(settings, PIM_THRESHOLD_MIN_CONTRAST, method.contrast);
            PimControl(settings, PIM_THRESHOLD_START_SIZE, method.startSize);
            PimControl(settings, PIM_THRESHOLD_MAX_SIZE, method.maxSize);
            PimControl(settings, PIM_THRESHOLD_PERCENT, method.percent);
        }
        expectThresholds(source, settings, method);
    }
}

TEST(LocalThreshold, FindsInkOnOverexposedPaper)
{
    const Image page(CORE_UNSIGNED_8, 48, 48), result(CORE_UNSIGNED_8, 48, 48);
    CoreBufClear(page, 255);
    // The bars are 10 apart, so the paper between them needs growing windows: at x 16, a window
    // reaches ink only at size 4, from 12 to 20.
    for (const std::int32_t x : {10, 20, 30})
        CoreBufClear(Image(page, x, 9, 3, 30), 60);
    const Image expected(CORE_UNSIGNED_8, 48, 48);
    PimBinarize(page, expected, PIM_GREATER, 60, 0);
    for (const int startSize : {1, 9}) { // 9 is beyond the largest size, which counts then
        const Settings settings;
        PimControl(settings, PIM_THRESHOLD_START_SIZE, startSize);
        PimThreshold(settings, page, result, 0, PIM_DEFAULT);
        EXPECT_EQ(result.pixels(), expected.pixels()) << startSize;
    }
}

TEST(LocalThreshold, TakesAnySettings)
{
    const Settings settings;
    const Image image(CORE_UNSIGNED_8, 9, 9);
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    // The ends of the signed 32-bit range and a plain negative. Values stay in the one context
    // while the next setting changes, so extremes also meet each other. No more than the absence
    // of an error is asked for.
    for (const double value : {-2147483648.0, -1.0, 2147483647.0})
        for (const std::uint32_t setting : {PIM_THRESHOLD_MIN_CONTRAST, PIM_THRESHOLD_START_SIZE,
                                            PIM_THRESHOLD_MAX_SIZE, PIM_THRESHOLD_PERCENT, PIM_THRESHOLD_STEPS}) {
            PimControl(settings, setting, value);
            PimThreshold(settings, image, image, 0, PIM_DEFAULT);
            EXPECT_EQ(CoreGetError(nullptr), 0);
        }
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

TEST(LocalThreshold, RefusesWhatItCantDo)
{
    const Settings settings, secondMode;
    PimControl(secondMode, PIM_THRESHOLD_MODE, 2);
    const Image bytes(CORE_UNSIGNED_8, 4, 4), words(CORE_UNSIGNED_16, 4, 4);
    using test::expectError;
    // The round with checks comes last, so they are on for the two calls after the loop.
    for (const bool checking : {false, true}) {
        CoreControl(CORE_CHECK_ARGUMENTS, checking);
        PimThreshold(settings, words, bytes, 0, PIM_DEFAULT);
        expectError(45, 6);
        PimThreshold(secondMode, bytes, bytes, 0, PIM_DEFAULT);
        expectError(6, 1);
    }
    PimThreshold(settings, bytes, bytes, 1, PIM_DEFAULT);
    expectError(6, 1);
    PimThreshold(settings, bytes, bytes, 0, 0);
    expectError(86, 9);
}

} // namespace
