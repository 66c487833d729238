// Counting the pixels of each value.
#include "measure/measure.h"

#include "core/pixel_loop.h"

#include <cstring>
#include <vector>

namespace pelx::pim {

namespace {

struct Bins {
    std::uint32_t *counts;
    std::uint32_t size;

    // The entry that counts a pixel is the number with the same bits; of a float, the number without its fraction.
    template <class T>
    void count(T pixel, std::uint32_t times = 1) const
    {
        if constexpr (std::is_floating_point_v<T>) {
            if (pixel > -1 && pixel < static_cast<double>(size))
                counts[static_cast<std::uint32_t>(pixel)] += times;
        } else {
            const auto bin = static_cast<std::make_unsigned_t<T>>(pixel);
            if (bin < size)
                counts[bin] += times;
        }
    }
};

// Counting takes its time for each count, not for each pixel: of eight neighbours in a large image, six are counted in
// pairs. The table of pairs is larger than the fastest cache; the other two use the time that it takes to answer.
void countPairs(const Bins &bins, const HostBuffer &source)
{
    // Counts whose addresses agree in their last 12 bits hinder each other: the gap keeps those of like pixels apart.
    constexpr std::size_t allPairs = 65536, gap = 128;
    std::vector<std::uint32_t> table(allPairs + gap + 512);
    std::uint32_t *const pairs = table.data(); // of the first pixel + 256 times the second
    std::uint32_t *const singles = pairs + allPairs + gap, *const others = singles + 256;
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        const std::uint8_t *const row = rowsOf<const std::uint8_t>(source).row(y);
        std::int32_t x = 0;
        for (; x <= source.sizeX - 8; x += 8) {
            std::uint64_t pixels = 0;
            std::memcpy(&pixels, row + x, 8);
            ++singles[pixels & 0xFF];
            ++others[pixels >> 8 & 0xFF];
            ++pairs[pixels >> 16 & 0xFFFF];
            ++pairs[pixels >> 32 & 0xFFFF];
            ++pairs[pixels >> 48];
        }
        for (; x < source.sizeX; ++x)
            ++singles[row[x]];
    }
    for (std::uint32_t second = 0; second < 256; ++second)
        for (std::uint32_t first = 0; first < 256; ++first) {
            singles[first] += pairs[first | second << 8];
            others[second] += pairs[first | second << 8];
        }
    for (std::uint32_t pixel = 0; pixel < 256; ++pixel)
        bins.count(pixel, singles[pixel] + others[pixel]);
}

} // namespace

void DispatchHistogram(const HostBuffer &histogram, const HostBuffer &source, std::int32_t accumulation)
{
    if (accumulation == StartsResult)
        fillPixels(histogram, 0);
    const Bins bins{rowsOf<std::uint32_t>(histogram).row(0), static_cast<std::uint32_t>(histogram.sizeX)};
    constexpr std::int64_t large = 32768;
    if (source.depth() == 8 && std::int64_t{source.sizeX} * source.sizeY >= large)
        return countPairs(bins, source);
    visitPixelType(source.type, [&]<class T> {
        const auto rows = rowsOf<const T>(source);
        for (std::int32_t y = 0; y < source.sizeY; ++y)
            for (std::int32_t x = 0; x < source.sizeX; ++x)
                bins.count(rows.row(y)[x]);
    });
}

void CountScaledPixels(const HostBuffer &histogram, const HostBuffer &source, double scale, double offset)
{
    std::uint32_t *const counts = rowsOf<std::uint32_t>(histogram).row(0);
    const auto last = static_cast<float>(histogram.sizeX - 1);
    visitPixelType(source.type, [&]<class T> {
        for (std::int32_t y = 0; y < source.sizeY; ++y) {
            const T *const row = rowsOf<const T>(source).row(y);
            for (std::int32_t x = 0; x < source.sizeX; ++x) {
                // Rounded to single precision, so that the brightest pixels don't land a hair below their level.
                const auto level = static_cast<float>(row[x] * scale + offset);
                if (std::isfinite(level))
                    ++counts[static_cast<std::int32_t>(std::clamp(level, 0.0f, last))];
            }
        }
    });
}

} // namespace pelx::pim
