// PimLocatePeak1d: the position and the intensity of the peak in every row or column of an image.
#include "api/call_protocol.h"
#include "layers/measurement_layers.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <span>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure SeveralBands{45, 1, "a search for peaks takes and writes images with one band"};
constexpr Failure NotUnsigned{45, 6, "a search for peaks takes and writes images of unsigned integers"};
constexpr Failure BadDepth{45, 4,
                           "the source has 8 or 16 bits, the intensities as many, and the positions 16, or 8 "
                           "when lines of at most 255 pixels are searched"};
constexpr Failure BadRow{6, 2, "a destination has no such row"};
constexpr Failure BadWidth{46, 5, "a peak is at least one pixel wide, and narrower than the lines that are searched"};
constexpr Failure NarrowDestination{6, 8, "a destination is narrower than the number of lines that are searched"};
constexpr Failure BadControl{86, 9, "the control word names rows or columns, and at most 7 fraction bits"};
constexpr Failure BadContrast{6, 1, "there is no such contrast between pixels of the source"};
constexpr Failure BadReserved{6, 1, "the last argument must be PIM_DEFAULT"};

struct Search {
    BufferObject &source, &positions, *intensities; // the last may be missing
    std::int32_t row, width;
    double contrast;
    std::uint32_t control;
    double reserved;
};

// A word without a format asks for whole pixels.
std::uint32_t completeControl(std::uint32_t control)
{
    constexpr std::uint32_t format = PIM_FRACTION_BITS(0), anyFormat = PIM_FRACTION_BITS(7);
    if (control == PIM_DEFAULT)
        return PIM_SCAN_COLUMNS | format;
    return (control & anyFormat) == 0 ? control | format : control;
}

// The first rule that doesn't hold, or null. They hold for every call: the search relies on them.
const Failure *brokenRule(const Search &search)
{
    const BufferObject &source = search.source, &positions = search.positions, *const intensities = search.intensities;
    const BufferObject *const given[] = {&source, &positions, intensities};
    const std::span images(given, intensities != nullptr ? 3 : 2), destinations = images.subspan(1);
    const auto every = [](std::span<const BufferObject *const> buffers, auto holds) {
        return std::all_of(buffers.begin(), buffers.end(), [&](const BufferObject *buffer) { return holds(*buffer); });
    };

    const bool rows = (search.control & PIM_SCAN_ROWS) != 0, columns = (search.control & PIM_SCAN_COLUMNS) != 0;
    const std::int32_t length = rows ? source.sizeX() : source.sizeY(), lines = rows ? source.sizeY() : source.sizeX();
    const int positionDepth = depthOf(positions.type());
    if (!every(images, [](const BufferObject &image) { return image.bands() == 1; }))
        return &SeveralBands;
    if (!every(images, [](const BufferObject &image) { return typeFlagsOf(image.type()) == 0; }))
        return &NotUnsigned;
    if (rows == columns)
        return &BadControl;
    if (!isNarrow(source.type()) || (intensities != nullptr && intensities->type() != source.type()) ||
        (positionDepth != 16 && (positionDepth != 8 || length > 255)))
        return &BadDepth;
    if (!every(destinations, [&](const BufferObject &image) { return search.row >= 0 && search.row < image.sizeY(); }))
        return &BadRow;
    if (search.width < 1 || search.width >= length)
        return &BadWidth;
    if (!every(destinations, [&](const BufferObject &image) { return image.sizeX() >= lines; }))
        return &NarrowDestination;
    constexpr std::uint32_t known = PIM_SCAN_ROWS | PIM_SCAN_COLUMNS | PIM_FRACTION_BITS(7);
    if ((search.control & ~known) != 0 || (search.control & PIM_FRACTION_BITS(0)) == 0)
        return &BadControl;
    if (!(search.contrast >= 0 && search.contrast <= highestValue(source.type())))
        return &BadContrast;
    return search.reserved == PIM_DEFAULT ? nullptr : &BadReserved;
}

} // namespace

void PimLocatePeak1d(CoreIdentifier image, CoreIdentifier positions, CoreIdentifier intensities, int32_t row,
                     int32_t width, double contrast, uint32_t control, double reserved)
{
    CallMessage("PimLocatePeak1d", 0x80120F, PimLocatePeak1dUnpack)
        .image(image)
        .image(positions)
        .optionalImage(intensities)
        .value(row)
        .value(width)
        .value(contrast)
        .value(control)
        .value(reserved)
        .run();
}

void PimLocatePeak1dUnpack(CallObject *call)
{
    const ServedCall served(call);
    const Search search{served.buffer(0),  served.buffer(1), served.optionalBuffer(2),        served.integer(3),
                        served.integer(4), served.number(5), completeControl(served.word(6)), served.number(7)};
    throwIf(brokenRule(search));
    LocatePeak1dOverPieces(search.positions, search.intensities, search.source, search.row, search.width,
                           search.contrast, static_cast<std::int32_t>(search.control), search.reserved);
}
