// Rows of packed 1-bit pixels as words.
#include "core/packed_bits.h"

#include <atomic>

namespace pelx {

namespace {

// Where a row lies in its own words.
struct Row {
    Row(const HostBuffer &piece, std::int32_t y)
        : words(reinterpret_cast<std::uint32_t *>(piece.address + y * piece.pitchBytes)), shift(piece.bitOffset),
          touched(static_cast<std::int32_t>((piece.bitOffset + std::int64_t{piece.sizeX} + 31) / 32)),
          used(static_cast<std::int32_t>((std::int64_t{piece.sizeX} + 31) / 32))
    {
    }

    std::uint32_t *words;
    int shift;
    std::int32_t touched, used; // words that the row lies in, and that it would fill from the first bit on
};

// Changes the bits under the mask. The others may belong to another thread, which changes them meanwhile: so a part of
// a word is changed in one step. (Who reads a word takes all of it, but looks at bits that nobody changes.)
void merge(std::uint32_t &word, std::uint32_t pixels, std::uint32_t mask)
{
    if (mask == ~0u) {
        word = pixels;
        return;
    }
    const std::atomic_ref shared(word);
    shared.fetch_xor((shared.load(std::memory_order_relaxed) ^ pixels) & mask, std::memory_order_relaxed);
}

} // namespace

void readBits(std::uint32_t *words, const HostBuffer &piece, std::int32_t y)
{
    const Row row(piece, y);
    if (row.shift == 0) {
        std::copy_n(row.words, row.used, words);
        return;
    }
    const std::uint32_t *const from = row.words;
    const int shift = row.shift;
    const std::int32_t pairs = row.touched - 1;
    for (std::int32_t k = 0; k < pairs; ++k)
        words[k] = from[k] >> shift | from[k + 1] << (32 - shift);
    if (pairs < row.used)
        words[pairs] = from[pairs] >> shift;
}

void writeBits(const HostBuffer &piece, std::int32_t y, const std::uint32_t *words)
{
    if (piece.sizeX <= 0)
        return;
    const Row row(piece, y);
    const int shift = row.shift, beyond = static_cast<int>((shift + std::int64_t{piece.sizeX}) % 32);
    const std::uint32_t first = ~0u << shift, last = beyond == 0 ? ~0u : (1u << beyond) - 1;
    const auto shifted = [=](std::int32_t k) {
        const std::uint32_t high = k < row.used ? words[k] << shift : 0;
        return shift != 0 && k > 0 ? high | words[k - 1] >> (32 - shift) : high;
    };
    const std::int32_t end = row.touched - 1;
    merge(row.words[0], shifted(0), end == 0 ? first & last : first);
    if (end == 0)
        return;
    std::uint32_t *const to = row.words;
    if (shift == 0)
        std::copy(words + 1, words + end, to + 1);
    else
        for (std::int32_t k = 1; k < end; ++k)
            to[k] = words[k] << shift | words[k - 1] >> (32 - shift);
    merge(to[end], shifted(end), last);
}

} // namespace pelx
