// One check for all operations: runs an operation on many shapes of images and compares every pixel with a formula.
#pragma once

#include "support/image.h"

#include <functional>
#include <string>

namespace test {

struct Operation {
    std::string name; // for failure messages
    std::vector<std::uint32_t> sourceTypes;
    std::uint32_t destinationType;

    std::function<void(const std::vector<CoreIdentifier> &sources, CoreIdentifier destination)> run;

    // What pixel (x, y) of the destination must hold.
    std::function<Value(const std::vector<Picture> &sources, std::int32_t x, std::int32_t y)> expected;
};

// Runs the operation on images of widths from 1 up, as views at odd places of larger images, into an image of its own
// and in place, on every processor tier. Pixels beside the destination must keep their values.
void check(const Operation &operation);

} // namespace test
