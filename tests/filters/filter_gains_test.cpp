// Gains of recursive filters.
#include "filters/filter_gains.h"
#include "filters/sampled_kernel.h"

#include <gtest/gtest.h>

using namespace pelx;
using namespace pelx::pim;

// Formulas and weights tell the same, but for second derivatives, whose decay is rounded when they are sampled.
TEST(FilterGains, AreThoseOfTheWeights)
{
    constexpr FilterFamily first = FilterFamily::FirstOrder, second = FilterFamily::SecondOrder;
    // The values at smoothness 50 are fixed numbers, so an error shared by the formulas and the
    // sampled weights would still show.
    EXPECT_DOUBLE_EQ(GetGain(first, Response::Smooth, 50), 25.0 / 729);
    EXPECT_DOUBLE_EQ(GetGain(first, Response::Y, 50), 5.0 / 162);
    EXPECT_NEAR(DericheSmoothingGain(50), 0.218643, 1e-6);
    EXPECT_NEAR(DericheDerivativeGain(50), 0.204, 1e-6);
    // Gets each gain in two ways, from the formula and from a sampled kernel, and allows them to
    // differ by 3 percent.
    const auto check = [](FilterFamily family, Response response) {
        for (const double smoothness : {0.0, 30.0, 70.0}) {
            // 20 more than the suggested side, so that less of the response's tails is cut off.
            const std::int32_t side = sampledSide(family, response, smoothness, 16) + 20;
            const KernelView kernel = sampleResponse(family, response, smoothness, side, PixelType::F32);
            const double gain = GetGain(family, response, smoothness);
            EXPECT_NEAR(GainByImpulseSum(kernel), gain, 0.03 * gain) << int(response) << ", " << smoothness;
        }
    };
    for (const Response response :
         {Response::Smooth, Response::X, Response::Y, Response::XX, Response::YY, Response::XY})
        check(first, response);
    for (const Response response : {Response::Smooth, Response::X, Response::Y})
        check(second, response);
    // An X response is a derivative along one axis and smoothing along the other, each with its
    // own smoothness, so its gain is the product of the two.
    EXPECT_DOUBLE_EQ(GetGain(second, Response::X, 30, 70), DericheDerivativeGain(30) * DericheSmoothingGain(70));
}
