// The connectivity map, two pixels at a time.
#include "morphology/connectivity_map.h"

#include "core/buffer_object.h"
#include "core/packed_bits.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"

#include <cstring>

namespace pelx::pim {

namespace {

// What three neighbouring columns hold in a row: bit 0 is the left one. The row above comes first.
constexpr std::size_t entryOf(std::size_t above, std::size_t own, std::size_t below)
{
    const auto bit = [](std::size_t row, int column) { return row >> column & 1; };
    return bit(own, 2) | bit(above, 2) << 1 | bit(above, 1) << 2 | bit(above, 0) << 3 | bit(own, 0) << 4 |
           bit(below, 0) << 5 | bit(below, 1) << 6 | bit(below, 2) << 7 | bit(own, 1) << 8;
}

// The entries for the two pixels in the middle, for all that four columns of three rows can hold. Each column takes
// three bits of an index, the row above the lowest of them.
struct EntryPair {
    std::uint16_t first, second;
};
constexpr auto EntryPairs = [] {
    std::array<EntryPair, 4096> result{};
    for (std::size_t index = 0; index < result.size(); ++index) {
        const auto row = [=](std::size_t k) {
            return (index >> k & 1) | (index >> (k + 3) & 1) << 1 | (index >> (k + 6) & 1) << 2 |
                   (index >> (k + 9) & 1) << 3;
        };
        const std::size_t above = row(0), own = row(1), below = row(2);
        result[index] = {static_cast<std::uint16_t>(entryOf(above, own, below)),
                         static_cast<std::uint16_t>(entryOf(above >> 1, own >> 1, below >> 1))};
    }
    return result;
}();

// The neighbourhoods of 32 pixels: for each half of them 18 columns, from the left neighbour of the first pixel on,
// with three bits each. So an index takes one shift.
struct Windows {
    std::array<std::uint64_t, 2> columns;
    std::uint32_t pixels;

    static constexpr std::uint64_t All = (std::uint64_t{1} << 54) - 1;
    bool empty() const { return (columns[0] | columns[1]) == 0; }
    bool full() const { return (columns[0] & columns[1]) == All; }

    // The index of the entries for the pixels 2 * pair and 2 * pair + 1.
    std::size_t pair(std::size_t pair) const { return columns[pair / 8] >> 6 * (pair % 8) & 0xFFF; }
};

// Moves 18 bits apart, to every third place.
constexpr std::uint64_t spread(std::uint64_t bits)
{
    bits = (bits | bits << 32) & 0x001F00000000FFFF;
    bits = (bits | bits << 16) & 0x001F0000FF0000FF;
    bits = (bits | bits << 8) & 0x100F00F00F00F00F;
    bits = (bits | bits << 4) & 0x10C30C30C30C30C3;
    return (bits | bits << 2) & 0x1249249249249249;
}

// A row of the source, with one pixel more at both ends.
struct Row {
    std::vector<std::uint32_t> words; // one more to look ahead
    std::vector<std::array<std::uint64_t, 2>> columns;

    explicit Row(std::size_t count) : words(count + 1), columns(count) {}
    void read(const HostBuffer &grown, std::int32_t y)
    {
        readBits(words.data(), grown, y);
        for (std::size_t k = 0; k < columns.size(); ++k) {
            const std::uint64_t bits = words[k] | std::uint64_t{words[k + 1]} << 32;
            columns[k] = {spread(bits & 0x3FFFF), spread(bits >> 16 & 0x3FFFF)};
        }
    }
};

// Calls visitor(x, y, windows) for every 32 pixels of the source. The last ones of a row may lie behind its end.
template <class Visitor>
void forEachWindows(const HostBuffer &source, Visitor visitor)
{
    const HostBuffer grown = source.grown({1, 1, 1, 1});
    const Row empty(static_cast<std::size_t>(grown.sizeX + 31) / 32);
    std::array<Row, 3> rows{empty, empty, empty};
    rows[1].read(grown, 0);
    rows[2].read(grown, 1);
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        std::rotate(rows.begin(), rows.begin() + 1, rows.end());
        rows[2].read(grown, y + 2);
        const auto *const above = rows[0].columns.data(), *const own = rows[1].columns.data(),
                          *const below = rows[2].columns.data();
        const std::uint32_t *const words = rows[1].words.data();
        for (std::int32_t x = 0; x < source.sizeX; x += 32) {
            const std::int32_t k = x / 32;
            const auto half = [=](std::size_t h) { return above[k][h] | own[k][h] << 1 | below[k][h] << 2; };
            visitor(x, y, Windows{{half(0), half(1)}, words[k] >> 1 | words[k + 1] << 31});
        }
    }
}

// Into pixels of one byte or more.
template <class T>
void mapNumbers(const HostBuffer &destination, const HostBuffer &source, const T *table)
{
    std::vector<std::array<T, 2>> pairs;
    for (const EntryPair &entries : EntryPairs)
        pairs.push_back({table[entries.first], table[entries.second]});
    forEachWindows(source, [&, pairs = pairs.data()](std::int32_t x, std::int32_t y, const Windows &windows) {
        T *const pixels = rowsOf<T>(destination).row(y) + x;
        const std::int32_t count = std::min(32, destination.sizeX - x);
        if (windows.empty() || windows.full()) {
            std::fill_n(pixels, count, table[windows.empty() ? 0 : 511]);
            return;
        }
        std::array<std::array<T, 2>, 16> results;
        for (std::size_t pair = 0; pair < 16; ++pair)
            results[pair] = pairs[windows.pair(pair)];
        std::memcpy(pixels, results.data(), static_cast<std::size_t>(count) * sizeof(T));
    });
}

} // namespace

bool mapBits(const HostBuffer &destination, const HostBuffer &source, const std::bitset<512> &table)
{
    std::array<std::uint8_t, 512> bits;
    for (std::size_t entry = 0; entry < bits.size(); ++entry)
        bits[entry] = table[entry];
    std::array<std::uint8_t, 4096> pairs;
    std::ranges::transform(EntryPairs, pairs.begin(), [&](const EntryPair &entries) {
        return static_cast<std::uint8_t>(bits[entries.first] | bits[entries.second] << 1);
    });
    std::uint32_t changed = 0;
    std::vector<std::uint32_t> row(static_cast<std::size_t>(destination.sizeX + 31) / 32);
    forEachWindows(source, [&](std::int32_t x, std::int32_t y, const Windows &windows) {
        std::uint32_t result = 0;
        if (windows.empty() || windows.full())
            result = table[windows.empty() ? 0 : 511] ? ~0u : 0;
        else
            for (std::size_t pair = 0; pair < 16; ++pair)
                result |= static_cast<std::uint32_t>(pairs[windows.pair(pair)]) << 2 * pair;
        row[static_cast<std::size_t>(x / 32)] = result;
        const std::int32_t behind = std::max(0, x + 32 - destination.sizeX); // bits that are no pixels
        changed |= (result ^ windows.pixels) << behind;
        if (x + 32 >= destination.sizeX)
            writeBits(destination, y, row.data());
    });
    return changed != 0;
}

void DispatchConnectMap(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &table)
{
    const WorkPiece entries = makeWorkPiece(*destination.system, 512, 1, destination.type);
    copyPixels(entries.piece, table.part(0, 0, std::min(table.sizeX, 512), 1));
    if (isBinary(destination.type)) {
        std::array<std::uint32_t, 16> words;
        readBits(words.data(), entries.piece, 0);
        std::bitset<512> bits;
        for (std::size_t entry = 0; entry < bits.size(); ++entry)
            bits[entry] = (words[entry / 32] >> entry % 32 & 1) != 0;
        mapBits(destination, source, bits);
        return;
    }
    visitPixelType(destination.type,
                   [&]<class T> { mapNumbers(destination, source, rowsOf<T>(entries.piece).row(0)); });
}

} // namespace pelx::pim
