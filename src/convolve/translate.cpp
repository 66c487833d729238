// Translation by fractions of a pixel.
#include "convolve/translate.h"

#include "convolve/convolution.h"

#include <cmath>
#include <numeric>

namespace pelx::pim {

// Turns displacements into a small interpolation kernel and leaves the pixels to Convolution. Each
// axis is rounded to sixteenths, then split into a whole number, rounded up, and the sixteenths to
// take back: 2.3 becomes 37 / 16, so whole is 3 and sixteenths 11. InterpolationKernel multiplies
// the weights of both axes into taps.
Shift::Shift(double displacement)
{
    const double rounded = std::ceil(16 * displacement - 0.5) / 16, above = std::ceil(rounded);
    whole = static_cast<std::int32_t>(above);
    sixteenths = static_cast<std::int32_t>(16 * (above - rounded));
}

KernelView InterpolationKernel(const Shift &x, const Shift &y)
{
    // In lowest terms, so that sums stay small and the factor is a power of two.
    const std::int32_t commonX = std::gcd(x.sixteenths, 16), commonY = std::gcd(y.sixteenths, 16);
    KernelView kernel;
    kernel.sizeX = x.taps();
    kernel.sizeY = y.taps();
    kernel.centreX = x.whole;
    kernel.centreY = y.whole;
    // The weights of an axis add up to 16 / common, so all taps together add up to this factor. An
    // axis with 8 sixteenths has weights 1 and 1 and gives 2; one with 0 has gcd 16, a single
    // weight 1, and gives 1.
    kernel.factor = 16 / commonX * (16 / commonY);
    kernel.saturate = true;
    for (std::int32_t row = 0; row < kernel.sizeY; ++row)
        for (std::int32_t column = 0; column < kernel.sizeX; ++column) {
            const std::int32_t weightX = column == 0 ? 16 - x.sixteenths : x.sixteenths;
            const std::int32_t weightY = row == 0 ? 16 - y.sixteenths : y.sixteenths;
            if (weightX * weightY != 0)
                kernel.taps.push_back({column, row, double(weightX / commonX * (weightY / commonY))});
        }
    return kernel;
}

void TranslateDriver(const HostBuffer &destination, const HostBuffer &source, double displacementX,
                     double displacementY)
{
    Convolution(destination, source, InterpolationKernel(Shift(displacementX), Shift(displacementY)))(destination,
                                                                                                      source);
}

} // namespace pelx::pim
