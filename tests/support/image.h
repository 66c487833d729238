// Images for tests: made, filled and read in one line, freed by themselves.
#pragma once

#include <pelx/pelx.h>

#include <random>
#include <vector>

namespace test {

// Holds every value of every pixel type, and every sum and product of two of them, exactly.
using Value = long double;

bool isFloat(std::uint32_t type);

// The value as a pixel of that type stores it: truncated and wrapped around, or clamped.
Value wrapTo(std::uint32_t type, Value value);
Value clampTo(std::uint32_t type, Value value);

// Whether two pixels are equal, or both no numbers.
bool same(Value a, Value b);

// Whether a pixel meets one of the conditions from PIM_ALL_PIXELS to PIM_LESS_OR_EQUAL.
bool meets(std::int32_t condition, Value pixel, Value low, Value high);

// A random pixel; every fourth is one of the type's extremes.
Value randomPixel(std::uint32_t type, std::mt19937 &random);

constexpr std::uint32_t AllTypes[] = {CORE_UNSIGNED_8,  CORE_SIGNED_8,  CORE_UNSIGNED_16, CORE_SIGNED_16,
                                      CORE_UNSIGNED_32, CORE_SIGNED_32, CORE_FLOAT_32,    CORE_ONE_BIT};
const char *nameOf(std::uint32_t type);

// The pixels of one band, row after row.
struct Picture {
    std::int32_t width = 0, height = 0;
    std::vector<Value> pixels;

    Value &at(std::int32_t x, std::int32_t y) { return pixels[static_cast<std::size_t>(y * width + x)]; }
    Value at(std::int32_t x, std::int32_t y) const { return pixels[static_cast<std::size_t>(y * width + x)]; }
};

struct OnSystem {
    CoreIdentifier identifier;
};

struct Bands {
    std::int32_t count;
};

// A buffer, or a view of one.
class Image {
public:
    Image(std::uint32_t type, std::int32_t width, std::int32_t height);
    Image(OnSystem system, std::uint32_t type, std::int32_t width, std::int32_t height,
          std::uint64_t kind = CORE_IMAGE);
    Image(std::uint32_t type, std::int32_t width, std::int32_t height, std::vector<Value> pixels,
          std::uint64_t kind = CORE_IMAGE);
    // With several bands, whose pixels follow each other: a picture of them is that much higher.
    Image(Bands bands, std::uint32_t type, std::int32_t width, std::int32_t height, std::vector<Value> pixels = {},
          std::uint64_t kind = CORE_IMAGE);
    Image(const Image &parent, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height);
    ~Image();
    Image(const Image &) = delete;
    Image &operator=(const Image &) = delete;

    void put(const Picture &picture) const;
    void putNoise(std::mt19937 &random) const; // random pixels
    void putNoise(unsigned seed) const;
    Picture get() const;
    std::vector<Value> pixels() const { return get().pixels; }

    operator CoreIdentifier() const { return identifier_; }

    const std::uint32_t type;
    const std::int32_t width, height;
    const std::int32_t bands = 1;

private:
    CoreIdentifier identifier_;
};

} // namespace test
