// Binarization of pieces and whole buffers.
#include "core/binarize.h"

#include "core/packed_bits.h"
#include "core/pieces.h"
#include "core/pixel_loop.h"

namespace pelx {

// Settles the source's type, the condition and the destination's type before the loop over the
// pixels, which then tests none of them. A 1-bit destination goes to packPixels, others get
// AllOnes or 0. binarizeBuffer feeds it whole buffers piece by piece.
void binarizePixels(const HostBuffer &destination, const HostBuffer &source, Condition condition, double low,
                    double high)
{
    visitPixelType(source.type, [&]<class S> {
        visitCondition<S>(condition, low, high, [&](auto admits) {
            if (isBinary(destination.type))
                return packPixels<S>(destination, source, admits);
            visitPixelBits(destination.type, [&]<class D> {
                forEachPixel<D>(
                    destination, [admits](S pixel) { return admits(pixel) ? AllOnes<D> : D{0}; }, rowsOf<S>(source));
            });
        });
    });
}

void binarizeBuffer(BufferObject &destination, BufferObject &source, Condition condition, double low, double high)
{
    BufferObject *const buffers[] = {&destination, &source};
    // Unpacked meets the rule that the source isn't packed. Each piece is stored before the next
    // is fetched.
    for (PieceIterator pieces({{Shown::Own, Shown::Unpacked}}, buffers); pieces.next(); pieces.store(Conversion::Wrap))
        binarizePixels(pieces[0], pieces[1], condition, low, high);
}

} // namespace pelx
