// One value between pixels, by cubic convolution.
#include "geometry/pixel_sampling.h"

#include <gtest/gtest.h>

namespace {

using namespace pelx::pim;

// Cubic convolution may overshoot its pixels, gives way to the nearest pixel where its
// neighbourhood leaves the image, and must keep 32-bit integers exact, which takes double
// precision.
TEST(Sampling, InterpolatesInsideAndTakesTheNearestPixelAtTheBorder)
{
    std::uint8_t rows[16] = {};
    rows[9] = rows[10] = rows[11] = 255; // row 2: 0 255 255 255
    // A quarter past column 1 the pixel to the left weighs -0.140625. It is 0, so the others make
    // 255 * 1.140625.
    EXPECT_DOUBLE_EQ(SamplePixel(rows, 4, 4, 4, 1.25, 2), 290.859375);
    EXPECT_DOUBLE_EQ(SamplePixel(rows, 4, 4, 4, 0.4, 2), 0);
    EXPECT_DOUBLE_EQ(SamplePixel(rows, 4, 4, 4, 0.99995, 2.00005), 255);

    std::uint32_t ramp[36];
    for (std::uint32_t index = 0; index < 36; ++index)
        ramp[index] = 0xFFFFFFFF - index % 6;
    EXPECT_DOUBLE_EQ(SamplePixel(ramp, 6, 6, 6, 2, 2), 4294967293.0);
    EXPECT_DOUBLE_EQ(SamplePixel(ramp, 6, 6, 6, 2.5, 2.5), 4294967292.5);
    EXPECT_DOUBLE_EQ(SamplePixelUnchecked(ramp, 6, 3, 2.5), 4294967292.0);
}

} // namespace
