// The scan for top bits sees every pixel of a piece and none beside it.
#include "arith/high_bit_scan.h"
#include "core/buffer_object.h"

#include <gtest/gtest.h>

namespace {

using namespace pelx;

template <class T>
void checkScan()
{
    constexpr T top = T(T{1} << (8 * sizeof(T) - 1));
    const WorkPiece image = makeWorkPiece(hostSystem(), 40, 5, PixelTypeOf<T>);
    // The part starts at column 3 and row 1 and is 33 by 3 pixels, so it covers columns 3 to 35
    // and leaves image pixels on all four sides.
    const HostBuffer piece = image.piece.part(3, 1, 33, 3);
    for (std::int32_t y = 0; y < 5; ++y)
        for (std::int32_t x = 0; x < 40; ++x) {
            T &pixel = rowsOf<T>(image.piece).row(y)[x];
            pixel = top;
            const bool inside = x >= 3 && x < 36 && y >= 1 && y < 4;
            EXPECT_EQ(pim::AnyHighBitPixel<T>(piece), inside) << x << ", " << y;
            // Every lower bit stays set, 127 for 8 bits, so a scan that took one for the top bit
            // would fail in later rounds.
            pixel = top - 1;
        }
}

TEST(HighBitScan, SeesThePixelsOfThePiece)
{
    checkScan<std::uint8_t>();
    checkScan<std::uint16_t>();
}

} // namespace
