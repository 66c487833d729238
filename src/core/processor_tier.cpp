// Choice and recording of the processor tier.
#include "core/processor_tier.h"

#include "core/thread_context.h"

#include <algorithm>

namespace pelx {

namespace {

using Sources = std::span<const HostBuffer *const>;

// Goes by the pitches alone: 24 passes for 8 bytes but not for 16. Without sources the destination
// decides.
bool rowsAligned(const HostBuffer &destination, Sources sources, std::ptrdiff_t bytes)
{
    return destination.pitchBytes % bytes == 0 &&
           std::ranges::all_of(sources, [=](const HostBuffer *piece) { return piece->pitchBytes % bytes == 0; });
}

} // namespace

OperandFacts::OperandFacts(const HostBuffer &destination, Sources sources)
    : integer32(isInteger32(destination.type)), isFloat(pelx::isFloat(destination.type))
{
    // One source is enough to turn a fact, and no later one turns it back; without sources the
    // defaults stand.
    for (const HostBuffer *source : sources) {
        // Floats count as unsigned here, because isSigned() wants the sign flag alone: F32 beside
        // U8 keeps this true.
        sameSign &= isSigned(source->type) == isSigned(destination.type);
        oneWidth &= source->depth() == destination.depth();
        // Any deeper source sets it, 32 bits into 16 as well as 16 into 8.
        narrowing |= source->depth() > destination.depth();
    }
}

bool CanUseMmx(const HostBuffer &destination) { return destination.system->capabilities.mmx; }

bool CanUseMmxExt(const HostBuffer &destination, Sources sources)
{
    const Capabilities &offered = destination.system->capabilities;
    return (offered.mmxExt || offered.mmxExtAlt) && rowsAligned(destination, sources, 8);
}

bool CanUseSse(const HostBuffer &destination, Sources sources)
{
    return destination.system->capabilities.sse && rowsAligned(destination, sources, 16);
}

Tier chooseTier(const HostBuffer &destination, Sources sources, const TierSupport &support, const TierWidths &widths)
{
    // Must be asked before MMX, whose smaller default width would also accept these rows. With the
    // defaults, 17 pixels at a pitch of 20 bytes fail both alignments and fall through to MMX,
    // which has no demands on pitch.
    if (destination.sizeX >= widths.extended &&
        ((support.mmxExt && CanUseMmxExt(destination, sources)) || (support.sse && CanUseSse(destination, sources))))
        return Tier::Extended;
    if (destination.sizeX >= widths.mmx && support.mmx && CanUseMmx(destination))
        return Tier::Mmx;
    return Tier::Portable;
}

void recordTier(Tier tier)
{
    // Portable leaves the value of an earlier operation in place, whereas Plain is written, as
    // 1000.
    if (tier != Tier::Portable)
        currentThread().LastSimdPath = static_cast<std::int32_t>(tier);
}

} // namespace pelx
