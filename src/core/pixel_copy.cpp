// Copying and filling of pixels.
#include "core/pixel_copy.h"

#include "core/packed_bits.h"
#include "core/pixel_loop.h"

#include <cstring>

namespace pelx {

namespace {

template <class Store>
void convert(const HostBuffer &destination, const HostBuffer &source)
{
    visitPixelType(destination.type, [&]<class D> {
        visitPixelType(source.type, [&]<class S> {
            forEachPixel<D>(
                destination, [](S value) { return Store::template store<D>(value); }, rowsOf<S>(source));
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

void unpackPixels(const HostBuffer &destination, const HostBuffer &source, bool allOnes)
{
    visitPixelType(destination.type, [&]<class D> {
        const auto rows = rowsOf<D>(destination);
        const D one = allOnes ? AllOnes<D> : D{1};
        for (std::int32_t y = 0; y < destination.sizeY; ++y) {
            D *const pixels = rows.row(y);
            for (std::int32_t x = 0; x < destination.sizeX; x += 32) {
                const auto unpack = [=, word = BitRow(source, y).read(x)](int count) {
                    for (int bit = 0; bit < count; ++bit)
                        pixels[x + bit] = (word >> bit & 1) != 0 ? one : D{0};
                };
                const int count = std::min(32, destination.sizeX - x);
                count == 32 ? unpack(32) : unpack(count); // a known count lets the compiler vectorise
            }
        }
    });
}

} // namespace

void copyPixels(const HostBuffer &destination, const HostBuffer &source, Conversion conversion)
{
    const std::int32_t sizeX = std::min(destination.sizeX, source.sizeX);
    const std::int32_t sizeY = std::min(destination.sizeY, source.sizeY);
    const HostBuffer to = destination.part(0, 0, sizeX, sizeY), from = source.part(0, 0, sizeX, sizeY);

    if (isBinary(to.type) && isBinary(from.type))
        forEachBitWord(
            to, [](std::uint32_t pixels) { return pixels; }, from);
    else if (isBinary(to.type))
        visitPixelType(from.type, [&]<class S> { packPixels<S>(to, from, [](S pixel) { return pixel != S{0}; }); });
    else if (isBinary(from.type))
        unpackPixels(to, from, conversion == Conversion::Mask);
    else if (to.type == from.type)
        copyRows(to, from);
    else if (conversion == Conversion::Clamp)
        convert<Clamp>(to, from);
    else if (conversion == Conversion::Nearest)
        convert<Nearest>(to, from);
    else
        convert<Wrap>(to, from);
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
