// The source of an operation that reads more than the pixel that it writes.
#pragma once

#include "core/buffer_object.h"

namespace pelx {

// The image itself, or a copy where the destination shares memory with what is read (with Reach::Around that is what
// lies around it, too), where it lives on another system, or where its pixels must come in another type.
class ReadableSource {
public:
    enum class Reach : std::uint8_t {
        SamePixel,  // each is read before it is written, in place is fine
        WholeImage, // any pixel of the image
        Around      // and those around it
    };

    // Throws std::bad_alloc.
    ReadableSource(const BufferObject &source, const BufferObject &destination, PixelType type, Reach reach);

    // `around` tells what lies around it; nothing, unless Reach::Around.
    HostBuffer band(std::int32_t index) const { return pixels_.band(index); }
    HostBuffer allBands() const { return pixels_; }

private:
    HostBuffer pixels_;
    std::unique_ptr<BufferObject> copy_;
};

} // namespace pelx
