// The angles of edges: each tier's own values for gradients that tell them apart.
#include "filters/edge_angles.h"

#include <gtest/gtest.h>

namespace {

using pelx::PixelType;
using pelx::Tier;

// Feeds single gradients to the angle code of each tier and compares the results with fixed
// values. A table row selects tier, pixel type and flags, and angleOf calls the code with the
// operands that the tier takes and returns the angle as a pixel of that type would hold it. A
// whole turn is 256 in 8 bits, 65536 in 16 bits and 360 in floats, and signed types hold the upper
// half as negative values.
struct Gradient {
    float x, y;
};

// As the pixel of that type holds it.
double angleOf(const pelx::pim::EdgeAngles &angles, Gradient gradient)
{
    return pelx::visitPixelType(angles.type, [&]<class A> {
        if (angles.tier != Tier::Portable) {
            std::uint32_t bits = 0;
            angles(&bits, &gradient.x, &gradient.y, 1);
            // The cast keeps the low bits in the pixel's type: 192 becomes -64 as S8.
            return static_cast<double>(static_cast<A>(bits));
        }
        // The portable tier takes doubles and returns one, which is narrowed only afterwards.
        const double x = gradient.x, y = gradient.y;
        double angle = 0;
        angles(&angle, &x, &y, 1);
        return static_cast<double>(pelx::narrowConstant<A>(angle));
    });
}

TEST(EdgeAngles, AreThoseOfTheirTier)
{
    // No direction, two axes and two slanted ones. The last is at 130.83 of 256, so rounding gives
    // 131 and cutting off gives 130. For (-3, -1) the exact angle is 198.43 degrees, but the
    // portable float row expects 198.57.
    constexpr Gradient gradients[] = {{0, 0}, {0, -4}, {-4, 0}, {-3, -1}, {-1019, -71}};
    const struct {
        pelx::pim::EdgeAngles angles;
        double expected[5];
    } rows[] = {
        {{Tier::Extended, PixelType::U8, true, false, false}, {0, 192, 128, 141, 131}},
        {{Tier::Extended, PixelType::U16, false, false, false}, {0, 49152, 32768, 36124, 33494}},
        {{Tier::Extended, PixelType::S16, false, false, false}, {0, -16384, -32768, -29412, -32042}},
        {{Tier::Mmx, PixelType::U8, false, true, false}, {0, 191, 127, 141, 130}},
        {{Tier::Mmx, PixelType::S8, false, true, false}, {0, -64, 127, -114, -124}},
        {{Tier::Mmx, PixelType::S8, true, false, false}, {0, -64, -128, -115, -125}},
        {{Tier::Mmx, PixelType::S8, true, true, false}, {0, -64, 127, -113, -123}},
        {{Tier::Mmx, PixelType::S16, true, false, false}, {0, -16384, -32768, -29388, -32036}},
        {{Tier::Mmx, PixelType::S16, true, true, false}, {0, -16384, 32767, -29386, -32034}},
        {{Tier::Portable, PixelType::U8, false, true, false}, {0, 191, 128, 141, 131}},
        {{Tier::Portable, PixelType::U8, true, false, false}, {0, 192, 128, 141, 131}},
        {{Tier::Portable, PixelType::U16, true, false, false}, {0, 49152, 32768, 36075, 33419}},
        {{Tier::Portable, PixelType::U32, true, false, false},
         {0, 3221225472, 2147483648, 36075.0 * 65536, 33419.0 * 65536}},
        {{Tier::Portable, PixelType::F32, true, false, true}, {0, 270, 180, 18.56689453125f + 180, 184.02099609375}},
    };
    for (const auto &[angles, expected] : rows)
        for (std::size_t k = 0; k < std::size(gradients); ++k)
            EXPECT_EQ(angleOf(angles, gradients[k]), expected[k])
                << "gradient " << k << ", tier " << static_cast<int>(angles.tier) << ", type "
                << static_cast<int>(angles.type) << (angles.fast ? ", fast" : "")
                << (angles.reserved ? ", marked" : "");
}

// Two infinite ones have no ratio, and so no place in the table.
TEST(EdgeAngles, OfInfiniteGradientsAreInTheirQuadrant)
{
    // Negative x with positive y lies between 90 and 180 degrees; the result is the start of that
    // range.
    EXPECT_EQ(angleOf({Tier::Portable, PixelType::F32, true, false, true}, {-INFINITY, INFINITY}), 90);
}

} // namespace
