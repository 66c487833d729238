// The weights of sampled recursive filters.
#include "filters/sampled_kernel.h"

#include <gtest/gtest.h>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Two tables pin down how a recursive filter becomes a kernel of finite size. The first one gives
// sampleResponse a side and a pixel type and compares the weights and the factor it returns. The
// second one asks sampledSide how large a kernel has to be for a number of bits. Both go by
// family, response and smoothness, so a change of the filters themselves shows in both.
constexpr FilterFamily first = FilterFamily::FirstOrder, second = FilterFamily::SecondOrder;

// The first two cases are one filter with sides 3 and 9. Both have 72, 121, 72 in the middle and
// the factor 1024, so a smaller side cuts weights off without scaling the others: the nine of the
// first case add up to 581 only.
TEST(SampledKernel, HasTheWeightsOfItsFilter)
{
    const struct {
        FilterFamily family;
        Response response;
        double smoothness;
        // The derivatives have negative weights and take a signed type; smoothing takes an
        // unsigned one.
        PixelType type;
        int exponent;                // of the factor
        std::vector<double> weights; // all, or only the middle row
    } cases[] = {
        {second, Response::Smooth, 50, PixelType::U8, 10, {43, 72, 43, 72, 121, 72, 43, 72, 43}},
        {second, Response::Smooth, 50, PixelType::U8, 10, {3, 9, 28, 72, 121, 72, 28, 9, 3}},
        {second, Response::Smooth, 50, PixelType::U16, 18, {18609, 31193, 18609}},
        {second, Response::Smooth, 100, PixelType::U8, 15, {84, 89, 90, 89, 84}},
        {second, Response::X, 50, PixelType::S8, 7, {-59, 0, 59, -99, 0, 99, -59, 0, 59}},
        {second, Response::Y, 50, PixelType::S8, 7, {-59, -99, -59, 0, 0, 0, 59, 99, 59}},
        {first, Response::Smooth, 50, PixelType::U8, 10, {28, 56, 28, 56, 113, 56, 28, 56, 28}},
        {first, Response::Smooth, 0, PixelType::U8, 7, {1, 10, 74, 10, 1}},
        {first, Response::X, 50, PixelType::S8, 7, {-42, 0, 42, -84, 0, 84, -42, 0, 42}},
        {first, Response::XX, 50, PixelType::S8, 6, {13, -27, 13, 28, -54, 28, 13, -27, 13}},
        {first, Response::YY, 50, PixelType::S8, 6, {13, 28, 13, -27, -54, -27, 13, 28, 13}},
        {first, Response::XY, 50, PixelType::S8, 9, {96, 0, -96, 0, 0, 0, -96, 0, 96}},
    };
    for (const auto &[family, response, smoothness, type, exponent, expected] : cases) {
        // Nine weights are either a whole kernel of 3 x 3 or the middle row of one of 9 x 9. The
        // only such row here starts with 3, which tells them apart; a 3 x 3 kernel that starts
        // with 3 would be taken for a row.
        const bool all = expected.size() == 9 && expected[0] != 3;
        const std::int32_t side = all ? 3 : static_cast<std::int32_t>(expected.size());
        const KernelView kernel = sampleResponse(family, response, smoothness, side, type);
        // These start as zeros, so a tap that is not listed counts as a weight of 0.
        std::vector<double> weights(expected.size());
        // A whole kernel is stored row by row: the tap at row 1, column 1 goes to index 4. Of a 9
        // x 9 kernel only the taps of row 4 are kept, by their column.
        for (const Tap &tap : kernel.taps)
            if (all || tap.row == side / 2)
                weights[static_cast<std::size_t>(all ? 3 * tap.row + tap.column : tap.column)] = tap.weight;
        EXPECT_EQ(weights, expected) << side << ", smoothness " << smoothness;
        EXPECT_EQ(kernel.factor, 1 << exponent);
    }
}

// More bits keep more of the faint outer weights: second order smoothing at 50 needs a side of 9
// for 8 bits and 19 for 16. The smoothness values 14 and 15 lie on either side of a change from 3
// to 5.
TEST(SampledKernel, IsAsLargeAsItsWeightsNeed)
{
    const struct {
        FilterFamily family;
        Response response;
        double smoothness;
        int bits;
        std::int32_t side;
    } cases[] = {
        {second, Response::Smooth, 14, 8, 3},    {second, Response::Smooth, 15, 8, 5},
        {second, Response::Smooth, 50, 8, 9},    {second, Response::Smooth, 50, 16, 19},
        {second, Response::Smooth, 22, 16, 9},   {second, Response::XX, 59.4, 8, 11},
        {second, Response::YY, 22.5, 16, 11},    {second, Response::XY, 50, 8, 7},
        {second, Response::XY, 100, 16, 79},     {first, Response::Smooth, 38, 8, 9},
        {first, Response::Smooth, 50, 8, 13},    {first, Response::Smooth, 50, 16, 29},
        {first, Response::Smooth, 100, 16, 177},
    };
    for (const auto &[family, response, smoothness, bits, side] : cases)
        EXPECT_EQ(sampledSide(family, response, smoothness, bits), side) << smoothness << ", " << bits << " bits";
}

} // namespace
