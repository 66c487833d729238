// One check for all operations that read the pixels around each one: compares every pixel with a formula, for whole
// images, views inside larger ones, and with the source as destination.
#pragma once

#include "support/image.h"

#include <functional>
#include <string>

namespace test {

struct NeighbourhoodOperation {
    std::string name; // for failure messages
    std::uint32_t sourceType, destinationType;
    struct {
        std::int32_t left, top, right, bottom;
    } reach;                              // how far it reads beyond a pixel
    std::int32_t overscan, overscanValue; // one of CORE_OVERSCAN_...: what stands for pixels beyond the image

    std::function<void(CoreIdentifier source, CoreIdentifier destination)> run;

    // What a pixel must hold; `pixel` tells the source's one at a distance from it.
    std::function<Value(const std::function<Value(std::int32_t, std::int32_t)> &pixel)> expected;

    bool alone = false; // a view ends like an image: nothing around it is read
};

// Runs the operation on images of that size. Pixels beside the destination must keep their values, and so must the
// border with CORE_OVERSCAN_NONE.
void check(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height);

} // namespace test
