// The core's search for the smallest and the largest pixels of an image.
#pragma once

#include "core/buffer_object.h"

namespace pelx {

// An absolute value. That of the smallest integer fits the unsigned type only.
template <class T>
constexpr auto magnitude(T value)
{
    if constexpr (std::is_floating_point_v<T>) {
        return value > 0 ? value : -value;
    } else {
        const auto bits = static_cast<std::uint32_t>(value);
        return static_cast<std::make_unsigned_t<T>>(value < 0 ? 0u - bits : bits);
    }
}

enum class Extreme : std::int32_t { Maximum = 1, Minimum = 2, Both = 3, MinimumAbs = 4, MaximumAbs = 5, BothAbs = 9 };

// The smallest and the largest pixel of a piece, which is not packed, or the smallest and the largest magnitude. Pixels
// that are not numbers don't count; without any other pixel the first is the type's maximum, the second its minimum.
struct ValueRange {
    double lowest, highest;
};
ValueRange rangeOf(const HostBuffer &piece);
ValueRange magnitudesOf(const HostBuffer &piece);

// Writes what is asked for into the first entries of a result, the smaller value first. A result of integers takes the
// low 32 bits of a value.
void findExtremes(BufferObject &result, BufferObject &source, Extreme which);

} // namespace pelx
