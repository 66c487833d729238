// PimPolarTransform: rings unrolled into strips and back, what a destination must hold, and what is refused.
#include "support/error.h"
#include "support/warp_check.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

using test::Image;
using test::Value;

// Angles are given in degrees, while the formulas below work in radians; multiplying by Degree
// converts them.
constexpr Value Pi = std::numbers::pi_v<Value>, Degree = Pi / 180;

// The arguments of one transform, with the geometry of its strip: columns follow the angle from
// startAngle to endAngle, rows follow the radius from endRadius at row 0 to startRadius. Either
// pair may run up or down.
struct Ring {
    double centreX, centreY, startRadius, endRadius, startAngle, endAngle;

    Value largest() const { return std::max(startRadius, endRadius); }
    // One column per pixel of arc at the larger radius. The sign gives the direction: when the end
    // angle is the smaller one, dividing a column by this makes the angle fall.
    Value columnsPerRadian() const { return endAngle > startAngle ? largest() : -largest(); }
    // Row 0 lies at endRadius, so the radius grows with the rows only if startRadius is the larger
    // one.
    Value rowStep() const { return startRadius > endRadius ? 1 : -1; }
    test::Size strip() const
    {
        // Adding a half and cutting off rounds to the nearest size. For radii 3 to 21.4 and angles
        // 20 to 300 the arc is 104.58 long, giving 105 columns, and the difference of 18.4 gives
        // 18 rows.
        return {static_cast<std::int32_t>(std::fabs(endAngle - startAngle) * Degree * largest() + 0.5L),
                static_cast<std::int32_t>(std::fabs(endRadius - startRadius) + 0.5)};
    }

    void transform(CoreIdentifier source, CoreIdentifier destination, std::uint32_t direction, std::uint32_t mode) const
    {
        // The two null pointers stand where TellsTheSizeOfItsDestination passes variables to
        // receive the size.
        PimPolarTransform(source, destination, centreX, centreY, startRadius, endRadius, startAngle, endAngle,
                          direction, mode, nullptr, nullptr);
    }
};

// Nowhere is far outside the sources used here, so no source pixel is near it. Undecided has a
// fraction of exactly one half.
constexpr test::Warp::Position Nowhere{-1e6L, -1e6L}, Undecided{-1e6L + 0.5L, 0}; // a tie isn't checked

TEST(PolarTransform, UnrollsRings)
{
    // A part of a ring; outwards and clockwise; a radius and a half turn that leave the image; a small strip.
    const Ring rings[] = {{40.3, 12.7, 3, 21.4, 20, 300}, {35, 10, 20, 6.5, 100, -71}, {5.5, 3.5, 0, 60, -180, 0}};
    // The strips of the first and third ring are wider than the 80 columns of the destination and
    // are cut off there; the second, of 60 by 14, leaves a part of it uncovered.
    for (const Ring &ring : rings) {
        const test::Size size{80, 24}, strip = ring.strip();
        test::check({"from angle " + std::to_string(ring.startAngle), size, size,
                     [&](CoreIdentifier source, CoreIdentifier destination, std::uint32_t mode) {
                         ring.transform(source, destination, PIM_TO_POLAR, mode);
                     },
                     [&](std::int32_t x, std::int32_t y) -> test::Warp::Position {
                         if (x >= strip.width || y >= strip.height)
                             return Nowhere;
                         // Column 0 lies exactly on the start angle and row 0 on the end radius.
                         const Value angle = ring.startAngle * Degree + x / ring.columnsPerRadian();
                         const Value radius = ring.endRadius + y * ring.rowStep();
                         // Rows grow downwards but angles turn counter-clockwise, hence the minus.
                         // For the first ring, pixel (0, 0) has angle 20 and radius 21.4 and comes
                         // from about (60.41, 5.38).
                         return {ring.centreX + radius * std::cos(angle), ring.centreY - radius * std::sin(angle)};
                     }});
    }
}

TEST(PolarTransform, RollsStripsUp)
{
    // The second one reaches its centre, which is a pixel.
    const Ring rings[] = {{20.3, 12.7, 3, 21.4, 20, 200}, {30, 10, 20, 0, 100, -70}, {5.5, 3.5, 2, 15, -300, -120}};
    for (const Ring &ring : rings) {
        const test::Size strip = ring.strip();
        test::check({"from angle " + std::to_string(ring.startAngle),
                     strip,
                     {50, 24},
                     [&](CoreIdentifier source, CoreIdentifier destination, std::uint32_t mode) {
                         ring.transform(source, destination, PIM_FROM_POLAR, mode);
                     },
                     [&](std::int32_t x, std::int32_t y) -> test::Warp::Position {
                         // The inverse of the formula in UnrollsRings: from a pixel back to its
                         // angle and radius. The height is flipped because rows grow downwards.
                         const Value right = x - ring.centreX, up = ring.centreY - y;
                         // The number of columns that a full turn would have, about 125.66 for a
                         // radius of 20.
                         const Value turn = 2 * Pi * ring.largest();
                         Value column = (std::atan2(up, right) - ring.startAngle * Degree) * ring.columnsPerRadian();
                         // atan2 gives angles from -Pi to Pi only, so the column may be off by
                         // whole turns. This brings it into the range from 0 up to one turn.
                         column -= std::floor(column / turn) * turn;
                         // Behind the last column nothing is near any more, whether the strip ends there or its
                         // parent, three columns farther.
                         for (const std::int32_t last : {strip.width - 1, strip.width + 2})
                             if (column > last - 0.01L && column < last + 0.51L)
                                 return Undecided;
                         // A column far behind the strip is counted from the other side, so that a
                         // pixel just before the first ray counts as near column 0: 125.4 out of
                         // 125.66 becomes -0.26.
                         if (column > strip.width + 3)
                             column -= turn;
                         // At the end radius this is row 0. For radii 3 to 21.4, a distance of
                         // 20.4 gives row 1.
                         return {column, (std::hypot(right, up) - ring.endRadius) * ring.rowStep()};
                     }});
    }
}

// An image of a smooth ramp, unrolled and rolled up again, shows the whole ring, also below its first ray.
TEST(PolarTransform, AFullTurnLeavesNoGap)
{
    const std::int32_t size = 101;
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_FLOAT_32})
        for (const std::uint32_t mode : {PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC})
            for (const auto &[start, end] : {std::pair{0.0, 360.0}, {90.0, -270.0}}) {
                // The centre is the middle pixel, and a radius of 44 keeps the ring inside the
                // image. A full turn has 276.46 columns, which round to 276, so the last ray and
                // the first are more than one column apart.
                const Ring ring{50, 50, 10, 44, start, end};
                const Image image(type, size, size), strip(type, ring.strip().width, ring.strip().height),
                    back(type, size, size);
                test::Picture ramp = image.get();
                for (std::int32_t y = 0; y < size; ++y)
                    for (std::int32_t x = 0; x < size; ++x)
                        ramp.at(x, y) = 1 + x + y;
                image.put(ramp);
                ring.transform(image, strip, PIM_TO_POLAR, mode);
                ring.transform(strip, back, PIM_FROM_POLAR, mode);
                const test::Picture result = back.get();
                for (std::int32_t y = 0; y < size; ++y)
                    for (std::int32_t x = 0; x < size; ++x) {
                        const double radius = std::hypot(x - 50, y - 50);
                        // The bounds stay clear of the ring's edges at 10 and 44, where the result
                        // depends on whether a strip pixel is near enough. Pixels in the hole and
                        // between 43.9 and 45 aren't compared.
                        const bool onRing = radius >= 10.6 && radius <= 43.9;
                        if (onRing || radius > 45) {
                            // On the ring a difference of 3 is allowed, since the pixels were
                            // resampled twice. Beyond it they must be exactly 0.
                            ASSERT_NEAR(result.at(x, y), onRing ? ramp.at(x, y) : 0, onRing ? 3 : 0)
                                << "at (" << x << ", " << y << "), mode " << mode << ", " << test::nameOf(type);
                        }
                    }
            }
}

TEST(PolarTransform, LeavesOutWhatLiesHalfAPixelBesideTheStrip)
{
    // Row 0 lies at a radius of 4.5: 5 pixels above the centre nothing of the strip is near, 4 pixels above it row 0
    // is.
    const Image strip(CORE_UNSIGNED_8, 30, 3, std::vector<Value>(90, 9));
    for (const std::uint32_t mode : {PIM_NEAREST, PIM_BILINEAR}) {
        const Image result(CORE_UNSIGNED_8, 11, 11);
        // Radii of 5 and 4 correspond to rows -0.5 and 0.5, so the two pixels checked lie half a
        // pixel to either side of row 0.
        Ring{5, 5, 1.5, 4.5, 0, 360}.transform(strip, result, PIM_FROM_POLAR, mode);
        EXPECT_EQ(result.get().at(5, 0), 0) << mode;
        EXPECT_EQ(result.get().at(5, 1), 9) << mode;
    }
}

// Coordinates that don't fit into the usual fixed-point numbers.
TEST(PolarTransform, FarFromTheOrigin)
{
    constexpr std::int32_t width = 200100;
    const Image image(CORE_UNSIGNED_8, width, 3), strip(CORE_UNSIGNED_8, 1, 60);
    test::Picture pixels = image.get();
    // Only the middle row, on which the ring is centred, gets values. The remainder by 251 fits
    // into a byte and differs between neighbours, so a shift by one column shows.
    for (std::int32_t x = 0; x < width; ++x)
        pixels.at(x, 1) = x % 251;
    image.put(pixels);
    // The strip has one column, at angle 0, and 60 rows. Row 0 reads column 200080 and each
    // further row one column less, all on whole pixels, so each mode must return the source value
    // exactly.
    const Ring right{200000, 1, 20, 80, 0, 1};
    for (const std::uint32_t mode : {PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC}) {
        right.transform(image, strip, PIM_TO_POLAR, mode);
        for (std::int32_t row = 0; row < 60; ++row)
            ASSERT_EQ(strip.get().at(0, row), (200080 - row) % 251) << "mode " << mode;
    }
    // Whatever the arguments are, nothing else is read or written.
    const double huge = 1e300, values[] = {-huge, -3e9, -150000, 0, 150000, huge, HUGE_VAL, std::nan("")};
    for (const double centre : values)
        for (const double start : values)
            for (const double end : values)
                for (const std::uint32_t direction : {PIM_TO_POLAR, PIM_FROM_POLAR}) {
                    // The strip is source and destination at once, and each combination of the
                    // values is tried in both directions.
                    Ring{centre, 1, start, end, 0, 90}.transform(strip, strip, direction, PIM_BILINEAR);
                    // Finite numbers are accepted however large they are, including 1e300;
                    // infinity and NaN must give an error.
                    const bool finite = std::isfinite(centre) && std::isfinite(start) && std::isfinite(end);
                    test::expectError(finite ? 0 : 45, finite ? 0 : 9);
                }
}

TEST(PolarTransform, TellsTheSizeOfItsDestination)
{
    // Strips are measured as length of arc by difference of radii, unrounded: 90 degrees at a
    // radius of 50 are 25 * Pi. Rolled up, the size reaches from the origin to the farthest pixel:
    // angles 200 to 300 around (100, 100) reach right to 125 and, at 270 degrees, down to 150,
    // giving 126 by 151.
    const struct {
        std::uint32_t direction;
        double startRadius, endRadius, startAngle, endAngle, sizeX, sizeY;
    } cases[] = {
        {PIM_DEFAULT, 10, 50, 0, 90, 25 * std::numbers::pi, 40},
        {PIM_FROM_POLAR, 0, 50, 0, 90, 151, 101},
        {PIM_FROM_POLAR, 0, 50, 200, 300, 126, 151},
        {PIM_FROM_POLAR, 50, 0, 10, -100, 151, 151},
    };
    for (const auto &test : cases) {
        double sizeX = 0, sizeY = 0;
        // No images are given, only places for the size, and that must count as a valid call.
        PimPolarTransform(0, 0, 100, 100, test.startRadius, test.endRadius, test.startAngle, test.endAngle,
                          test.direction, PIM_DEFAULT, &sizeX, &sizeY);
        EXPECT_NEAR(sizeX, test.sizeX, 1e-9);
        EXPECT_NEAR(sizeY, test.sizeY, 1e-9);
        EXPECT_EQ(CoreGetError(nullptr), 0);
    }
}

TEST(PolarTransform, SaysWhatIsWrong)
{
    const Image image(CORE_UNSIGNED_8, 2, 2, {1, 2, 3, 4});
    // Each angle must lie between -360 and 360, and the two may differ by at most 360: -360 and
    // 0.5 are both in range but 360.5 apart, which has its own error.
    const struct {
        double startAngle, endAngle;
        std::uint32_t direction, mode;
        std::int32_t number, subNumber;
    } cases[] = {
        {0, 90, PIM_TO_POLAR, PIM_BEST, 37, 6},        {0, 90, 3, PIM_NEAREST, 45, 8},
        {-360.5, 0, PIM_TO_POLAR, PIM_NEAREST, 48, 3}, {0, 360.5, PIM_TO_POLAR, PIM_NEAREST, 48, 3},
        {-360, 0.5, PIM_TO_POLAR, PIM_NEAREST, 47, 8}, {std::nan(""), 0, PIM_TO_POLAR, PIM_NEAREST, 48, 3},
    };
    // The same error is expected without a destination, so the arguments must be checked in that
    // case too.
    for (const auto &test : cases)
        for (const CoreIdentifier destination : {CoreIdentifier{image}, CoreIdentifier{0}}) {
            PimPolarTransform(image, destination, 0, 0, 0, 5, test.startAngle, test.endAngle, test.direction, test.mode,
                              nullptr, nullptr);
            test::expectError(test.number, test.subNumber);
        }
    // The image was both source and destination of refused calls and must still hold its first
    // pixels.
    EXPECT_EQ(image.pixels(), (std::vector<Value>{1, 2, 3, 4}));
}

} // namespace
