// Point operations, checked against plain formulas on every combination of pixel types.
#include "support/operation_check.h"

#include <gtest/gtest.h>
#include <pelxim/pelxim.h>

#include <cmath>

namespace {

using test::Value;

// A value as a pixel of that type: rounded, then clamped.
Value nearest(std::uint32_t type, Value value)
{
    return test::clampTo(type, test::isFloat(type) ? value : std::nearbyint(value));
}

// --- Look-up mapping ---

// The entry that a pixel names.
std::size_t entryOf(std::uint32_t type, Value pixel, std::size_t entries)
{
    if (pixel < 0)
        pixel = test::isFloat(type) ? 0 : pixel + std::exp2(static_cast<Value>(type & 0xFF));
    return pixel < static_cast<Value>(entries) ? static_cast<std::size_t>(pixel) : entries - 1;
}

TEST(LookUpMapping, IsExactForAllTypes)
{
    constexpr std::size_t entries = 200; // beyond them, pixels take the last one
    std::mt19937 random(3);
    for (const std::uint32_t tableType : test::AllTypes) {
        std::vector<Value> values(entries);
        for (Value &value : values)
            value = test::randomPixel(tableType, random);
        const test::Image table(tableType, entries, 1, values, CORE_LOOK_UP_TABLE);
        for (const std::uint32_t from : test::AllTypes)
            for (const std::uint32_t to : test::AllTypes) {
                test::check({std::string("look-up table of ") + test::nameOf(tableType),
                             {from},
                             to,
                             [&](const auto &sources, CoreIdentifier destination) {
                                 PimLutMap(sources[0], destination, table);
                             },
                             [&](const auto &sources, int x, int y) {
                                 return nearest(to, values[entryOf(from, sources[0].at(x, y), entries)]);
                             }});
                if (HasFatalFailure())
                    return;
            }
    }
}

TEST(LookUpMapping, TakesATableOnly)
{
    const test::Image image(CORE_UNSIGNED_8, 2, 1, {1, 2});
    PimLutMap(image, image, image);
    EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_KIND);
    EXPECT_EQ(image.pixels(), (std::vector<Value>{1, 2}));
}

} // namespace
