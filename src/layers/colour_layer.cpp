// Colour conversion of whole buffers. A pixel needs its bands together, so there is no walk.
#include "layers/colour_layer.h"

#include "colour/hue.h"
#include "colour/matrix_conversion.h"
#include "core/pixel_loop.h"
#include "core/readable_source.h"
#include "layers/layer.h"
#include "layers/record_server.h"

namespace pelx::pim {

namespace {

// Used through onPiece alone, with pieces that hold all bands, so its walk rule stays empty.
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &> convert{
    0x800C05, {}, Conversion::Wrap, DispatchConvert, {1, 0, 2}};

// Calls work(destination, source) with the common area of all bands.
template <class Work>
void withAllBands(BufferObject &destination, const BufferObject &source, Work work)
{
    // A result needs only the source pixel in its own place, unlike the matrix below, which every
    // pixel needs whole.
    const ReadableSource readable(source, destination, source.type(), ReadableSource::Reach::SamePixel);
    const CommonArea area{&destination, &source};
    work(area.of(destination.allBands()), area.of(readable.allBands()));
    destination.markModified();
}

} // namespace

void ConvertOverPieces(BufferObject &destination, BufferObject &source, BufferObject &matrix)
{
    // Whatever type the matrix has, it is read as floats. This object must outlive the work, which
    // takes its band 0.
    const ReadableSource coefficients(matrix, destination, PixelType::F32, ReadableSource::Reach::WholeImage);
    withAllBands(destination, source, [&](const HostBuffer &to, const HostBuffer &from) {
        convert.onPiece(to, from, coefficients.band(0));
    });
}

void RgbToLuminance(BufferObject &destination, BufferObject &source)
{
    // One band, 3 wide and 1 high: a single row of weights gives a single result band. The weights
    // add up to 1, so grey keeps its value: 100, 100, 100 gives 29.9 + 58.7 + 11.4 = 100.
    BufferObject matrix(hostSystem(), 1, 3, 1, PixelType::F32, MatrixKind);
    std::ranges::copy(std::array{0.299f, 0.587f, 0.114f}, rowsOf<float>(matrix.band(0)).row(0));
    ConvertOverPieces(destination, source, matrix);
}

void RgbToHslOverPieces(BufferObject &destination, BufferObject &source, std::int32_t first, std::int32_t count)
{
    withAllBands(destination, source,
                 [=](const HostBuffer &to, const HostBuffer &from) { RgbToHsl(to, from, first, count); });
}

void HslToRgbOverPieces(BufferObject &destination, BufferObject &source)
{
    withAllBands(destination, source, HslToRgb);
}

// The hue conversions are called as plain functions and have no row to list here.
bool serveColourRecord(const CallObject &record) { return serveOneOf(record, convert); }

} // namespace pelx::pim
