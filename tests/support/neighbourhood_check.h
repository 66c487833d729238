// One check for all operations that read the pixels around each one: compares every pixel with a formula, for whole
// images, views inside larger ones, and with the source as destination.
#pragma once

#include "support/image.h"

#include <functional>
#include <optional>
#include <string>

namespace test {

// Tells the source's pixel at a distance from the one that is computed.
using Neighbours = std::function<Value(std::int32_t, std::int32_t)>;

struct NeighbourhoodOperation {
    std::string name; // for failure messages
    std::uint32_t sourceType, destinationType;
    struct {
        std::int32_t left, top, right, bottom;
    } reach;                              // how far it reads beyond a pixel
    std::int32_t overscan, overscanValue; // one of CORE_OVERSCAN_...: what stands for pixels beyond the image

    std::function<void(CoreIdentifier source, CoreIdentifier destination)> run;

    // What a pixel must hold.
    std::function<Value(const Neighbours &pixel)> expected;

    bool alone = false;  // a view ends like an image: nothing around it is read
    bool sparse = false; // most pixels of a float source are missing, that is NaN, and some are infinite

    // The second result, if there is one. It has a `run` of its own, which is called in place of the other.
    struct Second {
        std::uint32_t type;
        std::function<void(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier second)> run;
        std::function<bool(Value is, const Neighbours &pixel)> isRight;
    };
    std::optional<Second> second = {};

    // With these nothing stands for the pixels left and right of an image or a view, or above and below it: they are
    // NaN.
    bool endsAcross = false, endsDown = false;
};

// Runs the operation on images of that size. Pixels beside the destination must keep their values, and so must the
// border with CORE_OVERSCAN_NONE.
void check(const NeighbourhoodOperation &operation, std::int32_t width, std::int32_t height);

} // namespace test
