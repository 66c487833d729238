// Recursive filters on whole buffers. They mark the destination as changed.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// The operation is 0x80100000 and one of those from PIM_SMOOTHED to PIM_DXY. A kernel buffer that the caller names
// comes with an operation and a smoothness of 0: they stand in its settings. Else there is none.
void ShenFilterOverPieces(BufferObject &destination, BufferObject &source, BufferObject *kernel, std::int32_t operation,
                          std::int32_t smoothness, std::int32_t flags); // first order
void DericheFilterOverPieces(BufferObject &destination, BufferObject &source, BufferObject *kernel,
                             std::int32_t operation, std::int32_t smoothness, std::int32_t flags); // second order

} // namespace pelx::pim
