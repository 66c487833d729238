// Rows of packed 1-bit pixels: 32 to a word, the lowest bit first, starting at any bit.
#pragma once

#include "core/host_buffer.h"

#include <algorithm>
#include <array>

namespace pelx {

// One row, read or written 32 pixels at a time. No word outside the row is touched, and no bit beside it changes.
class BitRow {
public:
    BitRow(const HostBuffer &piece, std::int32_t y)
        : words_(reinterpret_cast<std::uint32_t *>(piece.address + y * piece.pitchBytes)), offset_(piece.bitOffset),
          end_(piece.bitOffset + std::int64_t{piece.sizeX})
    {
    }

    // Pixels x to x + 31, the first in the lowest bit; those behind the row's end read as 0 or as neighbours' pixels.
    std::uint32_t read(std::int64_t x) const
    {
        const std::int64_t bit = offset_ + x, word = bit >> 5;
        const int shift = static_cast<int>(bit & 31);
        const std::uint32_t low = words_[word] >> shift;
        const bool needsNext = shift != 0 && (word + 1) * 32 < end_;
        return needsNext ? low | words_[word + 1] << (32 - shift) : low;
    }

    // Writes the first `count` (1 to 32) of 32 pixels.
    void write(std::int64_t x, int count, std::uint32_t pixels) const
    {
        const std::int64_t bit = offset_ + x, word = bit >> 5;
        const int shift = static_cast<int>(bit & 31);
        if (count == 32 && shift == 0) { // most words of most images
            words_[word] = pixels;
            return;
        }
        const std::uint32_t mask = count == 32 ? ~0u : (1u << count) - 1;
        merge(words_[word], pixels << shift, mask << shift);
        if (shift + count > 32)
            merge(words_[word + 1], pixels >> (32 - shift), mask >> (32 - shift));
    }

private:
    static void merge(std::uint32_t &word, std::uint32_t pixels, std::uint32_t mask)
    {
        word = (word & ~mask) | (pixels & mask);
    }

    std::uint32_t *words_;
    std::int32_t offset_;
    std::int64_t end_;
};

// Writes formula(words...) into every pixel of a packed destination; a word holds 32 pixels of each operand. The
// destination may be one of the operands, but must not overlap one in any other way.
template <class Formula, class... Pieces>
void forEachBitWord(const HostBuffer &destination, Formula formula, const Pieces &...operands)
{
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const BitRow result(destination, y);
        for (std::int64_t x = 0; x < destination.sizeX; x += 32) {
            const int count = static_cast<int>(std::min<std::int64_t>(32, destination.sizeX - x));
            result.write(x, count, formula(BitRow(operands, y).read(x)...));
        }
    }
}

// Writes into each packed pixel whether admits(the source's pixel) holds.
template <class S, class Predicate>
void packPixels(const HostBuffer &destination, const HostBuffer &source, Predicate admits)
{
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const S *const pixels = reinterpret_cast<const S *>(source.address + y * source.pitchBytes);
        const BitRow result(destination, y);
        for (std::int32_t x = 0; x < destination.sizeX; x += 32) {
            std::array<std::uint64_t, 4> answers{}; // a byte for each pixel, 0 or 1
            const auto answer = [&, bytes = reinterpret_cast<std::uint8_t *>(answers.data())](int count) {
                for (int bit = 0; bit < count; ++bit)
                    bytes[bit] = admits(pixels[x + bit]);
            };
            const int count = std::min(32, destination.sizeX - x);
            count == 32 ? answer(32) : answer(count); // a known count lets the compiler vectorise
            std::uint32_t word = 0;
            for (int part = 0; part < 4; ++part) // the product gathers the lowest bits of eight bytes in the top one
                word |= static_cast<std::uint32_t>(answers[static_cast<std::size_t>(part)] * 0x0102040810204080 >> 56)
                        << 8 * part;
            result.write(x, count, word);
        }
    }
}

} // namespace pelx
