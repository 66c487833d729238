/*
 * Runs an operation on noise and compares every pixel of its results, and of the images around
 * them, with a formula. check() combines places of the view in its parent with ways of sharing
 * memory, and runOnce() carries out one combination. It copies all images before the run, since
 * the operation may overwrite its own source, and the formula reads its neighbours from that copy.
 * One generator feeds all runs, so the pixels of a run depend on those before it.
 */
#include "support/neighbourhood_check.h"
#include "support/error.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

namespace test {

namespace {

// The parent exceeds the view by these margins: a width of 8 with 3 on the left and 2 on the right
// needs 13 pixels. With four zeros the view covers its whole parent.
struct Place {
    const char *name;
    std::int32_t left, top, right, bottom; // pixels of the parent around the view
};

// Which of the results lies in the source's memory (1 or 2, 0: none), and how far right of it and below.
struct Memory {
    const char *name;
    int shared;
    std::int32_t beside;
};

// Three of four pixels become NaN, and one in 16 of the rest becomes infinite with the sign it
// had. So the image must be of a float type and hold its noise already.
void makeSparse(const Image &image, std::mt19937 &random)
{
    Picture picture = image.get();
    for (Value &pixel : picture.pixels)
        if (random() % 4 != 0)
            pixel = NAN;
        else if (random() % 16 == 0)
            pixel = std::copysign(INFINITY, pixel);
    image.put(picture);
}

void runOnce(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height, const Place &place,
             const Memory &memory, std::mt19937 &random)
{
    const auto parentOf = [&](std::uint32_t type) {
        auto image = std::make_unique<Image>(type, width + place.left + place.right, height + place.top + place.bottom);
        image->putNoise(random);
        return image;
    };
    const auto source = parentOf(operation.sourceType);
    if (operation.sparse)
        makeSparse(*source, random);
    // A null pointer, here and for the third image, means that the source's parent is used in its
    // place.
    const auto other = memory.shared == 1 ? nullptr : parentOf(operation.destinationType);
    const auto third = !operation.second || memory.shared == 2 ? nullptr : parentOf(operation.second->type);
    const Image &destination = memory.shared == 1 ? *source : *other;
    // Without a second result this refers to the source only to be valid; it isn't compared then.
    const Image &second = third != nullptr ? *third : *source;
    const Picture before = source->get(), destinationBefore = destination.get(), secondBefore = second.get();

    const Image from(*source, place.left, place.top, width, height);
    const auto viewOf = [&](const Image &image, int number) {
        const std::int32_t beside = memory.shared == number ? memory.beside : 0;
        // In shared memory the view may start one pixel further right and down, so that it
        // overlaps the source without coinciding with it.
        return std::make_unique<Image>(image, place.left + beside, place.top + beside, width, height);
    };
    const auto first = viewOf(destination, 1), last = viewOf(second, 2);
    if (operation.second)
        operation.second->run(from, *first, *last);
    else
        operation.run(from, *first);
    ASSERT_EQ(test::errorText(), "");

    // Whether a pixel of that result is right: isRight(value, neighbours) judges those that are computed.
    const auto compare = [&](const Image &image, const Picture &old, int number, const auto &isRight) {
        const std::int32_t beside = memory.shared == number ? memory.beside : 0;
        // For an operation that is `alone` the margins can't be read. For others Place{} has no
        // margins, so neighbours come from the parent up to its very edge.
        const Place unread = operation.alone ? place : Place{};
        const bool inside = operation.overscan == CORE_OVERSCAN_NONE;
        const auto &[left, top, right, bottom] = operation.reach;
        const Picture result = image.get();
        for (std::int32_t atY = 0; atY < result.height; ++atY)
            for (std::int32_t atX = 0; atX < result.width; ++atX) {
                // Counted from the first pixel of this result's view, so negative to the left of
                // it and above.
                const std::int32_t x = atX - place.left - beside, y = atY - place.top - beside;
                // Without overscan a border as wide as the reach keeps its old pixels: with a
                // width of 8 and a reach of 1 on both sides, x from 1 to 6 is computed.
                const bool computed = x >= (inside ? left : 0) && x < width - (inside ? right : 0) &&
                                      y >= (inside ? top : 0) && y < height - (inside ? bottom : 0);
                const auto neighbour = [&](std::int32_t dx, std::int32_t dy) {
                    if ((operation.endsAcross && (x + dx < 0 || x + dx >= width)) ||
                        (operation.endsDown && (y + dy < 0 || y + dy >= height)))
                        return std::numeric_limits<Value>::quiet_NaN();
                    const std::int32_t farX = x + place.left + dx, farY = y + place.top + dy;
                    // Positions that can't be read take the nearest pixel that can, or the
                    // constant. With a left margin of 3, the neighbour at -2 from x = 0 is column
                    // 1 of the parent; if the operation is `alone`, it is column 3 or the
                    // constant.
                    const std::int32_t nearX = std::clamp(farX, unread.left, before.width - 1 - unread.right);
                    const std::int32_t nearY = std::clamp(farY, unread.top, before.height - 1 - unread.bottom);
                    return operation.overscan == CORE_OVERSCAN_CONSTANT && (nearX != farX || nearY != farY)
                               ? wrapTo(operation.sourceType, operation.overscanValue)
                               : before.at(nearX, nearY);
                };
                const Value is = result.at(atX, atY);
                if (computed)
                    ASSERT_TRUE(isRight(is, neighbour)) << "pixel (" << x << ", " << y << ") of result " << number;
                else
                    ASSERT_PRED2(same, is, old.at(atX, atY)) << "pixel (" << x << ", " << y << ") of result " << number;
            }
    };
    compare(destination, destinationBefore, 1, [&](Value is, const Neighbours &pixel) {
        // Reports both values here; returning false then makes compare() name the pixel and stop.
        const Value must = operation.expected(pixel);
        const bool right = same(is, must);
        EXPECT_TRUE(right) << is << " instead of " << must;
        return right;
    });
    if (operation.second && !testing::Test::HasFatalFailure())
        compare(second, secondBefore, 2, operation.second->isRight);
}

} // namespace

void check(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height)
{
    const auto &[left, top, right, bottom] = operation.reach;
    // At the corner the margin above can be smaller than the reach: a reach of 4 gets 3 rows, so
    // some neighbours are in the parent and others beyond it. In the middle all of them are in the
    // parent.
    const Place places[] = {{"a whole image", 0, 0, 0, 0},
                            {"a view at a corner", 0, top / 2 + 1, right + 1, 0},
                            {"a view in the middle", left + 2, top, right + 1, bottom + 1}};
    constexpr Memory memories[] = {{"", 0, 0},
                                   {", in place", 1, 0},
                                   {", beside its destination", 1, 1},
                                   {", in place of the second", 2, 0},
                                   {", beside the second", 2, 1}};
    std::mt19937 random(1);
    for (const Place &place : places)
        for (const Memory &memory : memories) {
            // Memory can be shared only between equal types and with a result that exists, and a
            // shifted view must still fit into its parent.
            if ((memory.shared == 1 && operation.sourceType != operation.destinationType) ||
                (memory.shared == 2 && !(operation.second && operation.sourceType == operation.second->type)) ||
                memory.beside > std::min(place.right, place.bottom))
                continue;
            SCOPED_TRACE(operation.name + ", " + nameOf(operation.destinationType) + " <- " +
                         nameOf(operation.sourceType) + ", " + std::to_string(width) + " x " + std::to_string(height) +
                         ", " + place.name + memory.name);
            runOnce(operation, width, height, place, memory, random);
            // A fatal failure ends only the function that it occurs in, so the loops have to be
            // left by hand.
            if (testing::Test::HasFatalFailure())
                return;
        }
}

} // namespace test
