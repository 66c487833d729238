// The decision to write past the cache.
#include "api/cache_bypass.h"

#include "core/processor_facts.h"

#include <algorithm>

namespace pelx::pim {

namespace {

// The distance from a source to the destination at which writes to the one delay reads from the other.
bool IsAliasingDistance(std::int64_t distance, std::int64_t period)
{
    const std::int64_t remainder = distance % period;
    return remainder >= 1 && remainder <= 576;
}

std::int64_t bytesOf(const MemoryArea &area) { return std::int64_t{area.sizeX} * area.sizeY * (area.bitsPerPixel / 8); }

} // namespace

bool PreferCacheBypass(const MemoryArea &destination, std::span<const MemoryArea> sources)
{
    const auto distanceFrom = [&](const MemoryArea &source) {
        return reinterpret_cast<std::intptr_t>(destination.address) - reinterpret_cast<std::intptr_t>(source.address);
    };
    const ProcessorFacts &processor = processorFacts();
    if (processor.vendor == "GenuineIntel" && processor.family == 15) {
        if (processor.model == 0)
            return false;
        const std::int64_t period = processor.model >= 3 ? 4 << 20 : 64 << 10;
        if (std::ranges::any_of(sources, [&](const auto &s) { return IsAliasingDistance(distanceFrom(s), period); }))
            return false;
    }
    if (std::ranges::any_of(sources, [&](const auto &source) { return distanceFrom(source) == 0; }))
        return false;
    std::int64_t footprint = bytesOf(destination);
    for (const MemoryArea &source : sources)
        footprint += bytesOf(source);
    return footprint > std::int64_t{processor.cacheSizeKb} * 1024 * 3 / 4;
}

} // namespace pelx::pim
