// The passes of recursive filters: integers to the last bit.
#include "filters/first_order_passes.h"
#include "filters/second_order_passes.h"

#include "core/buffer_object.h"
#include "core/pixel_loop.h"

#include <gtest/gtest.h>

using namespace pelx;
using namespace pelx::pim;

// A step beside one that rises. The weights of the smoothness 50 and 76 are nearly powers of two, which some passes
// use.
TEST(RecursivePasses, RoundIntegersAsTold)
{
    // The row looked at is the first one below the upper step. From column 5 on its pixels are 15,
    // 18, 21, 24, 200, 200, 200, while the row above holds 30 up to column 8. The steps across and
    // down thus meet there, and each response has something to show. Both sizes have to be
    // constants, since the local struct below uses one of them as a default.
    constexpr std::int32_t sizeX = 17, sizeY = 16, row = 7, column = 5;
    // The results need a signed type wider than a byte: the numbers below go from -352 to 727.
    const WorkPiece source = makeWorkPiece(hostSystem(), sizeX, sizeY, PixelType::U8),
                    result = makeWorkPiece(hostSystem(), sizeX, sizeY, PixelType::S16);
    // From column 5 to 8 the fall from row 6 to row 7 is 15, 12, 9 and 6, and from column 9 on
    // there is none. The Y responses of first order at 50 show four times these falls: -60, -48,
    // -36, -24. Behind the step they only fade: -12, -6, -3.
    for (std::int32_t y = 0; y < sizeY; ++y)
        for (std::int32_t x = 0; x < sizeX; ++x)
            rowsOf<std::uint8_t>(source.piece).row(y)[x] = static_cast<std::uint8_t>(x > 8     ? 200
                                                                                     : y < row ? 30
                                                                                               : 3 * x);
    const struct {
        // Filters of either order fit in one table as long as both functions keep the same
        // signature.
        decltype(&firstOrderResponse) run;
        // Each arithmetic has numbers of its own, as they may differ in the last place: for first
        // order, 50 and X the portable one starts with 117, the other with 116.
        Arithmetic arithmetic;
        double smoothness;
        // X is largest at the two columns beside the step, 712 and 704, and XX changes its sign
        // between them, from 340 to -352. At smoothness 50 and first order both then halve with
        // each column: 704, 352, 176.
        Response response;
        std::vector<std::int16_t> pixels; // in that row, from that column on
        std::int32_t width = sizeX;
    } cases[] = {
        {firstOrderResponse, Arithmetic::Portable, 50, Response::Smooth, {27, 36, 52, 83, 141, 171, 185}},
        {firstOrderResponse, Arithmetic::Portable, 50, Response::X, {117, 202, 372, 712, 704, 352, 176}},
        {firstOrderResponse, Arithmetic::Portable, 50, Response::Y, {-60, -48, -36, -24, -12, -6, -3}},
        {firstOrderResponse, Arithmetic::Portable, 50, Response::XX, {43, 85, 170, 340, -352, -176, -88}},
        {firstOrderResponse, Arithmetic::Portable, 50, Response::YY, {30, 24, 18, 12, 6, 3, 2}},
        {firstOrderResponse, Arithmetic::Portable, 50, Response::XY, {8, 8, 8, 9, 6, 3, 1}},
        {firstOrderResponse, Arithmetic::Mmx, 50, Response::Smooth, {27, 36, 52, 83, 141, 171, 185}},
        {firstOrderResponse, Arithmetic::Mmx, 50, Response::X, {116, 202, 372, 712, 704, 352, 176}},
        {firstOrderResponse, Arithmetic::Mmx, 50, Response::Y, {-60, -48, -36, -24, -12, -6, -3}},
        {firstOrderResponse, Arithmetic::Mmx, 50, Response::XX, {43, 85, 170, 340, -352, -176, -88}},
        {firstOrderResponse, Arithmetic::Mmx, 50, Response::YY, {30, 24, 18, 12, 6, 3, 2}},
        {firstOrderResponse, Arithmetic::Mmx, 50, Response::XY, {8, 8, 8, 8, 6, 3, 1}},
        {firstOrderResponse, Arithmetic::Mmx, 0, Response::XY, {4, 4, 4, 4, 4, 0, 0}},
        {secondOrderResponse, Arithmetic::Portable, 76, Response::Smooth, {37, 50, 69, 95, 125, 151, 169}},
        {secondOrderResponse, Arithmetic::Portable, 76, Response::X, {253, 381, 549, 715, 708, 530, 353}},
        {secondOrderResponse, Arithmetic::Portable, 76, Response::Y, {-60, -49, -38, -27, -18, -12, -7}},
        {secondOrderResponse, Arithmetic::Portable, 76, Response::XX, {164, 226, 231, 99, -117, -245, -236}},
        {secondOrderResponse, Arithmetic::Portable, 76, Response::YY, {9, 7, 5, 4, 2, 1, 1}},
        {secondOrderResponse, Arithmetic::Portable, 76, Response::XY, {24, 24, 24, 23, 17, 9, 4}},
        {secondOrderResponse, Arithmetic::Portable, 100, Response::Smooth, {77, 86, 94, 104, 113, 122, 129}, 16},
        {secondOrderResponse, Arithmetic::Mmx, 76, Response::Smooth, {37, 50, 69, 95, 125, 151, 169}},
        {secondOrderResponse, Arithmetic::Mmx, 76, Response::X, {252, 379, 548, 715, 708, 529, 352}},
        {secondOrderResponse, Arithmetic::Mmx, 76, Response::Y, {-60, -48, -37, -27, -18, -11, -6}},
        {secondOrderResponse, Arithmetic::Mmx, 76, Response::XX, {164, 226, 230, 99, -118, -246, -236}},
        {secondOrderResponse, Arithmetic::Mmx, 76, Response::YY, {9, 7, 6, 4, 2, 2, 1}},
        {secondOrderResponse, Arithmetic::Mmx, 76, Response::XY, {24, 24, 25, 24, 18, 10, 4}},
        {secondOrderResponse, Arithmetic::Mmx, 100, Response::X, {621, 668, 706, 727, 724, 695, 652}},
        {secondOrderResponse, Arithmetic::Mmx, 30, Response::Smooth, {19, 22, 31, 65, 158, 191, 198}},
        {secondOrderResponse, Arithmetic::Mmx, 30, Response::X, {27, 48, 173, 710, 700, 152, 26}},
        {secondOrderResponse, Arithmetic::Mmx, 30, Response::Y, {-60, -48, -36, -22, -6, -1, 0}},
        {secondOrderResponse, Arithmetic::Mmx, 30, Response::XX, {3, 42, 342, 299, -313, -348, -42}},
        {secondOrderResponse, Arithmetic::Mmx, 30, Response::YY, {27, 21, 15, 10, 2, 0, 0}},
        {secondOrderResponse, Arithmetic::Mmx, 30, Response::XY, {13, 13, 13, 19, 13, 0, 0}},
    };
    for (const auto &[run, arithmetic, smoothness, response, pixels, width] : cases) {
        // Source and result are cut to the same width. In the case of 16 columns the last one is
        // no part of the image that is filtered, so the right border lies elsewhere. The result is
        // not cleared between cases: a pass that wrote nothing would leave the numbers of the case
        // before, which are different ones.
        run(result.piece.part(0, 0, width, sizeY), source.piece.part(0, 0, width, sizeY), smoothness, response,
            arithmetic);
        // Both parts start at pixel (0, 0), so row and column count the same in the whole piece.
        // Seven pixels from column 5 end at column 11, inside the narrower width as well.
        const std::int16_t *const first = rowsOf<std::int16_t>(result.piece).row(row) + column;
        EXPECT_EQ(std::vector<std::int16_t>(first, first + pixels.size()), pixels)
            << (run == firstOrderResponse ? "first" : "second") << " order, arithmetic " << int(arithmetic)
            << ", response " << int(response) << ", smoothness " << smoothness;
    }
}
