// Second derivatives, combined. The curvature is the eigenvalue of the matrix (xx, xy; xy, yy) that is larger without
// its sign; it is found along its eigenvector.
#include "filters/second_derivatives.h"

#include "core/pixel_loop.h"
#include "filters/arctangent.h"
#include "filters/axis_rotation.h"

namespace pelx::pim {

namespace {

// Combines planes of second derivatives into a Laplacian, an angle of pairs, and the curvature
// with its orientation. The first two are made pixel by pixel over whole planes; the others go in
// runs of at most RunLength pixels through buffers on the stack, with one of three functions
// chosen by type, size and processor. The Laplacian comes first, so if it is stored over xx or yy,
// later steps read the sum instead of the derivative.
constexpr std::int32_t RunLength = 512;

template <class T>
using Orientation = std::conditional_t<std::is_same_v<T, float>, float, std::uint8_t>;

// Pointers to the first pixels of a run; count must not exceed RunLength, the size of the buffers
// behind the results.
template <class T>
struct Derivatives {
    const T *xx, *yy, *xy;
    std::int32_t count;
};

template <class T>
using Compute = void (*)(T *curvatures, Orientation<T> *orientations, const Derivatives<T> &, bool squared);

// The eigenvector that belongs to a value, of the two forms the one with the larger free component.
inline double angleOfVector(double value, double xx, double yy, double xy)
{
    // For xx = 4, yy = 1, xy = 2 and the value 5, p is 1 and q is 4, so the vector is (4, 2)
    // rather than the equal direction (2, 1). With xy = 0 one of the forms can be (0, 0), which
    // has no direction.
    const double p = value - xx, q = value - yy;
    return std::fabs(q) < std::fabs(p) ? angleOf(xy, p) : angleOf(q, xy);
}

void curvatureOfFloats(float *curvatures, float *orientations, const Derivatives<float> &at, bool squared)
{
    for (std::int32_t i = 0; i < at.count; ++i) {
        const double xx = at.xx[i], yy = at.yy[i], xy = at.xy[i], middle = (xx + yy) / 2, half = (xx - yy) / 2;
        // Adding the root with the sign of the middle gives the eigenvalue that is larger without
        // its sign.
        const double root = std::sqrt(xy * xy + half * half), value = middle > 0 ? middle + root : middle - root;
        // Both forms have the scale of the integer versions: a value of 5 gives 160, or 25 / 32
        // when squared. Squares keep the sign of the value.
        curvatures[i] = static_cast<float>(squared ? std::copysign(value * value, value) / 32 : 32 * value);
        const double angle = angleOfVector(value, xx, yy, xy) * UnitsPerRadian;
        // An axis has no front, so half a turn, 128 units, is enough: 32 becomes 96 and -32
        // becomes 32.
        orientations[i] = static_cast<float>(angle > 0 ? 128 - angle : -angle);
    }
}

void curvaturePortable(std::int16_t *curvatures, std::uint8_t *orientations, const Derivatives<std::int16_t> &at,
                       bool squared)
{
    for (std::int32_t i = 0; i < at.count; ++i) {
        const std::int32_t xx = at.xx[i], yy = at.yy[i], xy = at.xy[i], half = (xx - yy) >> 1;
        // The sum of two squares of words can exceed 31 bits, hence 64. Dividing by 64 here and
        // multiplying the root by 256 makes it 32 times as large: for xx = 40 and the others 0,
        // 400 >> 6 is 6, the root 627 and the value 640 + 627 = 1267.
        const std::int64_t square = (std::int64_t{xy} * xy + std::int64_t{half} * half) >> 6;
        const auto root = static_cast<std::int32_t>(256 * std::sqrt(static_cast<double>(square)) + 0.5);
        const std::int32_t sum = 16 * (xx + yy), value = sum > 0 ? sum + root : sum - root; // 32 times as large
        // Unsigned, so that a large product wraps instead of overflowing.
        const std::uint32_t low = static_cast<std::uint32_t>(value) * static_cast<std::uint32_t>(value) >> 15;
        curvatures[i] = static_cast<std::int16_t>(!squared    ? static_cast<std::uint32_t>(value)
                                                  : value > 0 ? low
                                                              : 0 - low);
        const double angle = angleOfVector(value >> 5, xx, yy, xy) * UnitsPerRadian;
        // An angle of exactly 0 gives 128 here but 0 for floats, which is the same axis.
        orientations[i] = static_cast<std::uint8_t>(angle < 0 ? -angle : 128 - angle);
    }
}

// In 16 bits, for derivatives up to 511.
void curvatureInWords(std::int16_t *curvatures, std::uint8_t *orientations, const Derivatives<std::int16_t> &at,
                      bool squared)
{
    using Word = std::int16_t;
    Word x[RunLength], y[RunLength], lengths[RunLength], turns[RunLength];
    for (std::int32_t i = 0; i < at.count; ++i) {
        const Word sum = static_cast<Word>(16 * (at.xx[i] + at.yy[i]));
        const std::int32_t half = static_cast<Word>(at.xx[i] - at.yy[i]) >> 1, xy = at.xy[i];
        const std::uint32_t squares = static_cast<std::uint32_t>(xy * xy) + static_cast<std::uint32_t>(half * half);
        const auto square = static_cast<float>(std::min<std::uint32_t>(squares >> 6, 32767));
        // Only the whole part of the root counts, so results differ from curvaturePortable: for xx
        // = 40 and the others 0, the root of 6 is taken as 2, and the value is 640 + 512 = 1152
        // instead of 1267.
        const int root = 256 * static_cast<int>(std::sqrt(square));
        const Word value = static_cast<Word>(sum < 0 ? sum - root : sum + root);
        // The high word is doubled, so strengths are even: 1152 squared has 20 there and gives 40.
        const Word strength = static_cast<Word>(2 * (value * value >> 16));
        curvatures[i] = !squared ? value : static_cast<Word>(value < 0 ? -strength : strength);

        const Word p = static_cast<Word>((value >> 5) - at.xx[i]), q = static_cast<Word>((value >> 5) - at.yy[i]);
        // The same choice between two forms as in angleOfVector.
        const bool upright = static_cast<Word>(std::abs(p)) > static_cast<Word>(std::abs(q));
        const Word vx = upright ? at.xy[i] : q, vy = upright ? p : at.xy[i];
        // Vectors with a positive y are turned round, which leaves their axis as it is, so
        // turnIntoAxis gets no y above 0.
        x[i] = vy > 0 ? static_cast<Word>(-vx) : vx;
        y[i] = vy > 0 ? static_cast<Word>(-vy) : vy;
    }
    turnIntoAxis<false, true>(lengths, turns, x, y, at.count);
    for (std::int32_t i = 0; i < at.count; ++i)
        orientations[i] = static_cast<std::uint8_t>(inBytes(turns[i]));
}

template <class T>
void combine(const CurvatureOutputs &outputs, const HostBuffer &xx, const HostBuffer &yy, const HostBuffer &xy,
             Compute<T> compute)
{
    T curvatures[RunLength];
    Orientation<T> orientations[RunLength];
    // A row of 1000 pixels takes runs of 512 and 488. Each is copied out only after it is
    // computed, so a result may lie over its own derivatives.
    for (std::int32_t y = 0; y < xx.sizeY; ++y)
        for (std::int32_t x = 0; x < xx.sizeX; x += RunLength) {
            const auto row = [=](const HostBuffer &piece) { return rowsOf<const T>(piece).row(y) + x; };
            const std::int32_t count = std::min(RunLength, xx.sizeX - x);
            compute(curvatures, orientations, {row(xx), row(yy), row(xy), count}, outputs.squared);
            if (outputs.curvature != nullptr)
                std::copy_n(curvatures, count, rowsOf<T>(*outputs.curvature).row(y) + x);
            if (outputs.orientation != nullptr)
                std::copy_n(orientations, count, rowsOf<Orientation<T>>(*outputs.orientation).row(y) + x);
        }
}

} // namespace

bool combineSecondDerivatives(const CurvatureOutputs &outputs, const HostBuffer &xx, const HostBuffer &yy,
                              const HostBuffer *xy)
{
    const bool real = isFloat(xx.type);
    // Tested before anything is written, so this refusal leaves the outputs untouched.
    if (outputs.pairAngle != nullptr && !real)
        return false;
    if (outputs.laplacian != nullptr)
        visitPixelType(xx.type, [&]<class T> {
            forEachPixel<T>(
                *outputs.laplacian, [](T a, T b) { return static_cast<T>(a + b); }, rowsOf<T>(xx), rowsOf<T>(yy));
        });
    if (outputs.pairAngle != nullptr)
        forEachPixel<float>(
            *outputs.pairAngle,
            [](float a, float b) {
                const double angle = angleOf(a, b) * UnitsPerRadian;
                // Pairs have a direction, so the full turn of 256 is kept: -32 becomes 224.
                return static_cast<float>(angle < 0 ? angle + 256 : angle);
            },
            rowsOf<float>(xx), rowsOf<float>(yy));

    if (outputs.curvature == nullptr && outputs.orientation == nullptr)
        return true;
    // By now a Laplacian or pair angle that was asked for has been written, although false is
    // returned.
    if (xy == nullptr)
        return false;
    if (real)
        combine<float>(outputs, xx, yy, *xy, curvatureOfFloats);
    else
        combine<std::int16_t>(outputs, xx, yy, *xy,
                              xx.system->capabilities.mmx && xx.sizeX >= 16 && xx.sizeY >= 16 ? curvatureInWords
                                                                                              : curvaturePortable);
    return true;
}

} // namespace pelx::pim
