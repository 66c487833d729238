// Factors of separable kernels.
#include "convolve/separable_kernel.h"

#include <numeric>

namespace pelx::pim {

std::optional<Factors> FactorSeparableKernel(const KernelView &kernel)
{
    if (isFloat(kernel.type) || kernel.taps.empty())
        return std::nullopt;

    // The first row that isn't 0, without the greatest common divisor of its coefficients, is the row factor.
    std::vector<std::int64_t> row(static_cast<std::size_t>(kernel.sizeX));
    std::int64_t divisor = 0;
    const std::int32_t reference = kernel.taps.front().row;
    for (const Tap &tap : kernel.taps)
        if (tap.row == reference) {
            row[static_cast<std::size_t>(tap.column)] = static_cast<std::int64_t>(tap.weight);
            divisor = std::gcd(divisor, static_cast<std::int64_t>(tap.weight));
        }
    Factors factors;
    for (std::int32_t x = 0; x < kernel.sizeX; ++x)
        if (std::int64_t &weight = row[static_cast<std::size_t>(x)]; weight != 0) {
            weight /= divisor;
            factors.row.push_back({x, 0, static_cast<double>(weight)});
        }

    // Every other row must be a multiple of it: as many coefficients at the same places, each the same multiple.
    for (std::size_t first = 0; first < kernel.taps.size(); first += factors.row.size()) {
        const Tap &start = kernel.taps[first];
        const double multiple = start.weight / factors.row.front().weight;
        for (std::size_t k = 0; k < factors.row.size(); ++k) {
            if (first + k >= kernel.taps.size())
                return std::nullopt;
            const Tap &tap = kernel.taps[first + k];
            if (tap.row != start.row || tap.column != factors.row[k].column ||
                tap.weight != multiple * factors.row[k].weight)
                return std::nullopt;
        }
        factors.column.push_back({0, start.row, multiple});
    }
    return factors;
}

bool SplitConvolutionPays(PixelType source, PixelType intermediate, std::int32_t sizeX, std::int32_t sizeY)
{
    const bool narrow = depthOf(intermediate) == 16;
    switch (depthOf(source)) {
    case 8: return narrow ? sizeY > 5 && sizeX > 3 : sizeY > 3 && sizeX > 2;
    case 16: return narrow ? sizeY > 4 || sizeX > 9 : sizeY > 3 && sizeX > 2;
    default: return sizeY > 6 && sizeX > 4;
    }
}

} // namespace pelx::pim
