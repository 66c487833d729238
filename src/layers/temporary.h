// Temporary images of the layers.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// An image made on the given system or, when that has no memory for it, on the host. Throws std::bad_alloc.
std::unique_ptr<BufferObject> makeTemporary(SystemObject &system, std::int32_t bands, std::int32_t sizeX,
                                            std::int32_t sizeY, PixelType type);

} // namespace pelx::pim
