// Rotations and warps of whole images, band by band: any pixel of the destination may come from any of the source.
#include "layers/geometry_layers.h"

#include "core/readable_source.h"
#include "geometry/geometry.h"
#include "layers/layer.h"

#include <pelxim/pelxim.h>

namespace pelx::pim {

namespace {

using Reach = ReadableSource::Reach;
using Word = std::int32_t;

constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, BufferObject &, Word, Word> warpByTables{
    0x2801404, {}, Conversion::Wrap, DispatchLutWarp, {1, 0, 2, 3, 4, 5}};
constexpr PieceLayer<BufferObject &, BufferObject &, double, double, double, double, double, double, Word, Word>
    polarTransform{0x2801405, {}, Conversion::Wrap, DispatchPolarTransform, {1, 0, 2, 3, 4, 5, 6, 7, 8, 9}};

// The source as the kernels read it: 1-bit pixels as 0 and 1, and as floats when the destination holds such. Around a
// view the pixels of its parent count, unless the interpolation word excludes them.
ReadableSource readSource(const BufferObject &source, const BufferObject &destination, Word interpolationMode)
{
    constexpr std::uint32_t inside = PIM_CLEAR_OUTSIDE | PIM_INSIDE | PIM_ANY_BORDER;
    const PixelType type = isFloat(destination.type()) ? PixelType::F32
                           : isBinary(source.type())   ? PixelType::U8
                                                       : source.type();
    const bool alone = (static_cast<std::uint32_t>(interpolationMode) & inside) != 0;
    return {source, destination, type, alone ? Reach::WholeImage : Reach::Around};
}

// Tables of 16 bits stay as they are; everything else is read as 32-bit numbers.
ReadableSource readTable(const BufferObject &table, const BufferObject &destination)
{
    const PixelType type = table.type() == PixelType::S16 ? PixelType::S16 : PixelType::S32;
    return {table, destination, type, Reach::WholeImage};
}

// Runs work(destination, source) for each band that both images have.
template <class Work>
void forEachBand(BufferObject &destination, const BufferObject &source, Word interpolationMode, Work work)
{
    const ReadableSource from = readSource(source, destination, interpolationMode);
    for (std::int32_t band = 0; band < std::min(destination.bands(), source.bands()); ++band)
        work(destination.band(band), from.band(band));
    destination.markModified();
}

} // namespace

void WarpOverPieces(BufferObject &destination, BufferObject &source, BufferObject &first, BufferObject *second,
                    Word warpMode, Word interpolationMode)
{
    const ReadableSource x = readTable(first, destination), y = readTable(*second, destination);
    forEachBand(destination, source, interpolationMode, [&](const HostBuffer &to, const HostBuffer &from) {
        warpByTables.onPiece(to, from, x.band(0), y.band(0), warpMode, interpolationMode);
    });
}

void PolarTransformOverPieces(BufferObject &destination, BufferObject &source, double centreX, double centreY,
                              double startRadius, double endRadius, double startAngle, double endAngle, Word direction,
                              Word interpolationMode)
{
    forEachBand(destination, source, interpolationMode, [&](const HostBuffer &to, const HostBuffer &from) {
        polarTransform.onPiece(to, from, centreX, centreY, startRadius, endRadius, startAngle, endAngle, direction,
                               interpolationMode);
    });
}

bool serveGeometryRecord(const CallObject &record) { return serveOneOf(record, warpByTables, polarTransform); }

} // namespace pelx::pim
