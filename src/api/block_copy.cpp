// Copies and fills of rectangles in memory.
#include "api/block_copy.h"

#include "core/pixel_copy.h"
#include "core/processor_facts.h"

#include <cstring>
#include <emmintrin.h>

namespace pelx::pim {

namespace detail {

// The product is formed in ptrdiff_t, so a large cache can't overflow 32 bits. CopyRows passes
// twice its size, for what it reads and writes: with a cache of 512 KB it streams from 256 KB on.
bool exceedsCache(std::ptrdiff_t bytes) { return bytes >= std::ptrdiff_t{processorFacts().cacheSizeKb} * 1024; }

// Streaming stores need addresses at multiples of 16; the bytes before and behind go the usual way.

void streamCopy(std::byte *to, const std::byte *from, std::ptrdiff_t bytes)
{
    // The negated address, masked, is the distance to the next multiple of 16: an address ending
    // in 5 gives 11, an aligned one 0. The minimum keeps a shorter row from being overrun.
    std::ptrdiff_t done = std::min<std::ptrdiff_t>(bytes, -reinterpret_cast<std::intptr_t>(to) & 15);
    std::memcpy(to, from, static_cast<std::size_t>(done));
    // Only the destination is aligned by now, so the source needs the unaligned load. Of 100 bytes
    // with a head of 11, five groups take 80 and 9 are left for the end.
    for (; done + 16 <= bytes; done += 16)
        _mm_stream_si128(reinterpret_cast<__m128i *>(to + done),
                         _mm_loadu_si128(reinterpret_cast<const __m128i *>(from + done)));
    // Streaming stores are weakly ordered; the fence puts them before all later stores.
    _mm_sfence();
    std::memcpy(to + done, from + done, static_cast<std::size_t>(bytes - done));
}

// The pattern starts afresh after the head, so the row must begin at a multiple of the value's
// size. With 4-byte values and an address ending in 4, the head is 12 bytes, three whole values.
void streamFill(std::byte *to, const std::array<std::byte, 16> &pattern, std::ptrdiff_t bytes)
{
    std::ptrdiff_t done = std::min<std::ptrdiff_t>(bytes, -reinterpret_cast<std::intptr_t>(to) & 15);
    std::memcpy(to, pattern.data(), static_cast<std::size_t>(done));
    const __m128i group = _mm_loadu_si128(reinterpret_cast<const __m128i *>(pattern.data()));
    for (; done + 16 <= bytes; done += 16)
        _mm_stream_si128(reinterpret_cast<__m128i *>(to + done), group);
    _mm_sfence();
    // Fewer than 16 bytes remain, so one pattern is enough.
    std::memcpy(to + done, pattern.data(), static_cast<std::size_t>(bytes - done));
}

} // namespace detail

namespace {

HostBuffer packedPixels(const std::uint32_t *firstWord, std::int32_t pitch, std::int32_t bitOffset, std::int32_t width,
                        std::int32_t rows)
{
    HostBuffer piece;
    piece.type = PixelType::Binary;
    // The address in HostBuffer isn't const, so the cast lets one function describe both the
    // source and the destination of a copy.
    piece.address = const_cast<std::byte *>(reinterpret_cast<const std::byte *>(firstWord));
    // From pixels to bytes by way of whole words: 96 pixels are 3 words or 12 bytes. A remainder
    // below 32 is dropped, so the pitch should be a multiple of 32.
    piece.pitchBytes = std::ptrdiff_t{pitch / 32} * 4;
    piece.bitOffset = static_cast<std::uint8_t>(bitOffset);
    piece.sizeX = width;
    piece.sizeY = rows;
    return piece;
}

} // namespace

void FillBitRect(std::uint32_t *firstWord, std::int32_t pitch, std::int32_t bitOffset, std::int32_t width,
                 std::int32_t rows, bool value)
{
    fillPixels(packedPixels(firstWord, pitch, bitOffset, width, rows), value);
}

void CopyBitRows(std::uint32_t *to, std::int32_t toPitch, std::int32_t toBit, const std::uint32_t *from,
                 std::int32_t fromPitch, std::int32_t fromBit, std::int32_t width, std::int32_t rows)
{
    copyPixels(packedPixels(to, toPitch, toBit, width, rows), packedPixels(from, fromPitch, fromBit, width, rows));
}

} // namespace pelx::pim
