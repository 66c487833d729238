// Reading of results.
#include "measure/result.h"

#include "core/pixel_loop.h"

#include <cstring>

namespace pelx::pim {

namespace {

// Turns a word into a range of entries and a number format, then copies those entries to the
// caller's memory. Full reads go through the partial read, which asks for the range again, so both
// follow the same rules. Statistics take another path: the record is copied out of the buffer, one
// value is looked up or derived as a double, and that value is converted. A word that selects
// nothing leaves the caller's memory untouched.
constexpr std::uint32_t FormatBits = PIM_AS_INT32 | PIM_AS_FLOAT | PIM_AS_DOUBLE;

// The statistics that a record holds as they are.
struct Statistic {
    // The value pointer is null for statistics that are derived on reading, so those must be
    // handled before it is followed.
    std::uint32_t selector;
    double StatRecord::*value;
    std::int32_t StatRecord::*enable;
};
constexpr Statistic statistics[] = {
    {PIM_STAT_MINIMUM, &StatRecord::Minimum, &StatRecord::MinimumEnable},
    {PIM_STAT_MAXIMUM, &StatRecord::Maximum, &StatRecord::MaximumEnable},
    {PIM_STAT_MINIMUM_ABS, &StatRecord::MinimumAbs, &StatRecord::MinimumAbsEnable},
    {PIM_STAT_MAXIMUM_ABS, &StatRecord::MaximumAbs, &StatRecord::MaximumAbsEnable},
    {PIM_STAT_SUM, &StatRecord::Sum, &StatRecord::SumEnable},
    {PIM_STAT_SUM_OF_SQUARES, &StatRecord::SumOfSquares, &StatRecord::SumOfSquaresEnable},
    {PIM_STAT_SUM_ABS, &StatRecord::SumAbs, &StatRecord::SumAbsEnable},
    {PIM_STAT_MEAN, nullptr, &StatRecord::MeanEnable},
    {PIM_STAT_STANDARD_DEVIATION, nullptr, &StatRecord::StandardDeviationEnable},
};

// Compares the whole word: format bits must be gone, and a combination of several statistics finds
// nothing.
const Statistic *findStatistic(std::uint32_t selector)
{
    for (const Statistic &statistic : statistics)
        if (statistic.selector == selector)
            return &statistic;
    return nullptr;
}

// The standard deviation of a sample. Rounding may leave a difference slightly below 0.
double standardDeviation(const StatRecord &record)
{
    // As a double, so that the products below can't overflow 32 bits. For the pixels 1 and 3: n =
    // 2, Sum = 4, SumOfSquares = 10, so (20 - 16) / (1 * 2) = 2, and the result is about 1.41.
    const double n = record.Count;
    return n > 1 ? std::sqrt(std::abs(n * record.SumOfSquares - record.Sum * record.Sum) / ((n - 1) * n)) : 0;
}

template <class Value, class Entry>
void copyValues(const Entry *entries, std::int32_t count, void *destination)
{
    // As bytes: reads that follow one another in an array may leave doubles at odd places.
    auto *const bytes = static_cast<std::byte *>(destination);
    for (std::int32_t index = 0; index < count; ++index) {
        const Value value = toPixel<Conversion::Wrap, Value>(entries[index]);
        std::memcpy(bytes + static_cast<std::size_t>(index) * sizeof value, &value, sizeof value);
    }
}

template <class Entry>
void CopyResultArray(const Entry *entries, std::int32_t count, std::uint32_t word, void *destination)
{
    switch (word & FormatBits) {
    case PIM_AS_INT32: return copyValues<std::uint32_t>(entries, count, destination);
    case PIM_AS_FLOAT: return copyValues<float>(entries, count, destination);
    case PIM_AS_DOUBLE: return copyValues<double>(entries, count, destination);
    // Without a format the entries keep their own type, which is double for a statistic.
    default: return copyValues<Entry>(entries, count, destination);
    }
}

} // namespace

StatRecord readRecord(const HostBuffer &result)
{
    StatRecord record;
    std::memcpy(&record, result.address, sizeof record);
    return record;
}

void writeRecord(const HostBuffer &result, const StatRecord &record)
{
    std::memcpy(result.address, &record, sizeof record);
}

// Rewrites every enable but leaves the values alone. Here, unlike in a read, the word may combine
// statistics.
void enableStatistics(StatRecord &record, std::uint32_t selector)
{
    record.CountEnable = 1;
    for (const Statistic &statistic : statistics)
        record.*statistic.enable = selector == PIM_STAT_ALL || (selector & statistic.selector) != 0;
}

double ConvertResultValue(const StatRecord &record, std::uint32_t selector)
{
    // The count has no row in the table, so it must be answered before the search.
    if (selector == PIM_STAT_COUNT)
        return record.Count;
    const Statistic *const statistic = findStatistic(selector);
    if (statistic == nullptr || record.*statistic->enable == 0 || record.Count == 0)
        return 0;
    // Works from Sum even when SumEnable is 0, since the measurement adds up sums for the mean as
    // well.
    if (selector == PIM_STAT_MEAN)
        return record.Sum / record.Count;
    return selector == PIM_STAT_STANDARD_DEVIATION ? standardDeviation(record) : record.*statistic->value;
}

std::optional<Entries> selectedEntries(const HostBuffer &result, std::uint32_t word)
{
    const std::uint32_t format = word & FormatBits, selector = word & ~FormatBits;
    // With 10 entries the capacity is 3: the number is entry 0, X is 1 to 3, Y is 4 to 6 and the
    // values are 7 to 9.
    const std::int32_t all = result.sizeX, capacity = eventCapacity(all);
    if ((format & (format - 1)) != 0) // two forms at once
        return std::nullopt;
    if (result.kind == PIM_STAT_RESULT)
        return selector == PIM_STAT_COUNT || findStatistic(selector) != nullptr ? std::optional(Entries{0, 1})
                                                                                : std::nullopt;
    if (result.kind != PIM_EVENT_RESULT)
        return selector == PIM_ENTRIES ? std::optional(Entries{0, all}) : std::nullopt;
    switch (selector) {
    case PIM_EVENT_COUNT: return Entries{0, 1};
    case PIM_EVENT_X: return Entries{1, capacity};
    case PIM_EVENT_Y: return Entries{1 + capacity, capacity};
    case PIM_EVENT_VALUE: return Entries{1 + 2 * capacity, capacity};
    default: return std::nullopt;
    }
}

void DispatchGetResult(const HostBuffer &result, std::int32_t word, void *values)
{
    if (const auto entries = selectedEntries(result, static_cast<std::uint32_t>(word)))
        DispatchGetResult1d(result, 0, entries->count, word, values);
}

// The first entry counts from the start of the selected ones, and the caller must keep the range
// within them. For a statistic, any positive count writes one value.
void DispatchGetResult1d(const HostBuffer &result, std::int32_t first, std::int32_t count, std::int32_t word,
                         void *values)
{
    const auto selector = static_cast<std::uint32_t>(word);
    const std::optional<Entries> entries = selectedEntries(result, selector);
    if (!entries || count <= 0)
        return;
    if (result.kind == PIM_STAT_RESULT) {
        const double value = ConvertResultValue(readRecord(result), selector & ~FormatBits);
        CopyResultArray(&value, 1, selector, values);
    } else if (isFloat(result.type)) {
        CopyResultArray(rowsOf<const float>(result).row(0) + entries->first + first, count, selector, values);
    } else {
        CopyResultArray(rowsOf<const std::uint32_t>(result).row(0) + entries->first + first, count, selector, values);
    }
}

// Must agree with the types that CopyResultArray writes, or steps through the caller's array go
// wrong.
std::size_t entryBytes(const HostBuffer &result, std::uint32_t word)
{
    const std::uint32_t form = word & FormatBits;
    return form == PIM_AS_DOUBLE || (form == 0 && result.kind == PIM_STAT_RESULT) ? 8 : 4;
}

} // namespace pelx::pim
