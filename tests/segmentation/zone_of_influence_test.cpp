// PimZoneOfInfluence against rings that grow one after the other.
#include "support/error.h"
#include "support/operation_check.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Labels the groups, then lets each pixel without a label take that of the last neighbour that has one.
Picture zones(const Picture &source)
{
    // The order decides ties, as the last labelled neighbour wins: the pixel to the right, (1, 0),
    // beats all others, and (-1, 1) loses to all others.
    constexpr std::pair<int, int> neighbours[] = {{-1, 1}, {1, -1}, {-1, -1}, {1, 1}, {0, -1}, {0, 1}, {-1, 0}, {1, 0}};
    Picture labels{source.width, source.height, std::vector<Value>(source.pixels.size())};
    int groups = 0;
    const auto visitNeighbours = [&](std::int32_t x, std::int32_t y, auto visit) {
        for (const auto &[dx, dy] : neighbours)
            if (x + dx >= 0 && x + dx < source.width && y + dy >= 0 && y + dy < source.height)
                visit(x + dx, y + dy);
    };
    // Spreads one number over a group, diagonal neighbours included. A pixel that is 0 or has its
    // label ends the recursion; without the second condition two touching pixels would call each
    // other forever.
    const std::function<void(std::int32_t, std::int32_t)> label = [&](std::int32_t x, std::int32_t y) {
        if (source.at(x, y) == 0 || labels.at(x, y) != 0)
            return;
        labels.at(x, y) = groups;
        visitNeighbours(x, y, label);
    };
    const auto forEachPixel = [&](auto visit) {
        for (std::int32_t y = 0; y < source.height; ++y)
            for (std::int32_t x = 0; x < source.width; ++x)
                visit(x, y);
    };
    forEachPixel([&](std::int32_t x, std::int32_t y) {
        // Counts before label() runs, since that writes the current count. So the groups get 1, 2,
        // 3 and so on in the order in which a scan by rows meets their first pixels.
        groups += source.at(x, y) != 0 && labels.at(x, y) == 0;
        label(x, y);
    });
    // Each pass widens the zones by one ring. Without a group there is nothing to spread, and the
    // loop would never end.
    while (groups > 0 && std::ranges::count(labels.pixels, 0) > 0) {
        // Reading from a copy keeps the ring one pixel wide; labels written in this pass would
        // otherwise run on to the right and downwards within it.
        const Picture before = labels;
        forEachPixel([&](std::int32_t x, std::int32_t y) {
            if (before.at(x, y) == 0)
                visitNeighbours(x, y, [&](std::int32_t nextX, std::int32_t nextY) {
                    if (before.at(nextX, nextY) != 0)
                        labels.at(x, y) = before.at(nextX, nextY);
                });
        });
    }
    // An image without objects is a single zone.
    if (groups == 0)
        std::ranges::fill(labels.pixels, 1);
    return labels;
}

TEST(ZoneOfInfluence, OfAllPixelTypes)
{
    for (const std::uint32_t from : test::AllTypes)
        for (const std::uint32_t to : test::AllTypes) {
            Picture expected; // for the picture that is being checked
            test::check({"zones of influence",
                         {from},
                         to,
                         [&](const auto &sources, CoreIdentifier destination) {
                             PimZoneOfInfluence(sources[0], destination, PIM_DEFAULT);
                             // A width of 0 marks the picture as outdated. The check calls this
                             // before it asks for pixels, so the first pixel of each run computes
                             // the zones and the others reuse them.
                             expected.width = 0;
                         },
                         [&](const std::vector<Picture> &sources, std::int32_t x, std::int32_t y) {
                             if (expected.width == 0)
                                 expected = zones(sources[0]);
                             return test::wrapTo(to, expected.at(x, y));
                         }});
        }
}

TEST(ZoneOfInfluence, GrowsAroundFewObjects)
{
    std::mt19937 random(1);
    for (int run = 0; run < 100; ++run) {
        const std::int32_t width = 1 + random() % 40, height = 1 + random() % 40;
        const Image image(CORE_FLOAT_32, width, height);
        Picture picture = image.get();
        // An object of -0.5 would vanish if it were truncated to an integer. With one such pixel
        // in a hundred, small pictures often have none at all and become a single zone.
        for (Value &pixel : picture.pixels)
            pixel = random() % 100 == 0 ? -0.5 : 0;
        image.put(picture);
        // The source is overwritten here, but the picture still has its pixels for the formula.
        PimZoneOfInfluence(image, image, PIM_CHESSBOARD);
        ASSERT_EQ(image.pixels(), zones(picture).pixels) << width << " x " << height;
    }
}

// A group that is nearest by the chamfer metric isn't always the one by the chessboard's. All objects survive, those of
// value 1, too, and a smaller or deeper destination changes no zone.
TEST(ZoneOfInfluence, ByChamfer)
{
    const Image source(CORE_SIGNED_16, 9, 4);
    Picture picture = source.get();
    picture.at(0, 0) = 1;
    picture.at(3, 3) = -7;
    picture.at(8, 0) = 300; // beyond the destinations
    source.put(picture);
    // Row by row. Pixels with x + y = 3, such as (2, 1), are as far from (0, 0) as from (3, 3) and
    // go to 1. The object at (8, 0) takes no number, or (3, 3), which a scan meets later, would be
    // 3.
    const std::vector<Value> expected = {1, 1, 1, 1, 1, 1, 1, 2, 1, 1, 2, 2, 1, 2, 2, 2};
    for (const std::uint32_t type : test::AllTypes) {
        const Image destination(type, 4, 4);
        PimZoneOfInfluence(source, destination, PIM_CHAMFER);
        EXPECT_EQ(test::errorText(), "");
        std::vector<Value> wrapped = expected;
        // Only the 1-bit destination changes anything here: its 2 becomes 1.
        for (Value &pixel : wrapped)
            pixel = test::wrapTo(type, pixel);
        EXPECT_EQ(destination.pixels(), wrapped) << test::nameOf(type);
    }
}

TEST(ZoneOfInfluence, RunsOutOfLabels)
{
    const Image source(CORE_UNSIGNED_8, 512, 512), narrow(CORE_UNSIGNED_16, 512, 512), wide(CORE_FLOAT_32, 512, 512);
    Picture picture = source.get();
    // These 256 x 256 pixels don't touch each other, so they make 65536 groups, one more than 16
    // bits can number.
    for (std::int32_t y = 0; y < 512; y += 2)
        for (std::int32_t x = 0; x < 512; x += 2)
            picture.at(x, y) = 1;
    source.put(picture);
    CoreBufClear(narrow, 7);
    PimZoneOfInfluence(source, narrow, PIM_DEFAULT);
    test::expectError(34, 9);
    EXPECT_EQ(narrow.get().at(0, 0), 7);
    PimZoneOfInfluence(source, wide, PIM_DEFAULT);
    // The last pixel lies in the zone of (510, 510), the last group of the scan. A float holds
    // 65536 exactly.
    EXPECT_EQ(wide.get().at(511, 511), 65536);
}

} // namespace
