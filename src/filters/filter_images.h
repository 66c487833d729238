// The images at both ends of a recursive filter: its passes take 8 bits or floats, and its results go into a
// destination of any type.
#pragma once

#include "core/buffer_object.h"

#include <optional>

namespace pelx::pim {

// A source as the passes read it: wider images are scaled to 8 bits, those with negative pixels are moved up by 128,
// and 1-bit ones become 0 and 255.
class WorkingSource {
public:
    // The type is U8 or F32. With `aroundZero` pixels are moved even if none is negative. Throws std::bad_alloc.
    WorkingSource(const HostBuffer &source, PixelType type, bool aroundZero);

    HostBuffer allBands() const { return pixels_; }

    // What becomes of such a pixel.
    double operator()(double pixel) const;

private:
    void bring(const HostBuffer &to, const HostBuffer &from) const;

    HostBuffer pixels_; // the source's own where they need no change
    std::optional<BufferObject> memory_;
    PixelType type_, sourceType_;
    int shift_ = 0; // to the right
    std::int32_t offset_ = 0;
};

// What the results of an operation look like, and what a kernel buffer makes of them.
struct ResultForm {
    int bits; // with their sign
    bool isSigned;
    bool absolute;
    std::int32_t factor;
};

// Writes a plane of results so that they fill the range of the destination's type. Those without a sign begin at its
// lowest value: in a signed image that takes smoothed pixels back down by as much as the source was moved up. A 1-bit
// destination tells which are in the upper half of theirs, or at least 1. The plane may change.
void storeResults(const HostBuffer &destination, const HostBuffer &plane, const ResultForm &form);

} // namespace pelx::pim
