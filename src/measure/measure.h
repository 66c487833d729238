// The dispatchers of measurement. Each measures one piece of an image; the pieces of one image come one after another.
// No dispatcher touches memory beside its result, however short that is.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// What a piece does to the result: the first one clears it before, the others add to what it holds.
constexpr std::int32_t StartsResult = 1, AddsToResult = 2;

void DispatchHistogram(const HostBuffer &histogram, const HostBuffer &source, std::int32_t accumulation);

// Adds pixels on a scale of levels: each counts as pixel x scale + offset, without its fraction and cut to the levels
// that the histogram has.
void CountScaledPixels(const HostBuffer &histogram, const HostBuffer &source, double scale, double offset);

// The statistics that a selector asks for, over the pixels that meet a condition (1 to 8), over all (0), or over those
// under a mask, if there is one: bytes of which every one but 0 admits the source's pixel.
void StatDriver(const HostBuffer &record, const HostBuffer &source, const HostBuffer *mask, std::int32_t selector,
                std::int32_t condition, double low, double high, std::int32_t accumulation);

// Adds the number of pixels in which two pieces of one size differ: both packed, or of one kind.
void SelectCountDifference(const HostBuffer &count, const HostBuffer &a, const HostBuffer &b);

// The sums of the columns (angle 0) or of the rows. The results of float images are floats, all others integers.
void DispatchProject(const HostBuffer &projection, const HostBuffer &source, std::int32_t angle,
                     std::int32_t accumulation);

// Lists the pixels that meet a condition (1 to 8), and tells how many there are, as far as the lists go; their unused
// entries become -1. The piece starts at that place of its image. The lists of float images hold floats, all others
// integers; the number is an integer in any case.
void DispatchLocateEvent(const HostBuffer &x, const HostBuffer &y, const HostBuffer &values, const HostBuffer &count,
                         const HostBuffer &source, std::int32_t condition, double low, double high,
                         std::int32_t offsetX, std::int32_t offsetY);

// Finds the peak of each row or column of a whole unsigned 8- or 16-bit image, and writes the positions, and the
// intensities if there is an image for them, into one row of the destinations. That row and as many entries must exist;
// the width of a peak is at least 1 and at most that of the lines.
void DispatchLocatePeak1d(const HostBuffer &positions, const HostBuffer *intensities, const HostBuffer &source,
                          std::int32_t destinationRow, std::int32_t width, double contrast, std::int32_t control);

} // namespace pelx::pim
