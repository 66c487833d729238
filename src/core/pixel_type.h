// The pixel types: what they are called, how wide they are, what they hold, and which C++ type stands for each.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <type_traits>

namespace pelx {

enum class PixelType : std::uint8_t { U8, S8, U16, S16, U32, S32, F32, Binary };

// A type word, as applications write it, is the depth in bits plus these flags.
constexpr std::uint32_t SignedFlag = 0x80000000;
constexpr std::uint32_t FloatFlags = 0xC0000000;

constexpr std::uint32_t typeWordOf(PixelType type)
{
    constexpr std::uint32_t words[] = {8, SignedFlag | 8, 16, SignedFlag | 16, 32, SignedFlag | 32, FloatFlags | 32, 1};
    return words[static_cast<int>(type)];
}

constexpr int depthOf(PixelType type) { return static_cast<int>(typeWordOf(type) & 0xFF); }
constexpr std::uint32_t typeFlagsOf(PixelType type) { return typeWordOf(type) & FloatFlags; }
constexpr bool isFloat(PixelType type) { return type == PixelType::F32; }
constexpr bool isSigned(PixelType type) { return typeFlagsOf(type) == SignedFlag; }
constexpr bool isBinary(PixelType type) { return type == PixelType::Binary; }
constexpr bool isInteger32(PixelType type) { return depthOf(type) == 32 && !isFloat(type); }
constexpr bool isNarrow(PixelType type) { return depthOf(type) == 8 || depthOf(type) == 16; }

// The unsigned integer type of the same width. Results that wrap around have the same bits in both.
constexpr PixelType unsignedOf(PixelType type)
{
    return isSigned(type) ? static_cast<PixelType>(static_cast<int>(type) - 1) : type;
}

// The type in which formulas see such pixels: packed ones as integers, 0 and 1. Of what is written there, every value
// but 0 becomes a 1, so it must not be clamped at 0.
constexpr PixelType unpackedOf(PixelType type) { return isBinary(type) ? PixelType::S32 : type; }

constexpr std::optional<PixelType> pixelTypeFromWord(std::uint32_t word)
{
    for (int type = 0; type <= static_cast<int>(PixelType::Binary); ++type)
        if (typeWordOf(static_cast<PixelType>(type)) == word)
            return static_cast<PixelType>(type);
    return std::nullopt;
}

template <class T>
constexpr PixelType PixelTypeOf = std::is_floating_point_v<T>
                                      ? PixelType::F32
                                      : static_cast<PixelType>((sizeof(T) == 4 ? 4 : 2 * (sizeof(T) - 1)) +
                                                               std::is_signed_v<T>);

// The unsigned integer of so many bytes.
template <std::size_t bytes>
using Unsigned = std::conditional_t<
    bytes == 1, std::uint8_t,
    std::conditional_t<bytes == 2, std::uint16_t, std::conditional_t<bytes == 4, std::uint32_t, std::uint64_t>>>;

// Calls visitor.operator()<T>() with the C++ type of the pixels. Packed 1-bit pixels have none: their callers go
// another way before.
template <class Visitor>
constexpr decltype(auto) visitPixelType(PixelType type, Visitor &&visitor)
{
    switch (type) {
    case PixelType::S8: return visitor.template operator()<std::int8_t>();
    case PixelType::U16: return visitor.template operator()<std::uint16_t>();
    case PixelType::S16: return visitor.template operator()<std::int16_t>();
    case PixelType::U32: return visitor.template operator()<std::uint32_t>();
    case PixelType::S32: return visitor.template operator()<std::int32_t>();
    case PixelType::F32: return visitor.template operator()<float>();
    default: return visitor.template operator()<std::uint8_t>();
    }
}

// The same where signed pixels may be treated as unsigned ones with the same bits: half the code does.
template <class Visitor>
constexpr decltype(auto) visitPixelBits(PixelType type, Visitor &&visitor)
{
    switch (depthOf(type)) {
    case 16: return visitor.template operator()<std::uint16_t>();
    case 32: return isFloat(type) ? visitor.template operator()<float>() : visitor.template operator()<std::uint32_t>();
    default: return visitor.template operator()<std::uint8_t>();
    }
}

// Kernels serve operands of one kind only: 8- and 16-bit integers, 32-bit integers, or floats. Calls the visitor with
// the C++ types of such operands, and does nothing with others.
template <class... T>
constexpr bool OneKind = (std::is_floating_point_v<T> && ...) ||
                         (std::is_integral_v<T> && ...) && (((sizeof(T) == 4) && ...) || ((sizeof(T) < 4) && ...));

template <class... Known, class Visitor>
constexpr void visitOneKind(Visitor &&visitor)
{
    visitor.template operator()<Known...>();
}
template <class... Known, class Visitor, class... Types>
constexpr void visitOneKind(Visitor &&visitor, PixelType next, Types... others)
{
    if (!isBinary(next))
        visitPixelType(next, [&]<class T> {
            if constexpr (OneKind<Known..., T>)
                visitOneKind<Known..., T>(visitor, others...);
        });
}

// The lowest and the highest value that a pixel can hold.
constexpr double lowestValue(PixelType type)
{
    return isBinary(type) ? 0 : visitPixelType(type, []<class T> { return double(std::numeric_limits<T>::lowest()); });
}
constexpr double highestValue(PixelType type)
{
    return isBinary(type) ? 1 : visitPixelType(type, []<class T> { return double(std::numeric_limits<T>::max()); });
}

// What the pixels of an image lie in.
struct ValueRange {
    double lowest, highest;

    bool operator==(const ValueRange &) const = default;
};
constexpr ValueRange limitsOf(PixelType type) { return {lowestValue(type), highestValue(type)}; }

// What binary images hold where they aren't 0: all ones, so that bitwise operations work on them; in float images 1.0.
template <class T>
constexpr T AllOnes = std::is_floating_point_v<T> ? T{1} : static_cast<T>(-1);

// Truncation toward zero. What 64 bits can't hold, NaN too, gives the smallest number, whose low 32 bits are 0.
constexpr std::int64_t TruncateToInt(double value)
{
    constexpr double limit = 9223372036854775808.0;
    return value >= -limit && value < limit ? static_cast<std::int64_t>(value)
                                            : std::numeric_limits<std::int64_t>::min();
}

// A constant as a pixel of type T: truncated, then wrapped (300 is 44 in an unsigned 8-bit pixel).
template <class T>
constexpr T narrowConstant(double value)
{
    if constexpr (std::is_floating_point_v<T>)
        return static_cast<T>(value);
    else
        return static_cast<T>(TruncateToInt(value));
}

// The number that such a pixel holds. A float pixel is not rounded to single precision yet.
inline double narrowConstant(PixelType type, double value)
{
    if (isBinary(type))
        return value != 0;
    return visitPixelType(type, [=]<class T> {
        return std::is_floating_point_v<T> ? value : static_cast<double>(narrowConstant<T>(value));
    });
}

} // namespace pelx
