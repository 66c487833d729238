// Magnitudes, phases and display scale of spectra.
#include "transform/spectrum.h"

#include "core/pixel_loop.h"

#include <cmath>
#include <numbers>

namespace pelx::pim {

namespace {

// Converts the elements of a spectrum in place between real and imaginary parts and magnitudes
// with phases in degrees, and compresses a plane to 0 to 255 by logarithms. Both conversions go
// through forEachElement, whose callback holds references into both planes and so must read what
// it needs before it writes. The loop takes its size from the real plane.
constexpr double Degree = std::numbers::pi / 180;

// Calls element(re, im) with every pair of pixels, to be read and written.
template <class Element>
void forEachElement(const ComplexPlanes &spectrum, Element element)
{
    const auto re = rowsOf<float>(spectrum.re), im = rowsOf<float>(spectrum.im);
    for (std::int32_t y = 0; y < spectrum.re.sizeY; ++y) {
        float *const rowRe = re.row(y), *const rowIm = im.row(y);
        VECTORISE
        for (std::int32_t x = 0; x < spectrum.re.sizeX; ++x)
            element(rowRe[x], rowIm[x]);
    }
}

// In double precision, since squares of floats overflow.
float magnitudeOf(double re, double im) { return static_cast<float>(std::sqrt(re * re + im * im)); }

float phaseOf(double re, double im, PhaseRange range)
{
    // Adding 0 turns a negative 0 into a positive one, whose phase is 0.
    const double phase = std::atan2(im + 0.0, re + 0.0) / Degree;
    // Lifts what lies below -90 by a full turn: -135 becomes 225, while -90 itself stays.
    return static_cast<float>(range == PhaseRange::FromMinus90 && phase < -90 ? phase + 360 : phase);
}

} // namespace

void toPolar(const ComplexPlanes &spectrum, bool magnitudes, bool phases, PhaseRange range)
{
    if (!phases && magnitudes)
        forEachElement(spectrum, [](float &re, const float &im) { re = magnitudeOf(re, im); });
    if (phases)
        forEachElement(spectrum, [=](float &re, float &im) {
            // Needs the real part, so it is taken before the magnitude replaces it.
            const float phase = phaseOf(re, im, range);
            if (magnitudes)
                re = magnitudeOf(re, im);
            im = phase;
        });
}

void fromPolar(const ComplexPlanes &spectrum)
{
    forEachElement(spectrum, [](float &re, float &im) {
        const double magnitude = re, angle = im * Degree;
        re = static_cast<float>(magnitude * std::cos(angle));
        im = static_cast<float>(magnitude * std::sin(angle));
    });
}

void scaleForDisplay(const HostBuffer &plane)
{
    const auto pixels = rowsOf<float>(plane);
    // Stays 0 for a plane of negative values. NaN pixels lose the comparison, as they are the
    // second argument of std::max.
    float highest = 0;
    for (std::int32_t y = 0; y < plane.sizeY; ++y)
        for (std::int32_t x = 0; x < plane.sizeX; ++x)
            highest = std::max(highest, pixels.row(y)[x]);
    // Brings log1p(highest) to 255. Without a positive pixel the scale is 0, as log1p(0) would
    // mean a division by 0.
    const double scale = highest > 0 ? 255 / std::log1p(static_cast<double>(highest)) : 0;
    forEachPixel<float>(
        plane, [=](float value) { return value <= -1 ? 0.0F : static_cast<float>(std::log1p(double{value}) * scale); },
        pixels);
}

} // namespace pelx::pim
