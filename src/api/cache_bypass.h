// Whether it pays to write past the cache: where the operands don't fit there anyway. No kernel asks.
#pragma once

#include <cstdint>
#include <span>

namespace pelx::pim {

struct MemoryArea {
    const void *address;
    std::int32_t sizeX, sizeY, bitsPerPixel;
};

// True when the areas together take more than three quarters of the cache. Not when the destination is one of the
// sources, nor on processors that stall when it lies a little above a source, modulo a certain period.
bool PreferCacheBypass(const MemoryArea &destination, std::span<const MemoryArea> sources);

} // namespace pelx::pim
