// Factors of separable kernels.
#include "convolve/separable_kernel.h"

#include <numeric>

namespace pelx::pim {

namespace {

bool isFlat(const std::vector<Tap> &factor)
{
    const auto differ = [](const Tap &tap, const Tap &next) {
        return next.weight != tap.weight || next.column + next.row != tap.column + tap.row + 1;
    };
    return factor.size() > 3 && std::ranges::adjacent_find(factor, differ) == factor.end();
}

} // namespace

std::optional<Factors> FactorSeparableKernel(const KernelView &kernel)
{
    const auto counts = [](const Tap &tap) { return tap.weight != 0; };
    const auto first = std::ranges::find_if(kernel.taps, counts);
    if (isFloat(kernel.type) || first == kernel.taps.end())
        return std::nullopt;

    // The first row that isn't 0, without the greatest common divisor of its coefficients, is the row factor.
    Factors factors;
    factors.row.reserve(static_cast<std::size_t>(kernel.sizeX));
    factors.column.reserve(static_cast<std::size_t>(kernel.sizeY));
    std::int64_t divisor = 0;
    for (const Tap &tap : kernel.taps)
        if (tap.row == first->row) {
            factors.row.push_back({tap.column, 0, tap.weight});
            divisor = std::gcd(divisor, static_cast<std::int64_t>(tap.weight));
        }
    for (Tap &tap : factors.row)
        tap.weight /= std::copysign(static_cast<double>(divisor), first->weight);

    // Every other row must be a multiple of it: as many coefficients at the same places, each the same multiple.
    const std::size_t size = factors.row.size();
    const auto place = static_cast<std::size_t>(std::ranges::find_if(factors.row, counts) - factors.row.begin());
    if (kernel.taps.size() % size != 0)
        return std::nullopt;
    for (std::size_t start = 0; start < kernel.taps.size(); start += size) {
        const std::int32_t row = kernel.taps[start].row;
        const double multiple = kernel.taps[start + place].weight / factors.row[place].weight;
        for (std::size_t k = 0; k < size; ++k) {
            const Tap &tap = kernel.taps[start + k], &factor = factors.row[k];
            if (tap.row != row || tap.column != factor.column || tap.weight != multiple * factor.weight)
                return std::nullopt;
        }
        factors.column.push_back({0, row, multiple});
    }
    factors.flatRow = isFlat(factors.row);
    factors.flatColumn = isFlat(factors.column);
    return factors;
}

} // namespace pelx::pim
