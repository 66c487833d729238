// PimEdgeDetect: magnitudes and angles against plain formulas, and what becomes of weak edges on each processor tier.
#include "support/error.h"
#include "support/neighbourhood_check.h"
#include "support/tiers.h"

#include "core/system.h"
#include "core/test_controls.h"
#include "layers/record_server.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using test::Extended;
using test::Image;
using test::Mmx;
using test::Neighbours;
using test::Offering;
using test::Picture;
using test::Portable;
using test::Tiers;
using test::Value;

// Tests PimEdgeDetect in two manners: sweeps over types, sizes and processor tiers that judge
// pixels by plain formulas, and small made-up images whose results are written out. In the sweeps,
// EdgeCheck holds one set of arguments, and its run hands test::check the call together with two
// judges. These are expected, which gives one value for a magnitude, and rightAngle, which allows
// a tolerance because tiers round angles differently; both start from the same gradient. Strip
// cutting and allocation failures are settings that outlast a call, so the tests that use them
// switch them off at their end.
constexpr std::uint32_t BothExact = PIM_EXACT_ANGLE | PIM_EXACT_MAGNITUDE;
// PIM_DEFAULT counts as fast for both parts, so these are the four pairings of fast and exact. The
// sweeps pick one with % 4 and have to change if an entry is added.
constexpr std::uint32_t Ways[] = {PIM_DEFAULT, BothExact, PIM_FAST_ANGLE | PIM_EXACT_MAGNITUDE,
                                  PIM_EXACT_ANGLE | PIM_FAST_MAGNITUDE};

// The low eight bits of a type hold its depth in bits.
int depthOf(std::uint32_t type) { return static_cast<int>(type & 0xFF); }
bool isNarrow(std::uint32_t type) { return depthOf(type) == 8 || depthOf(type) == 16; }

// One call of PimEdgeDetect with the means to judge its two results. The overscan comes last and
// has a default, so the braces of a test may leave it out.
struct EdgeCheck {
    std::uint32_t source, magnitude, angle, control;
    std::int32_t threshold;
    std::int32_t overscan = CORE_OVERSCAN_NEAREST;

    // A single image of floats, even a destination, moves the whole reckoning to single precision.
    bool real() const { return test::isFloat(source) || test::isFloat(magnitude) || test::isFloat(angle); }
    bool marked() const { return (control & PIM_MARK_NO_EDGE) != 0; }
    // The word names the fast flag of one part, angle or magnitude; PIM_DEFAULT turns on both.
    bool fast(std::uint32_t word) const { return (control & (PIM_DEFAULT | word)) != 0; }

    // The components; y points up. Those of integers are exact, but for 32-bit ones, which wrap around.
    std::array<Value, 2> gradient(const Neighbours &pixel) const
    {
        // Number sets the precision of each step. For float the casts round after each difference
        // and again after the first addition, so the order of the three terms is part of the
        // expected result and must not be rearranged.
        const auto sums = [&]<class Number>(Number) -> std::array<Value, 2> {
            const auto difference = [&](int x1, int y1, int x2, int y2) {
                return static_cast<Number>(static_cast<Number>(pixel(x1, y1)) - static_cast<Number>(pixel(x2, y2)));
            };
            // Both components weigh the middle difference twice. On a slope of 6 per column and 1
            // per row downwards, x is 2 * 6 * 4 = 48 and y, top minus bottom, is -2 * 4 = -8.
            return {
                static_cast<Number>(difference(1, -1, -1, -1) + 2 * difference(1, 0, -1, 0)) + difference(1, 1, -1, 1),
                static_cast<Number>(difference(-1, -1, -1, 1) + 2 * difference(0, -1, 0, 1)) + difference(1, -1, 1, 1)};
        };
        if (real())
            return sums(float{});
        // Sums of 8 or 16 bits stay far inside the signed 32-bit range, at most 4 * 65535 =
        // 262140, so the wrapping alters only those of 32-bit sources: 2147483648 becomes
        // -2147483648.
        const auto [x, y] = sums(Value{});
        return {test::wrapTo(CORE_SIGNED_32, x), test::wrapTo(CORE_SIGNED_32, y)};
    }

    Value magnitudeOf(const Neighbours &pixel) const
    {
        const auto [x, y] = gradient(pixel);
        // The extended tier computes in single precision throughout, which shows in sources of 16 bits.
        const bool single = isNarrow(source) && isNarrow(magnitude) && isNarrow(angle) && !marked();
        // Squares, sum and root are all taken in float here. Marking, a wide type or a fast
        // magnitude leads to the double formula below instead.
        if (single && !fast(PIM_FAST_MAGNITUDE))
            return std::sqrt(static_cast<float>(x) * static_cast<float>(x) +
                             static_cast<float>(y) * static_cast<float>(y));
        // The fast length is half the sum of the absolute components, not an estimate of the root:
        // (48, -8) gives 28, where the exact way gives 48.66.
        const double length = fast(PIM_FAST_MAGNITUDE) ? static_cast<double>(std::fabs(x) + std::fabs(y)) / 2
                                                       : std::sqrt(static_cast<double>(x * x + y * y));
        return real() ? static_cast<float>(length) : length;
    }

    // The value that the magnitude image should hold. Integers are rounded with halves to even, so
    // 2.5 becomes 2 and 3.5 becomes 4, and are then clamped; unsigned 32-bit images stop at
    // 2147483647, the signed limit.
    Value expected(const Neighbours &pixel) const
    {
        const Value value = magnitudeOf(pixel);
        if (test::isFloat(magnitude))
            return value;
        return test::clampTo(magnitude == CORE_UNSIGNED_32 ? CORE_SIGNED_32 : magnitude, std::nearbyint(value));
    }

    // Judges one written angle. Weak edges are judged only with PIM_MARK_NO_EDGE, since without it
    // the outcome depends on the tier; an unmarked check should therefore have threshold 0.
    bool rightAngle(Value is, const Neighbours &pixel) const
    {
        // A one-bit image is judged as if the angle had been computed in 32 bits and then reduced
        // to zero or not zero.
        const std::uint32_t shown = angle == CORE_ONE_BIT ? CORE_SIGNED_32 : angle;
        // The marker is the largest value of the type, such as 255 for unsigned 8 bits or 32767
        // for signed 16 bits.
        const Value marker = test::clampTo(shown, 1e40L);
        // An exact magnitude counts as the integer that is written.
        const Value counted = test::isFloat(magnitude) ? magnitudeOf(pixel) : std::floor(magnitudeOf(pixel) + 0.5L);
        // The comparison is strict, so a magnitude equal to the threshold is still an edge. Halves
        // were rounded up for it, unlike in expected: 2.5 counts as 3 here but is written as 2.
        if (marked() && threshold > 0 && counted < threshold)
            return is == (angle == CORE_ONE_BIT ? 1 : marker);

        // A full turn is 360 for floats and the whole range of an integer type otherwise, 256 for
        // 8 bits, so that integer angles wrap around by themselves.
        const Value turn = test::isFloat(angle) ? 360 : std::exp2(static_cast<Value>(depthOf(shown)));
        const auto [x, y] = gradient(pixel);
        const Value must = std::atan2(y, x) / (2 * std::acos(Value{-1})) * turn;
        // The fast way may be off by a further 1/450 of a turn, which is 0.8 degrees or about 146
        // steps of 16 bits.
        const Value tolerance = (fast(PIM_FAST_ANGLE) ? turn / 450 : 0) + (test::isFloat(angle) ? 1e-3L
                                                                           : marked()           ? 3
                                                                                                : 1.1L);
        // The remainder measures the distance around the circle. A gradient pointing down must
        // give -64 in 8 bits, and an unsigned image shows 192; the difference of 256 is one full
        // turn and leaves 0.
        const bool near = std::fabs(std::remainder(is - must, turn)) <= tolerance;
        // A 1 is accepted for any gradient, while a 0 is right only where the angle itself is
        // within the tolerance of 0.
        if (angle == CORE_ONE_BIT)
            return is == 1 || std::fabs(std::remainder(must, turn)) <= tolerance;
        EXPECT_TRUE(near) << is << " instead of " << must << " of " << x << ", " << y;
        // A strong edge whose angle would fall on the marker must get a neighbouring value, or it
        // could not be told from a weak one. The wider tolerance of 3 for marked integers leaves
        // room for that.
        return near && !(marked() && !test::isFloat(angle) && is == marker);
    }

    void run(std::int32_t width, std::int32_t height) const
    {
        // Without overscan the kernel must carry PIM_INSIDE as well, so that the call and the
        // checker agree on which pixels are left out.
        const std::uint32_t kernel = PIM_SOBEL | (overscan == CORE_OVERSCAN_NONE ? PIM_INSIDE : 0);
        test::check({"edges, control " + std::to_string(control) + ", angles " + test::nameOf(angle),
                     source,
                     magnitude,
                     {1, 1, 1, 1},
                     overscan,
                     0,
                     {},
                     [this](const Neighbours &pixel) { return expected(pixel); },
                     false,
                     false,
                     test::NeighbourhoodOperation::Second{
                         angle,
                         [=, this](CoreIdentifier from, CoreIdentifier first, CoreIdentifier second) {
                             PimEdgeDetect(from, first, second, kernel, control, threshold);
                         },
                         [this](Value is, const Neighbours &pixel) { return rightAngle(is, pixel); }}},
                    width, height);
    }
};

TEST(EdgeDetection, TakesAllTypes)
{
    std::size_t next = 0;
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t angle : test::AllTypes) {
            // Every pair of two types comes up, in strips and in one piece.
            const std::uint32_t magnitude = test::AllTypes[(next + next / 8) % 8];
            // Three shares no factor with the eight types or the four ways, so marking does not
            // stay tied to one of them.
            const std::uint32_t mark = next % 3 == 0 ? PIM_MARK_NO_EDGE : 0;
            pelx::test::cutIntoStrips(next % 2 == 0 ? 2 : 0);
            EdgeCheck{source, magnitude, angle, Ways[next / 8 % 4] | mark, 0}.run(12, 5);
            ++next;
            // Leaves by break and not by return, so that the strip setting below is still put
            // back.
            if (HasFatalFailure())
                break;
        }
    // The setting is global; 0 lets later tests work in one piece again.
    pelx::test::cutIntoStrips(0);
}

TEST(EdgeDetection, TakesAllSizesOnEveryTier)
{
    for (const Tiers &tiers : {Extended, Mmx, Portable}) {
        SCOPED_TRACE(tiers.name);
        // Made anew in each round and destroyed at its end, so one tier's restriction does not
        // reach into the next.
        const Offering only(tiers);
        for (const std::int32_t width : {1, 2, 3, 5, 6, 7, 9, 10, 11, 16, 17, 23, 1040})
            for (const std::int32_t overscan : {CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_NONE}) {
                EdgeCheck{CORE_UNSIGNED_8, CORE_UNSIGNED_8, CORE_SIGNED_8, Ways[width % 4], 0, overscan}.run(width, 4);
                // Components of 8-bit sources reach 4 * 255 = 1020, so a threshold of 300 can
                // leave pixels on both sides. The height runs from 1 to 4 with the width.
                EdgeCheck{CORE_UNSIGNED_8, CORE_UNSIGNED_16, CORE_UNSIGNED_16, Ways[width % 4] | PIM_MARK_NO_EDGE, 300}
                    .run(width, width % 4 + 1);
                if (HasFatalFailure())
                    return;
            }
    }
}

TEST(EdgeDetection, PointsToWhereTheImageGetsBrighter)
{
    Picture rightwards{12, 12, {}}, upwards = rightwards;
    for (int y = 0; y < 12; ++y)
        for (int x = 0; x < 12; ++x) {
            rightwards.pixels.push_back(10 * x);
            upwards.pixels.push_back(120 - 10 * y);
        }
    // The second number is a quarter turn in the units of each type. Brightness growing to the
    // right must give 0, and growing towards the top a quarter, although rows are counted
    // downwards.
    for (const auto &[type, quarter] :
         {std::pair(CORE_UNSIGNED_8, 64.0), {CORE_SIGNED_16, 16384.0}, {CORE_FLOAT_32, 90.0}}) {
        const Image source(CORE_UNSIGNED_8, 12, 12), angles(type, 12, 12);
        source.put(rightwards);
        PimEdgeDetect(source, 0, angles, PIM_SOBEL, PIM_DEFAULT, 0);
        EXPECT_EQ(angles.get().at(5, 5), 0);
        source.put(upwards);
        PimEdgeDetect(source, 0, angles, PIM_SOBEL, PIM_DEFAULT, 0);
        EXPECT_EQ(angles.get().at(5, 5), quarter);
    }
}

// The angle of one gradient, (48, -8).
TEST(EdgeDetection, RoundsAnglesAsTheTierDoes)
{
    const Image source(CORE_UNSIGNED_8, 12, 3), angles(CORE_UNSIGNED_16, 12, 3);
    Picture slope{12, 3, {}};
    for (int k = 0; k < 36; ++k)
        slope.pixels.push_back(6 * (k % 12) + k / 12);
    source.put(slope);
    // The true angle is 65536 - 1722.56 = 63813.44. Exact results lie within 1.5 of it and fast
    // ones within 54. The numbers are pinned per tier because rightAngle would accept any of them.
    const struct {
        Tiers tiers;
        std::uint32_t control;
        Value angle;
    } cases[] = {{Extended, BothExact, 63814},
                 {Mmx, BothExact, 63813},
                 {Portable, BothExact | PIM_MARK_NO_EDGE, 63812},
                 {Mmx, PIM_DEFAULT, 63761},
                 {Mmx, PIM_DEFAULT | PIM_MARK_NO_EDGE, 63760},
                 {Portable, PIM_DEFAULT, 63840}};
    for (const auto &[tiers, control, angle] : cases) {
        const Offering only(tiers);
        PimEdgeDetect(source, 0, angles, PIM_SOBEL, control, 0);
        EXPECT_EQ(angles.get().at(5, 1), angle) << tiers.name << ", control " << control;
    }
}

// A faint slope, brighter towards the top, with a bright line down the image at column `line`. The angles are those of
// the middle row; before, all were 77.
std::vector<Value> anglesBesideLine(std::int32_t line, std::uint32_t kernel, std::uint32_t control,
                                    std::int32_t threshold = 100, std::int32_t width = 21)
{
    const Image source(CORE_UNSIGNED_8, width, 5), angles(CORE_UNSIGNED_8, width, 5);
    Picture picture{width, 5, {}};
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < width; ++x)
            picture.pixels.push_back(x == line ? 200 : 10 - y);
    source.put(picture);
    // A value that the slope cannot produce shows which pixels the call did not write.
    CoreBufClear(angles, 77);
    PimEdgeDetect(source, 0, angles, kernel, control, threshold);
    return Image(angles, 0, 2, width, 1).pixels();
}

TEST(EdgeDetection, LeavesWeakEdgesToEachTier)
{
    // Skips the line and its two neighbours, whose gradients differ from that of the plain slope.
    // With the line at -5, outside the image, all 21 pixels are compared.
    const auto expect = [](const std::vector<Value> &is, std::int32_t line, Value others) {
        for (std::int32_t x = 0; x < 21; ++x)
            if (std::abs(x - line) > 1) {
                EXPECT_EQ(is[static_cast<std::size_t>(x)], others) << x;
            }
    };
    // The extended tier looks at groups of eight; the last eight pixels are one group, 13 to 20.
    const auto groups = anglesBesideLine(10, PIM_SOBEL, PIM_DEFAULT), last = anglesBesideLine(14, PIM_SOBEL, BothExact);
    for (const int x : {0, 7, 13, 20})
        EXPECT_EQ(groups[static_cast<std::size_t>(x)], 0) << x;
    for (const int x : {8, 10, 12})
        EXPECT_EQ(groups[static_cast<std::size_t>(x)], 64) << x;
    for (const int x : {8, 12, 17, 20}) // 8 to 12 are judged with the three pixels behind them
        EXPECT_EQ(last[static_cast<std::size_t>(x)], 64) << x;
    EXPECT_EQ(last[7], 0);
    // Strong pixels are 17 and 19. Group 8 to 15 has none, so 12 is 0, while 13 takes its angle
    // from the last group.
    const auto strongEnd = anglesBesideLine(18, PIM_SOBEL, BothExact);
    EXPECT_EQ(strongEnd[12], 0);
    EXPECT_EQ(strongEnd[13], 64);
    EXPECT_EQ(anglesBesideLine(1022, PIM_SOBEL, BothExact, 100, 1029).back(), 64); // longer than what is done at a time
    expect(anglesBesideLine(-5, PIM_SOBEL, BothExact, 8), -5, 64);                 // the magnitude of the slope
    expect(anglesBesideLine(-5, PIM_SOBEL, BothExact, 9), -5, 0);

    // Weak edges keep their old 77 with Mmx unless marking is asked for, but become 255 on the
    // portable tier even without it.
    for (const std::uint32_t way : Ways) {
        const Offering withMmx(Mmx);
        expect(anglesBesideLine(5, PIM_SOBEL, way), 5, 77);
        expect(anglesBesideLine(5, PIM_SOBEL, way | PIM_MARK_NO_EDGE), 5, 255);
        const Offering none(Portable);
        expect(anglesBesideLine(5, PIM_SOBEL, way), 5, 255);
    }
}

TEST(EdgeDetection, MarksThePixelsThatItLeavesOut)
{
    const Image source(CORE_UNSIGNED_8, 11, 4), magnitudes(CORE_UNSIGNED_8, 11, 4), angles(CORE_SIGNED_16, 11, 4);
    source.put({11, 4, std::vector<Value>(44, 9)});
    magnitudes.put({11, 4, std::vector<Value>(44, 5)});
    // A flat source has magnitude 0, below the threshold of 1, so inner pixels get the marker as
    // weak edges and border pixels get it as left out. The magnitude image has no marker: its
    // border keeps the old 5.
    PimEdgeDetect(source, magnitudes, angles, PIM_SOBEL | PIM_INSIDE, PIM_DEFAULT | PIM_MARK_NO_EDGE, 1);
    EXPECT_EQ(angles.pixels(), std::vector<Value>(44, 32767));
    EXPECT_EQ(magnitudes.get().at(0, 0), 5);
    EXPECT_EQ(magnitudes.get().at(1, 1), 0);

    // The source as the image of its angles: the marker must not come before it is read.
    Picture step{11, 4, std::vector<Value>(44, 9)};
    for (int y = 0; y < 4; ++y)
        step.at(5, y) = 100;
    source.put(step);
    // Column 4 sees the bright column on its right, angle 0, and column 6 on its left, 128. Had
    // row 0 been filled with 255 first, row 1 would read it and (4, 1) would no longer be 0.
    PimEdgeDetect(source, 0, source, PIM_SOBEL | PIM_INSIDE, PIM_DEFAULT | PIM_MARK_NO_EDGE, 1);
    const Picture result = source.get();
    EXPECT_EQ(result.at(4, 1), 0);
    EXPECT_EQ(result.at(6, 1), 128);
    EXPECT_EQ(result.at(0, 1), 255);
    EXPECT_EQ(result.at(4, 0), 255);
}

TEST(EdgeDetection, OfFloatsKeepsWhatItCanNot)
{
    // Runs one row of four floats and returns the single result, which is the magnitudes for a
    // float type and the angles for any other. The 7s show what was not written.
    const auto detect = [](std::vector<Value> row, std::uint32_t type, std::int32_t threshold) {
        const Image source(CORE_FLOAT_32, 4, 1, std::move(row)), result(type, 4, 1, {7, 7, 7, 7});
        const bool angles = type != CORE_FLOAT_32;
        PimEdgeDetect(source, angles ? 0 : result, angles ? result : 0, PIM_SOBEL, BothExact, threshold);
        return result.pixels();
    };
    constexpr Value largest = std::numeric_limits<float>::max();
    // The difference of 6e38 overflows to infinity in single precision and is written as the
    // largest float.
    EXPECT_EQ(detect({-3e38L, -3e38L, 3e38L, 3e38L}, CORE_FLOAT_32, 0), (std::vector<Value>{0, largest, largest, 0}));
    // The NaN enters the first two gradients, and those magnitudes keep the old 7. As angles, in
    // the next line, they count as no edge and get 255.
    EXPECT_EQ(detect({NAN, 0, 1, 1}, CORE_FLOAT_32, 0), (std::vector<Value>{7, 7, 4, 0}));
    EXPECT_EQ(detect({NAN, 0, 1, 1}, CORE_UNSIGNED_8, 1), (std::vector<Value>{255, 255, 0, 255}));
    // A magnitude of 9.6 counts as 10 beside an image of integers.
    EXPECT_EQ(detect({2.4L, 2.4L, 0, 0}, CORE_UNSIGNED_8, 10), (std::vector<Value>{255, 128, 128, 255}));
    EXPECT_EQ(detect({2.4L, 2.4L, 0, 0}, CORE_UNSIGNED_8, 11), std::vector<Value>(4, 255));
    const Image source(CORE_FLOAT_32, 4, 1, {2.4L, 2.4L, 0, 0}), magnitudes(CORE_FLOAT_32, 4, 1),
        angles(CORE_UNSIGNED_8, 4, 1);
    // With a float image of magnitudes 9.6 is not rounded, so it stays below 10 and the same row
    // has no edge.
    PimEdgeDetect(source, magnitudes, angles, PIM_SOBEL, BothExact, 10);
    EXPECT_EQ(angles.pixels(), std::vector<Value>(4, 255));
}

TEST(EdgeDetection, GivesTheSameMagnitudesWithoutAngles)
{
    std::mt19937 random(4);
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t type : test::AllTypes)
            for (const std::uint32_t way : Ways) {
                const Image image(source, 20, 9), beside(type, 20, 9), alone(type, 20, 9),
                    angles(CORE_UNSIGNED_8, 20, 9);
                image.putNoise(random);
                PimEdgeDetect(image, beside, angles, PIM_SOBEL, way, 0);
                PimEdgeDetect(image, alone, 0, PIM_SOBEL, way, 0);
                EXPECT_EQ(alone.pixels(), beside.pixels())
                    << test::nameOf(source) << " to " << test::nameOf(type) << ", control " << way;
            }
}

TEST(EdgeDetection, IntoOneImageGivesTheAngles)
{
    const Image source(CORE_UNSIGNED_8, 12, 3), both(CORE_UNSIGNED_8, 12, 3), alone(CORE_UNSIGNED_8, 12, 3);
    std::mt19937 random(3);
    Picture noise{12, 3, {}};
    while (noise.pixels.size() < 36)
        noise.pixels.push_back(random() % 256);
    source.put(noise);
    // With one image for both results the angles must win, whatever the order of writing.
    PimEdgeDetect(source, both, both, PIM_SOBEL, PIM_DEFAULT, 0);
    PimEdgeDetect(source, 0, alone, PIM_SOBEL, PIM_DEFAULT, 0);
    EXPECT_EQ(both.pixels(), alone.pixels());

    // Another system is told that there are no magnitudes.
    std::int64_t control = 0;
    // The handler notes the control word of the record and then has the record served as usual, so
    // pixels and word can both be checked.
    const pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        control = record[4].integer;
        pelx::pim::ServeKernelRecord(record);
    });
    const Image there(test::OnSystem{system.identifier}, CORE_UNSIGNED_8, 12, 3);
    PimEdgeDetect(source, there, there, PIM_SOBEL, PIM_DEFAULT, 0);
    EXPECT_EQ(there.pixels(), alone.pixels());
    // The default arrives spelled out as the two fast flags, and 0x2 is the bit that excludes the
    // magnitudes.
    EXPECT_EQ(control, PIM_FAST_ANGLE | PIM_FAST_MAGNITUDE | 0x2);
}

TEST(EdgeDetection, LeavesTheImageThatTheControlWordExcludes)
{
    constexpr std::uint32_t noAngle = 0x1, noMagnitude = 0x2;
    const Image source(CORE_UNSIGNED_8, 12, 3, std::vector<Value>(36, 5));
    const Image magnitudes(CORE_UNSIGNED_8, 12, 3), angles(CORE_UNSIGNED_8, 12, 3);
    // A flat source yields 0 for magnitude and angle alike, so a first pixel of 0 instead of 9
    // means that the image was written.
    const auto written = [&](std::uint32_t excluded, bool magnitude, bool angle) {
        CoreBufClear(magnitudes, 9);
        CoreBufClear(angles, 9);
        PimEdgeDetect(source, magnitude ? magnitudes : 0, angle ? angles : 0, PIM_SOBEL,
                      PIM_FAST_ANGLE | PIM_FAST_MAGNITUDE | excluded, 0);
        EXPECT_EQ(CoreGetError(nullptr), 0);
        return std::pair(magnitudes.pixels()[0] == 0, angles.pixels()[0] == 0);
    };
    EXPECT_EQ(written(noAngle, true, true), std::pair(true, false));
    EXPECT_EQ(written(noMagnitude, true, true), std::pair(false, true));
    // With both bits set the angle is dropped and the magnitudes are still written.
    EXPECT_EQ(written(noAngle | noMagnitude, true, true), std::pair(true, false));
    EXPECT_EQ(written(noAngle, false, true), std::pair(false, false));
}

TEST(EdgeDetection, SaysWhatIsWrongAndLeavesTheImages)
{
    const Image source(CORE_UNSIGNED_8, 12, 3), magnitudes(CORE_ONE_BIT, 12, 3), angles(CORE_ONE_BIT, 12, 3);
    const auto detect = [&](std::uint32_t kernel, std::uint32_t control) {
        PimEdgeDetect(source, magnitudes, angles, kernel, control, 0);
    };
    detect(PIM_SMOOTH, PIM_DEFAULT);
    test::expectError(41, 4);
    // The word must choose something, and must not ask for fast and exact angles at once. Naming a
    // choice for just one of the two parts is enough, as the next loop shows.
    for (const std::uint32_t control : {0u, PIM_FAST_ANGLE | PIM_EXACT_ANGLE}) {
        detect(PIM_SOBEL, control);
        test::expectError(41, 5);
    }
    for (const std::uint32_t control : {PIM_FAST_ANGLE, PIM_EXACT_MAGNITUDE, PIM_MARK_NO_EDGE | PIM_EXACT_ANGLE}) {
        detect(PIM_SOBEL | PIM_ANY_BORDER, control);
        test::expectError(0, 0);
    }
    PimEdgeDetect(source, 0, 0, PIM_SOBEL, PIM_DEFAULT, 0);
    test::expectError(0, 0);

    const std::vector<Value> before(36, 1);
    for (const Image *const image : {&magnitudes, &angles})
        image->put({12, 3, before});
    // Fails the first, second and third allocation in turn. Both images must stay as they were, so
    // memory has to be obtained before any result is written.
    for (int first = 0; first < 3; ++first) {
        pelx::test::failAllocations(first, 1);
        PimEdgeDetect(source, magnitudes, angles, PIM_SOBEL, PIM_DEFAULT, 0);
        EXPECT_EQ(CoreGetError(nullptr), 8);
        EXPECT_EQ(magnitudes.pixels(), before);
        EXPECT_EQ(angles.pixels(), before);
    }
    pelx::test::failAllocations(0, 0);
}

} // namespace
