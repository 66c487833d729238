// Listing the pixels that meet a condition.
#include "measure/measure.h"

#include "core/pixel_condition.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"

namespace pelx::pim {

namespace {

// The lists of events, in the numbers of the image (integers or floats).
template <class Entry>
struct EventLists {
    Entry *x, *y, *values;
    std::int32_t capacity, count = 0;

    bool full() const { return count == capacity; }
    // Does not check for room: the caller must ask full() first, or the entry lands beyond the
    // lists.
    void add(std::int32_t column, std::int32_t row, Entry value)
    {
        x[count] = static_cast<Entry>(column);
        y[count] = static_cast<Entry>(row);
        values[count++] = value;
    }
};

// Goes row by row, from left to right, and stops for good at the first event without room, so full
// lists hold the earliest events in that order.
template <class T, class Entry, class Admits>
void findEvents(EventLists<Entry> &events, const HostBuffer &source, std::int32_t offsetX, std::int32_t offsetY,
                Admits admits)
{
    constexpr std::int32_t blockSize = 64; // most blocks hold no event: a fast look tells
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        const T *const row = rowsOf<const T>(source).row(y);
        for (std::int32_t first = 0; first < source.sizeX; first += blockSize) {
            const std::int32_t end = std::min(first + blockSize, source.sizeX);
            Unsigned<sizeof(T)> any = 0; // as wide as the pixels, or no compiler vectorises the loop
            // Tests the whole block without branching; the second loop, which tests again pixel by
            // pixel, runs only if some result was nonzero.
            for (std::int32_t x = first; x < end; ++x)
                any |= admits(row[x]);
            for (std::int32_t x = first; any != 0 && x < end; ++x)
                if (admits(row[x])) {
                    if (events.full())
                        return;
                    events.add(offsetX + x, offsetY + y, static_cast<Entry>(row[x]));
                }
        }
    }
}

} // namespace

void DispatchLocateEvent(const HostBuffer &x, const HostBuffer &y, const HostBuffer &values, const HostBuffer &count,
                         const HostBuffer &source, std::int32_t condition, double low, double high,
                         std::int32_t offsetX, std::int32_t offsetY)
{
    const HostBuffer *const sources[] = {&source};
    visitPixelType(source.type, [&]<class T> {
        using Entry = std::conditional_t<std::is_floating_point_v<T>, float, std::int32_t>;
        // The width of values alone sets the capacity, so x and y need at least as many pixels in
        // their first rows.
        EventLists<Entry> events{rowsOf<Entry>(x).row(0), rowsOf<Entry>(y).row(0), rowsOf<Entry>(values).row(0),
                                 values.sizeX};
        // For integer pixels the bounds lose their fraction toward zero: 10.7 becomes 10, and -2.5
        // becomes -2.
        if constexpr (std::is_integral_v<T>) {
            low = std::trunc(low);
            high = std::trunc(high);
        }
        visitCondition<T>(static_cast<Condition>(condition), low, high,
                          [&](auto admits) { findEvents<T>(events, source, offsetX, offsetY, admits); });
        // Unused entries get -1. A signed or float pixel can be -1 too, so take the end of the
        // list from the count.
        for (Entry *const list : {events.x, events.y, events.values})
            std::fill(list + events.count, list + events.capacity, static_cast<Entry>(-1));
        // Events listed, not events present: five events with room for three give 3.
        fillPixels(count, events.count);
    });
    // The search has already run by now, in the same way whatever tier is recorded.
    recordTier(chooseTier(count, sources, {.mmx = source.depth() <= 16}, {.mmx = 1}));
}

} // namespace pelx::pim
