// Warps by tables of positions.
#include "geometry/geometry.h"
#include "geometry/sampling.h"

#include "core/extremes.h"
#include "core/pixel_copy.h"
#include "core/processor_tier.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace pelx::pim {

namespace {

// Warps an image by two tables that give, for each destination pixel, the x and y at which the
// source is sampled. Entries are whole pixels unless the warp mode carries the flag 0x4000, whose
// low five bits then tell how many fraction bits they have. Rows are cut into runs; a run's
// entries are widened to 32 bits and go to one Sampler, which writes into the destination. The
// same fraction bits turn the tables' extremes into the part of the source that is read.
int fractionBitsOf(std::int32_t warpMode) { return (warpMode & 0x4000) != 0 ? warpMode & 31 : 0; }

using Entries = std::array<std::int32_t, SamplesAtOnce>;

// A run of entries, as 32-bit numbers.
void readEntries(Entries &entries, const HostBuffer &table, std::int32_t x, std::int32_t y, std::int32_t count)
{
    const std::byte *const row = table.address + y * table.pitchBytes;
    if (table.depth() == 16)
        std::copy_n(reinterpret_cast<const std::int16_t *>(row) + x, count, entries.begin());
    else
        std::copy_n(reinterpret_cast<const std::int32_t *>(row) + x, count, entries.begin());
}

// What runs on the faster tier; it gives the same pixels.
bool hasFastKernel(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &table, int fractionBits,
                   Interpolation interpolation)
{
    if (!destination.system->capabilities.sse || destination.sizeX < 5 || source.pitchBytes >= 32768 ||
        source.sizeY >= 32768 || destination.depth() != source.depth() || isFloat(source.type))
        return false;
    return interpolation == Interpolation::Nearest ||
           (interpolation == Interpolation::Bilinear && source.depth() < 32 &&
            (table.depth() == 32 || fractionBits < 15));
}

} // namespace

void DispatchLutWarp(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &tableX,
                     const HostBuffer &tableY, std::int32_t warpMode, std::int32_t interpolationMode)
{
    const int fractionBits = fractionBitsOf(warpMode);
    const Interpolation interpolation = interpolationOf(interpolationMode);
    // Has to come before sampling, because pixels whose position finds nothing in the source are
    // left untouched by the sampler.
    if ((interpolationMode & PIM_CLEAR_OUTSIDE) != 0)
        fillPixels(destination, 0);

    const Sampler sampler(source);
    Entries x, y;
    const std::int32_t sizeX = std::min({destination.sizeX, tableX.sizeX, tableY.sizeX});
    const std::int32_t sizeY = std::min({destination.sizeY, tableX.sizeY, tableY.sizeY});
    for (std::int32_t row = 0; row < sizeY; ++row)
        for (std::int32_t column = 0; column < sizeX; column += SamplesAtOnce) {
            // A width of 600 gives runs of 256, 256 and 88, so the last one never reads past the
            // tables.
            const std::int32_t count = std::min(sizeX - column, SamplesAtOnce);
            readEntries(x, tableX, column, row, count);
            readEntries(y, tableY, column, row, count);
            sampler.sample(interpolation, destination.part(column, row, count, 1),
                           FixedPositions{x.data(), y.data(), fractionBits});
        }
    // Chooses no other path: the sampler has written the pixels already, and only the tier is
    // recorded.
    if (hasFastKernel(destination, source, tableX, fractionBits, interpolation))
        recordTier(Tier::Extended);
}

HostBuffer readByLutWarp(const HostBuffer &source, const HostBuffer &tableX, const HostBuffer &tableY,
                         std::int32_t warpMode)
{
    // With 4 fraction bits this is 16, and an entry of 40 lies at 2.5.
    const double one = std::ldexp(1.0, fractionBitsOf(warpMode));
    const ValueRange x = rangeOf(tableX), y = rangeOf(tableY);
    return partAround(source, {x.lowest / one, y.lowest / one, x.highest / one, y.highest / one});
}

} // namespace pelx::pim
