// Flips, deinterlacing and graphs on whole images. Each marks its destinations as changed.
#pragma once

#include "imageops/deinterlace.h"
#include "imageops/draw.h"
#include "layers/layer.h"

#include <span>

namespace pelx::pim {

void FlipOverPieces(BufferObject &destination, BufferObject &source, std::int32_t operation);

void DeinterlaceOverPieces(const DeinterlaceSettings &settings, std::span<BufferObject *const> destinations,
                           std::span<BufferObject *const> sources);

// A graph stands beside the rows that it shows, and leaves most pixels as they are. The image of colours may be
// missing; see DispatchDraw.
inline constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject *, std::int32_t, double, std::int32_t,
                            std::int32_t, std::int32_t>
    DrawOverPieces{0x803202,
                   {.shown = {Shown::Own, Shown::Fixed, Shown::Fixed}, .whole = true, .partly = true},
                   Conversion::Wrap,
                   DispatchDraw,
                   {1, 2, 0, 3, 4, 5, 6, 7}};

} // namespace pelx::pim
