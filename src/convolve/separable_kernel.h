// Kernels that are the product of a column and a row: two short passes do the work of one long one.
#pragma once

#include "core/kernel_view.h"

#include <optional>

namespace pelx::pim {

struct Factors {
    std::vector<Tap> row, column;
};

// The factors of a kernel of integers, whose products are exactly its coefficients; nothing for other kernels.
std::optional<Factors> FactorSeparableKernel(const KernelView &kernel);

// Whether two passes are faster, by the types of the source and of the image between the passes.
bool SplitConvolutionPays(PixelType source, PixelType intermediate, std::int32_t sizeX, std::int32_t sizeY);

} // namespace pelx::pim
