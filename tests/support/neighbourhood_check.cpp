#include "support/neighbourhood_check.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

namespace test {

namespace {

struct Place {
    const char *name;
    std::int32_t left, top, right, bottom; // pixels of the parent around the view
};

Picture randomPicture(std::uint32_t type, std::int32_t width, std::int32_t height, std::mt19937 &random)
{
    Picture picture{width, height, std::vector<Value>(static_cast<std::size_t>(width * height))};
    for (Value &pixel : picture.pixels)
        pixel = randomPixel(type, random);
    return picture;
}

// Where the destination lies: in an image of its own, or in the source's, so far right of it and below.
struct Memory {
    const char *name;
    bool shared;
    std::int32_t beside;
};

void runOnce(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height, const Place &place,
             const Memory &memory, std::mt19937 &random)
{
    const auto parentOf = [&](std::uint32_t type) {
        auto image = std::make_unique<Image>(type, width + place.left + place.right, height + place.top + place.bottom);
        image->put(randomPicture(type, image->width, image->height, random));
        return image;
    };
    const auto source = parentOf(operation.sourceType);
    const auto other = memory.shared ? nullptr : parentOf(operation.destinationType);
    const Image &destination = memory.shared ? *source : *other;
    const Picture before = source->get();
    Picture expected = destination.get();

    operation.run(Image(*source, place.left, place.top, width, height),
                  Image(destination, place.left + memory.beside, place.top + memory.beside, width, height));
    CoreError error;
    ASSERT_EQ(CoreGetError(&error), 0) << error.text;

    const bool inside = operation.overscan == CORE_OVERSCAN_NONE;
    const Place unread = operation.alone ? place : Place{};
    for (std::int32_t y = inside ? operation.reach.top : 0; y < height - (inside ? operation.reach.bottom : 0); ++y)
        for (std::int32_t x = inside ? operation.reach.left : 0; x < width - (inside ? operation.reach.right : 0); ++x)
            expected.at(x + place.left + memory.beside, y + place.top + memory.beside) =
                operation.expected([&](std::int32_t dx, std::int32_t dy) {
                    const std::int32_t atX = x + place.left + dx, atY = y + place.top + dy;
                    const std::int32_t nearX = std::clamp(atX, unread.left, before.width - 1 - unread.right);
                    const std::int32_t nearY = std::clamp(atY, unread.top, before.height - 1 - unread.bottom);
                    return operation.overscan == CORE_OVERSCAN_CONSTANT && (nearX != atX || nearY != atY)
                               ? wrapTo(operation.sourceType, operation.overscanValue)
                               : before.at(nearX, nearY);
                });
    const Picture result = destination.get();
    for (std::int32_t y = 0; y < result.height; ++y)
        for (std::int32_t x = 0; x < result.width; ++x) {
            const Value is = result.at(x, y), must = expected.at(x, y);
            ASSERT_TRUE(is == must || (std::isnan(is) && std::isnan(must)))
                << "pixel (" << x - place.left - memory.beside << ", " << y - place.top - memory.beside << ") is " << is
                << " instead of " << must;
        }
}

} // namespace

void check(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height)
{
    const auto &[left, top, right, bottom] = operation.reach;
    const Place places[] = {{"a whole image", 0, 0, 0, 0},
                            {"a view at a corner", 0, top / 2 + 1, right + 1, 0},
                            {"a view in the middle", left + 2, top, right + 1, bottom + 1}};
    constexpr Memory memories[] = {{"", false, 0}, {", in place", true, 0}, {", beside its destination", true, 1}};
    std::mt19937 random(1);
    for (const Place &place : places)
        for (const Memory &memory : memories) {
            if ((memory.shared && operation.sourceType != operation.destinationType) ||
                memory.beside > std::min(place.right, place.bottom))
                continue;
            SCOPED_TRACE(operation.name + ", " + nameOf(operation.destinationType) + " <- " +
                         nameOf(operation.sourceType) + ", " + std::to_string(width) + " x " + std::to_string(height) +
                         ", " + place.name + memory.name);
            runOnce(operation, width, height, place, memory, random);
            if (testing::Test::HasFatalFailure())
                return;
        }
}

} // namespace test
