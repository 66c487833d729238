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

// The entries for the two pixels in the middle, for all that four columns of three rows can hold. The lowest four bits
// of an index are the row above.
struct EntryPair {
    std::uint16_t first, second;
};
constexpr auto EntryPairs = [] {
    std::array<EntryPair, 4096> result{};
    for (std::size_t index = 0; index < result.size(); ++index) {
        const std::size_t above = index & 15, own = index >> 4 & 15, below = index >> 8;
        result[index] = {static_cast<std::uint16_t>(entryOf(above, own, below)),
                         static_cast<std::uint16_t>(entryOf(above >> 1, own >> 1, below >> 1))};
    }
    return result;
}();

// The neighbourhoods of 32 pixels: three rows of 34 columns, from the left neighbour of the first pixel on.
struct Windows {
    std::uint64_t above, own, below;

    static constexpr std::uint64_t All = (std::uint64_t{1} << 34) - 1;
    bool empty() const { return ((above | own | below) & All) == 0; }
    bool full() const { return (above & own & below & All) == All; }

    // The index of the entries for the pixels 2 * pair and 2 * pair + 1.
    std::size_t pair(int pair) const
    {
        return (above >> 2 * pair & 15) | (own >> 2 * pair & 15) << 4 | (below >> 2 * pair & 15) << 8;
    }
};

// Calls visitor(x, y, windows) for every 32 pixels of the source. The last ones of a row may lie behind its end.
template <class Visitor>
void forEachWindows(const HostBuffer &source, Visitor visitor)
{
    const HostBuffer grown = source.grown({1, 1, 1, 1});
    const std::size_t count = static_cast<std::size_t>(grown.sizeX + 31) / 32 + 1; // one more to look ahead
    std::vector<std::uint32_t> words(3 * count);
    std::array<std::uint32_t *, 3> rows{words.data(), words.data() + count, words.data() + 2 * count};
    readBits(rows[1], grown, 0);
    readBits(rows[2], grown, 1);
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        std::rotate(rows.begin(), rows.begin() + 1, rows.end());
        readBits(rows[2], grown, y + 2);
        for (std::int32_t x = 0; x < source.sizeX; x += 32) {
            const auto columns = [k = x / 32](const std::uint32_t *row) {
                return row[k] | std::uint64_t{row[k + 1]} << 32;
            };
            visitor(x, y, Windows{columns(rows[0]), columns(rows[1]), columns(rows[2])});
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
        for (int pair = 0; pair < 16; ++pair)
            results[static_cast<std::size_t>(pair)] = pairs[windows.pair(pair)];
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
            for (int pair = 0; pair < 16; ++pair)
                result |= static_cast<std::uint32_t>(pairs[windows.pair(pair)]) << 2 * pair;
        row[static_cast<std::size_t>(x / 32)] = result;
        const std::int32_t behind = std::max(0, x + 32 - destination.sizeX); // bits that are no pixels
        changed |= (result ^ static_cast<std::uint32_t>(windows.own >> 1)) << behind;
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
