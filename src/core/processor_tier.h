// Processor tiers: which of them would run an operation on given pieces. One vectorised loop serves all tiers; the tier
// is recorded in the thread's context, and a few families round by it.
#pragma once

#include "core/host_buffer.h"

#include <span>

namespace pelx {

// The values are those that `LastSimdPath` takes.
enum class Tier : std::int32_t {
    Portable = 0,
    Mmx = 0x17,
    Extended = 0x18, // extended MMX and SSE
    Plain = 1000     // as Portable, but transforms note it
};

// What the rules of the families ask about the pieces of one operation.
struct OperandFacts {
    OperandFacts(const HostBuffer &destination, std::span<const HostBuffer *const> sources);

    bool sameSign = true; // all signed or all unsigned
    bool oneWidth = true;
    bool narrowing = false; // a 16-bit source into an 8-bit destination
    bool integer32 = false;
    bool isFloat = false;
};

// The tiers that hold a kernel for the operation and its pixel types.
struct TierSupport {
    bool mmxExt = false;
    bool sse = false;
    bool mmx = false;
};

// The least widths at which the tiers take over.
struct TierWidths {
    std::int32_t extended = 17;
    std::int32_t mmx = 8;
};

// True when the system offers the tier and the rows of all pieces start at multiples of 8 (extended MMX) or 16 bytes
// (SSE).
bool CanUseMmx(const HostBuffer &destination);
bool CanUseMmxExt(const HostBuffer &destination, std::span<const HostBuffer *const> sources);
bool CanUseSse(const HostBuffer &destination, std::span<const HostBuffer *const> sources);

// The fastest tier that runs the operation.
Tier chooseTier(const HostBuffer &destination, std::span<const HostBuffer *const> sources, const TierSupport &support,
                const TierWidths &widths = {});

// Notes the tier after its kernel has run; the portable one leaves no note.
void recordTier(Tier tier);

} // namespace pelx
