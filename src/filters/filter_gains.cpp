// Gains of recursive filters, in closed form where there is one.
#include "filters/filter_gains.h"

#include "filters/smoothness.h"

#include <cmath>

namespace pelx::pim {

namespace {

// The weight of the pixel itself in a smoothing of the first order.
double centreWeight(double decay) { return (1 - decay) / (1 + decay); }

} // namespace

// The weights are c * b^|n|, and c makes their sum 1, so the sum of squares is the gain. Both
// sides are geometric series that count the centre twice, hence - c * c. For b = 0.5, c is 1/3 and
// the gain 5/27.
double ShenSmoothingGain(double smoothness)
{
    const double b = ShenDecayFromSmoothness(smoothness), c = centreWeight(b);
    return 2 * c * c / (1 - b * b) - c * c;
}

double ShenDerivativeGain(double smoothness) { return centreWeight(ShenDecayFromSmoothness(smoothness)) / 2; }

// The filter is the smoothing less the pixel itself. That changes the squares by 1 - 2c, and the
// magnitudes add up to 2(1 - c). The decay must be above 0, or c is 1 and the divisor 0.
double ShenSecondDerivativeGain(double smoothness)
{
    const double c = centreWeight(ShenDecayFromSmoothness(smoothness));
    return (ShenSmoothingGain(smoothness) - 2 * c + 1) / (4 * (1 - c) * (1 - c));
}

double DericheSmoothingGain(double smoothness)
{
    const double alpha = DericheAlphaFromSmoothness(smoothness), e = std::exp(-alpha), q = e * e, w = 1 - q;
    // Scales the weights (alpha * |n| + 1) * e^|n| to the sum 1.
    const double k = (1 - e) * (1 - e) / (1 + 2 * alpha * e - q);
    const double squares = alpha * alpha * (1 + q) * q / (w * w * w) + 2 * alpha * q / (w * w) + 1 / w; // of one side
    return k * k * (2 * squares - 1);
}

double DericheDerivativeGain(double smoothness)
{
    const double e = std::exp(-DericheAlphaFromSmoothness(smoothness)), q = e * e;
    // With this factor the weights n * e^|n| of either side have magnitudes that add up to 1, so
    // the squares of both sides are divided by 4.
    const double c = (1 - e) * (1 - e) / e;
    return c * c * q * (1 + q) / (2 * (1 - q) * (1 - q) * (1 - q));
}

double GetGain(FilterFamily family, Response response, double smoothnessX, double smoothnessY)
{
    if (smoothnessY == -1)
        smoothnessY = smoothnessX;
    const bool first = family == FilterFamily::FirstOrder;
    const auto smooth = first ? ShenSmoothingGain : DericheSmoothingGain;
    const auto derive = first ? ShenDerivativeGain : DericheDerivativeGain;
    // Rows and columns are filtered separately, so both sums of the gain factor, and the gains of
    // the axes multiply.
    switch (response) {
    case Response::X: return derive(smoothnessX) * smooth(smoothnessY);
    case Response::Y: return smooth(smoothnessX) * derive(smoothnessY);
    case Response::XX: return first ? ShenSecondDerivativeGain(smoothnessX) * smooth(smoothnessY) : 0;
    case Response::YY: return first ? smooth(smoothnessX) * ShenSecondDerivativeGain(smoothnessY) : 0;
    case Response::XY: return derive(smoothnessX) * derive(smoothnessY);
    default: return smooth(smoothnessX) * smooth(smoothnessY);
    }
}

// A common factor of the weights cancels out: 1, 2, 1 gives 6 / 16. One weight at least must not
// be 0.
double GainByImpulseSum(const KernelView &kernel)
{
    double squares = 0, magnitudes = 0;
    for (const Tap &tap : kernel.taps) {
        squares += tap.weight * tap.weight;
        magnitudes += std::abs(tap.weight);
    }
    return squares / (magnitudes * magnitudes);
}

} // namespace pelx::pim
