// Mirroring of images.
#include "imageops/flip.h"

#include "core/pixel_loop.h"
#include "core/processor_tier.h"
#include "pelxim/pelxim.h"

#include <array>

namespace pelx::pim {

namespace {

// In place, copying row after row would overwrite rows still to be read, so rows are then swapped
// in pairs. Otherwise one copy is enough.
void reverseRowOrder(const HostBuffer &destination, const HostBuffer &source)
{
    const std::int32_t sizeX = source.sizeX, last = source.sizeY - 1;
    if (!samePixels(destination, source)) {
        // This piece starts at the last row and steps backwards: its row y is source row last - y.
        // Of 4 rows, row 0 is then source row 3.
        HostBuffer upsideDown = source.part(0, last, sizeX, source.sizeY);
        upsideDown.pitchBytes = -upsideDown.pitchBytes;
        return copyPixels(destination, upsideDown);
    }
    // Rows change places in runs that need no memory from elsewhere: it could run out between two bands.
    constexpr std::int32_t run = 1024;
    alignas(64) std::array<std::byte, run * 4> memory{};
    HostBuffer aside = source.part(0, 0, run, 1);
    aside.address = memory.data();
    // The source may begin inside a byte, but the memory begins at a whole one.
    aside.bitOffset = 0;
    // Stops at the middle. With 5 rows, 0 and 1 change places with 4 and 3, and row 2 stays.
    for (std::int32_t y = 0; y < last - y; ++y)
        for (std::int32_t x = 0; x < sizeX; x += run) {
            const std::int32_t width = std::min(run, sizeX - x);
            const HostBuffer upper = source.part(x, y, width, 1), lower = source.part(x, last - y, width, 1);
            copyPixels(aside, upper);
            copyPixels(upper, lower);
            copyPixels(lower, aside);
        }
}

void reverseRows(const HostBuffer &destination, const HostBuffer &source)
{
    const bool inPlace = samePixels(destination, source);
    visitPixelBits(source.type, [&]<class T> {
        for (std::int32_t y = 0; y < source.sizeY; ++y) {
            const std::int32_t sizeX = source.sizeX;
            const T *const pixels = rowsOf<T>(source).row(y);
            T *const row = rowsOf<T>(destination).row(y);
            // The loop below would read pixels it has already replaced: of 4 pixels, row[3] would
            // get the new row[0].
            if (inPlace) {
                std::reverse(row, row + sizeX);
                continue;
            }
            // The compiler reverses whole vectors, but only in this form: not with a pointer to the last pixel.
            VECTORISE
            for (std::int32_t x = 0; x < sizeX; ++x)
                row[x] = pixels[sizeX - 1 - x];
        }
    });
}

} // namespace

void DispatchFlip(const HostBuffer &destination, const HostBuffer &source, std::int32_t operation)
{
    operation == PIM_FLIP_TOP_BOTTOM ? reverseRowOrder(destination, source) : reverseRows(destination, source);
    // The tier is noted after the work and does not choose the way taken above.
    const bool oneDepth = destination.wholeDepth == source.wholeDepth && source.wholeDepth >= 8;
    if (oneDepth && source.sizeX > 16 && destination.system->capabilities.sse)
        recordTier(Tier::Extended);
}

} // namespace pelx::pim
