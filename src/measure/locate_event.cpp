// Listing the pixels that meet a condition.
#include "measure/measure.h"
#include "measure/result.h"

#include "core/pixel_condition.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"

namespace pelx::pim {

namespace {

// The events of a result: its count and three lists, in the numbers of the image (integers or floats).
template <class Entry>
class EventList {
public:
    explicit EventList(const HostBuffer &result)
        : result_(result), capacity_(eventCapacity(result.sizeX)), x_(rowsOf<Entry>(result).row(0) + 1)
    {
        // The count is in the result's own numbers.
        count_ = isFloat(result.type) ? static_cast<std::int32_t>(*rowsOf<float>(result).row(0))
                                      : *rowsOf<std::int32_t>(result).row(0);
    }

    bool full() const { return count_ >= capacity_; }

    void add(std::int32_t x, std::int32_t y, Entry value)
    {
        x_[count_] = static_cast<Entry>(x);
        x_[capacity_ + count_] = static_cast<Entry>(y);
        x_[2 * capacity_ + count_] = value;
        ++count_;
    }

    // Marks the entries behind the last event as unused.
    void finish() const
    {
        for (int list = 0; list < 3; ++list)
            std::fill(x_ + list * capacity_ + count_, x_ + (list + 1) * capacity_, static_cast<Entry>(-1));
        fillPixels(result_.part(0, 0, 1, 1), count_);
    }

private:
    const HostBuffer &result_;
    std::ptrdiff_t capacity_, count_;
    Entry *x_;
};

template <class T, class Entry, class Admits>
void findEvents(EventList<Entry> &events, const HostBuffer &source, std::int32_t firstRow, Admits admits)
{
    constexpr std::int32_t blockSize = 64; // most blocks hold no event: a fast look tells
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        const T *const row = rowsOf<const T>(source).row(y);
        for (std::int32_t first = 0; first < source.sizeX; first += blockSize) {
            const std::int32_t end = std::min(first + blockSize, source.sizeX);
            bool any = false;
            for (std::int32_t x = first; x < end; ++x)
                any |= admits(row[x]);
            for (std::int32_t x = first; any && x < end; ++x)
                if (admits(row[x])) {
                    if (events.full())
                        return;
                    events.add(x, firstRow + y, static_cast<Entry>(row[x]));
                }
        }
    }
}

} // namespace

void DispatchLocateEvent(const HostBuffer &result, const HostBuffer &source, std::int32_t condition, double low,
                         double high, std::int32_t firstRow)
{
    const HostBuffer *const sources[] = {&source};
    visitPixelType(source.type, [&]<class T> {
        EventList<std::conditional_t<std::is_floating_point_v<T>, float, std::int32_t>> events(result);
        if constexpr (std::is_integral_v<T>) {
            low = std::trunc(low);
            high = std::trunc(high);
        }
        visitCondition<T>(static_cast<Condition>(condition), low, high,
                          [&](auto admits) { findEvents<T>(events, source, firstRow, admits); });
        events.finish();
    });
    recordTier(chooseTier(result, sources, {.mmx = source.depth() <= 16}, {.mmx = 1}));
}

} // namespace pelx::pim
