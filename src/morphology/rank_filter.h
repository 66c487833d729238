// The rank filter: every pixel becomes the one of a given rank among those under a structuring element.
#pragma once

#include "core/kernel_view.h"

namespace pelx::pim {

// One of the elements that have a word instead of a buffer. Flags may be added to the word.
KernelView PredefinedElement(std::int32_t word);

// Rank 1 is the lowest pixel, PIM_MEDIAN the median. The source comes in the destination's type, readable as far around
// as the element reaches; without an element its word tells which one it is.
void DispatchRank(const HostBuffer &destination, const HostBuffer &source, const HostBuffer *element, std::int32_t rank,
                  std::int32_t word);

} // namespace pelx::pim
