/*
 * Converts between test values in long double and the pixels of library buffers, and supplies the
 * arithmetic with which the checks predict results. visitType() turns a pixel type known at run
 * time into a C++ type; the conversions, the noise and the transfers of Image build on it. An
 * Image holds one buffer identifier from its constructor to its destructor, and a view is an Image
 * on its parent's pixels. put() neither wraps nor clamps, so its values must fit the pixel type
 * beforehand.
 */
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <cmath>
#include <cstring>

namespace test {

namespace {

// Calls visitor(T{}) with the C++ type of the pixels as an application exchanges them.
template <class Visitor>
auto visitType(std::uint32_t type, Visitor visitor)
{
    // One-bit images take the default and are exchanged with one byte for each pixel. A visitor
    // must return the same type for every T, or the return type can't be deduced.
    switch (type) {
    case CORE_SIGNED_8: return visitor(std::int8_t{});
    case CORE_UNSIGNED_16: return visitor(std::uint16_t{});
    case CORE_SIGNED_16: return visitor(std::int16_t{});
    case CORE_UNSIGNED_32: return visitor(std::uint32_t{});
    case CORE_SIGNED_32: return visitor(std::int32_t{});
    case CORE_FLOAT_32: return visitor(float{});
    default: return visitor(std::uint8_t{});
    }
}

} // namespace

bool isFloat(std::uint32_t type) { return type == CORE_FLOAT_32; }

Value wrapTo(std::uint32_t type, Value value)
{
    if (isFloat(type))
        return static_cast<float>(value);
    if (type == CORE_ONE_BIT)
        return value != 0;
    // Catches NaN, too, for which the comparison is false. From 2^64 on, the cast below would be
    // undefined.
    if (!(std::fabs(value) < 18446744073709551616.0L))
        return 0;
    const auto magnitude = static_cast<std::uint64_t>(std::fabs(value));
    // Negation modulo 2^64 leaves the low bits of a two's complement number: -1.5 has the
    // magnitude 1 and becomes 255 as an unsigned 8-bit pixel, while 300 becomes 44.
    const std::uint64_t bits = value < 0 ? 0 - magnitude : magnitude;
    return visitType(type, [=](auto pixel) { return static_cast<Value>(static_cast<decltype(pixel)>(bits)); });
}

Value clampTo(std::uint32_t type, Value value)
{
    // Unlike wrapTo(), which makes every value but 0 a 1, this turns 0.5 into 0.
    if (type == CORE_ONE_BIT)
        return value >= 1;
    return visitType(type, [=](auto pixel) {
        using Limits = std::numeric_limits<decltype(pixel)>;
        // fmax() ignores a NaN and would return the lowest value; wrapTo() makes it 0 for integers
        // and keeps it for floats.
        return std::isnan(value) ? wrapTo(type, value)
                                 : wrapTo(type, std::fmin(std::fmax(value, Limits::lowest()), Limits::max()));
    });
}

bool same(Value a, Value b) { return a == b || (std::isnan(a) && std::isnan(b)); }

bool meets(std::int32_t condition, Value pixel, Value low, Value high)
{
    // A NaN pixel meets only PIM_NOT_EQUAL and PIM_ALL_PIXELS: it is neither in a range nor out of
    // it. The upper limit counts for the two ranges alone.
    switch (condition) {
    case PIM_IN_RANGE: return low <= pixel && pixel <= high;
    case PIM_OUT_OF_RANGE: return pixel < low || pixel > high;
    case PIM_EQUAL: return pixel == low;
    case PIM_NOT_EQUAL: return pixel != low;
    case PIM_GREATER: return pixel > low;
    case PIM_LESS: return pixel < low;
    case PIM_GREATER_OR_EQUAL: return pixel >= low;
    case PIM_LESS_OR_EQUAL: return pixel <= low;
    default: return condition == PIM_ALL_PIXELS;
    }
}

Value randomPixel(std::uint32_t type, std::mt19937 &random)
{
    if (type == CORE_ONE_BIT)
        return random() % 2;
    // The return type is spelled out because T would be deduced otherwise, a different one for
    // each case of visitType().
    return visitType(type, [&](auto pixel) -> Value {
        using T = decltype(pixel);
        if constexpr (std::is_floating_point_v<T>)
            return static_cast<T>(static_cast<std::int32_t>(random())) / T{65536};
        const T extremes[] = {std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max(), T(0), T(1)};
        return random() % 4 == 0 ? extremes[random() % 4] : static_cast<T>(random());
    });
}

const char *nameOf(std::uint32_t type)
{
    // Must stay in the order of AllTypes, whose index it shares.
    constexpr const char *names[] = {"U8", "S8", "U16", "S16", "U32", "S32", "F32", "1-bit"};
    for (std::size_t index = 0; index < std::size(AllTypes); ++index)
        if (AllTypes[index] == type)
            return names[index];
    return "?";
}

Image::Image(std::uint32_t pixelType, std::int32_t sizeX, std::int32_t sizeY)
    : Image(OnSystem{CORE_HOST_SYSTEM}, pixelType, sizeX, sizeY)
{
}

Image::Image(OnSystem system, std::uint32_t pixelType, std::int32_t sizeX, std::int32_t sizeY, std::uint64_t kind)
    : type(pixelType), width(sizeX), height(sizeY),
      identifier_(CoreBufAlloc2d(system.identifier, sizeX, sizeY, type, kind))
{
}

Image::Image(std::uint32_t pixelType, std::int32_t sizeX, std::int32_t sizeY, std::vector<Value> pixels,
             std::uint64_t kind)
    : Image(OnSystem{CORE_HOST_SYSTEM}, pixelType, sizeX, sizeY, kind)
{
    put({sizeX, sizeY, std::move(pixels)});
}

// The class declares the bands before the identifier, so they are set when the allocation reads
// them.
Image::Image(Bands count, std::uint32_t pixelType, std::int32_t sizeX, std::int32_t sizeY, std::vector<Value> pixels,
             std::uint64_t kind)
    : type(pixelType), width(sizeX), height(sizeY), bands(count.count),
      identifier_(CoreBufAllocColor(CORE_HOST_SYSTEM, bands, sizeX, sizeY, type, kind))
{
    if (!pixels.empty())
        put({width, height * bands, std::move(pixels)});
}

Image::Image(const Image &parent, std::int32_t x, std::int32_t y, std::int32_t sizeX, std::int32_t sizeY)
    : type(parent.type), width(sizeX), height(sizeY), bands(parent.bands),
      identifier_(CoreBufChild2d(parent, x, y, sizeX, sizeY))
{
}

Image::~Image() { CoreBufFree(identifier_); }

void Image::put(const Picture &picture) const
{
    // The buffer is filled through a bare pointer, so the picture must bring width * height *
    // bands values. Converting one that is out of the type's range is undefined.
    visitType(type, [&](auto pixel) {
        std::vector<decltype(pixel)> values;
        for (const Value value : picture.pixels)
            values.push_back(static_cast<decltype(pixel)>(value));
        CoreBufPut2d(identifier_, values.data());
    });
}

void Image::putNoise(std::mt19937 &random) const
{
    // Read only for its size, since every pixel is replaced.
    Picture picture = get();
    for (Value &pixel : picture.pixels)
        pixel = randomPixel(type, random);
    put(picture);
}

void Image::putNoise(unsigned seed) const
{
    std::mt19937 random(seed);
    putNoise(random);
}

Picture Image::get() const
{
    return visitType(type, [&](auto pixel) {
        std::vector<decltype(pixel)> values(static_cast<std::size_t>(width * height * bands));
        CoreBufGet2d(identifier_, values.data());
        return Picture{width, height * bands, {values.begin(), values.end()}};
    });
}

} // namespace test
