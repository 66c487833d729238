// Gradients as vectors.
#include "filters/gradient_vectors.h"

#include "core/pixel_loop.h"
#include "filters/arctangent.h"
#include "filters/axis_rotation.h"

#include <array>

namespace pelx::pim {

namespace {

// Turns two images of gradient components, across and down, into magnitudes and angles. The entry
// point at the end picks a row of functions by the type of x, and one of them by the number of
// bands, the use, the size and what the processor offers. The walk then feeds it runs of at most
// 512 pixels: it points at the components, has the results computed into buffers of its own, and
// copies those that are wanted to their images. Single bands are rotated into an axis in integers
// or measured directly in floats, while three bands are first summed into one ellipse.
constexpr std::int32_t RunLength = 512;

// A run of gradients: a row for each band. T is the type of their components.
template <class T>
struct Gradients {
    // Only the rows of bands that are present get set, the others stay null.
    std::array<const T *, 3> x, y;
    std::int32_t count;
};

template <class T>
using Magnitude = std::conditional_t<std::is_same_v<T, float>, float, std::uint16_t>;
// A byte holds exactly one turn of 256 units, so integer angles wrap around by themselves.
template <class T>
using Angle = std::conditional_t<std::is_same_v<T, float>, float, std::uint8_t>;

// Each way to compute them. `angles` is null where none are wanted.
template <class T>
using Compute = void (*)(Magnitude<T> *magnitudes, Angle<T> *angles, const Gradients<T> &gradients, bool squared);

// --- One band of integers ---

template <bool roundShifts>
void magnitudeAndAngle(std::uint16_t *magnitudes, std::uint8_t *angles, const Gradients<std::int16_t> &gradients,
                       bool squared)
{
    const std::int16_t *const x = gradients.x[0], *const y = gradients.y[0];
    const std::int32_t count = gradients.count;
    std::int16_t lengths[RunLength], turns[RunLength];
    // Without angles the turns aren't read further down either.
    if (angles != nullptr)
        turnIntoAxis<roundShifts, true>(lengths, turns, x, y, count);
    else
        turnIntoAxis<roundShifts, false>(lengths, turns, x, y, count);

    for (std::int32_t i = 0; i < count; ++i) {
        // The highest bit of the factor apart: a product of two signed words is fast.
        const std::int32_t length = (lengths[i] * (LengthOfOne - 65536) >> 16) + lengths[i];
        // Doubling brings the lengths to the common scale of 16, so these magnitudes are always
        // even; the portable way can also give odd ones.
        magnitudes[i] = static_cast<std::uint16_t>(2 * length);
    }
    if (squared)
        for (std::int32_t i = 0; i < count; ++i) {
            const auto magnitude = static_cast<std::int16_t>(magnitudes[i]);
            // The high word of the product times 4 is a division by 2^14 that loses the two lowest
            // bits: a magnitude of 1000 gives 15 * 4 = 60, where the portable way gives 61.
            magnitudes[i] = static_cast<std::uint16_t>(4 * (magnitude * magnitude >> 16));
        }
    if (angles != nullptr) {
        VECTORISE
        for (std::int32_t i = 0; i < count; ++i)
            angles[i] = static_cast<std::uint8_t>((x[i] | y[i]) == 0 ? std::int16_t{0} : inBytes(turns[i]));
    }
}

// The same steps in 32 bits, on vectors 16 times as large.
void magnitudeAndAnglePortable(std::uint16_t *magnitudes, std::uint8_t *angles,
                               const Gradients<std::int16_t> &gradients, bool squared)
{
    // Only what is shifted is cut to 16 bits.
    const auto shifted = [](std::int32_t v, int k) { return k == 0 ? v : static_cast<std::int16_t>(v >> k); };
    for (std::int32_t i = 0; i < gradients.count; ++i) {
        const std::int32_t x = gradients.x[0][i], y = gradients.y[0][i];
        // Starts from the vector turned by a quarter, so that `along` is never negative and the
        // steps have at most another quarter to cover. `angle` begins with the opposite quarter to
        // make up for it.
        std::int32_t along = 16 * std::abs(y), across = y < 0 ? -16 * x : 16 * x;
        std::int32_t angle = y < 0 ? QuarterTurn : -QuarterTurn;
        for (int k = 0; k < 8; ++k) {
            // Both terms come from the old vector, before either component changes. The sign makes
            // `a` the absolute value of `across`: `along` grows with each step while `across` is
            // driven towards zero.
            const std::int32_t side = across < 0 ? -1 : 1, a = side * across, b = -side * along;
            along += shifted(a, k);
            across += shifted(b, k);
            angle += side * StepAngles[k];
        }
        // A zero vector has no direction, yet the steps would still add up to some angle.
        const bool none = x == 0 && y == 0;
        // The steps lengthen every vector by the same ratio, which this factor takes back. The
        // product is unsigned because it may need all 32 bits; if the shift then yields a negative
        // number, the cast to 16 bits below restores the magnitude.
        const auto length = static_cast<std::int32_t>(static_cast<std::uint32_t>(along) * LengthOfOne + 32768) >> 16;
        const auto magnitude = static_cast<std::uint16_t>(none ? 0 : length);
        // With 16 times the length, a shift by 14 leaves a 64th of its square: length 100 gives
        // 1600, and 1600 * 1600 >> 14 is 156.
        magnitudes[i] = squared ? static_cast<std::uint16_t>(std::uint32_t{magnitude} * magnitude >> 14) : magnitude;
        if (angles != nullptr)
            angles[i] = static_cast<std::uint8_t>(none ? 0 : (angle + 64) >> 7);
    }
}

// --- In real numbers ---

// From radians; y points down.
inline float inUnits(double angle)
{
    // Positive angles point down, which is the far side of a counter-clockwise turn: a quarter
    // down becomes 192, a quarter up 64.
    return static_cast<float>(angle > 0 ? 256 - angle * UnitsPerRadian : -angle * UnitsPerRadian);
}

template <int scale>
void exactMagnitudeAndAngle(float *magnitudes, float *angles, const Gradients<float> &gradients, bool squared)
{
    const float *const x = gradients.x[0], *const y = gradients.y[0];
    for (std::int32_t i = 0; i < gradients.count; ++i) {
        // In double precision, so that squares of large or tiny floats neither overflow nor
        // vanish.
        const double square = double{y[i]} * y[i] + double{x[i]} * x[i];
        magnitudes[i] = static_cast<float>(squared ? square / 64 : scale * std::sqrt(square));
    }
    if (angles != nullptr)
        for (std::int32_t i = 0; i < gradients.count; ++i)
            angles[i] = inUnits(angleOf(x[i], y[i]));
}

// --- Three bands: their gradients span an ellipse, whose longer axis is the common one. The squared length of that is
// the larger eigenvalue of the matrix (a, c; c, b). ---

template <class Real, class T>
struct Ellipse {
    Real a, b, c, largest;

    Ellipse(const Gradients<T> &gradients, std::int32_t i)
    {
        // Reads three bands, so all three rows must be set.
        const auto sum = [i](const std::array<const T *, 3> &p, const std::array<const T *, 3> &q) {
            const auto product = [&](std::size_t band) {
                return static_cast<Real>(p[band][i]) * static_cast<Real>(q[band][i]);
            };
            return product(0) + product(1) + product(2);
        };
        a = sum(gradients.x, gradients.x);
        b = sum(gradients.y, gradients.y);
        c = sum(gradients.x, gradients.y);
        // If only one band has a gradient, say (3, 4), then a = 9, b = 16, c = 12, the root is 25
        // and the result 25, its squared length.
        largest = (std::sqrt((a - b) * (a - b) + 4 * c * c) + a + b) / 2;
    }

    Real magnitude(bool squared) const { return squared ? largest / 128 : std::sqrt(largest) * 16; }
};

// A parabola in place of the arctangent, from 0 to 1.
inline float roughAngle(float tangent)
{
    // Gives about -0.2 at 0 and 32.04 at 1, where an eighth of a turn has 32 units. The caller
    // therefore sets results below 0.5 to 0.
    const float t = tangent * 100;
    return ((t * 373.5887f - 181.4849f) - t * t) * 0.001179f;
}

// For integers alone: it loses small floats, and large ones overflow.
void commonMagnitudeAndAngle(float *magnitudes, float *angles, const Gradients<std::int16_t> &gradients, bool squared)
{
    for (std::int32_t i = 0; i < gradients.count; ++i)
        magnitudes[i] = Ellipse<float, std::int16_t>(gradients, i).magnitude(squared);
    if (angles == nullptr)
        return;
    for (std::int32_t i = 0; i < gradients.count; ++i) {
        constexpr float nearZero = 0.0001f;
        const Ellipse<float, std::int16_t> ellipse(gradients, i);
        // The slope of the longer axis, with the sign of c. If c is 0 the small divisor stands in:
        // the slope is 0 for a >= b, and otherwise so steep that the angle becomes 64.
        const float x = -ellipse.c, tangent = (ellipse.a - ellipse.largest) / (std::fabs(x) < nearZero ? nearZero : x);
        // The parabola only holds up to 1, so steeper slopes go in as their reciprocal and are
        // taken from a quarter turn.
        const float steepness = std::fabs(tangent), octant = roughAngle(steepness > 1 ? 1 / steepness : steepness);
        const float quadrant = steepness > 1 ? 64 - octant : octant < 0.5f ? 0 : octant;
        const float half = x <= -nearZero ? quadrant + 128 : quadrant;
        const float angle = tangent <= 0 ? half : -half;
        // For a = 9, b = 16, c = 12 the slope is 1.33, the quadrant 37.8 and the half 165.8;
        // negated and moved up by a turn that is 90.2.
        angles[i] = angle < -0.5f ? angle + 256 : angle;
    }
}

template <class T>
void exactCommonMagnitudeAndAngle(float *magnitudes, float *angles, const Gradients<T> &gradients, bool squared)
{
    // The compiler vectorises it where it knows which one is wanted.
    const auto writeMagnitudes = [&](auto isSquared) {
        for (std::int32_t i = 0; i < gradients.count; ++i)
            magnitudes[i] = static_cast<float>(Ellipse<double, T>(gradients, i).magnitude(isSquared));
    };
    squared ? writeMagnitudes(std::true_type{}) : writeMagnitudes(std::false_type{});
    if (angles == nullptr)
        return;
    for (std::int32_t i = 0; i < gradients.count; ++i) {
        const Ellipse<double, T> ellipse(gradients, i); // its longer axis lies at half of this angle
        // Halving also brings the full turn down to the 0 to 128 of an orientation.
        angles[i] = inUnits(angleOf(ellipse.a - ellipse.b, 2 * ellipse.c)) / 2;
    }
}

// Real results for three bands of integers. Highest is the type whose highest value ends the magnitudes.
template <auto compute, class Highest>
void rounded(std::uint16_t *magnitudes, std::uint8_t *angles, const Gradients<std::int16_t> &gradients, bool squared)
{
    // Holds one run, so the count must not exceed RunLength.
    float realMagnitudes[RunLength], realAngles[RunLength];
    compute(realMagnitudes, angles != nullptr ? realAngles : nullptr, gradients, squared);
    for (std::int32_t i = 0; i < gradients.count; ++i)
        magnitudes[i] = static_cast<std::uint16_t>(toPixel<Conversion::Nearest, Highest>(realMagnitudes[i]));
    if (angles != nullptr)
        for (std::int32_t i = 0; i < gradients.count; ++i)
            angles[i] = static_cast<std::uint8_t>(toPixel<Conversion::Nearest, std::int16_t>(realAngles[i]));
}

// --- The choice among them, and the walk ---

// The faster ones take over from a certain size on.
bool reaches(const HostBuffer &piece, std::int32_t size) { return piece.sizeX >= size && piece.sizeY >= size; }

// The ways differ in their last bits, and the choice depends on the size of the piece given. A
// caller that cuts an image into strips must keep them large enough, or the strips won't match.
Compute<std::int16_t> wayForIntegers(const HostBuffer &x, GradientUse use)
{
    const Capabilities &offered = x.system->capabilities;
    if (x.bands > 1)
        return offered.sse && reaches(x, 4) ? rounded<commonMagnitudeAndAngle, std::int16_t>
                                            : rounded<exactCommonMagnitudeAndAngle<std::int16_t>, std::uint16_t>;
    // Both sides count: a piece of 640 x 15 is done the portable way.
    if (!offered.mmx || !reaches(x, 16))
        return magnitudeAndAnglePortable;
    return use == GradientUse::Transform ? magnitudeAndAngle<true> : magnitudeAndAngle<false>;
}

Compute<float> wayForFloats(const HostBuffer &x, GradientUse use)
{
    if (x.bands > 1)
        return exactCommonMagnitudeAndAngle<float>;
    return use == GradientUse::Transform ? exactMagnitudeAndAngle<1> : exactMagnitudeAndAngle<16>;
}

template <class T>
void forEachRun(const GradientOutputs &outputs, const HostBuffer &x, const HostBuffer &y, Compute<T> compute)
{
    Magnitude<T> magnitudes[RunLength];
    Angle<T> angles[RunLength];
    for (std::int32_t row = 0; row < x.sizeY; ++row)
        for (std::int32_t first = 0; first < x.sizeX; first += RunLength) {
            // The last run takes the rest: a width of 1300 gives 512, 512 and 276.
            const std::int32_t count = std::min(RunLength, x.sizeX - first);
            Gradients<T> gradients{{}, {}, count};
            for (std::int32_t band = 0; band < std::min(x.bands, 3); ++band) {
                gradients.x[static_cast<std::size_t>(band)] = rowsOf<T>(x.band(band)).row(row) + first;
                gradients.y[static_cast<std::size_t>(band)] = rowsOf<T>(y.band(band)).row(row) + first;
            }
            // Magnitudes are computed even if only angles are wanted. The whole run is finished
            // before anything is copied, so the magnitude may replace x or y in place.
            compute(magnitudes, outputs.angle != nullptr ? angles : nullptr, gradients, outputs.squared);
            if (outputs.magnitude != nullptr)
                std::copy_n(magnitudes, count, rowsOf<Magnitude<T>>(*outputs.magnitude).row(row) + first);
            if (outputs.angle != nullptr)
                std::copy_n(angles, count, rowsOf<Angle<T>>(*outputs.angle).row(row) + first);
        }
}

} // namespace

void combineGradients(const GradientOutputs &outputs, const HostBuffer &x, const HostBuffer &y, GradientUse use)
{
    // The type of x decides alone; y and the results are accessed as the types that go with it,
    // unchecked.
    if (isFloat(x.type))
        forEachRun<float>(outputs, x, y, wayForFloats(x, use));
    else
        forEachRun<std::int16_t>(outputs, x, y, wayForIntegers(x, use));
}

} // namespace pelx::pim
