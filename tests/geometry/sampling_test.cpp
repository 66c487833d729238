// What lies between the pixels of an image, by cubic convolution.
#include "geometry/sampling.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using namespace pelx;
using namespace pelx::pim;

// The value at a position, as T.
template <class T>
T sampled(const HostBuffer &image, double x, double y)
{
    T result = 0;
    Sampler(image).bicubic(pieceOver(&result, 1), RealPositions{&x, &y});
    return result;
}

TEST(Sampling, InterpolatesInsideAndTakesTheNearestPixelAtTheBorder)
{
    std::uint8_t rows[16] = {};
    rows[9] = rows[10] = rows[11] = 255; // row 2: 0 255 255 255
    const HostBuffer step = pieceOver(rows, 4, 4);
    EXPECT_EQ(sampled<float>(step, 1.25, 2), 290.859375);
    EXPECT_EQ(sampled<std::uint8_t>(step, 1.25, 2), 255);
    EXPECT_EQ(sampled<float>(step, 0.4, 2), 0);
    EXPECT_EQ(sampled<float>(step, 1.00005, 1.99995), 255); // so near to a pixel it is that one

    std::uint32_t ramp[36];
    for (std::uint32_t index = 0; index < 36; ++index)
        ramp[index] = 0xFFFFFFFF - index % 6;
    EXPECT_EQ(sampled<std::uint32_t>(pieceOver(ramp, 6, 6), 2, 2), 4294967293);
    EXPECT_EQ(sampled<std::uint32_t>(pieceOver(ramp, 6, 6), 2.5, 2.5), 4294967293);
    EXPECT_EQ(sampled<std::int32_t>(pieceOver(ramp, 6, 6), 3.5, 2.25), 2147483647);
}

TEST(Sampling, KeepsUndefinedNumbersToThemselves)
{
    float pixels[25] = {};
    pixels[12] = std::numeric_limits<float>::quiet_NaN();
    const HostBuffer image = pieceOver(pixels, 5, 5);
    EXPECT_EQ(sampled<float>(image, 3, 2), 0);
    EXPECT_TRUE(std::isnan(sampled<float>(image, 1.5, 2)));
}

} // namespace
