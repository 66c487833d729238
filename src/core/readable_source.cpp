// The source of an operation that reads more than the pixel that it writes.
#include "core/readable_source.h"

namespace pelx {

ReadableSource::ReadableSource(const BufferObject &source, const BufferObject &destination, PixelType type, Reach reach,
                               const ReadPart &readPart, Conversion conversion)
    : pixels_(source.allBands())
{
    if (reach != Reach::Around)
        pixels_.around = {};
    const auto isSpoilt = [&](const HostBuffer &area) {
        for (std::int32_t read = 0; read < source.bands(); ++read)
            for (std::int32_t written = 0; written < destination.bands(); ++written) {
                const HostBuffer &to = destination.band(written);
                const bool inPlace = reach == Reach::SamePixel && read == written && samePixels(area.band(read), to);
                if (!inPlace && overlap(area.band(read), to))
                    return true;
            }
        return false;
    };
    const HostBuffer whole = everything(pixels_);
    const bool converted =
        type != source.type() || conversion == Conversion::Truth || &source.system() != &destination.system();
    if (!converted && !isSpoilt(whole))
        return;
    const HostBuffer part = readPart(pixels_);
    // Without what lies around it, a view has shorter rows in a copy. That shows in the last bits of positions, so it
    // is copied all the same.
    if (!converted && reach == Reach::Around && !isSpoilt(part))
        return;

    // As large as the whole, so that positions keep their last bits, too. Memory that nobody touches costs nothing.
    copy_ = std::make_unique<BufferObject>(destination.system(), source.bands(), whole.sizeX, whole.sizeY, type,
                                           ImageKind, Contents::Anything);
    for (std::int32_t band = 0; band < source.bands(); ++band)
        copyPixels(copy_->band(band).part(part.around.left, part.around.top, part.sizeX, part.sizeY), part.band(band),
                   conversion);
    copy_->setValueRange(source.valueRange());
    pixels_ = copy_->allBands().part(pixels_.around.left, pixels_.around.top, source.sizeX(), source.sizeY());
}

} // namespace pelx
