// The source of an operation that reads more than the pixel that it writes.
#include "core/readable_source.h"

#include "core/pixel_copy.h"

namespace pelx {

ReadableSource::ReadableSource(const BufferObject &source, const BufferObject &destination, PixelType type, Reach reach)
    : pixels_(source.allBands())
{
    if (reach != Reach::Around)
        pixels_.around = {};
    const Margins around = pixels_.around;
    const HostBuffer area = pixels_.grown(around);

    bool needed = type != source.type() || &source.system() != &destination.system();
    for (std::int32_t read = 0; read < source.bands(); ++read)
        for (std::int32_t written = 0; written < destination.bands(); ++written) {
            const HostBuffer &to = destination.band(written);
            const bool inPlace = reach == Reach::SamePixel && read == written && samePixels(area.band(read), to);
            needed |= !inPlace && overlap(area.band(read), to);
        }
    if (!needed)
        return;
    copy_ = std::make_unique<BufferObject>(destination.system(), source.bands(), area.sizeX, area.sizeY, type);
    for (std::int32_t band = 0; band < source.bands(); ++band)
        copyPixels(copy_->band(band), area.band(band));
    copy_->setValueRange(source.valueRange());
    pixels_ = copy_->allBands().part(around.left, around.top, source.sizeX(), source.sizeY());
}

} // namespace pelx
