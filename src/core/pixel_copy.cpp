// Copying and filling of pixels.
#include "core/pixel_copy.h"

#include "core/binarize.h"
#include "core/packed_bits.h"
#include "core/pixel_loop.h"

#include <cstring>

namespace pelx {

namespace {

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
    if (destination.address == source.address)
        return;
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

// Eight packed pixels as bytes, 0 and 1.
constexpr auto UnpackedBytes = [] {
    std::array<std::uint64_t, 256> result{};
    for (std::uint64_t packed = 0; packed < result.size(); ++packed)
        for (std::uint64_t bit = 0; bit < 8; ++bit)
            result[packed] |= (packed >> bit & 1) << 8 * bit;
    return result;
}();

// Writes the first pixels of some words as bytes, 0 and `one`.
void unpackBytes(std::uint8_t *bytes, const BitWords &words, std::int32_t length, std::uint64_t one)
{
    const auto eight = [&](std::int32_t first) {
        return one * UnpackedBytes[words[static_cast<std::size_t>(first / 32)] >> first % 32 & 0xFF];
    };
    std::int32_t x = 0;
    for (; x <= length - 8; x += 8) {
        const std::uint64_t unpacked = eight(x);
        std::memcpy(bytes + x, &unpacked, 8);
    }
    if (x < length) {
        const std::uint64_t unpacked = eight(x);
        std::memcpy(bytes + x, &unpacked, static_cast<std::size_t>(length - x));
    }
}

void unpackPixels(const HostBuffer &destination, const HostBuffer &source, bool allOnes)
{
    forEachBitRun(destination, [&](std::int32_t x, std::int32_t y, std::int32_t length) {
        BitWords words;
        readBits(words.data(), source.part(x, y, length, 1), 0);
        visitPixelBits(destination.type, [&]<class D> {
            D *const pixels = rowsOf<D>(destination).row(y) + x;
            if constexpr (sizeof(D) == 1) {
                unpackBytes(pixels, words, length, allOnes ? 0xFF : 1);
            } else {
                std::array<std::uint8_t, BitRun> bytes;
                unpackBytes(bytes.data(), words, length, 1);
                const D one = allOnes ? AllOnes<D> : D{1};
                std::transform(bytes.data(), bytes.data() + length, pixels,
                               [one](std::uint8_t bit) { return bit != 0 ? one : D{0}; });
            }
        });
    });
}

} // namespace

void copyPixels(const HostBuffer &destination, const HostBuffer &source, Conversion conversion)
{
    if (destination.sizeX != source.sizeX || destination.sizeY != source.sizeY) {
        const std::int32_t sizeX = std::min(destination.sizeX, source.sizeX);
        const std::int32_t sizeY = std::min(destination.sizeY, source.sizeY);
        return copyPixels(destination.part(0, 0, sizeX, sizeY), source.part(0, 0, sizeX, sizeY), conversion);
    }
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
        forEachBitWord(destination, [word = value != 0 ? ~0u : 0u] { return word; });
        return;
    }
    visitPixelType(destination.type, [&]<class T> {
        forEachPixel<T>(
            destination, [](T constant) { return constant; }, Constant<T>{narrowConstant<T>(value)});
    });
}

} // namespace pelx
