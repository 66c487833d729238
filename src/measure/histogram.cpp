// Counting the pixels of each value.
#include "measure/measure.h"

#include "core/pixel_loop.h"

#include <array>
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
        std::uint32_t bin = 0;
        if constexpr (std::is_floating_point_v<T>)
            bin = narrowConstant<std::uint32_t>(pixel);
        else
            bin = static_cast<std::make_unsigned_t<T>>(pixel);
        if (bin < size)
            counts[bin] += times;
    }
};

// Counting takes its time for each count, not for each pixel: in a large image neighbours are counted in pairs.
void countPairs(const Bins &bins, const HostBuffer &source)
{
    std::vector<std::uint32_t> table(65536);
    std::uint32_t *const pairs = table.data(); // of the first pixel + 256 times the second
    std::array<std::uint32_t, 256> counts{};
    const std::int32_t sizeX = source.sizeX;
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        const std::uint8_t *const row = rowsOf<const std::uint8_t>(source).row(y);
        std::int32_t x = 0;
#pragma GCC unroll 8
        for (; x <= sizeX - 2; x += 2) {
            std::uint16_t pair = 0;
            std::memcpy(&pair, row + x, 2);
            ++pairs[pair];
        }
        if (x < sizeX)
            ++counts[row[x]];
    }
    for (std::uint32_t second = 0; second < 256; ++second)
        for (std::uint32_t first = 0; first < 256; ++first) {
            counts[first] += pairs[first | second << 8];
            counts[second] += pairs[first | second << 8];
        }
    for (std::uint32_t pixel = 0; pixel < 256; ++pixel)
        bins.count(pixel, counts[pixel]);
}

} // namespace

void DispatchHistogram(const HostBuffer &histogram, const HostBuffer &source)
{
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

} // namespace pelx::pim
