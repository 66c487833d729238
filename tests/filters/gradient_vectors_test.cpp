// Magnitudes and angles of gradients: what each way of computing them gives for single vectors.
#include "filters/gradient_vectors.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"

#include <gtest/gtest.h>

#include <array>

namespace {

using pelx::BufferObject;
using pelx::PixelType;
using pelx::pim::GradientUse;

// Fills whole images with one gradient, combines them and reads back a single magnitude, squared
// magnitude and angle. The tables then compare these with values for each use, image size and
// pixel type, because integer results depend on all three. The angle is in 1/256 turn and y points
// down, so (3, 4) is at about 218 and not at 38. Integer magnitudes are 16 times the length, and
// with one band the squared ones are 1/64 of the square.
struct Vector {
    double magnitude, squared, angle;
};

using Bands = std::array<double, 3>;

struct Size {
    // Not explicit, so that a plain number can stand for a square image in the calls below.
    Size(std::int32_t side) : x(side), y(side) {}
    Size(std::int32_t x, std::int32_t y) : x(x), y(y) {}
    std::int32_t x, y;
};

// Fills images of that size with one gradient and combines them. `bands` is 1 or 3.
Vector combine(PixelType type, Size size, std::int32_t bands, const Bands &x, const Bands &y, GradientUse use)
{
    const bool real = pelx::isFloat(type);
    const auto make = [&](PixelType of, std::int32_t count) {
        return BufferObject(pelx::hostSystem(), count, size.x, size.y, of);
    };
    const BufferObject dx = make(type, bands), dy = make(type, bands);
    for (std::int32_t band = 0; band < bands; ++band) {
        pelx::fillPixels(dx.band(band), x[static_cast<std::size_t>(band)]);
        pelx::fillPixels(dy.band(band), y[static_cast<std::size_t>(band)]);
    }
    // Integer sources give U16 magnitudes and U8 angles, whereas floats keep their own type for
    // both.
    const BufferObject magnitude = make(real ? type : PixelType::U16, 1), angle = make(real ? type : PixelType::U8, 1);
    // The value of all pixels.
    const auto valueOf = [&](const BufferObject &result) {
        // A float image can take results of every type used here, and it holds all 8-bit and
        // 16-bit integers exactly.
        const BufferObject values = make(PixelType::F32, 1);
        pelx::copyPixels(values.band(0), result.band(0));
        const auto at = [&](std::int32_t column, std::int32_t row) {
            return *reinterpret_cast<const float *>(values.band(0).part(column, row, 1, 1).address);
        };
        // All pixels had the same gradient, so they must agree wherever they lie in a row or
        // column.
        for (std::int32_t row = 0; row < size.y; ++row)
            for (std::int32_t column = 0; column < size.x; ++column)
                EXPECT_EQ(at(column, row), at(0, 0));
        return at(0, 0);
    };
    Vector result{};
    pelx::pim::combineGradients({&magnitude.band(0), nullptr, true}, dx.allBands(), dy.allBands(), use);
    // Must be read before the next call, which writes the plain magnitude into the same image.
    result.squared = valueOf(magnitude);
    pelx::pim::combineGradients({&magnitude.band(0), &angle.band(0)}, dx.allBands(), dy.allBands(), use);
    result.magnitude = valueOf(magnitude);
    result.angle = valueOf(angle);
    return result;
}

void expectNear(const Vector &is, const Vector &must, double tolerance)
{
    EXPECT_NEAR(is.magnitude, must.magnitude, tolerance);
    EXPECT_NEAR(is.squared, must.squared, tolerance);
    EXPECT_NEAR(is.angle, must.angle, tolerance);
}

TEST(GradientVectors, OfIntegersRoundAsTheirUserDoes)
{
    // For (0, 100) the exact values are 1600 and 10000 / 64 = 156.25; the filter's way gives 1596
    // and 152. Angles wrap, so 253 for (1, 0) is just 3 below 0, as 3 is 3 above it.
    const struct {
        double x, y;
        Vector filter, transform, small;
    } rows[] = {
        {0, 0, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}},
        {1, 0, {14, 0, 3}, {14, 0, 3}, {16, 0, 253}},
        {-1, 0, {14, 0, 127}, {14, 0, 127}, {16, 0, 126}},
        {3, 4, {78, 0, 219}, {80, 0, 219}, {80, 0, 218}},
        {0, 100, {1596, 152, 192}, {1600, 156, 192}, {1599, 156, 192}},
        {300, -400, {7996, 3900, 38}, {8000, 3904, 38}, {7999, 3905, 38}},
        {-1024, -1024, {23168, 32760, 96}, {23168, 32760, 96}, {23169, 32763, 96}},
    };
    for (const auto &row : rows) {
        SCOPED_TRACE(testing::Message() << row.x << ", " << row.y);
        const auto combined = [&](Size size, GradientUse use) {
            return combine(PixelType::S16, size, 1, {row.x}, {row.y}, use);
        };
        expectNear(combined(16, GradientUse::Filter), row.filter, 0);
        expectNear(combined(17, GradientUse::Transform), row.transform, 0);
        // With either side below 16 both uses give the same values, those of the third column.
        for (const GradientUse use : {GradientUse::Filter, GradientUse::Transform})
            for (const Size size : {Size{15, 16}, {16, 15}})
                expectNear(combined(size, use), row.small, 0);
    }
}

TEST(GradientVectors, OfFloatsAreExact)
{
    const auto combined = [](double x, double y, GradientUse use) {
        return combine(PixelType::F32, 5, 1, {x}, {y}, use);
    };
    expectNear(combined(3, 4, GradientUse::Transform), {5, 0.390625, 218.2186}, 1e-4);
    // In floats the filter still multiplies the length by 16, while the transform above gives the
    // plain 5.
    expectNear(combined(3, -4, GradientUse::Filter), {80, 0.390625, 37.7814}, 1e-4);
    expectNear(combined(0, 0, GradientUse::Filter), {0, 0, 0}, 0);
    expectNear(combined(-1, 1, GradientUse::Transform), {1.41421, 0.03125, 160}, 1e-4);
    // The exact angle is about 0.000004 below a whole turn, nearer than a float can tell from 256,
    // and it is not wrapped to 0.
    expectNear(combined(1, 1e-7, GradientUse::Transform), {1, 0.015625, 256}, 0);
    expectNear(combined(-1e18, 0, GradientUse::Transform), {1e18f, 1e36f / 64, 128}, 1e29);
}

// Products of the components are summed over the bands, and the magnitude is the root of the
// larger eigenvalue. For (1, 2, 3) and (4, 5, 6) the sums are 14, 77 and 32, the eigenvalue is
// 90.4, and 16 * 9.508 = 152.13. The squared result is 90.4 / 128 = 0.706. An orientation has no
// sign, so angles stay within half a turn: (3, 4) gives 90.2 instead of 218.2.
TEST(GradientVectors, OfThreeBandsShareOneOrientation)
{
    const struct {
        Bands x, y;
        Vector exact, integer; // the second one is rounded; the limits differ
    } rows[] = {
        {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}},
        {{0, 0, 0}, {1, 0, 0}, {16, 0.0078125, 64}, {16, 0, 64}},
        {{3, 0, 0}, {4, 0, 0}, {80, 0.1953125, 90.2186}, {80, 0, 90}},
        {{1, 2, 3}, {4, 5, 6}, {152.1285, 0.70627, 80.1604}, {152, 1, 80}},
        {{100, 0, 0}, {-1, 0, 0}, {1600.08, 78.1328, 0.4074}, {1600, 78, 0}},
        {{3, 0, 0}, {0, 1, 0}, {48, 0.0703125, 0}, {48, 0, 0}},
    };
    for (const auto &row : rows) {
        SCOPED_TRACE(testing::Message() << row.x[0] << ", " << row.y[0]);
        const auto combined = [&](const Bands &x, const Bands &y) {
            return combine(PixelType::F32, 5, 3, x, y, GradientUse::Filter);
        };
        expectNear(combined(row.x, row.y), row.exact, 1e-4);
        // Scaling all bands must scale the magnitude and leave the angle alone, even where squares
        // such as 1e-40 are below the smallest normal float.
        for (const double scale : {1e-20, 0.003, 1e12}) {
            const auto scaled = [scale](const Bands &bands) {
                return Bands{scale * bands[0], scale * bands[1], scale * bands[2]};
            };
            const Vector vector = combined(scaled(row.x), scaled(row.y));
            EXPECT_NEAR(vector.magnitude / scale, row.exact.magnitude, 1e-3) << scale;
            EXPECT_NEAR(vector.angle, row.exact.angle, 1e-4) << scale;
        }
        for (const std::int32_t size : {3, 5})
            expectNear(combine(PixelType::S16, size, 3, row.x, row.y, GradientUse::Filter), row.integer, 0);
    }
    // 16 * 5000 = 80000 is too much for 16 bits. The limit that it is held to depends on the size
    // of the image: 32767 for a side of 4, 65535 for a side of 3.
    EXPECT_EQ(combine(PixelType::S16, 4, 3, {3000}, {4000}, GradientUse::Filter).magnitude, 32767);
    EXPECT_EQ(combine(PixelType::S16, 3, 3, {3000}, {4000}, GradientUse::Filter).magnitude, 65535);
}

} // namespace
