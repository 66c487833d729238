// A convolution kernel with its settings, as plain values.
#pragma once

#include "core/host_buffer.h"

#include <vector>

namespace pelx::pim {

// A coefficient and where its pixel lies, counted from the top left corner of the kernel.
struct Tap {
    std::int32_t column, row;
    double weight;
};

struct KernelView {
    std::int32_t sizeX = 0, sizeY = 0;
    std::int32_t centreX = 0, centreY = 0; // the element that lies over the pixel that is computed
    PixelType type = PixelType::U8;        // of the coefficients
    std::vector<Tap> taps;                 // row after row, without the zeros
    std::int32_t factor = 1;               // sums are divided by it
    bool absolute = false;
    bool saturate = false;

    KernelView() = default;
    explicit KernelView(const HostBuffer &kernel);
};

} // namespace pelx::pim
