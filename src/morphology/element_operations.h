// Morphology with structuring elements. An element isn't mirrored: its entry (i, j) lies over the pixel
// (x - centreX + i, y - centreY + j). Entries of CORE_DONT_CARE don't belong to it.
#pragma once

#include "core/kernel_view.h"

namespace pelx::pim {

constexpr std::int32_t BinaryMode = 0x1000; // the bit of a processing mode: pixels are 0 or not

// In binary mode the pieces hold bytes, 0 and 255; no pixel takes part where something else lies. Otherwise both have
// the same type. The source is readable as far around as the element reaches.
void DispatchErodeStructElem(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                             std::int32_t mode);
void DispatchDilateStructElem(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                              std::int32_t mode);

// The lowest or the highest pixel under an element, whatever its entries hold; a NaN only where there is nothing else.
// The pieces have the same type and don't overlap; the source is readable as far around as the element reaches.
void lowestUnder(const HostBuffer &destination, const HostBuffer &source, const KernelView &element);
void highestUnder(const HostBuffer &destination, const HostBuffer &source, const KernelView &element);

// Counts the pixels that equal their entries, into a destination of any type. With one of these flags the result is all
// ones where all of them do, or as many as the threshold, else 0.
constexpr std::int32_t MatchesAll = 5, MatchesEnough = 0x10;
void DispatchStructElemMatch(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                             std::int32_t flags, std::int32_t threshold);

// Thickening gives a pixel the lowest value under the entries that aren't 0, when that is higher than the pixel and the
// pixel isn't lower than any under the entries of 0. Thinning gives it the highest of these in the opposite case.
void DispatchThick(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                   std::int32_t mode);
void DispatchThin(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                  std::int32_t mode);

// The same, not in binary mode, with an element that is at hand. The pieces must not overlap. Returns whether any pixel
// has changed.
bool thicken(const HostBuffer &destination, const HostBuffer &source, const KernelView &element);
bool thin(const HostBuffer &destination, const HostBuffer &source, const KernelView &element);

} // namespace pelx::pim
