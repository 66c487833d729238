// PimRotate, PimWarp and PimPolarTransform.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/geometry_layers.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure NoSuchWarp{45, 8, "there is no such way to warp"};
constexpr Failure BadMode{37, 6, "there is no such interpolation mode"};
constexpr Failure TwoWays{47, 7, "beside a matrix there is no second table"};
constexpr Failure WrongMatrix{47, 9, "the matrix must have 3 columns and 2 or 3 rows of floats, in one band"};
constexpr Failure WrongWidth{45, 2, "the tables must be as wide as the destination"};
constexpr Failure WrongHeight{45, 3, "the tables must be as high as the destination"};
constexpr Failure WrongTableType{45, 6, "the tables must both have signed 16-bit entries, or both signed 32-bit ones"};
constexpr Failure NoDirection{45, 8, "the direction must be PIM_TO_POLAR or PIM_FROM_POLAR"};
constexpr Failure AngleOutOfRange{48, 3, "angles must lie between -360 and 360 degrees"};
constexpr Failure AnglesTooFarApart{47, 8, "the angles are more than 360 degrees apart"};
constexpr Failure NotFinite{45, 9, "angles, centres and radii must be finite numbers"};

constexpr std::uint32_t UsualMode = 0x8000 | PIM_NEAREST; // 0x8000 is for other systems, and changes nothing
// Multiplying by this turns degrees into radians, which std::sin and std::cos expect.
constexpr double Degree = std::numbers::pi / 180;

// One way to interpolate, and at most one of the words that may be added.
bool isMode(std::uint32_t mode,
            std::initializer_list<std::uint32_t> interpolations = {PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC})
{
    constexpr std::uint32_t additions[] = {0, 0x8000, PIM_INSIDE, PIM_CLEAR_OUTSIDE, PIM_ANY_BORDER};
    // The whole word is compared, not single bits: PIM_BILINEAR | PIM_INSIDE passes, but one
    // unknown bit beside them makes each comparison fail. The 0 among the additions stands for an
    // interpolation on its own.
    return std::ranges::any_of(interpolations, [=](std::uint32_t interpolation) {
        return std::ranges::any_of(additions, [=](std::uint32_t added) { return mode == (interpolation | added); });
    });
}

// Called whether or not the call is being checked, since the arithmetic that follows has no
// meaning for infinities or for values that aren't numbers.
void requireFinite(std::initializer_list<double> numbers)
{
    if (!std::ranges::all_of(numbers, [](double number) { return std::isfinite(number); }))
        throw NotFinite;
}

// The first rule that a call of PimWarp breaks, or null.
const Failure *brokenRule(const ServedCall &served, std::uint32_t warp, std::uint32_t mode)
{
    // For fixed tables the lowest six bits are ignored, so they may hold any number from 0 to 63.
    // PIM_TABLES alone must match exactly.
    const bool tables = warp == PIM_TABLES || (warp & ~63u) == PIM_FIXED_TABLES(0);
    if (!tables && warp != PIM_WARP_MATRIX)
        return &NoSuchWarp;
    // Beside a matrix, argument 3 was sent as a plain value and not as an object, so it is read as
    // a number and must be 0.
    if (!tables && served.integer(3) != 0)
        return &TwoWays;
    const BufferObject &first = served.buffer(2);
    // The width counts columns, so a matrix is 3 wide and 2 or 3 high; one that is 2 wide and 3
    // high is refused.
    if (!tables && (first.sizeX() != 3 || (first.sizeY() != 2 && first.sizeY() != 3) || !isFloat(first.type()) ||
                    first.bands() != 1))
        return &WrongMatrix;
    if (!isMode(mode))
        return &BadMode;
    // The mode is tested before this return, as it matters to both ways of warping. What follows
    // reads argument 3 as a buffer, which it is just for tables.
    if (!tables)
        return nullptr;
    const BufferObject &to = served.buffer(1), &second = served.buffer(3);
    // The tables are measured against the destination, not the source: they have one entry for
    // each pixel that is written.
    if (first.sizeX() != to.sizeX() || second.sizeX() != to.sizeX())
        return &WrongWidth;
    if (first.sizeY() != to.sizeY() || second.sizeY() != to.sizeY())
        return &WrongHeight;
    // Testing the first table for a known type is enough, because the second must then have the
    // same one.
    const bool sound = first.type() == PixelType::S16 || first.type() == PixelType::S32;
    return sound && first.type() == second.type() ? nullptr : &WrongTableType;
}

// What describes a ring, in the order of the arguments.
struct Ring {
    // Angles are in degrees and radii in pixels. Either start may be larger than its end.
    double centreX, centreY, startRadius, endRadius, startAngle, endAngle;
};

// A size in pixels, left unrounded.
struct Extent {
    double x, y;
};

// The strip is as wide as the arc at the larger radius is long, so the outer circle keeps its
// resolution, and as high as the radii are apart. From 0 to 90 degrees with radii 50 and 100, that
// is about 157.08 by 50. The order of start and end doesn't matter.
Extent sizeOfStrip(const Ring &ring)
{
    return {std::fabs(ring.endAngle - ring.startAngle) * Degree * std::max(ring.startRadius, ring.endRadius),
            std::fabs(ring.endRadius - ring.startRadius)};
}

// Of an image that shows the ring from pixel (0, 0) on.
Extent sizeOfPlane(const Ring &ring)
{
    // Sorted, so that a ring that runs backwards gives the same size. Given a list, std::minmax
    // returns copies, so nothing refers to the list once it is gone.
    const auto [from, to] = std::minmax({ring.startAngle, ring.endAngle});
    // The ends are left out, because the loop over the corners covers them.
    const auto crosses = [from = from, to = to](double angle) { return from < angle && angle < to; };
    // Starts below any number, so that the first corner replaces it even if the ring lies left of
    // or above the origin.
    Extent size{-HUGE_VAL, -HUGE_VAL};
    // The rightmost and lowest points of a ring are either corners or places where an arc points
    // straight right or straight down, so these are the candidates for each radius.
    for (const double radius : {ring.startRadius, ring.endRadius}) {
        for (const double angle : {from, to}) {
            // The 1 turns the coordinate of the last pixel into a size. With centre (100, 100), an
            // outer radius of 50 and angles from 0 to 90, the size is 151 by 101. Rows count
            // downwards while angles turn upwards, hence the minus in the next line.
            size.x = std::max(size.x, ring.centreX + radius * std::cos(angle * Degree) + 1);
            size.y = std::max(size.y, ring.centreY - radius * std::sin(angle * Degree) + 1);
        }
        // From -45 to 45 degrees, the corners of that circle reach about 136.4, but the arc
        // between them reaches 151. Within the permitted angles, 360 and -360 can be no more than
        // ends, so they need no test.
        if (crosses(0))
            size.x = std::max(size.x, ring.centreX + radius + 1);
        // Straight down is 270 degrees or, for negative angles, -90.
        if (crosses(270) || crosses(-90))
            size.y = std::max(size.y, ring.centreY + radius + 1);
    }
    return size;
}

} // namespace

void PimRotate(CoreIdentifier source, CoreIdentifier destination, double angle, double sourceX, double sourceY,
               double destinationX, double destinationY, uint32_t mode)
{
    CallMessage("PimRotate", 0x2801403, PimRotateUnpack)
        .image(source)
        .image(destination)
        .value(angle)
        .value(sourceX)
        .value(sourceY)
        .value(destinationX)
        .value(destinationY)
        .value(mode)
        .run();
}

void PimRotateUnpack(CallObject *call)
{
    const ServedCall served(call);
    std::uint32_t mode = served.word(7);
    if (served.checking() && mode != PIM_DEFAULT && !isMode(mode, {PIM_NEAREST, PIM_BEST, PIM_BILINEAR, PIM_BICUBIC}))
        throw BadMode;
    // The layer below gets a mode that names an interpolation. PIM_BEST keeps its own bit and
    // gains that of PIM_BILINEAR.
    if ((mode & PIM_DEFAULT) != 0)
        mode = UsualMode;
    else if ((mode & PIM_BEST) != 0)
        mode |= PIM_BILINEAR;
    requireFinite({served.number(2), served.number(3), served.number(4), served.number(5), served.number(6)});
    // Whole turns are dropped: 810 degrees are 2.25 turns, which leaves 0.25 and so 90 degrees.
    // The sign survives, so -90 stays -90 here and becomes 270 below.
    const double turns = served.number(2) * (1 / 360.0);
    double angle = (turns - std::trunc(turns)) * 360;
    if (angle < 0)
        angle += 360;
    // A tiny negative angle plus 360 is rounded to exactly 360. Setting it to 0 keeps the promise
    // that the angle is at least 0 and below 360.
    if (angle == 360)
        angle = 0;
    RotateOverPieces(served.buffer(1), served.buffer(0), angle, served.number(3), served.number(4), served.number(5),
                     served.number(6), static_cast<std::int32_t>(mode));
}

void PimWarp(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier matrixOrColumns, CoreIdentifier rows,
             uint32_t warp, uint32_t mode)
{
    // Replaced here, because isMode, through which the rules test the mode, has no case for the
    // default.
    if (mode == PIM_DEFAULT)
        mode = UsualMode;
    CallMessage message("PimWarp", 0x2801404, PimWarpUnpack);
    message.image(source).image(destination);
    // PimWarpUnpack tests the same bit to decide whether argument 3 is a buffer. The two must
    // agree, or a plain value would be read as an object.
    if ((warp & PIM_TABLES) != 0)
        message.object(LookUpTableKind, matrixOrColumns).object(LookUpTableKind, rows);
    else
        message.object(MatrixKind, matrixOrColumns).value(rows);
    message.value(warp).value(mode).run();
}

void PimWarpUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t warp = served.word(4);
    if (served.checking())
        throwIf(brokenRule(served, warp, served.word(5)));
    BufferObject *const rows = (warp & PIM_TABLES) != 0 ? &served.buffer(3) : nullptr;
    WarpOverPieces(served.buffer(1), served.buffer(0), served.buffer(2), rows, served.integer(4), served.integer(5));
}

void PimPolarTransform(CoreIdentifier source, CoreIdentifier destination, double centreX, double centreY,
                       double startRadius, double endRadius, double startAngle, double endAngle, uint32_t direction,
                       uint32_t mode, double *sizeX, double *sizeY)
{
    if (direction == PIM_DEFAULT)
        direction = PIM_TO_POLAR;
    if (mode == PIM_DEFAULT)
        mode = UsualMode;
    const Ring ring{centreX, centreY, startRadius, endRadius, startAngle, endAngle};
    // The size is worked out on the caller's side, before any rule is tested, so it is written
    // even if the call is refused later. A direction without the bit of PIM_TO_POLAR gets the size
    // of the plane.
    const Extent size = (direction & PIM_TO_POLAR) != 0 ? sizeOfStrip(ring) : sizeOfPlane(ring);
    if (sizeX != nullptr)
        *sizeX = size.x;
    if (sizeY != nullptr)
        *sizeY = size.y;

    CallMessage message("PimPolarTransform", 0x2801405, PimPolarTransformUnpack);
    // With neither image, just the size is wanted, and a plain 0 keeps the place so that later
    // arguments hold their indexes. Once a destination is given, the source is sent as an image
    // even if it is 0.
    source != 0 || destination != 0 ? message.image(source) : message.value(0);
    message.optionalImage(destination);
    for (const double value : {centreX, centreY, startRadius, endRadius, startAngle, endAngle})
        message.value(value);
    message.value(direction).value(mode).run();
}

void PimPolarTransformUnpack(CallObject *call)
{
    const ServedCall served(call);
    const Ring ring{served.number(2), served.number(3), served.number(4),
                    served.number(5), served.number(6), served.number(7)};
    const std::uint32_t direction = served.word(8);
    if (served.checking()) {
        // Something that isn't a number fails this comparison too, and is reported as an angle out
        // of range when the call is checked.
        const auto isInRange = [](double angle) { return std::fabs(angle) <= 360; };
        if (!isMode(served.word(9)))
            throw BadMode;
        if (direction != PIM_TO_POLAR && direction != PIM_FROM_POLAR)
            throw NoDirection;
        if (!isInRange(ring.startAngle) || !isInRange(ring.endAngle))
            throw AngleOutOfRange;
        // Angles of -200 and 200 each pass on their own, but are 400 degrees apart.
        if (!isInRange(ring.startAngle - ring.endAngle))
            throw AnglesTooFarApart;
    }
    requireFinite({ring.centreX, ring.centreY, ring.startRadius, ring.endRadius, ring.startAngle, ring.endAngle});
    // The source is read inside this branch because argument 0 may be a plain 0 if there is no
    // destination.
    if (BufferObject *const destination = served.optionalBuffer(1)) // else only the size was asked for
        PolarTransformOverPieces(*destination, served.buffer(0), ring.centreX, ring.centreY, ring.startRadius,
                                 ring.endRadius, ring.startAngle, ring.endAngle, served.integer(8), served.integer(9));
}
