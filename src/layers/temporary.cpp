// Temporary images of the layers.
#include "layers/temporary.h"

namespace pelx::pim {

std::unique_ptr<BufferObject> makeTemporary(SystemObject &system, std::int32_t bands, std::int32_t sizeX,
                                            std::int32_t sizeY, PixelType type)
{
    try {
        return std::make_unique<BufferObject>(system, bands, sizeX, sizeY, type);
    } catch (const std::bad_alloc &) {
        // Only std::bad_alloc leads here. The result may thus belong to another system than the
        // one asked for, so callers should look at its own system().
        return std::make_unique<BufferObject>(hostSystem(), bands, sizeX, sizeY, type);
    }
}

} // namespace pelx::pim
