// Deinterlacing: full frames from frames whose even and odd rows were taken at two moments.
#pragma once

#include "core/host_buffer.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

// The settings of a deinterlacing context, defaults resolved.
struct DeinterlaceSettings {
    std::int32_t method;
    std::int32_t keptField;   // 1 or 2
    std::int32_t splitOrder;  // 1: the frame of field 2 comes first
    std::int32_t firstSource; // of the first result
    std::int32_t motionFrames, motionThreshold;
    std::int32_t reference; // the place of the rebuilt frame among the compared ones
    bool showMotion;

    bool blends() const { return method == PIM_DEINTERLACE_BLEND || method == PIM_DEINTERLACE_BLEND_MOTION; }
    bool splits() const { return method == PIM_DEINTERLACE_SPLIT || method == PIM_DEINTERLACE_SPLIT_MOTION; }
    bool isPlain() const { return method >= PIM_DEINTERLACE_BLEND && method <= PIM_DEINTERLACE_SPLIT; }
    bool looksForMotion() const { return !isPlain() && motionThreshold > 0; }
    std::int32_t framesFromOne() const { return splits() ? 2 : 1; }
    // The row of each pair that a frame keeps, 0 or 1, unless it blends both. Of a split frame there are two.
    std::int32_t keptRow(std::size_t frame) const
    {
        return splits() ? (frame == 0) == (splitOrder == 1) : keptField != 1;
    }
};

// Rebuilds one band. All frames have one size, but for destinations without this band, which are empty. The sources
// have one type of 8 or 16 bits, the destinations too, and none of these shares memory with a source. There are as many
// sources as the settings need.
void DispatchDeinterlace(const DeinterlaceSettings *settings, const HostBuffer *destinations, const HostBuffer *sources,
                         std::int32_t sourceCount, std::int32_t destinationCount);

} // namespace pelx::pim
