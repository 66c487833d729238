// What the results of measurements hold, and how their entries are read. The kinds, and the words that select what is
// read, are those of the public header.
#pragma once

#include "core/buffer_object.h"
#include "pelxim/pelxim.h"

#include <optional>

namespace pelx::pim {

constexpr std::uint64_t AnyResultKind = 0x3F000; // the bits of all kinds

// How many events fit into a result of so many entries: it holds their number, then the X positions, the Y positions
// and the values.
constexpr std::int32_t eventCapacity(std::int32_t entries) { return (entries - 1) / 3; }

// What a statistics result holds. A statistic is there when its enable is 1 and the count isn't 0; mean and standard
// deviation follow from the others.
struct StatRecord {
    double Minimum, Maximum, MinimumAbs, MaximumAbs, Sum, SumOfSquares, SumAbs;
    std::uint32_t Count;
    std::int32_t CountEnable, MinimumEnable, MaximumEnable, MinimumAbsEnable, MaximumAbsEnable, MeanEnable,
        StandardDeviationEnable, SumEnable, SumOfSquaresEnable, SumAbsEnable;
};
constexpr std::int32_t StatResultEntries = sizeof(StatRecord) / 4;

StatRecord readRecord(const HostBuffer &result);
void writeRecord(const HostBuffer &result, const StatRecord &record);

// Marks the statistics that the word asks for as there, and all others as missing.
void enableStatistics(StatRecord &record, std::uint32_t selector);

// One of the statistics; 0 when it is missing.
double ConvertResultValue(const StatRecord &record, std::uint32_t selector);

// Some entries of a result.
struct Entries {
    std::int32_t first, count;
};

// Those that a read's word selects; nothing when that kind of result has none of the sort. Statistics count as one.
std::optional<Entries> selectedEntries(const HostBuffer &result, std::uint32_t word);

// Write the selected entries, or some of them, in the form that the word asks for.
void DispatchGetResult(const HostBuffer &result, std::int32_t word, void *values);
void DispatchGetResult1d(const HostBuffer &result, std::int32_t first, std::int32_t count, std::int32_t word,
                         void *values);

// The size of an entry in that form.
std::size_t entryBytes(const HostBuffer &result, std::uint32_t word);

} // namespace pelx::pim
