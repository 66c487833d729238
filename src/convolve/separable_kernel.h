// Kernels that are the product of a column and a row: two short passes do the work of one long one.
#pragma once

#include "core/kernel_view.h"

#include <optional>

namespace pelx::pim {

struct Factors {
    std::vector<Tap> row, column;

    // Whether they are runs of more than 3 equal coefficients (in rows these are 1): such sums take the same time at
    // any length.
    bool flatRow = false, flatColumn = false;

    // How long both take for a pixel, in products.
    double products() const
    {
        return static_cast<double>((flatRow ? 3 : row.size()) + (flatColumn ? 3 : column.size()));
    }
};

// The factors of a kernel of integers, whose products are exactly its coefficients; nothing for other kernels.
std::optional<Factors> FactorSeparableKernel(const KernelView &kernel);

} // namespace pelx::pim
