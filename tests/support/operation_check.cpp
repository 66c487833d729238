/*
 * Runs an operation on views inside noisy images and compares each whole parent with a prediction,
 * which also reveals writes beside the view. check() goes through processor tiers, widths and
 * destinations, and runOnce() does one of these runs. The formula gets copies of the sources from
 * before the run, so it also holds when a source is overwritten.
 */
#include "support/operation_check.h"
#include "support/error.h"
#include "support/tiers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

namespace test {

namespace {

// A width of 7 makes a parent of 15 x 6 pixels, in which the view starts at (5, 1).
constexpr std::int32_t Height = 3, Left = 5, Top = 1, Right = 3, Bottom = 2;

// A view inside a larger image whose other pixels must not change.
struct Framed {
    Framed(std::uint32_t type, std::int32_t width, std::mt19937 &random)
        : parent(type, width + Left + Right, Height + Top + Bottom), view(parent, Left, Top, width, Height)
    {
        parent.putNoise(random);
        before = parent.get();
    }

    // The parent must be declared before the view, which is built on it and freed before it.
    Image parent, view;
    Picture before;
};

// Runs once; `place` is the source that is the destination, too, or -1.
void runOnce(const Operation &operation, std::int32_t width, int place, std::mt19937 &random)
{
    // Held by pointers, since an Image can't be copied and a growing vector would have to move its
    // elements.
    std::vector<std::unique_ptr<Framed>> images;
    std::vector<CoreIdentifier> sources;
    std::vector<Picture> pictures;
    for (const std::uint32_t type : operation.sourceTypes) {
        images.push_back(std::make_unique<Framed>(type, width, random));
        sources.push_back(images.back()->view);
        pictures.push_back(images.back()->view.get());
    }
    if (place < 0)
        images.push_back(std::make_unique<Framed>(operation.destinationType, width, random));
    const Framed &destination = place < 0 ? *images.back() : *images[static_cast<std::size_t>(place)];

    operation.run(sources, destination.view);
    ASSERT_EQ(test::errorText(), "");

    // Starts as the old parent, of which only the view's rectangle is replaced, so all other
    // pixels are expected unchanged.
    Picture expected = destination.before;
    for (std::int32_t y = 0; y < Height; ++y)
        for (std::int32_t x = 0; x < width; ++x)
            expected.at(x + Left, y + Top) = operation.expected(pictures, x, y);
    const Picture result = destination.parent.get();
    for (std::int32_t y = 0; y < result.height; ++y)
        for (std::int32_t x = 0; x < result.width; ++x)
            ASSERT_TRUE(same(result.at(x, y), expected.at(x, y)))
                << "pixel (" << x - Left << ", " << y - Top << ") is " << result.at(x, y) << " instead of "
                << expected.at(x, y);
}

} // namespace

void check(const Operation &operation)
{
    std::string types = nameOf(operation.destinationType);
    types += " <-";
    for (const std::uint32_t type : operation.sourceTypes)
        types += std::string(" ") + nameOf(type);

    std::mt19937 random(1);
    for (const Tiers &tiers : {Extended, Mmx, Portable}) {
        // Ends with each pass of the loop, which gives the computer its default capabilities back.
        const Offering only(tiers);
        // Only 8 is a multiple of 8; the other widths leave a remainder of 1, 6 or 7 pixels.
        for (const std::int32_t width : {1, 7, 8, 17, 33, 70})
            for (int place = -1; place < static_cast<int>(operation.sourceTypes.size()); ++place) {
                // An operation can run in place only where source and destination have the same
                // type.
                if (place >= 0 && operation.sourceTypes[static_cast<std::size_t>(place)] != operation.destinationType)
                    continue;
                SCOPED_TRACE(operation.name + ", " + types + ", width " + std::to_string(width) + ", " + tiers.name +
                             (place < 0 ? "" : ", in place"));
                runOnce(operation, width, place, random);
                if (testing::Test::HasFatalFailure())
                    return;
            }
    }
}

} // namespace test
