// The angles of edges.
#include "filters/edge_angles.h"

#include "filters/arctangent.h"
#include "filters/edge_stages.h"

#include <array>
#include <bit>

namespace pelx::pim {

namespace {

// --- Tables of the fast angles: what belongs to the ratio i / 128 of both components, and behind that what is left to
// a quarter turn ---

constexpr std::int32_t RatioSteps = 128, SecondHalf = RatioSteps + 1;

template <class T>
constexpr std::array<T, 2 * SecondHalf> arctangents(double turn)
{
    std::array<T, 2 * SecondHalf> table{};
    for (int i = 0; i <= RatioSteps; ++i) {
        const double angle = __builtin_atan(i / 128.0);
        table[static_cast<std::size_t>(i)] = static_cast<T>(angle * turn / (2 * std::numbers::pi) + 0.5);
        table[static_cast<std::size_t>(SecondHalf + i)] =
            static_cast<T>((std::numbers::pi / 2 - angle) * turn / (2 * std::numbers::pi) + 0.5);
    }
    return table;
}
// const, as not every compiler knows arctangents beforehand.
const auto ArctanTable8 = arctangents<std::uint8_t>(255);
const auto ArctanTable16 = arctangents<std::uint16_t>(65536);

// --- The extended tier: an odd polynomial for the arctangent of 0 .. 1. Its results depend on the order of the steps.
// ---

constexpr float fromBits(std::uint32_t bits) { return std::bit_cast<float>(bits); }

struct In8Bits {
    static constexpr float HalfTurn = 128;
    static float arctangent(float t)
    {
        const float t2 = t * t, t3 = t * t2, t5 = t3 * t2;
        return (t * fromBits(0x422251E7) + t3 * fromBits(0xC13E89AF)) + t5 * fromBits(0x40587C9A);
    }
};

struct In16Bits {
    static constexpr float HalfTurn = 32768;
    static float arctangent(float t)
    {
        const float t2 = t * t, t3 = t * t2, t5 = t3 * t2, t7 = t5 * t2, t9 = t7 * t2;
        return (((t * fromBits(0x4622F4A6) + t3 * fromBits(0xC5578487)) + t5 * fromBits(0x44EC940D)) +
                t7 * fromBits(0xC463523C)) +
               t9 * fromBits(0x436419CF);
    }
};

constexpr std::uint32_t SignBit = 0x80000000;
constexpr std::uint32_t bitsOf(float value) { return std::bit_cast<std::uint32_t>(value); }

template <class Unit>
void approximate(std::uint32_t *angles, const float *gx, const float *gy, std::int32_t count)
{
    for (std::int32_t i = 0; i < count; ++i) {
        const float x = gx[i], y = gy[i], ax = std::fabs(x), ay = std::fabs(y);
        const float octant = Unit::arctangent(std::min(ax, ay) / std::max(std::max(ax, ay), 1.0f));
        // Added to the nearest axis or subtracted from it: the sign as a bit takes the compiler half the time.
        const std::uint32_t steep = ax < ay ? SignBit : 0;
        const std::uint32_t sign = (bitsOf(x) ^ bitsOf(y) ^ steep) & SignBit;
        const float axis = ax < ay ? std::copysign(Unit::HalfTurn / 2, y) : x < 0 ? Unit::HalfTurn : 0.0f;
        angles[i] = wholeNumber(axis + fromBits(bitsOf(octant) ^ sign));
    }
}

// How many units of the portable tier make a degree.
double unitsPerDegree(PixelType type, bool reserved)
{
    switch (depthOf(type)) {
    case 8: return reserved ? 0.7084 : 0.711112;
    case 16: return reserved ? 182.042 : 182.044445;
    default: return isFloat(type) ? 1 : reserved ? 11930464.71 : 11930464.711112;
    }
}

} // namespace

void EdgeAngles::operator()(std::uint32_t *angles, const float *x, const float *y, std::int32_t count) const
{
    if (tier == Tier::Extended)
        depthOf(type) == 8 ? approximate<In8Bits>(angles, x, y, count) : approximate<In16Bits>(angles, x, y, count);
    else if (fast)
        lookUp(angles, x, y, count);
    else
        roundOnce(angles, x, y, count);
}

// The MMX tier's exact angles: rounded once, over the whole turn.
void EdgeAngles::roundOnce(std::uint32_t *angles, const float *x, const float *y, std::int32_t count) const
{
    const bool fromZero = !isSigned(type); // else from minus half a turn
    const int turn = (1 << depthOf(type)) - (!reserved ? 0 : fromZero ? 1 : 2);
    const double unitsPerRadian = turn / (2 * std::numbers::pi);
    for (std::int32_t i = 0; i < count; ++i) {
        const double angle = angleOf(x[i], y[i]);
        const double positive = fromZero && angle < 0 ? angle + 2 * std::numbers::pi : angle;
        angles[i] = wholeNumber(positive * unitsPerRadian);
    }
}

// Its fast ones: from whole numbers of 8 bits, and by a table.
void EdgeAngles::lookUp(std::uint32_t *angles, const float *x, const float *y, std::int32_t count) const
{
    const auto whole = [](float value) { return static_cast<float>(static_cast<std::int32_t>(value)); };
    for (std::int32_t i = 0; i < count; ++i) {
        const float ax = std::fabs(x[i]), ay = std::fabs(y[i]), larger = std::max(std::max(ax, ay), 1.0f);
        // 128 / the power of two in the larger one, which comes to 128 .. 255 by it.
        const float scale = fromBits(bitsOf(128) + bitsOf(1) - (bitsOf(larger) & bitsOf(INFINITY)));
        const float large = whole(larger * scale), small = whole(std::min(ax, ay) * scale);
        const float reciprocal = whole((65536 + whole(large / 2)) / large);
        const std::int32_t ratio = static_cast<std::int32_t>(reciprocal * small + 372) >> 9;
        angles[i] = static_cast<std::uint32_t>(ratio + (ay > ax ? SecondHalf : 0));
    }
    // The places wait in `angles` for a loop of their own: no compiler vectorises a look-up.
    for (std::int32_t i = 0; i < count; ++i)
        angles[i] = depthOf(type) == 8 ? ArctanTable8[angles[i]] : ArctanTable16[angles[i]];

    // Where the quadrants begin whose x, whose y, and whose both are below 0.
    const bool shorter = reserved && isSigned(type);
    const std::uint32_t turn = 1u << depthOf(type), half = shorter ? turn / 2 - 1 : turn / 2;
    const std::uint32_t below = shorter ? 0 : reserved ? turn - 1 : turn, both = shorter ? 1 - half : half;
    for (std::int32_t i = 0; i < count; ++i) {
        // Masks, since nobody can foresee the quadrant of the next pixel.
        const std::uint32_t left = x[i] < 0 ? ~0u : 0, down = y[i] < 0 ? ~0u : 0, back = left ^ down;
        const std::uint32_t start = (left & ~down & half) + (down & ~left & below) + (left & down & both);
        angles[i] = start + (angles[i] ^ back) - back;
    }
}

// The portable tier rounds the angle within its quadrant.
void EdgeAngles::operator()(double *angles, const double *gx, const double *gy, std::int32_t count) const
{
    const bool whole = !isFloat(type);
    const double unit = unitsPerDegree(type, reserved);
    const double half = std::trunc(180 * unit + 0.5);
    const double turn = reserved && isSigned(type) ? 0 : std::trunc(360 * unit + 0.5);
    const auto inQuadrant = [=](double x, double y, double angle) {
        const double start = x < 0 ? half : y < 0 ? turn : 0;
        return (x < 0) == (y < 0) ? start + angle : start - angle;
    };
    if (!fast) {
        constexpr double degreesPerRadian = 57.29577951308232;
        for (std::int32_t i = 0; i < count; ++i) {
            const double angle = angleOf(std::fabs(gx[i]), std::fabs(gy[i])) * degreesPerRadian * unit;
            angles[i] = inQuadrant(gx[i], gy[i], whole ? std::trunc(angle + 0.5) : angle);
        }
        return;
    }
    const double unitsPerEntry = whole ? std::ldexp(1, depthOf(type) - 16) : 360.0 / 65536;
    const double rounding = real ? 0.5 : 0;
    // The look-up has a loop of its own, since no compiler vectorises it; places in the table wait in `angles`.
    for (std::int32_t i = 0; i < count; ++i) {
        const double x = std::fabs(gx[i]), y = std::fabs(gy[i]);
        const double ratio = std::min(x, y) / std::max(std::max(x, y), std::numeric_limits<double>::min()) * RatioSteps;
        // Not of infinite gradients: there the ratio is no number.
        const int place = ratio >= 0 ? static_cast<int>(ratio + rounding) : 0;
        angles[i] = x > y || y == 0 ? place : SecondHalf + place;
    }
    for (std::int32_t i = 0; i < count; ++i)
        angles[i] = ArctanTable16[static_cast<std::size_t>(angles[i])];
    for (std::int32_t i = 0; i < count; ++i) {
        const double angle = angles[i] * unitsPerEntry;
        // Through an integer: not every processor truncates vectors of doubles.
        angles[i] = inQuadrant(gx[i], gy[i], whole ? static_cast<std::int32_t>(angle + 0.5) : angle);
    }
}

} // namespace pelx::pim
