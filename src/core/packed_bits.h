// Rows of packed 1-bit pixels as words: 32 pixels to a word, the first one in the lowest bit, wherever the row starts
// in its own words. Only the two functions that come first know about bit offsets and about the words at the ends of a
// row.
#pragma once

#include "core/host_buffer.h"

#include <algorithm>
#include <array>
#include <emmintrin.h>
#include <utility>

namespace pelx {

// A row takes (sizeX + 31) / 32 words; the bits behind its end may hold anything. No word outside the row is touched,
// and no bit beside it changes.
void readBits(std::uint32_t *words, const HostBuffer &piece, std::int32_t y);
void writeBits(const HostBuffer &piece, std::int32_t y, const std::uint32_t *words);

// What the loops below hold at once.
constexpr std::int32_t BitRun = 2048;
using BitWords = std::array<std::uint32_t, BitRun / 32>;

// Calls visitor(x, y, length) for every run of a piece.
template <class Visitor>
void forEachBitRun(const HostBuffer &piece, Visitor visitor)
{
    for (std::int32_t y = 0; y < piece.sizeY; ++y)
        for (std::int32_t x = 0; x < piece.sizeX; x += BitRun)
            visitor(x, y, std::min(BitRun, piece.sizeX - x));
}

// Writes formula(words...) into every pixel of a packed destination; a word holds 32 pixels of each operand. The
// destination may be one of the operands, but must not overlap one in any other way.
template <class Formula, class... Pieces>
void forEachBitWord(const HostBuffer &destination, Formula formula, const Pieces &...operands)
{
    forEachBitRun(destination, [&](std::int32_t x, std::int32_t y, std::int32_t length) {
        BitWords result;
        std::array<BitWords, sizeof...(Pieces)> words;
        [[maybe_unused]] std::size_t operand = 0;
        (readBits(words[operand++].data(), operands.part(x, y, length, 1), 0), ...);
        const std::int32_t count = (length + 31) / 32;
        [&]<std::size_t... k>(std::index_sequence<k...>)
        {
            for (std::int32_t word = 0; word < count; ++word)
                result[static_cast<std::size_t>(word)] = formula(words[k][static_cast<std::size_t>(word)]...);
        }
        (std::index_sequence_for<Pieces...>{});
        writeBits(destination.part(x, y, length, 1), 0, result.data());
    });
}

// Writes into each packed pixel whether admits(the source's pixel) holds.
template <class S, class Predicate>
void packPixels(const HostBuffer &destination, const HostBuffer &source, Predicate admits)
{
    forEachBitRun(destination, [&](std::int32_t x, std::int32_t y, std::int32_t length) {
        const S *const pixels = reinterpret_cast<const S *>(source.address + y * source.pitchBytes) + x;
        alignas(16) std::array<std::uint8_t, BitRun> answers; // 0 or 255
        for (std::int32_t k = 0; k < length; ++k)
            answers[static_cast<std::size_t>(k)] = admits(pixels[k]) ? 0xFF : 0;
        BitWords words;
        const auto sixteen = [&](std::int32_t first) {
            return _mm_movemask_epi8(
                _mm_load_si128(reinterpret_cast<const __m128i *>(answers.data() + static_cast<std::size_t>(first))));
        };
        for (std::int32_t k = 0; k < length; k += 32)
            words[static_cast<std::size_t>(k / 32)] =
                static_cast<std::uint32_t>(sixteen(k)) | static_cast<std::uint32_t>(sixteen(k + 16)) << 16;
        writeBits(destination.part(x, y, length, 1), 0, words.data());
    });
}

} // namespace pelx
