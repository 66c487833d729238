// The source of an operation that reads more than the pixel that it writes.
#pragma once

#include "core/buffer_object.h"
#include "core/pixel_copy.h"

#include <algorithm>
#include <functional>

namespace pelx {

// The image itself, or a copy where the destination shares memory with what is read, where it lives on another system,
// or where its pixels must come in another type. A copy is as large as the whole, but holds only what is read.
class ReadableSource {
public:
    enum class Reach : std::uint8_t {
        SamePixel,  // each is read before it is written, in place is fine
        WholeImage, // any pixel of the image
        Around      // and those around it
    };

    // Tells which part of the source, or of what lies around it, is read. It is asked only when a copy may be needed.
    using ReadPart = std::function<HostBuffer(const HostBuffer &source)>;
    static HostBuffer everything(const HostBuffer &source) { return source.grown(source.around); }

    // A conversion to Truth makes a mask of any source. Throws std::bad_alloc.
    ReadableSource(const BufferObject &source, const BufferObject &destination, PixelType type, Reach reach,
                   const ReadPart &readPart = everything, Conversion conversion = Conversion::Wrap);

    // `around` tells what lies around it; nothing, unless Reach::Around. The last band serves further ones, too.
    HostBuffer band(std::int32_t index) const { return pixels_.band(std::min(index, pixels_.bands - 1)); }
    HostBuffer allBands() const { return pixels_; }

private:
    HostBuffer pixels_;
    std::unique_ptr<BufferObject> copy_;
};

} // namespace pelx
