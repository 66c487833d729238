// Measurements of whole images. Each replaces what its result held.
#pragma once

#include "layers/layer.h"
#include "measure/measure.h"
#include "measure/result.h"

namespace pelx::pim {

void HistogramOverPieces(BufferObject &histogram, BufferObject &source);
// See CountScaledPixels. The histogram is empty, and lives on the host.
void ScaledHistogramOverPieces(BufferObject &histogram, BufferObject &source, double scale, double offset);
void CountDifferenceOverPieces(BufferObject &count, BufferObject &a, BufferObject &b);
void ProjectOverPieces(BufferObject &projection, BufferObject &source, std::int32_t angle);
// `mask` is null unless the condition asks for one.
void StatOverPieces(BufferObject &statistics, BufferObject &source, BufferObject *mask, std::int32_t selector,
                    std::int32_t condition, double low, double high);
void LocateEventOverPieces(BufferObject &events, BufferObject &source, std::int32_t condition, double low, double high);

// Writes one row of the destinations, of which the intensities may be missing; see DispatchLocatePeak1d. The search
// needs its image whole, and leaves most pixels of its destinations as they are.
inline constexpr PieceLayer<BufferObject &, BufferObject *, BufferObject &, std::int32_t, std::int32_t, double,
                            std::int32_t, double>
    LocatePeak1dOverPieces{
        0x80120F,
        {.shown = {Shown::Fixed, Shown::Fixed, Shown::Own}, .whole = true, .surroundings = {}, .destinations = 2},
        Conversion::Wrap,
        leading<DispatchLocatePeak1d>,
        {2, 0, 1, 3, 4, 5, 6, 7}};

// Reads of results, which are one piece each: call them by onPiece.
inline constexpr PieceLayer<BufferObject &, std::int32_t, void *> GetResultOverPieces{
    0x181205, {}, Conversion::Wrap, DispatchGetResult, {0, 1, 2}};
inline constexpr PieceLayer<BufferObject &, std::int32_t, std::int32_t, std::int32_t, void *> GetResult1dOverPieces{
    0x181204, {}, Conversion::Wrap, DispatchGetResult1d, {0, 1, 2, 3, 4}};

} // namespace pelx::pim
