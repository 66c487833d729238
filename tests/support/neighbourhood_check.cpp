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

void runOnce(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height, const Place &place,
             bool inPlace, std::mt19937 &random)
{
    const auto parentOf = [&](std::uint32_t type) {
        auto image = std::make_unique<Image>(type, width + place.left + place.right, height + place.top + place.bottom);
        image->put(randomPicture(type, image->width, image->height, random));
        return image;
    };
    const auto source = parentOf(operation.sourceType);
    const auto other = inPlace ? nullptr : parentOf(operation.destinationType);
    const Image &destination = inPlace ? *source : *other;
    const Picture before = source->get();
    Picture expected = destination.get();
    const auto viewOf = [&](const Image &parent) {
        return std::make_unique<Image>(parent, place.left, place.top, width, height);
    };

    operation.run(*viewOf(*source), *viewOf(destination));
    CoreError error;
    ASSERT_EQ(CoreGetError(&error), 0) << error.text;

    const bool inside = operation.overscan == CORE_OVERSCAN_NONE;
    for (std::int32_t y = inside ? operation.top : 0; y < height - (inside ? operation.bottom : 0); ++y)
        for (std::int32_t x = inside ? operation.left : 0; x < width - (inside ? operation.right : 0); ++x)
            expected.at(x + place.left, y + place.top) = operation.expected([&](std::int32_t dx, std::int32_t dy) {
                const std::int32_t atX = x + place.left + dx, atY = y + place.top + dy;
                const std::int32_t nearX = std::clamp(atX, 0, before.width - 1);
                const std::int32_t nearY = std::clamp(atY, 0, before.height - 1);
                return operation.overscan == CORE_OVERSCAN_CONSTANT && (nearX != atX || nearY != atY)
                           ? wrapTo(operation.sourceType, operation.overscanValue)
                           : before.at(nearX, nearY);
            });
    const Picture result = destination.get();
    for (std::int32_t y = 0; y < result.height; ++y)
        for (std::int32_t x = 0; x < result.width; ++x) {
            const Value is = result.at(x, y), must = expected.at(x, y);
            ASSERT_TRUE(is == must || (std::isnan(is) && std::isnan(must)))
                << "pixel (" << x - place.left << ", " << y - place.top << ") is " << is << " instead of " << must;
        }
}

} // namespace

void check(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height)
{
    constexpr Place places[] = {
        {"a whole image", 0, 0, 0, 0}, {"a view at a corner", 0, 3, 70, 0}, {"a view in the middle", 45, 41, 43, 42}};
    std::mt19937 random(1);
    for (const Place &place : places)
        for (const bool inPlace : {false, true}) {
            if (inPlace && operation.sourceType != operation.destinationType)
                continue;
            SCOPED_TRACE(operation.name + ", " + nameOf(operation.destinationType) + " <- " +
                         nameOf(operation.sourceType) + ", " + std::to_string(width) + " x " + std::to_string(height) +
                         ", " + place.name + (inPlace ? ", in place" : ""));
            runOnce(operation, width, height, place, inPlace, random);
            if (testing::Test::HasFatalFailure())
                return;
        }
}

} // namespace test
