// Rows as columns, and columns as rows.
#pragma once

#include "core/pixel_loop.h"

#include <cstring>

namespace pelx {

// Moves each pixel (x, y) of a block to (y, x). The vectors are worth it: a plain loop takes six times as long.
template <class T, std::size_t... K>
void turnBlock(PixelRows<T> to, PixelRows<T> from, std::int32_t x, std::int32_t y, std::index_sequence<K...>)
{
    constexpr std::size_t size = sizeof...(K), half = size / 2;
    typedef T Vector __attribute__((vector_size(size * sizeof(T))));
    Vector rows[size], mixed[size];
    (std::memcpy(&rows[K], from.row(y + static_cast<std::int32_t>(K)) + x, sizeof(Vector)), ...);
    // Each round interleaves the upper half of the rows with the lower one.
    for (std::size_t round = 1; round < size; round *= 2) {
        for (std::size_t k = 0; k < half; ++k) {
            mixed[2 * k] = __builtin_shufflevector(rows[k], rows[k + half], (K / 2 + K % 2 * size)...);
            mixed[2 * k + 1] = __builtin_shufflevector(rows[k], rows[k + half], (half + K / 2 + K % 2 * size)...);
        }
        std::copy_n(mixed, size, rows);
    }
    (std::memcpy(to.row(x + static_cast<std::int32_t>(K)) + y, &rows[K], sizeof(Vector)), ...);
}

// Moves each pixel (x, y) of a piece to (y, x).
template <class T>
void turn(const HostBuffer &to, const HostBuffer &from)
{
    // Of doubles 4 x 4: in blocks as small as one vector they take longer.
    constexpr std::int32_t block = std::max<std::int32_t>(16 / sizeof(T), 4);
    const PixelRows<T> toRows = rowsOf<T>(to), fromRows = rowsOf<T>(from);
    const std::int32_t sizeX = from.sizeX, sizeY = from.sizeY;
    const auto turnAt = [=](std::int32_t x, std::int32_t y) {
        if (x + block <= sizeX && y + block <= sizeY)
            return turnBlock(toRows, fromRows, x, y, std::make_index_sequence<block>{});
        for (std::int32_t row = y; row < std::min(y + block, sizeY); ++row)
            for (std::int32_t column = x; column < std::min(x + block, sizeX); ++column)
                toRows.row(column)[row] = fromRows.row(row)[column];
    };
    // Along the rows of the image, not those of the strip: several blocks share a cache line there, and its rows may
    // lie so that few of them fit the cache at once.
    if (sizeX > sizeY)
        for (std::int32_t y = 0; y < sizeY; y += block)
            for (std::int32_t x = 0; x < sizeX; x += block)
                turnAt(x, y);
    else
        for (std::int32_t x = 0; x < sizeX; x += block)
            for (std::int32_t y = 0; y < sizeY; y += block)
                turnAt(x, y);
}

} // namespace pelx
