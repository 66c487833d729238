// What the examples share: images and results that free themselves, errors, and pictures as files.
#pragma once

#include <pelxim/pelxim.h>

#include <png.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

constexpr std::int32_t Width = 640, Height = 480; // of the pictures

// Ends the program if the last call failed. The errors of all calls are printed when they happen.
inline void check()
{
    if (CoreGetError(nullptr) != 0)
        std::exit(EXIT_FAILURE);
}

// An image, or another buffer, that frees itself.
class Buffer {
public:
    explicit Buffer(std::int32_t bands = 1, std::uint32_t type = CORE_UNSIGNED_8)
        : Buffer(CoreBufAllocColor(CORE_HOST_SYSTEM, bands, Width, Height, type, CORE_IMAGE))
    {
    }
    explicit Buffer(CoreIdentifier identifier) : identifier_(identifier) { check(); }
    ~Buffer() { CoreBufFree(identifier_); }
    Buffer(const Buffer &) = delete;
    Buffer &operator=(const Buffer &) = delete;
    operator CoreIdentifier() const { return identifier_; }

private:
    CoreIdentifier identifier_;
};

// A result of measurements.
class Result {
public:
    Result(std::uint32_t kind, std::int32_t entries)
        : identifier_(PimAllocResult(CORE_HOST_SYSTEM, entries, kind, nullptr)), entries_(entries)
    {
        check();
    }
    ~Result() { PimFree(identifier_); }
    Result(const Result &) = delete;
    Result &operator=(const Result &) = delete;
    operator CoreIdentifier() const { return identifier_; }

    std::vector<double> read(std::uint32_t what = PIM_ENTRIES) const
    {
        std::vector<double> values(static_cast<std::size_t>(entries_));
        PimGetResult(identifier_, what | PIM_AS_DOUBLE, values.data());
        check();
        return values;
    }

private:
    CoreIdentifier identifier_;
    std::int32_t entries_;
};

// Saves an unsigned 8-bit image of one band, grey, or of three, in colour.
inline void save(const Buffer &image, const std::string &path)
{
    const auto ask = [&](std::uint32_t what) { return static_cast<std::size_t>(CoreBufInquire(image, what)); };
    const std::size_t bands = ask(CORE_BANDS), width = ask(CORE_SIZE_X), height = ask(CORE_SIZE_Y);
    std::vector<std::uint8_t> planes(bands * width * height), pixels(planes.size());
    CoreBufGet2d(image, planes.data());
    check();
    for (std::size_t index = 0; index < pixels.size(); ++index)
        pixels[index] = planes[index % bands * width * height + index / bands];

    png_image file{};
    file.version = PNG_IMAGE_VERSION;
    file.width = static_cast<png_uint_32>(width);
    file.height = static_cast<png_uint_32>(height);
    file.format = bands == 3 ? PNG_FORMAT_RGB : PNG_FORMAT_GRAY;
    if (png_image_write_to_file(&file, path.c_str(), 0, pixels.data(), 0, nullptr) == 0) {
        std::fprintf(stderr, "%s: %s\n", path.c_str(), file.message);
        std::exit(EXIT_FAILURE);
    }
}

// A colour for each label that can be told from those of its neighbours; black for the background.
inline void paint(const Buffer &labels, const Buffer &picture)
{
    for (std::int32_t band = 0; band < 3; ++band) {
        std::uint8_t shares[256] = {};
        for (int label = 1; label < 256; ++label) {
            // A step of the golden ratio around the circle of colours never comes near the last few.
            const double hue = label * 0.618 + band / 3.0;
            shares[label] = static_cast<std::uint8_t>(140 + 115 * std::cos(2 * M_PI * hue));
        }
        const Buffer table(CoreBufAlloc2d(CORE_HOST_SYSTEM, 256, 1, CORE_UNSIGNED_8, CORE_LOOK_UP_TABLE));
        const Buffer plane(CoreBufChildColor2d(picture, band, 0, 0, Width, Height));
        CoreBufPut2d(table, shares);
        PimLutMap(labels, plane, table);
        check();
    }
}
