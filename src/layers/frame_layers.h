// Flips, deinterlacing and graphs on whole images. Each marks its destinations as changed.
#pragma once

#include "core/buffer_object.h"
#include "core/call.h"
#include "imageops/deinterlace.h"

#include <span>

namespace pelx::pim {

void FlipOverPieces(BufferObject &destination, BufferObject &source, std::int32_t operation, std::int32_t control);

void DeinterlaceOverPieces(const DeinterlaceSettings &settings, std::span<BufferObject *const> destinations,
                           std::span<BufferObject *const> sources, std::int32_t control);

// `colours` may be null; see DispatchDraw.
void DrawOverPieces(BufferObject &destination, BufferObject &positions, BufferObject *colours, std::int32_t operation,
                    double colour, std::int32_t size, std::int32_t row, std::int32_t format);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveFrameRecord(const CallObject &record);

} // namespace pelx::pim
