// Rotations and warps of whole images, band by band: any pixel of the destination may come from any of the source.
#include "layers/geometry_layers.h"

#include "core/readable_source.h"
#include "geometry/geometry.h"
#include "layers/layer.h"
#include "layers/record_server.h"
#include "pelxim/pelxim.h"

#include <cmath>
#include <optional>

namespace pelx::pim {

namespace {

using Reach = ReadableSource::Reach;
using Word = std::int32_t;

constexpr PieceLayer<BufferObject &, BufferObject &, double, double, double, double, double, double, Word, Word>
    polarTransform{0x2801405, {}, Conversion::Wrap, DispatchPolarTransform, {1, 0, 2, 3, 4, 5, 6, 7, 8, 9}};

bool byTables(Word warpMode) { return (warpMode & PIM_TABLES) != 0; }

void warpOnHost(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &first,
                const HostBuffer *second, Word warpMode, Word interpolationMode)
{
    if (byTables(warpMode))
        DispatchLutWarp(destination, source, first, *second, warpMode, interpolationMode);
    else
        DispatchMatrixWarp(destination, source, first, interpolationMode);
}

constexpr PieceLayer<BufferObject &, BufferObject &, double, double, double, double, double, Word> rotate{
    0x2801403, {}, Conversion::Wrap, RotateDriver, {1, 0, 2, 3, 4, 5, 6, 7}};
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, BufferObject *, Word, Word> warp{
    0x2801404, {}, Conversion::Wrap, warpOnHost, {1, 0, 2, 3, 4, 5}};

// The source as the kernels read it: 1-bit pixels as 0 and 1, and as floats when the destination holds such. Floats
// that go into a 1-bit image as they are come as a mask: 0.4 is a 1 there, as in a copy; only what is interpolated is
// rounded. Around a view the pixels of its parent count, unless the interpolation word excludes them.
ReadableSource readSource(const BufferObject &source, const BufferObject &destination, Word interpolationMode,
                          const ReadableSource::ReadPart &readPart)
{
    constexpr std::uint32_t inside = PIM_CLEAR_OUTSIDE | PIM_INSIDE | PIM_ANY_BORDER;
    const PixelType type = isFloat(destination.type()) ? PixelType::F32
                           : isBinary(source.type())   ? PixelType::U8
                                                       : source.type();
    const Reach reach =
        (static_cast<std::uint32_t>(interpolationMode) & inside) != 0 ? Reach::WholeImage : Reach::Around;
    const bool mask = isFloat(source.type()) && isBinary(destination.type()) && (interpolationMode & PIM_NEAREST) != 0;
    return {source, destination, type, reach, readPart, mask ? Conversion::Truth : Conversion::Wrap};
}

// Tables of 16 bits stay as they are; everything else is read as 32-bit numbers.
ReadableSource readTable(const BufferObject &table, const BufferObject &destination)
{
    const PixelType type = table.type() == PixelType::S16 ? PixelType::S16 : PixelType::S32;
    return {table, destination, type, Reach::WholeImage};
}

// Runs work(destination, source, band) for each band that both images have. Of the source it reads readPart(source).
template <class Work>
void forEachBand(BufferObject &destination, const BufferObject &source, Word interpolationMode,
                 const ReadableSource::ReadPart &readPart, Work work)
{
    const MemoryKeeper keeper; // what the first band needs is there for the others
    const ReadableSource from = readSource(source, destination, interpolationMode, readPart);
    for (std::int32_t band = 0; band < CommonArea{&destination, &source}.bands; ++band)
        work(destination.band(band), from.band(band), band);
    destination.markModified();
}

} // namespace

void RotateOverPieces(BufferObject &destination, BufferObject &source, double angle, double sourceX, double sourceY,
                      double destinationX, double destinationY, Word mode)
{
    const auto settled = [](double centre, std::int32_t size) {
        if (centre == DefaultMarker)
            return (size - 1) * 0.5;
        const double whole = std::floor(centre + 0.5);
        return whole >= 0 && std::fabs(centre - whole) < 0.001 ? whole : centre;
    };
    const double fromX = settled(sourceX, source.sizeX()), fromY = settled(sourceY, source.sizeY());
    const double toX = settled(destinationX, destination.sizeX()), toY = settled(destinationY, destination.sizeY());
    const auto readPart = [&](const HostBuffer &from) {
        return readByRotation(destination.band(0), from, angle, fromX, fromY, toX, toY);
    };
    forEachBand(destination, source, mode, readPart, [&](const HostBuffer &to, const HostBuffer &from, std::int32_t) {
        rotate.onPiece(to, from, angle, fromX, fromY, toX, toY, mode);
    });
}

void PolarTransformOverPieces(BufferObject &destination, BufferObject &source, double centreX, double centreY,
                              double startRadius, double endRadius, double startAngle, double endAngle, Word direction,
                              Word interpolationMode)
{
    const auto readPart = [&](const HostBuffer &from) {
        return readByPolarTransform(destination.band(0), from, centreX, centreY, startRadius, endRadius, startAngle,
                                    endAngle, direction);
    };
    const auto work = [&](const HostBuffer &to, const HostBuffer &from, std::int32_t) {
        polarTransform.onPiece(to, from, centreX, centreY, startRadius, endRadius, startAngle, endAngle, direction,
                               interpolationMode);
    };
    forEachBand(destination, source, interpolationMode, readPart, work);
}

void WarpOverPieces(BufferObject &destination, BufferObject &source, BufferObject &first, BufferObject *second,
                    Word warpMode, Word interpolationMode)
{
    const bool tables = byTables(warpMode);
    if (tables && (warpMode & 31) == 0) // whole pixels: nothing is interpolated
        interpolationMode = (interpolationMode & ~Word{PIM_BILINEAR | PIM_BICUBIC}) | PIM_NEAREST;
    const ReadableSource x =
        tables ? readTable(first, destination) : ReadableSource(first, destination, PixelType::F32, Reach::WholeImage);
    std::optional<ReadableSource> y;
    if (tables)
        y.emplace(readTable(*second, destination));
    const auto readPart = [&](const HostBuffer &from) {
        if (first.bands() > 1 || (tables && second->bands() > 1)) // each band may need another part
            return ReadableSource::everything(from);
        return tables ? readByLutWarp(from, x.band(0), y->band(0), warpMode)
                      : readByMatrixWarp(destination.band(0), from, x.band(0));
    };
    const auto work = [&](const HostBuffer &to, const HostBuffer &from, std::int32_t band) {
        const HostBuffer rows = tables ? y->band(band) : HostBuffer();
        warp.onPiece(to, from, x.band(band), tables ? &rows : nullptr, warpMode, interpolationMode);
    };
    forEachBand(destination, source, interpolationMode, readPart, work);
}

bool serveGeometryRecord(const CallObject &record) { return serveOneOf(record, rotate, warp, polarTransform); }

} // namespace pelx::pim
