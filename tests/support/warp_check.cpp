/*
 * Compares geometric transformations with interpolation computed in long double. check() goes
 * through types, interpolations, treatments of the outside and places of the images; runOnce()
 * executes one combination on noise. For each destination pixel it asks warp.position() for the
 * point in the source and expected() for the value there, which comes from nearestPixel() or
 * weightedMean() along with a tolerance. Positions where a tiny difference in rounding would
 * choose other pixels are left out, so runOnce() also makes sure that some pixels were compared.
 */
#include "support/warp_check.h"
#include "support/error.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

namespace test {

namespace {

constexpr std::int32_t Margin = 3; // of a view in its parent

// Pixels of the source, counted from those of the view: what may be read.
struct Readable {
    const Picture &picture;
    std::int32_t offset; // of the view in the picture
    // The bounds are inclusive. Left and top are negative when the parent's margin may be read as
    // well.
    std::int32_t left, top, right, bottom;

    // With an offset of 3, (-3, -3) is the first pixel of the parent.
    Value pixel(std::int32_t x, std::int32_t y) const { return picture.at(x + offset, y + offset); }
};

// What is known about a pixel: nothing certain, so that it isn't judged; no value, as the position
// is outside; or a value and the deviation it may have. runOnce() adds a tolerance of -1 for
// pixels that must stay as they were.
struct Expectation {
    bool uncertain = false;
    std::optional<Value> value = std::nullopt; // none: the position has no pixel
    Value tolerance = 0;
};

Value cubicWeight(Value distance)
{
    // At 0 the weight is 1, at 1 and from 2 on it is 0. Halfway between pixels the four weights
    // are -0.125, 0.625, 0.625 and -0.125: their sum is 1, but the negative ones can carry a
    // result beyond the range of its pixels.
    const Value d = std::fabs(distance);
    return d < 1 ? 1 - 2 * d * d + d * d * d : d < 2 ? 4 - 8 * d + 5 * d * d - d * d * d : 0;
}

bool isNear(Value a, Value b) { return std::fabs(a - b) < 0.01L; }

Expectation nearestPixel(const Readable &source, const Warp::Position &at)
{
    // The distance from the floor serves negative positions, too: 2.495 and -2.495 both count as
    // ties.
    const auto tied = [](Value value) { return isNear(value - std::floor(value), 0.5L); };
    if (tied(at.x) || tied(at.y))
        return {true};
    const Value x = std::floor(at.x + 0.5L), y = std::floor(at.y + 0.5L);
    // Written as a negation so that a position that is NaN counts as outside and never reaches the
    // casts below.
    if (!(x >= source.left && x <= source.right && y >= source.top && y <= source.bottom))
        return {};
    return {false, source.pixel(static_cast<std::int32_t>(x), static_cast<std::int32_t>(y))};
}

// The weighted mean of the pixels around a position: `before` of them to the left of its own, in the same way above,
// and one more to the right and below.
Expectation weightedMean(const Readable &source, const Warp::Position &at, std::int32_t before, Value (*weight)(Value))
{
    // Between these limits all pixels with a weight can be read. With columns 0 to 7 and `before`
    // 1 they are 1 and 6: a position of 5.5 uses columns 4 to 7.
    const Value lowX = source.left + before, lowY = source.top + before;
    const Value highX = source.right - before, highY = source.bottom - before;
    // This close to a limit, rounding decides between the weighted mean and the nearest pixel.
    if (isNear(at.x, lowX) || isNear(at.x, highX) || isNear(at.y, lowY) || isNear(at.y, highY))
        return {true};
    // Near the edge, where some of the pixels are lacking, the nearest one is expected instead, or
    // none if the position is outside altogether.
    if (!(at.x > lowX && at.x < highX && at.y > lowY && at.y < highY))
        return nearestPixel(source, at);
    const auto column = static_cast<std::int32_t>(std::floor(at.x)), row = static_cast<std::int32_t>(std::floor(at.y));
    Value sum = 0, lowest = HUGE_VALL, highest = -HUGE_VALL;
    for (std::int32_t y = row - before; y <= row + before + 1; ++y)
        for (std::int32_t x = column - before; x <= column + before + 1; ++x) {
            const Value pixel = source.pixel(x, y);
            sum += pixel * weight(at.x - x) * weight(at.y - y);
            lowest = std::min(lowest, pixel);
            highest = std::max(highest, pixel);
        }
    // The allowance grows with the contrast around the position: 1 where all pixels are equal,
    // almost 3 where they span 0 to 255.
    return {false, sum, 1 + (highest - lowest) / 128};
}

Expectation expected(const Readable &source, const Warp::Position &at, std::uint32_t mode)
{
    const auto whole = [](Value value) { return std::fabs(value - std::round(value)) < 1e-7L; };
    // On a whole position every interpolation yields the pixel itself, without tolerance. Coming
    // first, this also lets pixels at the edge be compared, which weightedMean() would call
    // uncertain.
    if ((mode & PIM_NEAREST) != 0 || (whole(at.x) && whole(at.y)))
        return nearestPixel(source, at);
    if ((mode & PIM_BILINEAR) != 0)
        return weightedMean(source, at, 0, [](Value distance) { return 1 - std::fabs(distance); });
    return weightedMean(source, at, 1, cubicWeight);
}

struct Types {
    std::uint32_t source, destination;
};

// How far a pixel is from what it must be. Narrow images hold the low bits of such results.
Value difference(const Types &types, std::uint32_t mode, Value is, Value must)
{
    // Any value but 0 sets the bit.
    if (types.destination == CORE_ONE_BIT)
        return is - (must != 0);
    if (isFloat(types.destination))
        return is - must;
    // These results are rounded and clamped to the destination's range.
    if ((mode & PIM_BICUBIC) != 0 || isFloat(types.source))
        return is - clampTo(types.destination, std::nearbyint(must));
    // The other results wrap around, so the distance is taken modulo the number of values a pixel
    // can have. The low byte of the type serves as the number of bits: with 8 of them, 3 instead
    // of 258 is off by 1, not by 255.
    return std::remainder(is - must, std::exp2(static_cast<Value>(types.destination & 0xFF)));
}

// InPlace also works on a view with margins; only Whole has none.
enum class Place : std::uint8_t { Whole, View, InPlace };

void runOnce(const Warp &warp, const Types &types, std::uint32_t mode, Place place, std::mt19937 &random)
{
    const std::int32_t offset = place == Place::Whole ? 0 : Margin;
    const auto parentOf = [&](std::uint32_t type, const Size &size) {
        auto image = std::make_unique<Image>(type, size.width + 2 * offset, size.height + 2 * offset);
        image->putNoise(random);
        return image;
    };
    const auto source = parentOf(types.source, warp.source);
    const auto other = place == Place::InPlace ? nullptr : parentOf(types.destination, warp.destination);
    const Image &destination = place == Place::InPlace ? *source : *other;
    // Both copies precede the warp, which overwrites its source when it works in place.
    const Picture from = source->get(), before = destination.get();

    // With names, since the end of a view is a call, which would clear the error.
    const Image fromView(*source, offset, offset, warp.source.width, warp.source.height);
    const Image toView(destination, offset, offset, warp.destination.width, warp.destination.height);
    warp.run(fromView, toView, mode);
    ASSERT_EQ(test::errorText(), "");

    // With either flag the source ends at the edge of its view; otherwise the margin around it
    // supplies pixels, too.
    const std::int32_t around = (mode & (PIM_INSIDE | PIM_CLEAR_OUTSIDE)) != 0 ? 0 : offset;
    const Readable readable{
        from, offset, -around, -around, warp.source.width + around - 1, warp.source.height + around - 1};
    const Picture result = destination.get();
    std::int32_t compared = 0;
    for (std::int32_t y = 0; y < result.height; ++y)
        for (std::int32_t x = 0; x < result.width; ++x) {
            const std::int32_t column = x - offset, row = y - offset;
            // The old pixel stands until something replaces it, so it is also what pixels beside
            // the view must hold.
            Expectation must{false, before.at(x, y), 0};
            const bool written =
                column >= 0 && column < warp.destination.width && row >= 0 && row < warp.destination.height;
            if (written) {
                const Expectation sampled = expected(readable, warp.position(column, row), mode);
                if (sampled.uncertain)
                    continue;
                if (sampled.value)
                    must = sampled;
                else if ((mode & PIM_CLEAR_OUTSIDE) != 0)
                    must.value = 0;
                else
                    must.tolerance = -1; // exactly what it was
                ++compared;
            }
            const Value is = result.at(x, y);
            // Pixels that must stay are compared directly, without the wrapping or clamping of
            // difference().
            if (!written || must.tolerance < 0)
                ASSERT_EQ(is, *must.value) << "pixel (" << column << ", " << row << ") must stay";
            else
                ASSERT_LE(std::fabs(difference(types, mode, is, *must.value)), must.tolerance)
                    << "pixel (" << column << ", " << row << ") is " << is << " instead of " << *must.value;
        }
    // Without this a warp whose positions are all uncertain would pass unchecked.
    ASSERT_GT(compared, 0);
}

} // namespace

void check(const Warp &warp)
{
    std::mt19937 random(1);
    std::vector<Types> pairs{{CORE_UNSIGNED_16, CORE_UNSIGNED_8}, {CORE_SIGNED_8, CORE_UNSIGNED_16},
                             {CORE_UNSIGNED_8, CORE_SIGNED_32},   {CORE_SIGNED_16, CORE_FLOAT_32},
                             {CORE_FLOAT_32, CORE_SIGNED_16},     {CORE_UNSIGNED_16, CORE_ONE_BIT}};
    for (const std::uint32_t type : AllTypes)
        pairs.push_back({type, type});
    pairs.push_back({CORE_FLOAT_32, CORE_ONE_BIT});
    const bool oneSize = warp.source.width == warp.destination.width && warp.source.height == warp.destination.height;
    for (const Types &types : pairs)
        for (const std::uint32_t interpolation : {PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC}) {
            // Between 0 and 1 there is nothing to interpolate; and where narrow images clamp, their borders don't.
            if (interpolation != PIM_NEAREST && types.destination == CORE_ONE_BIT)
                continue;
            // Between different types bicubic results are compared only for float destinations.
            if (interpolation == PIM_BICUBIC && types.source != types.destination && !isFloat(types.destination))
                continue;
            // Views run with all three values, whole images only with PIM_CLEAR_OUTSIDE and runs
            // in place only with 0: at most five runs for each pair of types and interpolation.
            for (const std::uint32_t added : {0u, PIM_INSIDE, PIM_CLEAR_OUTSIDE})
                for (const Place place : {Place::Whole, Place::View, Place::InPlace}) {
                    // In place the two views are the same pixels, so their size and type must
                    // agree.
                    if (place == Place::InPlace && (!oneSize || types.source != types.destination))
                        continue;
                    // What is added matters around views.
                    if (place != Place::View && added != (place == Place::Whole ? PIM_CLEAR_OUTSIDE : 0))
                        continue;
                    SCOPED_TRACE(warp.name + ", " + nameOf(types.destination) + " <- " + nameOf(types.source) +
                                 ", mode " + std::to_string(interpolation | added) +
                                 (place == Place::Whole  ? ""
                                  : place == Place::View ? ", a view"
                                                         : ", in place"));
                    runOnce(warp, types, interpolation | added, place, random);
                    if (testing::Test::HasFatalFailure())
                        return;
                }
        }
}

} // namespace test
