// Copies and fills of rectangles in plain memory. Pitches and widths count elements. No kernel uses them: the pixels of
// images go through core/pixel_copy.h.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace pelx::pim {

namespace detail {
// True when a block of so many bytes is better written past the cache.
bool exceedsCache(std::ptrdiff_t bytes);
// Write a row past the cache. The pattern of a fill is its value, repeated.
void streamCopy(std::byte *to, const std::byte *from, std::ptrdiff_t bytes);
void streamFill(std::byte *to, const std::array<std::byte, 16> &pattern, std::ptrdiff_t bytes);
} // namespace detail

// `mayStream` allows writing past the cache, which pays for blocks that take half of it or more. The rectangles must
// not overlap.
template <class T>
void CopyRows(T *to, std::int32_t toPitch, const T *from, std::int32_t fromPitch, std::int32_t width, std::int32_t rows,
              bool mayStream)
{
    if (width <= 0)
        return;
    const std::ptrdiff_t rowBytes = std::ptrdiff_t{width} * static_cast<std::ptrdiff_t>(sizeof(T));
    const bool stream = mayStream && detail::exceedsCache(2 * rowBytes * rows);
    for (std::int32_t row = 0; row < rows; ++row, to += toPitch, from += fromPitch) {
        if (stream)
            detail::streamCopy(reinterpret_cast<std::byte *>(to), reinterpret_cast<const std::byte *>(from), rowBytes);
        else
            std::copy_n(from, width, to);
    }
}

// The same for fills, which stream from the size of the whole cache on.
template <class T>
void FillRows(T *to, std::int32_t pitch, std::int32_t width, std::int32_t rows, T value, bool mayStream)
{
    if (width <= 0 || rows <= 0)
        return;
    const std::ptrdiff_t rowBytes = std::ptrdiff_t{width} * static_cast<std::ptrdiff_t>(sizeof(T));
    const bool stream = mayStream && detail::exceedsCache(rowBytes * rows);
    std::array<T, 16 / sizeof(T)> pattern;
    pattern.fill(value);
    for (std::int32_t row = 0; row < rows; ++row, to += pitch) {
        if (stream)
            detail::streamFill(reinterpret_cast<std::byte *>(to), std::bit_cast<std::array<std::byte, 16>>(pattern),
                               rowBytes);
        else
            std::fill_n(to, width, value);
    }
}

// The same for packed 1-bit pixels, which start at a bit of a word. Pitch and width count pixels.
void FillBitRect(std::uint32_t *firstWord, std::int32_t pitch, std::int32_t bitOffset, std::int32_t width,
                 std::int32_t rows, bool value);
void CopyBitRows(std::uint32_t *to, std::int32_t toPitch, std::int32_t toBit, const std::uint32_t *from,
                 std::int32_t fromPitch, std::int32_t fromBit, std::int32_t width, std::int32_t rows);

} // namespace pelx::pim
