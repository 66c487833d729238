// PimDistance against two serial passes over the image.
#include "core/thread_context.h"
#include "support/error.h"
#include "support/operation_check.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Costs of a straight and of a diagonal step, and the divisor that turns a sum of costs into a
// distance. In the city block metric a diagonal costs 2, the same as two straight steps.
struct Metric {
    std::int32_t code;
    Value straight, diagonal, unit;
};
constexpr Metric Metrics[] = {{PIM_CHAMFER, 3, 4, 3}, {PIM_CITY_BLOCK, 1, 2, 1}, {PIM_CHESSBOARD, 1, 1, 1}};

// What a pixel other than 0 starts with, and so the cap of its sum before the division by the
// unit. By chamfer, a pixel far from any 0 ends at 255 / 3 = 85 in unsigned 8 bits, and at 127 /
// 3, rounded down to 42, in signed 8 bits.
Value largest(std::uint32_t type)
{
    switch (type) {
    case CORE_UNSIGNED_8: return 255;
    case CORE_SIGNED_8: return 127;
    case CORE_UNSIGNED_32: return 4294967291;
    case CORE_FLOAT_32: return 16777211;
    // Unsigned 16-bit sums stop at the signed limit too.
    case CORE_UNSIGNED_16:
    case CORE_SIGNED_16: return 32767;
    default: return 2147483643;
    }
}

Picture distances(const Picture &source, std::uint32_t type, const Metric &metric)
{
    Picture map = source;
    // With side -1 the pass runs from the top left and reads the left and the three upper
    // neighbours; with side 1 it mirrors this from the bottom right. The neighbours read were
    // visited earlier in the same pass, so a cost crosses the whole image in one go. The first
    // pass alone would leave pixels to the left of a 0 in its row without its distance.
    const auto pass = [&](std::int32_t side) {
        for (std::int32_t row = 0; row < map.height; ++row)
            for (std::int32_t column = 0; column < map.width; ++column) {
                const std::int32_t x = side < 0 ? column : map.width - 1 - column,
                                   y = side < 0 ? row : map.height - 1 - row;
                const auto take = [&](std::int32_t dx, std::int32_t dy, Value step) {
                    if (x + dx >= 0 && x + dx < map.width && y + dy >= 0 && y + dy < map.height)
                        map.at(x, y) = std::min(map.at(x, y), map.at(x + dx, y + dy) + step);
                };
                take(side, 0, metric.straight);
                take(0, side, metric.straight);
                take(-1, side, metric.diagonal);
                take(1, side, metric.diagonal);
            }
    };
    for (Value &pixel : map.pixels)
        pixel = pixel == 0 ? 0 : largest(type);
    pass(-1);
    pass(1);
    // Dividing must wait for both passes: three diagonal chamfer steps cost 12 and give 4, whereas
    // rounding each step of 4 / 3 down would give 3. One-bit maps just tell 0 from the rest.
    for (Value &pixel : map.pixels)
        pixel = type == CORE_ONE_BIT    ? pixel != 0
                : type == CORE_FLOAT_32 ? static_cast<float>(pixel) / static_cast<float>(metric.unit)
                                        : std::floor(pixel / metric.unit);
    return map;
}

TEST(Distance, OfAllPixelTypes)
{
    for (const std::uint32_t from : test::AllTypes)
        for (const std::uint32_t to : test::AllTypes)
            for (const Metric &metric : Metrics) {
                Picture map; // of the picture that is being checked
                test::check({"distance by metric " + std::to_string(metric.code),
                             {from},
                             to,
                             [&](const auto &sources, CoreIdentifier destination) {
                                 PimDistance(sources[0], destination, metric.code);
                                 // A width of 0 marks the expected map as stale, so the next pixel
                                 // asked for calculates it again from the new source, and later
                                 // ones reuse it.
                                 map.width = 0;
                             },
                             [&](const std::vector<Picture> &sources, std::int32_t x, std::int32_t y) {
                                 if (map.width == 0)
                                     map = distances(sources[0], to, metric);
                                 return map.at(x, y);
                             }});
            }
}

// Long ways, up to the largest distance, in images of a few objects.
TEST(Distance, OfLargeImages)
{
    std::mt19937 random(1);
    for (const std::uint32_t type : test::AllTypes)
        for (const Metric &metric : Metrics)
            for (const auto &[width, height] : {std::pair{1, 300}, {300, 1}, {2, 200}, {150, 90}, {33500, 1}}) {
                const Image source(CORE_UNSIGNED_8, width, height), map(type, width, height);
                Picture picture = source.get();
                // About one pixel in 2000 is an object. The 0 set below in the last row makes sure
                // that there is at least one.
                for (Value &pixel : picture.pixels)
                    pixel = random() % 2000 != 0;
                picture.at(0, height - 1) = 0;
                source.put(picture);
                PimDistance(source, map, metric.code);
                EXPECT_EQ(CoreGetError(nullptr), 0);
                EXPECT_EQ(map.pixels(), distances(picture, type, metric).pixels)
                    << test::nameOf(type) << ", metric " << metric.code << ", " << width << " x " << height;
            }
}

TEST(Distance, NotesTheTier)
{
    const auto tierOf = [](std::uint32_t type, std::int32_t width, std::int32_t metric) {
        const Image image(type, width, 3);
        // Cleared first, so a value left by an earlier operation on this thread can't pass for one
        // that this call noted.
        pelx::currentThread().LastSimdPath = 0;
        PimDistance(image, image, metric);
        return pelx::currentThread().LastSimdPath;
    };
    EXPECT_EQ(tierOf(CORE_UNSIGNED_8, 7, PIM_CHAMFER), 0);
    EXPECT_EQ(tierOf(CORE_SIGNED_16, 8, PIM_CHAMFER), 0x17);
    EXPECT_EQ(tierOf(CORE_FLOAT_32, 99, PIM_CHAMFER), 0);
    // The chessboard metric on signed bytes notes nothing at 16 pixels and 0x17 at 17, so this
    // pair holds the bound in place.
    EXPECT_EQ(tierOf(CORE_SIGNED_8, 16, PIM_CHESSBOARD), 0);
    EXPECT_EQ(tierOf(CORE_SIGNED_8, 17, PIM_CHESSBOARD), 0x17);
    EXPECT_EQ(tierOf(CORE_UNSIGNED_16, 99, PIM_CHESSBOARD), 0);
    EXPECT_EQ(tierOf(CORE_UNSIGNED_8, 99, PIM_CITY_BLOCK), 0);
}

TEST(Distance, RefusesOtherMetrics)
{
    const Image image(CORE_UNSIGNED_8, 3, 1, {1, 0, 7});
    // The metric must be refused with the checks off as well. They are switched on again after
    // each round, so the last call below runs with them.
    for (const bool checking : {true, false}) {
        CoreControl(CORE_CHECK_ARGUMENTS, checking);
        PimDistance(image, image, 3);
        test::expectError(41, 3);
        CoreControl(CORE_CHECK_ARGUMENTS, true);
    }
    PimDistance(image, image, PIM_DEFAULT);
    // The 7 counts like a 1, as any value but 0 does.
    EXPECT_EQ(image.pixels(), (std::vector<Value>{1, 0, 1}));
}

} // namespace
