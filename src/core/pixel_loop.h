// The one loop behind all operations that treat every pixel alone: destination = formula(operands), row by row.
#pragma once

#include "core/pixel_copy.h"
#include "core/vectorise.h"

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
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x)
            result[x] = formula(operand[x]...);
    };
    const auto rows = rowsOf<Destination>(destination);
    for (std::int32_t y = 0; y < destination.sizeY; ++y)
        row(rows.row(y), operands.row(y)...);
}

// The low bits of the integer part of a number whose magnitude is below 2^55. Only AVX-512 truncates to 64 bits: the
// lowest 24 bits become an integer of their own.
template <class Number>
constexpr std::uint32_t lowBitsOf(Number number)
{
    constexpr Number unit = 1 << 24;
    const auto high = static_cast<std::int32_t>(number / unit);
    const auto low = static_cast<std::int32_t>(number - static_cast<Number>(high) * unit);
    return (static_cast<std::uint32_t>(high) << 24) + static_cast<std::uint32_t>(low);
}

// A result as a pixel of type T, which may be too narrow for it. The limits are constants of the type: that is what
// makes the loops fast.
template <Conversion conversion, class T, class Result>
constexpr T toPixel(Result result)
{
    static_assert(conversion == Conversion::Wrap || conversion == Conversion::Clamp ||
                  conversion == Conversion::Nearest);
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_same_v<Result, float> && std::is_integral_v<T> && sizeof(T) < 4 &&
                  conversion != Conversion::Wrap) {
        // No vector instruction rounds and narrows. But beside a number with no bits left for fractions the sum is
        // rounded, and its low bits are the integer. Larger sums have larger bits, too, so that these can be clamped.
        constexpr float wholeNumbers = 3 << 22;
        constexpr auto zero = std::bit_cast<std::int32_t>(wholeNumbers);
        const float number = result == result ? result : 0, sum = number + wholeNumbers;
        auto bits = std::bit_cast<std::int32_t>(sum);
        if constexpr (conversion == Conversion::Clamp) { // truncated: one back where that led away from 0
            const float rounded = sum - wholeNumbers;
            bits -= (rounded > number) & (number > 0);
            if constexpr (std::is_signed_v<T>)
                bits += (rounded < number) & (number < 0);
        }
        return static_cast<T>(std::clamp(bits, zero + Limits::lowest(), zero + Limits::max()));
    } else if constexpr (std::is_floating_point_v<Result> && std::is_integral_v<T> &&
                         conversion == Conversion::Nearest) {
        // The same with doubles, since single precision can't hold the limits of 32-bit integers. Only AVX2 compares
        // integers of 64 bits, so these numbers are clamped before.
        constexpr double wholeNumbers = std::int64_t{3} << 51, lowest = Limits::lowest(), highest = Limits::max();
        const double number = result;
        // NaN becomes 0, the lowest number of unsigned types.
        const double clamped = std::is_unsigned_v<T> ? number > lowest ? number < highest ? number : highest : lowest
                               : number > highest    ? highest
                               : number < lowest     ? lowest
                               : number == number    ? number
                                                     : 0;
        return static_cast<T>(std::bit_cast<std::uint64_t>(clamped + wholeNumbers));
    } else if constexpr (std::is_floating_point_v<Result> && conversion == Conversion::Clamp) {
        // Written so that NaN passes both comparisons: a float pixel keeps it, an integer pixel becomes 0.
        constexpr Result lowest = Limits::lowest(), highest = Limits::max();
        const Result clamped = result > highest ? highest : result < lowest ? lowest : result;
        if constexpr (std::is_floating_point_v<T>) {
            return static_cast<T>(clamped);
        } else if constexpr (sizeof(T) < 4) {
            return static_cast<T>(static_cast<std::int32_t>(clamped == clamped ? clamped : 0));
        } else {
            // Single precision doesn't hold the highest integers, but the number above them.
            constexpr bool above = sizeof(Result) == 4;
            return static_cast<T>(lowBitsOf(clamped == clamped ? clamped : 0) - (above && clamped == highest));
        }
    } else if constexpr (std::is_integral_v<Result> && std::is_integral_v<T> && conversion != Conversion::Wrap) {
        // Limits beyond the result's own range never bind and can't be written in its type.
        constexpr bool reachesBelow = std::cmp_less(std::numeric_limits<Result>::min(), Limits::min());
        constexpr bool reachesAbove = std::cmp_greater(std::numeric_limits<Result>::max(), Limits::max());
        if constexpr (reachesBelow)
            result = std::max(result, static_cast<Result>(Limits::min()));
        if constexpr (reachesAbove)
            result = std::min(result, static_cast<Result>(Limits::max()));
        return static_cast<T>(result);
    } else if constexpr (std::is_same_v<Result, float> && std::is_integral_v<T> && sizeof(T) <= 4) {
        constexpr float limit = std::int64_t{1} << 55; // from here on all bits that a pixel would keep are 0
        return static_cast<T>(lowBitsOf(std::abs(result) < limit ? result : 0));
    } else if constexpr (std::is_floating_point_v<Result> && std::is_integral_v<T>) {
        return static_cast<T>(TruncateToInt(result));
    } else {
        return static_cast<T>(result);
    }
}

} // namespace pelx
