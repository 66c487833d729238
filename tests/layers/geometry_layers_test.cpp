// Warps between views of one image, of which only the part that is read is copied.
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cmath>

namespace {

using test::Image;
using test::Value;

// Runs a random warp; the same one for the same numbers.
void warpAtRandom(const Image &source, const Image &destination, std::mt19937 random)
{
    const auto any = [&](double lowest, double highest) {
        return lowest + (highest - lowest) * (static_cast<double>(random()) / 4294967296.0);
    };
    const std::uint32_t mode = std::array{PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC}[random() % 3] |
                               std::array{0u, 0u, PIM_INSIDE, PIM_CLEAR_OUTSIDE}[random() % 4];
    const double x = any(-10, 20), y = any(-10, 20);
    switch (random() % 5) {
    case 0: // sometimes a quarter turn
        return PimRotate(source, destination, random() % 3 == 0 ? 90 : any(0, 360), x, y, 5, 5, mode);
    case 1: {
        // The horizon passes near the corner (-0.5, -0.5), on either side.
        const double across = any(0, 1), down = any(0, 1);
        const double gap = random() % 2 == 0 ? any(-5, 0) : std::ldexp(1, -static_cast<int>(random() % 30));
        const double depth = 0.5 * (across + down) + gap;
        const Image matrix(CORE_FLOAT_32, 3, 3,
                           {any(-9, 9), any(-9, 9), x, any(-9, 9), any(-9, 9), y, across, down, depth}, CORE_MATRIX);
        return PimWarp(source, destination, matrix, 0, PIM_WARP_MATRIX, mode);
    }
    case 2: {
        std::vector<Value> columns, rows;
        for (std::int32_t i = 0; i < destination.width * destination.height; ++i) {
            columns.push_back(std::floor(any(8 * x, 8 * x + 99)));
            rows.push_back(std::floor(any(8 * y, 8 * y + 99)));
        }
        const Image first(CORE_SIGNED_16, destination.width, destination.height, columns, CORE_LOOK_UP_TABLE),
            second(CORE_SIGNED_16, destination.width, destination.height, rows, CORE_LOOK_UP_TABLE);
        return PimWarp(source, destination, first, second, PIM_FIXED_TABLES(3), mode);
    }
    default:
        PimPolarTransform(source, destination, x, y, any(0, 30), any(0, 30), any(-180, 180), any(-180, 180),
                          random() % 2 == 0 ? PIM_TO_POLAR : PIM_FROM_POLAR, mode, nullptr, nullptr);
    }
}

TEST(WarpsBetweenViews, ReadWhatWasThereBefore)
{
    std::mt19937 random(11);
    for (int i = 0; i < 4000; ++i) {
        // Both views lie in one image, or the destination holds floats.
        const std::uint32_t type = test::AllTypes[random() % 8];
        const bool intoFloats = random() % 3 == 0;
        const Image image(type, 90, 70);
        image.putNoise(random);
        const Image floats(CORE_FLOAT_32, 90, 70);
        const Image &written = intoFloats ? floats : image;

        // The same with images of their own, whose source has the type that is read: nothing is copied.
        const Image source(intoFloats ? CORE_FLOAT_32 : type == CORE_ONE_BIT ? CORE_UNSIGNED_8 : type, 90, 70);
        const Image expected(written.type, 90, 70);
        CoreBufCopy(image, source);
        CoreBufCopy(written, expected);

        const auto below = [&](std::int32_t limit) { return static_cast<std::int32_t>(random() % limit); };
        const std::int32_t width = 1 + below(20), height = 1 + below(20);
        const std::int32_t x = below(90 - width), y = below(70 - height), toX = below(90 - width),
                           toY = below(70 - height);
        warpAtRandom(Image(image, x, y, width, height), Image(written, toX, toY, width, height), random);
        warpAtRandom(Image(source, x, y, width, height), Image(expected, toX, toY, width, height), random);
        ASSERT_EQ(written.pixels(), expected.pixels()) << "call " << i << ", " << test::nameOf(type);
    }
}

} // namespace
