// Replacement of the pixels that meet a condition.
#include "core/clip.h"

#include "core/pieces.h"
#include "core/pixel_loop.h"

namespace pelx {

void clipBuffer(BufferObject &destination, BufferObject &source, Condition condition, double low, double high,
                double writeLow, double writeHigh)
{
    // Only beside a range there are two sides. All pixels are below one that their type doesn't reach, and none is
    // below one that begins with no number.
    if (condition != Condition::OutOfRange || low > highestValue(source.type()))
        writeHigh = writeLow;
    else if (std::isnan(low))
        writeLow = writeHigh;

    // Beside floats, 1-bit pixels are floats, too: else a 0.3 would be rounded to 0 on its way to them.
    const bool asFloats = isBinary(destination.type()) && isFloat(source.type());
    BufferObject *const buffers[] = {&destination, &source};
    for (PieceIterator pieces(WalkRule::all(asFloats ? Shown::Alike : Shown::Unpacked), buffers); pieces.next();
         pieces.store(Conversion::Wrap))
        visitPixelType(pieces[0].type, [&]<class D> {
            visitPixelType(pieces[1].type, [&]<class S> {
                const S lowest = pixelsBetween<S>(low, std::numeric_limits<double>::infinity()).first;
                const D below = toPixel<Conversion::Nearest, D>(writeLow),
                        above = toPixel<Conversion::Nearest, D>(writeHigh);
                visitCondition<S>(condition, low, high, [&](auto admits) {
                    forEachPixel<D>(
                        pieces[0],
                        [=](S pixel) {
                            return !admits(pixel)   ? toPixel<Conversion::Nearest, D>(pixel)
                                   : pixel < lowest ? below
                                                    : above;
                        },
                        rowsOf<S>(pieces[1]));
                });
            });
        });
}

} // namespace pelx
