// A kernel or a structuring element with its settings, as plain values.
#pragma once

#include "core/host_buffer.h"

#include <algorithm>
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

    bool isComplete() const { return std::ssize(taps) == std::int64_t{sizeX} * sizeY; } // none is absent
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

constexpr std::int32_t RunLength = 2048; // what is computed for a run stays in the fastest cache

// Calls visitor(x, y, length, source) for every run of a destination. The pixel at the source's own corner lies under
// the first element of the kernel when that is applied to the destination's pixel (0, 0).
//
// The pixels at the end of a row that don't fill a vector of 16 bytes are computed one by one. From `many` of them on,
// a last run fills one with pixels that come twice; but not where results may lie in place of their sources.
template <class Visitor>
void forEachRun(const HostBuffer &destination, const HostBuffer &source, Visitor visitor, std::int32_t many = 9)
{
    const std::int32_t sizeX = destination.sizeX, vector = 128 / source.depth(), rest = sizeX % vector;
    const bool fills = rest >= many && sizeX > vector && !overlap(destination, source);
    const std::int32_t end = fills ? sizeX - rest : sizeX;
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const auto visit = [&](std::int32_t x, std::int32_t length) {
            const std::byte *const corner =
                source.address + y * source.pitchBytes + std::ptrdiff_t{x} * source.depth() / 8;
            visitor(x, y, length, RunSource{corner, source.pitchBytes});
        };
        for (std::int32_t x = 0; x < end; x += RunLength)
            visit(x, std::min(RunLength, end - x));
        if (fills)
            visit(sizeX - vector, vector);
    }
}

} // namespace pelx
