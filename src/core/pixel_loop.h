// The one loop behind all operations that treat every pixel alone: destination = formula(operands), row by row.
#pragma once

#include "core/pixel_copy.h"

#include <algorithm>
#include <bit>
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

// A result as a pixel of type T, which may be too narrow for it. The limits are constants of the type: that is what
// makes the loops fast.
template <Conversion conversion, class T, class Result>
constexpr T toPixel(Result result)
{
    static_assert(conversion == Conversion::Wrap || conversion == Conversion::Clamp ||
                  conversion == Conversion::Nearest);
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_floating_point_v<Result> && std::is_integral_v<T> && conversion == Conversion::Nearest) {
        // No vector instruction rounds and narrows. But beside a number with no bits left for fractions the sum is
        // rounded, and its low bits are the integer. Single precision can't hold the limits of 32-bit integers.
        using Number = std::conditional_t<sizeof(T) == 4, double, Result>;
        constexpr auto wholeNumbers =
            static_cast<Number>(std::uint64_t{3} << (std::numeric_limits<Number>::digits - 2));
        const Number number = result;
        if constexpr (sizeof(Number) == 4) {
            // Larger sums have larger bits, too, so that these can be clamped. That takes half as long, but not for
            // doubles: only AVX2 compares integers of 64 bits.
            constexpr auto zero = std::bit_cast<std::int32_t>(wholeNumbers);
            const auto sum = std::bit_cast<std::int32_t>((number == number ? number : 0) + wholeNumbers);
            return static_cast<T>(std::clamp(sum, zero + Limits::lowest(), zero + Limits::max()));
        } else {
            constexpr Number lowest = Limits::lowest(), highest = Limits::max();
            // NaN becomes 0, the lowest number of unsigned types.
            const Number clamped = std::is_unsigned_v<T>
                                       ? number > lowest ? number < highest ? number : highest : lowest
                                   : number > highest ? highest
                                   : number < lowest  ? lowest
                                   : number == number ? number
                                                      : 0;
            return static_cast<T>(std::bit_cast<std::uint64_t>(clamped + wholeNumbers));
        }
    } else if constexpr (std::is_floating_point_v<Result> && conversion == Conversion::Clamp) {
        // Written so that NaN passes both comparisons: a float pixel keeps it, an integer pixel becomes 0.
        using Limit = std::conditional_t<std::is_integral_v<T> && sizeof(T) == 4, double, Result>;
        constexpr Limit lowest = Limits::lowest(), highest = Limits::max();
        return result > highest  ? Limits::max()
               : result < lowest ? Limits::lowest()
                                 : toPixel<Conversion::Wrap, T>(result);
    } else if constexpr (std::is_integral_v<Result> && std::is_integral_v<T> && conversion != Conversion::Wrap) {
        // Limits beyond the result's own range never bind and can't be written in its type.
        constexpr bool reachesBelow = std::cmp_less(std::numeric_limits<Result>::min(), Limits::min());
        constexpr bool reachesAbove = std::cmp_greater(std::numeric_limits<Result>::max(), Limits::max());
        if constexpr (reachesBelow)
            result = std::max(result, static_cast<Result>(Limits::min()));
        if constexpr (reachesAbove)
            result = std::min(result, static_cast<Result>(Limits::max()));
        return static_cast<T>(result);
    } else if constexpr (std::is_floating_point_v<Result> && std::is_integral_v<T>) {
        return static_cast<T>(TruncateToInt(result));
    } else {
        return static_cast<T>(result);
    }
}

} // namespace pelx
