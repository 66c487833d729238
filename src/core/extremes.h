// The core's search for the smallest and the largest pixels of an image.
#pragma once

#include "core/buffer_object.h"
#include "core/pixel_loop.h"

#include <array>

namespace pelx {

// An absolute value. That of the smallest integer fits the unsigned type only.
constexpr auto magnitude = []<class T>(T value) {
    if constexpr (std::is_floating_point_v<T>) {
        return std::abs(value);
    } else {
        const auto bits = static_cast<std::uint32_t>(value);
        return static_cast<std::make_unsigned_t<T>>(value < 0 ? 0u - bits : bits);
    }
};

// Filters choose pixels: filter(y) gives for each row y what tells whether admits(pixel, x). This one lets all through.
struct NoFilter {
    auto operator()(std::int32_t) const
    {
        return [](auto, std::int32_t) { return true; };
    }
};

// The range of valueOf(pixel) over the pixels that a filter lets through. Values that are not numbers don't count;
// without any other the first bound is the highest value of the type (of floats infinity), the second the lowest.
template <class T, class Formula, class Filter>
ValueRange rangeOfValues(const HostBuffer &piece, Formula valueOf, Filter filter)
{
    using Value = std::remove_cvref_t<std::invoke_result_t<Formula, T>>;
    using Limits = std::numeric_limits<Value>;
    constexpr Value top = Limits::has_infinity ? Limits::infinity() : Limits::max();
    constexpr Value bottom = Limits::has_infinity ? -Limits::infinity() : Limits::lowest();
    const auto rows = rowsOf<const T>(piece);

    if constexpr (std::is_integral_v<T> && std::is_same_v<Filter, NoFilter>) {
        // The compiler spreads this search over vector lanes by itself.
        Value lowest = top, highest = bottom;
        for (std::int32_t y = 0; y < piece.sizeY; ++y) {
            const T *const row = rows.row(y);
            for (std::int32_t x = 0; x < piece.sizeX; ++x) {
                const Value value = valueOf(row[x]);
                lowest = std::min(lowest, value);
                highest = std::max(highest, value);
            }
        }
        return {static_cast<double>(lowest), static_cast<double>(highest)};
    } else {
        // All others are many searches side by side.
        constexpr std::int32_t searches = 256;
        std::array<Value, searches> lowest, highest;
        lowest.fill(top);
        highest.fill(bottom);
        for (std::int32_t y = 0; y < piece.sizeY; ++y) {
            const auto admits = filter(y);
            for (std::int32_t first = 0; first < piece.sizeX; first += searches) {
                const T *const pixels = rows.row(y) + first;
                const std::int32_t count = std::min(searches, piece.sizeX - first);
                VECTORISE
                for (std::int32_t k = 0; k < count; ++k) {
                    const Value value = valueOf(pixels[k]);
                    const bool admitted = admits(pixels[k], first + k);
                    lowest[k] = admitted & (value < lowest[k]) ? value : lowest[k];
                    highest[k] = admitted & (value > highest[k]) ? value : highest[k];
                }
            }
        }
        return {static_cast<double>(*std::ranges::min_element(lowest)),
                static_cast<double>(*std::ranges::max_element(highest))};
    }
}

// The range of the pixels of a piece, which is not packed, and that of their absolute values.
ValueRange rangeOf(const HostBuffer &piece);
ValueRange magnitudesOf(const HostBuffer &piece);

// The range of the finite pixels of an image, on whatever system it lives; without any the first bound is above the
// second.
ValueRange finiteRangeOf(BufferObject &source);

enum class Extreme : std::int32_t { Maximum = 1, Minimum = 2, Both = 3, MinimumAbs = 4, MaximumAbs = 5, BothAbs = 9 };

// Writes what is asked for into the first entries of a result, the smaller value first. A result of integers takes the
// low 32 bits of a value.
void findExtremes(BufferObject &result, BufferObject &source, Extreme which);

} // namespace pelx
