// One check for all operations that take the pixels of the destination from other places of the source: compares every
// pixel with what stands at the place that a formula tells.
#pragma once

#include "support/image.h"

#include <functional>
#include <string>

namespace test {

struct Size {
    std::int32_t width, height;
};

struct Warp {
    std::string name; // for failure messages
    Size source, destination;

    // `mode` is PIM_NEAREST, PIM_BILINEAR or PIM_BICUBIC, with or without PIM_INSIDE or PIM_CLEAR_OUTSIDE.
    std::function<void(CoreIdentifier source, CoreIdentifier destination, std::uint32_t mode)> run;

    // Where the destination's pixel (x, y) comes from.
    struct Position {
        Value x, y;
    };
    std::function<Position(std::int32_t x, std::int32_t y)> position;
};

// Runs it on images of every type, on views and in place. Results may differ a little from the exact ones, by 1 and by
// 1/128 of the contrast around the position. Positions so near to a tie or a border that this decides are left out.
// Pixels beside the destination must keep their values.
void check(const Warp &warp);

} // namespace test
