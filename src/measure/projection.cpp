// Sums of the columns or of the rows of an image.
#include "measure/measure.h"

#include "core/pixel_loop.h"
#include "core/processor_tier.h"

#include <array>

namespace pelx::pim {

namespace {

// The tier that takes a piece. Sums of integers are the same on all.
Tier tierFor(const HostBuffer &projection, const HostBuffer &source, bool columns)
{
    if (isFloat(source.type)) {
        const bool fits = projection.system->capabilities.sse && source.pitchBytes % 16 == 0 && source.sizeX >= 5;
        return fits ? Tier::Extended : Tier::Portable;
    }
    const bool wide = source.sizeX >= (columns && source.depth() == 16 ? 5 : 9);
    const bool bytesFit = columns ? source.type != PixelType::S8 || source.sizeY > 1 : source.sizeX <= 2048;
    return CanUseMmx(projection) && wide && (source.depth() == 8 ? bytesFit : source.depth() == 16) ? Tier::Mmx
                                                                                                    : Tier::Portable;
}

template <std::int32_t Count, class Entry, class T>
void addRows(Entry *entries, const PixelRows<T> &rows, std::int32_t firstRow, std::int32_t sizeX)
{
    std::array<T *, Count> row;
    for (std::int32_t k = 0; k < Count; ++k)
        row[k] = rows.row(firstRow + k);
    VECTORISE
    for (std::int32_t x = 0; x < sizeX; ++x) {
        Entry sum = entries[x];
        for (std::int32_t k = 0; k < Count; ++k)
            sum += static_cast<Entry>(row[k][x]);
        entries[x] = sum;
    }
}

// The sum of a row of floats in the order of the SSE tier: in sixteen lanes, from the first address on that is a
// multiple of 16 bytes.
float sumInLanes(const float *row, std::int32_t sizeX)
{
    std::array<float, 16> lanes{};
    std::int32_t x = 0;
    const auto add = [&](std::int32_t count, std::int32_t firstLane = 0) {
        for (std::int32_t k = 0; k < count; ++k)
            lanes[static_cast<std::size_t>(firstLane + k)] += row[x + k];
        x += count;
    };
    add(static_cast<std::int32_t>(-(reinterpret_cast<std::uintptr_t>(row) / sizeof(float)) % 4));
    while (x <= sizeX - 16)
        add(16);
    while (x <= sizeX - 4)
        add(4);
    add(sizeX - x, 4 - (sizeX - x));

    std::array<float, 4> sums;
    for (std::size_t k = 0; k < 4; ++k)
        sums[k] = (lanes[k] + lanes[k + 4]) + (lanes[k + 8] + lanes[k + 12]);
    return (sums[0] + sums[2]) + (sums[1] + sums[3]);
}

} // namespace

void DispatchProject(const HostBuffer &projection, const HostBuffer &source, std::int32_t angle,
                     std::int32_t accumulation)
{
    if (accumulation == StartsResult)
        fillPixels(projection, 0);
    const bool columns = angle == 0;
    const Tier tier = tierFor(projection, source, columns);
    visitPixelType(source.type, [&]<class T> {
        // Sums that an entry can't hold wrap around. Floats are added in single precision, one after the other.
        using Entry = std::conditional_t<std::is_floating_point_v<T>, float, std::uint32_t>;
        auto *const entries = rowsOf<Entry>(projection).row(0);
        const auto rows = rowsOf<const T>(source);
        if (columns) {
            const std::int32_t sizeX = std::min(source.sizeX, projection.sizeX);
            std::int32_t y = 0;
            for (; y <= source.sizeY - 4; y += 4) // several rows for each time that the entries are read and written
                addRows<4>(entries, rows, y, sizeX);
            for (; y < source.sizeY; ++y)
                addRows<1>(entries, rows, y, sizeX);
            return;
        }
        const std::int32_t sizeY = std::min(source.sizeY, projection.sizeX);
        for (std::int32_t y = 0; y < sizeY; ++y) {
            const T *const row = rows.row(y);
            Entry &entry = entries[y];
            if constexpr (std::is_floating_point_v<T>)
                if (tier == Tier::Extended) {
                    entry += sumInLanes(row, source.sizeX);
                    continue;
                }
            Entry sum = entry;
            for (std::int32_t x = 0; x < source.sizeX; ++x)
                sum += static_cast<Entry>(row[x]);
            entry = sum;
        }
    });
    recordTier(tier);
}

} // namespace pelx::pim
