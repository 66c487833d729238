// Mapping of pixels through a look-up table.
#include "core/look_up.h"

#include "core/pieces.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"

#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace pelx {

namespace {

using ByteTable = std::array<std::uint8_t, 256>;

#ifdef __AVX2__
// Looks up 32 bytes at once, three times as fast as one by one.
class ByteShuffle {
public:
    explicit ByteShuffle(const ByteTable &table)
    {
        for (int k = 0; k < 16; ++k)
            sixteenths_[k] =
                _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i *>(table.data() + 16 * k)));
    }

    void map(const std::uint8_t *from, std::uint8_t *to) const
    {
        // The lower four bits of a pixel find an entry in each sixteenth of the table. The upper four choose among
        // these, the topmost first: a blend goes by the top bit of each byte.
        __m256i pixels = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(from)), found[16];
        const __m256i lowerBits = _mm256_and_si256(pixels, _mm256_set1_epi8(15));
        for (int k = 0; k < 16; ++k)
            found[k] = _mm256_shuffle_epi8(sixteenths_[k], lowerBits);
        for (int half = 8; half > 0; half /= 2) {
            for (int k = 0; k < half; ++k)
                found[k] = _mm256_blendv_epi8(found[k], found[k + half], pixels);
            pixels = _mm256_add_epi8(pixels, pixels);
        }
        _mm256_storeu_si256(reinterpret_cast<__m256i *>(to), found[0]);
    }

private:
    __m256i sixteenths_[16];
};
#endif

void mapBytes(const HostBuffer &destination, const HostBuffer &source, const ByteTable &table)
{
#ifdef __AVX2__
    const ByteShuffle shuffle(table);
#endif
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        const std::uint8_t *const from = rowsOf<std::uint8_t>(source).row(y);
        std::uint8_t *const to = rowsOf<std::uint8_t>(destination).row(y);
        std::int32_t x = 0;
#ifdef __AVX2__
        for (; x <= destination.sizeX - 32; x += 32)
            shuffle.map(from + x, to + x);
#endif
        for (; x < destination.sizeX; ++x)
            to[x] = table[from[x]];
    }
}

template <class S>
std::uint32_t entryOf(S pixel)
{
    if constexpr (std::is_floating_point_v<S>)
        return toPixel<Conversion::Clamp, std::uint32_t>(pixel);
    else
        return static_cast<std::make_unsigned_t<S>>(pixel);
}

void mapPiece(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &entries)
{
    visitPixelType(destination.type, [&]<class D> {
        visitPixelType(source.type, [&]<class S> {
            const D *const table = rowsOf<D>(entries).row(0);
            const auto last = static_cast<std::uint32_t>(entries.sizeX - 1);
            const auto find = [=](S pixel) { return table[std::min(entryOf(pixel), last)]; };
            if constexpr (sizeof(D) == 1 && sizeof(S) == 1) {
                ByteTable all;
                for (std::size_t pixel = 0; pixel < all.size(); ++pixel)
                    all[pixel] = static_cast<std::uint8_t>(find(static_cast<S>(pixel)));
                mapBytes(destination, source, all);
            } else {
                forEachPixel<D>(destination, find, rowsOf<S>(source));
            }
        });
    });
}

} // namespace

void mapThroughTable(BufferObject &destination, BufferObject &source, BufferObject &table)
{
    BufferObject *const buffers[] = {&destination, &source};
    PieceIterator pieces(WalkRule::all(Shown::Unpacked), buffers);

    // The reachable entries as pixels of the destination, so that a pixel costs no more than one look.
    const int depth = depthOf(source.type());
    const std::int32_t reachable = depth < 32 ? std::min(table.sizeX(), 1 << depth) : table.sizeX();
    const WorkPiece entries = makeWorkPiece(destination.system(), reachable, 1, unpackedOf(destination.type()));

    for (std::int32_t band = -1; pieces.next(); pieces.store(Conversion::Wrap)) {
        if (band != pieces.band()) {
            band = pieces.band();
            copyPixels(entries.piece, table.band(std::min(band, table.bands() - 1)),
                       isBinary(destination.type()) ? Conversion::Truth : Conversion::Nearest);
        }
        mapPiece(pieces[0], pieces[1], entries.piece);
    }
}

} // namespace pelx
