// The one loop behind all operations that treat every pixel alone: destination = formula(operands), row by row.
#pragma once

#include "core/host_buffer.h"

#include <algorithm>
#include <utility>

namespace pelx {

// An operand that is an image: the pixels of a piece.
template <class T>
struct PixelRows {
    std::byte *first;
    std::ptrdiff_t pitchBytes;

    T *row(std::int32_t y) const { return reinterpret_cast<T *>(first + y * pitchBytes); }
};

template <class T>
PixelRows<T> rowsOf(const HostBuffer &piece)
{
    return {piece.address, piece.pitchBytes};
}

// An operand that is a constant: an image whose pixels are all alike.
template <class T>
struct Constant {
    T value;

    struct Row {
        T value;
        T operator[](std::ptrdiff_t) const { return value; }
    };
    Row row(std::int32_t) const { return {value}; }
};

// Writes formula(operands...) into every pixel of the destination. The destination may be one of the operands, but
// must not overlap one in any other way: the compiler is told that no pixel depends on another.
template <class Destination, class Formula, class... Operands>
void forEachPixel(const HostBuffer &destination, Formula formula, Operands... operands)
{
    const auto row = [formula, sizeX = destination.sizeX](Destination *result, auto... operand) {
#pragma GCC ivdep
        for (std::int32_t x = 0; x < sizeX; ++x)
            result[x] = formula(operand[x]...);
    };
    const auto rows = rowsOf<Destination>(destination);
    for (std::int32_t y = 0; y < destination.sizeY; ++y)
        row(rows.row(y), operands.row(y)...);
}

// --- How a result goes into a pixel that may be too narrow for it ---

// Wraps around: keeps the low bits. Of floating-point results the integer part.
struct Wrap {
    template <class T, class Result>
    static constexpr T store(Result result)
    {
        if constexpr (std::is_floating_point_v<Result> && !std::is_floating_point_v<T>)
            return static_cast<T>(TruncateToInt(result));
        else
            return static_cast<T>(result);
    }
};

// Clamps to what the pixel can hold. The limits are constants of the type: that is what makes the loops fast.
struct Clamp {
    template <class T, class Result>
    static constexpr T store(Result result)
    {
        if constexpr (std::is_floating_point_v<Result>) {
            // Written so that NaN passes both comparisons: a float pixel keeps it, an integer pixel becomes 0.
            // Single precision can't hold the limits of 32-bit integers.
            using Limit = std::conditional_t<std::is_integral_v<T> && sizeof(T) == 4, double, Result>;
            constexpr Limit lowest = std::numeric_limits<T>::lowest(), highest = std::numeric_limits<T>::max();
            return result > highest  ? std::numeric_limits<T>::max()
                   : result < lowest ? std::numeric_limits<T>::lowest()
                                     : Wrap::store<T>(result);
        } else if constexpr (std::is_floating_point_v<T>) {
            return static_cast<T>(result);
        } else {
            // Limits beyond the result's own range never bind and can't be written in its type.
            constexpr bool reachesBelow =
                std::cmp_less(std::numeric_limits<Result>::min(), std::numeric_limits<T>::min());
            constexpr bool reachesAbove =
                std::cmp_greater(std::numeric_limits<Result>::max(), std::numeric_limits<T>::max());
            if constexpr (reachesBelow)
                result = std::max(result, static_cast<Result>(std::numeric_limits<T>::min()));
            if constexpr (reachesAbove)
                result = std::min(result, static_cast<Result>(std::numeric_limits<T>::max()));
            return static_cast<T>(result);
        }
    }
};

// Rounds to the nearest integer, then clamps. Float pixels take any value as it is.
struct Nearest {
    template <class T, class Value>
    static constexpr T store(Value value)
    {
        if constexpr (std::is_floating_point_v<T>)
            return static_cast<T>(value);
        else if constexpr (std::is_floating_point_v<Value>)
            return Clamp::store<T>(std::nearbyint(static_cast<double>(value)));
        else
            return Clamp::store<T>(value);
    }
};

} // namespace pelx
