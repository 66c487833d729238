// Copying and filling of pixels.
#include "core/pixel_copy.h"

#include "core/binarize.h"
#include "core/packed_bits.h"
#include "core/pixel_loop.h"

#include <cstring>

namespace pelx {

namespace {

// The conversion is a template argument because toPixel decides by it at compile time, so that
// each pair of types gets a loop without that branch. toPixel admits Wrap, Clamp and Nearest only:
// copyPixels must send Truth elsewhere and pass Mask as Wrap.
template <Conversion conversion>
void convert(const HostBuffer &destination, const HostBuffer &source)
{
    visitPixelType(destination.type, [&]<class D> {
        visitPixelType(source.type, [&]<class S> {
            forEachPixel<D>(
                destination, [](S value) { return toPixel<conversion, D>(value); }, rowsOf<S>(source));
        });
    });
}

void copyRows(const HostBuffer &destination, const HostBuffer &source)
{
    // The same pixels need no copy, and memcpy must not be given overlapping memory.
    if (destination.address == source.address)
        return;
    // Pixels only, without what the pitch adds to a row: the pitches may differ, so the rows are
    // copied one by one.
    const auto bytes = static_cast<std::size_t>(destination.sizeX) * static_cast<std::size_t>(destination.depth() / 8);
    for (std::int32_t y = 0; y < destination.sizeY; ++y)
        std::memcpy(destination.address + y * destination.pitchBytes, source.address + y * source.pitchBytes, bytes);
}

void packNumbers(const HostBuffer &destination, const HostBuffer &source, Conversion conversion)
{
    visitPixelType(source.type, [&]<class S> {
        if (conversion == Conversion::Clamp)
            packPixels<S>(destination, source, [](S pixel) { return pixel >= S{1}; });
        else if (conversion == Conversion::Nearest && std::is_floating_point_v<S>)
            packPixels<S>(destination, source, [](S pixel) { return static_cast<double>(pixel) > 0.5; });
        else if (conversion == Conversion::Nearest)
            packPixels<S>(destination, source, [](S pixel) { return pixel > S{0}; });
        else
            packPixels<S>(destination, source, [](S pixel) { return pixel != S{0}; });
    });
}

// Writes packed pixels as bytes, 0 and `one`, those of the last word all.
void unpackBytes(std::uint8_t *bytes, const BitWords &words, std::int32_t length, std::uint8_t one)
{
    // Byte i of each half selects bit i, so the lowest bit of a packed byte is the leftmost pixel:
    // 5 sets bytes 0 and 2.
    const __m128i bits = _mm_set1_epi64x(static_cast<std::int64_t>(0x8040201008040201));
    const __m128i ones = _mm_set1_epi8(static_cast<char>(one));
    const auto store = [=](std::uint8_t *sixteen, __m128i packed) {
        const __m128i set = _mm_cmpeq_epi8(_mm_and_si128(packed, bits), bits);
        _mm_storeu_si128(reinterpret_cast<__m128i *>(sixteen), _mm_and_si128(set, ones));
    };
    // Always writes 32 bytes at a time: for a length of 40 the memory must hold 64.
    for (std::int32_t x = 0; x < length; x += 32) {
        // Each byte of the word four times, and then eight times.
        const __m128i word = _mm_cvtsi32_si128(static_cast<std::int32_t>(words[static_cast<std::size_t>(x / 32)]));
        const __m128i twice = _mm_unpacklo_epi8(word, word), fourfold = _mm_unpacklo_epi16(twice, twice);
        store(bytes + x, _mm_unpacklo_epi32(fourfold, fourfold));
        store(bytes + x + 16, _mm_unpackhi_epi32(fourfold, fourfold));
    }
}

void unpackPixels(const HostBuffer &destination, const HostBuffer &source, bool allOnes)
{
    for (std::int32_t x = 0; x < destination.sizeX; x += BitRun) {
        const std::int32_t length = std::min(BitRun, destination.sizeX - x);
        const HostBuffer run = source.part(x, 0, length, source.sizeY); // once, not for each row
        for (std::int32_t y = 0; y < destination.sizeY; ++y) {
            BitWords words;
            // Takes the whole words that unpackBytes writes; straight into the image they could
            // run past the end of the row.
            std::array<std::uint8_t, BitRun> bytes;
            readBits(words.data(), run, y);
            visitPixelBits(destination.type, [&]<class D> {
                D *const pixels = rowsOf<D>(destination).row(y) + x;
                const D one = allOnes ? AllOnes<D> : D{1};
                if constexpr (sizeof(D) == 1) {
                    unpackBytes(bytes.data(), words, length, one);
                    std::copy_n(bytes.data(), length, pixels);
                } else {
                    // A wide pixel value doesn't fit into a byte, so the bytes only tell set from
                    // unset here.
                    unpackBytes(bytes.data(), words, length, 1);
                    std::transform(bytes.data(), bytes.data() + length, pixels,
                                   [one](std::uint8_t bit) { return bit != 0 ? one : D{0}; });
                }
            });
        }
    }
}

} // namespace

void copyPixels(const HostBuffer &destination, const HostBuffer &source, Conversion conversion)
{
    // Both are cut to the smaller size in each direction, 100 x 50 into 80 x 60 giving 80 x 50;
    // the inner call then finds equal sizes and goes on.
    if (destination.sizeX != source.sizeX || destination.sizeY != source.sizeY) {
        const std::int32_t sizeX = std::min(destination.sizeX, source.sizeX);
        const std::int32_t sizeY = std::min(destination.sizeY, source.sizeY);
        return copyPixels(destination.part(0, 0, sizeX, sizeY), source.part(0, 0, sizeX, sizeY), conversion);
    }
    // The order of the cases matters. 1-bit images go first, since the later branches work on
    // whole numbers per pixel. Truth must precede the test for equal types, or an 8-bit 7 would be
    // copied instead of becoming 255. Mask matters only when a 1-bit source is unpacked and ends
    // as Wrap otherwise.
    const HostBuffer &to = destination, &from = source;
    if (isBinary(to.type) && isBinary(from.type))
        forEachBitWord(
            to, [](std::uint32_t pixels) { return pixels; }, from);
    else if (isBinary(to.type))
        packNumbers(to, from, conversion);
    else if (isBinary(from.type))
        unpackPixels(to, from, conversion == Conversion::Mask || conversion == Conversion::Truth);
    else if (conversion == Conversion::Truth)
        binarizePixels(to, from, Condition::NotEqual, 0);
    else if (to.type == from.type)
        copyRows(to, from);
    else if (conversion == Conversion::Clamp)
        convert<Conversion::Clamp>(to, from);
    else if (conversion == Conversion::Nearest)
        convert<Conversion::Nearest>(to, from);
    else
        convert<Conversion::Wrap>(to, from);
}

void fillPixels(const HostBuffer &destination, double value)
{
    if (isBinary(destination.type)) {
        // Tested before any truncation: 0.3 fills a 1-bit image with ones, but an integer image
        // with 0.
        forEachBitWord(destination, [word = value != 0 ? ~0u : 0u] { return word; });
        return;
    }
    // The value is narrowed once, before the loop, which then merely stores it.
    visitPixelType(destination.type, [&]<class T> {
        forEachPixel<T>(
            destination, [](T constant) { return constant; }, Constant<T>{narrowConstant<T>(value)});
    });
}

} // namespace pelx
