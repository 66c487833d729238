// The rank filter of bytes under rectangles. Each column has a histogram, which moves down row by row; the sum of those
// under the rectangle moves along the row. They have two levels: one for the high four bits of the pixels, and for each
// value of these one for the low four, whose sum follows only when a result lies there.
#include "morphology/rank_by_histograms.h"

#include "core/pixel_loop.h"
#include "core/work_array.h"

#include <emmintrin.h>

#include <array>
#include <bit>
#include <cstring>

namespace pelx::pim {

namespace {

// A histogram of numbers from 0 to 15, as how many are below each of these: so one comparison finds a rank. In vectors:
// with arrays everything takes four times as long.
template <class Count>
class CountsBelow {
public:
    CountsBelow() = default;
    explicit CountsBelow(unsigned number) // a single one
    {
        static constexpr std::array<Count, 31> steps = [] {
            std::array<Count, 31> result{};
            std::fill(result.begin() + 16, result.end(), Count{1});
            return result;
        }();
        for (std::size_t k = 0; k < parts; ++k)
            std::memcpy(&counts_[k], &steps[15 - number + k * 16 / parts], sizeof(Vector));
    }

    void operator+=(const CountsBelow &other)
    {
        for (std::size_t k = 0; k < parts; ++k)
            counts_[k] += other.counts_[k];
    }
    void operator-=(const CountsBelow &other)
    {
        for (std::size_t k = 0; k < parts; ++k)
            counts_[k] -= other.counts_[k];
    }

    Count operator[](unsigned number) const
    {
        std::array<Count, 16> counts;
        std::memcpy(counts.data(), counts_, sizeof(counts));
        return counts[number];
    }

    // The number of that rank, from 1 on: the highest one with fewer below it.
    unsigned find(Count rank) const
    {
        std::uint64_t fewer = 0; // a bit for each byte of the counts, and always the first ones
        for (std::size_t k = 0; k < parts; ++k) {
            const auto answers = reinterpret_cast<__m128i>(counts_[k] < rank);
            fewer |= std::uint64_t{static_cast<std::uint32_t>(_mm_movemask_epi8(answers))} << 16 * k;
        }
        return static_cast<unsigned>(std::bit_width(fewer) - 1) / sizeof(Count);
    }

private:
    static constexpr std::size_t parts = sizeof(Count);
    typedef Count Vector __attribute__((vector_size(16)));
    Vector counts_[parts] = {};
};

template <class Count>
struct Histogram {
    CountsBelow<Count> high, low[16]; // low[h] is of the pixels whose high bits are h
};

constexpr std::int32_t BlockWidth = 512; // the histograms of so many columns stay in the cache

// Writes a row of results. The rectangle of each covers `width` columns, that of the first one the first of them.
template <class Count>
void rankRow(std::uint8_t *results, std::int32_t length, const Histogram<Count> *columns, std::int32_t width,
             Count rank, std::uint8_t inverted)
{
    CountsBelow<Count> high, low[16];
    std::int32_t first[16]; // low[h] is the sum from that column on
    std::fill_n(first, 16, -width);
    for (std::int32_t x = 0; x < width - 1; ++x)
        high += columns[x].high;
    for (std::int32_t x = 0; x < length; ++x) {
        high += columns[x + width - 1].high;
        const unsigned h = high.find(rank);
        CountsBelow<Count> sum;
        if (x - first[h] < width / 2) {
            sum = low[h];
            for (std::int32_t column = first[h]; column < x; ++column) {
                sum -= columns[column].low[h];
                sum += columns[column + width].low[h];
            }
        } else { // a new sum takes less
            for (std::int32_t column = x; column < x + width; ++column)
                sum += columns[column].low[h];
        }
        low[h] = sum;
        first[h] = x;
        const unsigned pixel = h * 16 + sum.find(static_cast<Count>(rank - high[h]));
        results[x] = static_cast<std::uint8_t>(pixel ^ inverted);
        high -= columns[x].high;
    }
}

// `Count` holds the number of pixels in a rectangle.
template <class Count>
void rankBlocks(const HostBuffer &destination, const HostBuffer &source, Count rank)
{
    const std::int32_t below = source.sizeY - destination.sizeY, beside = source.sizeX - destination.sizeX;
    // With its highest bit inverted a signed byte has the order of an unsigned one.
    const std::uint8_t inverted = source.type == PixelType::S8 ? 0x80 : 0;
    WorkArray<Histogram<Count>> memory(std::min(BlockWidth, destination.sizeX) + beside);
    Histogram<Count> *const columns = memory.data();
    for (std::int32_t x = 0; x < destination.sizeX; x += BlockWidth) {
        const std::int32_t length = std::min(BlockWidth, destination.sizeX - x);
        const auto forRow = [=, pixels = rowsOf<std::uint8_t>(source)](std::int32_t y, auto change) {
            const std::uint8_t *const row = pixels.row(y) + x;
            for (std::int32_t column = 0; column < length + beside; ++column) {
                const unsigned pixel = row[column] ^ inverted;
                change(columns[column].high, CountsBelow<Count>(pixel / 16));
                change(columns[column].low[pixel / 16], CountsBelow<Count>(pixel % 16));
            }
        };
        const auto join = [=](std::int32_t y) { forRow(y, [](auto &counts, const auto &one) { counts += one; }); };
        const auto leave = [=](std::int32_t y) { forRow(y, [](auto &counts, const auto &one) { counts -= one; }); };

        std::fill_n(columns, length + beside, Histogram<Count>{});
        for (std::int32_t y = 0; y < below; ++y)
            join(y);
        for (std::int32_t y = 0; y < destination.sizeY; ++y) {
            join(y + below);
            rankRow(rowsOf<std::uint8_t>(destination).row(y) + x, length, columns, beside + 1, rank, inverted);
            leave(y);
        }
    }
}

} // namespace

void rankByHistograms(const HostBuffer &destination, const HostBuffer &source, std::size_t rank)
{
    const std::int64_t entries =
        std::int64_t{source.sizeX - destination.sizeX + 1} * (source.sizeY - destination.sizeY + 1);
    if (entries <= std::numeric_limits<std::int16_t>::max())
        rankBlocks(destination, source, static_cast<std::int16_t>(rank));
    else
        rankBlocks(destination, source, static_cast<std::int32_t>(rank));
}

} // namespace pelx::pim
