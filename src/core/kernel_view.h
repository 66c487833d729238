// A kernel or a structuring element with its settings, as plain values.
#pragma once

#include "core/host_buffer.h"

#include <vector>

namespace pelx {

// A coefficient and where its pixel lies, counted from the top left corner of the kernel.
struct Tap {
    std::int32_t column, row;
    double weight;
};

struct KernelView {
    std::int32_t sizeX = 0, sizeY = 0;
    std::int32_t centreX = 0, centreY = 0; // the element that lies over the pixel that is computed
    PixelType type = PixelType::U8;        // of the coefficients
    std::vector<Tap> taps;                 // row after row, without the absent ones
    std::int32_t factor = 1;               // sums are divided by it
    bool absolute = false;
    bool saturate = false;

    KernelView() = default;
    // Entries with the value `absent` are left out.
    explicit KernelView(const HostBuffer &kernel, double absent = 0);
};

// The pixels under a run of neighbouring outputs in one row: those of its first output start at the corner.
struct RunSource {
    const std::byte *corner;
    std::ptrdiff_t pitchBytes;

    template <class S>
    const S *under(const Tap &tap) const
    {
        return reinterpret_cast<const S *>(corner + tap.row * pitchBytes) + tap.column;
    }
};

} // namespace pelx
