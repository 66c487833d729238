// Curvatures from second derivatives: what each way of computing them gives for single pixels.
#include "filters/second_derivatives.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

using pelx::BufferObject;
using pelx::PixelType;

// Images filled with one value stand for the second derivatives, combineSecondDerivatives turns
// them into curvature, orientation, Laplacian or pair angle, and one pixel of each output is
// compared. The type and the size of the images select the way of computing: floats, small images
// of integers and larger ones each have their own expected numbers. An output that cannot be
// computed from what is given has to be refused by a false return value.
struct Matrix {
    double xx, yy, xy;
};

// An orientation counts 256 steps to a full turn: 64 is a right angle. The squared curvature keeps
// the sign of the curvature.
struct Results {
    double curvature, squared, orientation;
};

struct Filled : BufferObject {
    Filled(PixelType type, std::int32_t size, double value) : BufferObject(pelx::hostSystem(), 1, size, size, type)
    {
        pelx::fillPixels(band(0), value);
    }
};

// The last pixel.
double valueOf(const BufferObject &image)
{
    // The copy converts to float, so that one function reads bytes, 16-bit integers and floats
    // alike.
    const Filled value(PixelType::F32, 1, 0);
    pelx::copyPixels(value.band(0), image.band(0).part(image.sizeX() - 1, image.sizeY() - 1, 1, 1));
    return *reinterpret_cast<const float *>(value.band(0).address);
}

Results combine(PixelType type, std::int32_t size, const Matrix &matrix)
{
    // Orientations of integer images are bytes, those of float images are floats.
    const Filled xx(type, size, matrix.xx), yy(type, size, matrix.yy), xy(type, size, matrix.xy),
        curvature(type, size, 0), orientation(pelx::isFloat(type) ? type : PixelType::U8, size, 0);
    pelx::pim::CurvatureOutputs outputs{.curvature = &curvature.band(0), .orientation = &orientation.band(0)};
    Results results{};
    EXPECT_TRUE(pelx::pim::combineSecondDerivatives(outputs, xx.band(0), yy.band(0), &xy.band(0)));
    // Both results have to be read before the second call, which writes into the same images.
    results.curvature = valueOf(curvature);
    results.orientation = valueOf(orientation);
    outputs.squared = true;
    EXPECT_TRUE(pelx::pim::combineSecondDerivatives(outputs, xx.band(0), yy.band(0), &xy.band(0)));
    results.squared = valueOf(curvature);
    return results;
}

TEST(SecondDerivatives, GiveCurvatureAndOrientation)
{
    // For 30, 10, 20 the mean is 20 and the root of 10² + 20² is 22.3607. Their sum 42.3607 times
    // 32 gives 1355.54, its square divided by 32 gives 56.076. In the row that wraps around,
    // -46296 + 65536 = 19240 and -65408 + 65536 = 128.
    const struct {
        Matrix matrix;
        std::optional<Results> real, few, many; // floats; integers below 16 x 16 pixels, and from there on
    } rows[] = {
        {{0, 0, 0}, Results{0, 0, 0}, Results{0, 0, 128}, Results{0, 0, 127}},
        {{100, 0, 0}, Results{3200, 312.5, 0}, Results{3199, 312, 128}, Results{3136, 300, 0}},
        {{0, -100, 0}, Results{-3200, -312.5, 64}, Results{-3199, -312, 63}, Results{-3136, -300, 64}},
        {{0, 0, 100}, Results{-3200, -312.5, 32}, Results{-3197, -311, 32}, Results{3072, 288, 95}},
        {{30, 10, 20}, Results{1355.5417, 56.07585, 105.44535}, Results{1317, 52, 104}, {}},
        {{200, -100, 60}, {}, {}, Results{6720, 1378, 120}},
        {{-300, -200, 150}, {}, {}, Results{-12864, -5050, 26}},
        {{1023, -1023, 1023}, Results{-46295.695, -65408.063, 48}, Results{19240, 128, 48}, {}}, // 16 bits wrap around
        {{1500, 1000, 0}, {}, {}, Results{32064, 31374, 64}},
    };
    for (const auto &[matrix, real, few, many] : rows) {
        SCOPED_TRACE(testing::Message() << matrix.xx << ", " << matrix.yy << ", " << matrix.xy);
        // An empty expectation skips the comparison, though the images are still combined and the
        // calls must succeed.
        const auto expect = [](const Results &is, const std::optional<Results> &must, double tolerance) {
            if (must) {
                EXPECT_NEAR(is.curvature, must->curvature, tolerance);
                EXPECT_NEAR(is.squared, must->squared, tolerance);
                EXPECT_NEAR(is.orientation, must->orientation, tolerance);
            }
        };
        // Floats may be off a little; integers must match exactly, on both sides of the 16 pixels
        // where their numbers change.
        expect(combine(PixelType::F32, 3, matrix), real, 0.005);
        expect(combine(PixelType::S16, 15, matrix), few, 0);
        expect(combine(PixelType::S16, 17, matrix), many, 0);
    }
}

TEST(SecondDerivatives, GiveTheLaplacian)
{
    for (const PixelType type : {PixelType::S16, PixelType::F32}) {
        // The Laplacian is -3 + 4 = 1. The pair angle is that of the point (-3, 4), 126.87
        // degrees, which is 90.2186 of 256 steps.
        const Filled xx(type, 2, -3), yy(type, 2, 4), sum(type, 2, 0), angle(type, 2, 0);
        const auto combined = [&](const pelx::pim::CurvatureOutputs &outputs) {
            return pelx::pim::combineSecondDerivatives(outputs, xx.band(0), yy.band(0), nullptr);
        };
        EXPECT_TRUE(combined({.laplacian = &sum.band(0)}));
        EXPECT_EQ(valueOf(sum), 1);
        // Without the mixed derivative there is a Laplacian but no curvature.
        EXPECT_FALSE(combined({.curvature = &sum.band(0)}));
        // Integers have no pair angle: the call returns false and the image keeps its 0.
        EXPECT_EQ(combined({.pairAngle = &angle.band(0)}), pelx::isFloat(type));
        EXPECT_NEAR(valueOf(angle), pelx::isFloat(type) ? 90.2186 : 0, 1e-4);
    }
}

} // namespace
