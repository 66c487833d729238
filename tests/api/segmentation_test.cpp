// What the four operations of segmentation have in common, the rules of PimWatershed, and what they are for.
#include "core/system.h"
#include "core/test_controls.h"
#include "layers/record_server.h"
#include "support/error.h"
#include "support/image.h"
#include "support/result.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

using test::expectError;
using test::Image;
using test::Picture;
using test::Value;

Picture noise(std::int32_t width, std::int32_t height)
{
    // Seeded anew in each call, so equal sizes give equal pictures; RunsOnAnotherSystem relies on
    // it.
    std::mt19937 random(1);
    Picture picture{width, height, {}};
    for (std::int32_t pixel = 0; pixel < width * height; ++pixel)
        picture.pixels.push_back(random() % 4 * 50);
    return picture;
}

TEST(Segmentation, SeparatesPartsThatTouch)
{
    const Image parts(CORE_UNSIGNED_8, 60, 40), labels(CORE_UNSIGNED_8, 60, 40);
    Picture picture = parts.get();
    // Discs of radius 12 with centres 19 apart overlap, so they are one connected part.
    const auto isOn = [](int x, int y, int centre) { return std::hypot(x - centre, y - 20) < 12; };
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 60; ++x)
            picture.at(x, y) = isOn(x, y, 20) || isOn(x, y, 39);
    parts.put(picture);

    // The distance to the background has a hill in each disc. The watershed then works in place,
    // takes the maxima as basins and cuts where the hills meet.
    PimDistance(parts, labels, PIM_DEFAULT);
    PimWatershed(labels, 0, labels, 2, PIM_WATERSHED_LABELS | PIM_WATERSHED_MAXIMA | PIM_WATERSHED_SKIP_LAST);
    expectError(0, 0);
    const Picture result = labels.get();
    EXPECT_EQ(*std::ranges::max_element(result.pixels), 2);
    EXPECT_NE(result.at(20, 20), result.at(39, 20));
    // At 10 and 9 pixels from the centres, near the outer edges, the label is still that of the
    // disc.
    EXPECT_EQ(result.at(10, 20), result.at(20, 20));
    EXPECT_EQ(result.at(48, 20), result.at(39, 20));
    EXPECT_EQ(result.at(0, 0), 0) << "the background";
}

// An 8-bit destination has fewer labels than an ordinary image has basins.
TEST(Watershed, DrawsLinesBetweenAllBasins)
{
    const Image source(CORE_UNSIGNED_8, 200, 200), labels(CORE_UNSIGNED_16, 200, 200), lines(CORE_UNSIGNED_8, 200, 200);
    const Image fewer(CORE_UNSIGNED_8, 200, 200);
    source.put(noise(200, 200));
    PimWatershed(source, 0, labels, PIM_DEFAULT, PIM_WATERSHED_LABELS);
    PimWatershed(source, 0, fewer, PIM_DEFAULT, PIM_WATERSHED_LABELS);
    PimWatershed(source, 0, lines, PIM_DEFAULT, PIM_DEFAULT);
    expectError(0, 0);
    const Picture basins = labels.get(), repeated = fewer.get(), drawn = lines.get();
    // More than 255, so the 8-bit labels must have started again.
    EXPECT_GT(*std::ranges::max_element(basins.pixels), 1000);
    for (std::int32_t y = 0; y < 200; ++y)
        for (std::int32_t x = 0; x < 199; ++x) {
            // After 255 comes 1 again: 256 gives fmod(255, 255) + 1 = 1. A 0 would stay 0, as fmod
            // keeps the sign of -1.
            ASSERT_EQ(repeated.at(x, y), std::fmod(basins.at(x, y) - 1, 255) + 1);
            // Between different basins at least one of two neighbours belongs to a line, drawn as
            // 0.
            if (basins.at(x, y) != basins.at(x + 1, y)) {
                ASSERT_TRUE(drawn.at(x, y) == 0 || drawn.at(x + 1, y) == 0) << x << ", " << y;
            }
        }
}

TEST(Watershed, LeavesTheBasinsInAnImageThatIsFilledToo)
{
    const Image source(CORE_UNSIGNED_8, 30, 20), marker(CORE_UNSIGNED_8, 30, 20), labels(CORE_UNSIGNED_8, 30, 20);
    source.put(noise(30, 20));
    CoreBufClear(marker, 1);
    // The temporary image is a view, so this writes one pixel of marker; the next clears 2 x 2.
    CoreBufClear(Image(marker, 3, 3, 1, 1), 0);
    CoreBufClear(Image(marker, 20, 9, 2, 2), 0);
    // Has to come first, since the next call overwrites source.
    PimWatershed(source, marker, labels, 0, PIM_WATERSHED_LABELS);
    // Labels and filled picture both go to source, and the labels must win.
    PimWatershed(source, marker, source, 0, PIM_WATERSHED_LABELS | PIM_WATERSHED_FILL_SOURCE);
    expectError(0, 0);
    EXPECT_EQ(source.pixels(), labels.pixels());
}

TEST(Watershed, ByImmersionRunsOutOfLabels)
{
    const Image source(CORE_UNSIGNED_8, 513, 512), labels(CORE_UNSIGNED_16, 513, 512);
    Picture picture = source.get();
    // Each pixel with even x and y is 0 among higher neighbours, a minimum of its own. That makes
    // 257 * 256 = 65792 basins for 65535 labels.
    for (std::int32_t y = 0; y < 512; ++y)
        for (std::int32_t x = 0; x < 513; ++x)
            picture.at(x, y) = x % 2 + y % 2;
    source.put(picture);
    // The 7 must survive: a failed run leaves no half-labelled image.
    CoreBufClear(labels, 7);
    PimWatershed(source, 0, labels, 1, PIM_WATERSHED_BY_IMMERSION);
    expectError(34, 9);
    EXPECT_EQ(labels.get().at(0, 0), 7);
}

TEST(Watershed, Rules)
{
    const Image bits(CORE_ONE_BIT, 4, 4), bytes(CORE_UNSIGNED_8, 4, 4), words(CORE_SIGNED_16, 4, 4),
        deep(CORE_SIGNED_32, 4, 4), floats(CORE_FLOAT_32, 4, 4);
    struct Case {
        CoreIdentifier source, marker, destination;
        std::int32_t variation;
        std::uint32_t control;
        int number, subNumber;
    };
    const auto run = [](const Case &request) {
        SCOPED_TRACE(request.control);
        PimWatershed(request.source, request.marker, request.destination, request.variation, request.control);
        expectError(request.number, request.subNumber);
    };
    // One-bit images give 44, 7, the other wrong depths 46, 1. The second case has both and gives
    // 46, 1, so the source is judged first.
    const Case depths[] = {{bits, 0, deep, 1, PIM_DEFAULT, 44, 7},      {deep, bits, bits, 1, PIM_DEFAULT, 46, 1},
                           {bytes, 0, bits, 1, PIM_DEFAULT, 44, 7},     {words, 0, floats, 1, PIM_DEFAULT, 46, 1},
                           {bytes, bits, words, 1, PIM_DEFAULT, 44, 7}, {bytes, floats, words, 1, PIM_DEFAULT, 46, 1}};
    // The operation itself refuses wrong depths with the same errors as the argument check. The
    // second setting also leaves the check on for later tests.
    CoreControl(CORE_CHECK_ARGUMENTS, 0);
    std::ranges::for_each(depths, run);
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    std::ranges::for_each(depths, run);
    // The source sets the limit of the variation, 254 for 8 bits and 65534 for 16. Without a
    // marker, neither a variation of 0 nor PIM_WATERSHED_MARKER_LABELS is allowed.
    const Case others[] = {
        {bytes, 0, bytes, 254, PIM_DEFAULT, 0, 0},
        {bytes, 0, bytes, 255, PIM_DEFAULT, 46, 2},
        {words, 0, bytes, 65534, PIM_DEFAULT, 0, 0},
        {words, 0, bytes, -1, PIM_DEFAULT, 46, 2},
        {bytes, 0, bytes, 1, 0, 41, 5},
        {bytes, 0, bytes, 1, 0x40, 41, 5},
        {bytes, 0, bytes, 1, PIM_WATERSHED_LINES | PIM_WATERSHED_LABELS, 0, 0},
        {bytes, 0, bytes, 1, PIM_WATERSHED_MINIMA | PIM_WATERSHED_MAXIMA, 46, 3},
        {bytes, 0, bytes, 1, PIM_DEFAULT | PIM_WATERSHED_LINES, 46, 3},
        {bytes, 0, bytes, 1, PIM_WATERSHED_BY_IMMERSION | PIM_WATERSHED_FLOOD_8, 46, 3},
        {bytes, bytes, bytes, 1, PIM_WATERSHED_BY_IMMERSION | PIM_WATERSHED_FILL_SOURCE, 46, 3},
        {bytes, bytes, bytes, 0, PIM_WATERSHED_MARKER_LABELS, 0, 0},
        {bytes, 0, bytes, 1, PIM_WATERSHED_MARKER_LABELS, 46, 4},
        {bytes, 0, bytes, 0, PIM_DEFAULT, 46, 4},
    };
    std::ranges::for_each(others, run);
}

// All four operations, as run(source, destination), and the error when there isn't enough memory.
struct Work {
    std::function<void(CoreIdentifier, CoreIdentifier)> run;
    int number, subNumber;
};
class EverySegmentation : public testing::Test {
protected:
    const test::Context settings{PIM_THRESHOLD_CONTEXT};
    // Watershed and zones of influence come with two controls each and report 12, 1 without
    // memory; the others report 8, 3. The second entry reads settings through this, so it is bound
    // to its fixture.
    const Work all[6] = {
        {[](auto from, auto to) { PimDistance(from, to, PIM_CHESSBOARD); }, 8, 3},
        {[this](auto from, auto to) { PimThreshold(settings, from, to, 0, PIM_DEFAULT); }, 8, 3},
        {[](auto from, auto to) { PimWatershed(from, from, to, 1, PIM_WATERSHED_STRAIGHT | PIM_WATERSHED_LABELS); }, 12,
         1},
        {[](auto from, auto to) { PimWatershed(from, 0, to, 1, PIM_WATERSHED_BY_IMMERSION); }, 12, 1},
        {[](auto from, auto to) { PimZoneOfInfluence(from, to, PIM_CHESSBOARD); }, 12, 1},
        {[](auto from, auto to) { PimZoneOfInfluence(from, to, PIM_CHAMFER); }, 12, 1},
    };
};

TEST_F(EverySegmentation, LeavesTheDestinationWithoutMemory)
{
    const Image source(CORE_UNSIGNED_8, 20, 20), destination(CORE_UNSIGNED_8, 20, 20);
    source.put(noise(20, 20));
    for (const Work &work : all) {
        int failures = 0;
        // Each round lets one more allocation through before the one that fails, so the
        // allocations of the operation fail in turn. It ends with the first run that doesn't reach
        // the failing one; the error of 1 only starts the loop.
        for (CoreError error{1, 0, {}}; error.number != 0; ++failures) {
            CoreBufClear(destination, 7);
            pelx::test::failAllocations(failures, 1);
            work.run(source, destination);
            CoreGetError(&error);
            // Off before the checks, so only the operation can meet the failure.
            pelx::test::failAllocations(0, 0);
            if (error.number != 0) {
                EXPECT_EQ(error.number, work.number) << error.text;
                EXPECT_EQ(error.subNumber, work.subNumber) << error.text;
                EXPECT_EQ(std::ranges::count(destination.pixels(), 7), 400) << error.text;
            }
        }
    }
}

TEST_F(EverySegmentation, RunsOnAnotherSystem)
{
    // Work for this system arrives as records, and ServeKernelRecord carries them out.
    const pelx::SystemObject &system = pelx::addSystem(1001, pelx::pim::ServeKernelRecord);
    const test::OnSystem place{system.identifier};
    const Image here(CORE_UNSIGNED_8, 30, 20), there(place, CORE_UNSIGNED_8, 30, 20);
    const Image resultHere(CORE_UNSIGNED_16, 30, 20), resultThere(place, CORE_UNSIGNED_16, 30, 20);
    here.put(noise(30, 20));
    there.put(noise(30, 20));
    for (const Work &work : all) {
        work.run(here, resultHere);
        work.run(there, resultThere);
        expectError(0, 0);
        EXPECT_EQ(resultThere.pixels(), resultHere.pixels()) << &work - all;
        // Source on one system, destination on the other.
        work.run(here, resultThere);
        EXPECT_EQ(resultThere.pixels(), resultHere.pixels()) << &work - all;
    }
    // The order matters: the marker there is still unfilled here, with the same pixels as the
    // source. The second call then fills there in the same way.
    PimWatershed(here, there, resultHere, 1, PIM_WATERSHED_FILL_SOURCE);
    PimWatershed(there, there, resultHere, 1, PIM_WATERSHED_FILL_SOURCE);
    expectError(0, 0);
    EXPECT_EQ(there.pixels(), here.pixels());
}

} // namespace
