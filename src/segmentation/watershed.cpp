// Watersheds: one of two floods divides an image into basins.
#include "segmentation/watershed.h"

#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "core/thread_context.h"
#include "pelxim/pelxim.h"
#include "segmentation/flood_by_immersion.h"
#include "segmentation/flood_by_levels.h"

namespace pelx::pim {

namespace {

constexpr Failure TooManyBasins{34, 9, "the image has more basins than there are labels"};

// An 8- or 16-bit image with the bits of its pixels as unsigned numbers.
HostBuffer bitsOf(HostBuffer piece)
{
    piece.type = unsignedOf(piece.type);
    return piece;
}

WorkPiece asWords(const HostBuffer &piece, std::int32_t sizeX, std::int32_t sizeY)
{
    WorkPiece words = makeWorkPiece(*piece.system, sizeX, sizeY, PixelType::U16);
    copyPixels(words.piece, bitsOf(piece));
    return words;
}

void invert(const HostBuffer &words, std::uint16_t bits)
{
    forEachPixel<std::uint16_t>(
        words, [=](std::uint16_t word) { return static_cast<std::uint16_t>(word ^ bits); },
        rowsOf<std::uint16_t>(words));
}

} // namespace

void DispatchWatershed(const HostBuffer &destination, const HostBuffer &source, const HostBuffer *marker,
                       std::int32_t variation, std::int32_t controlWord, std::int32_t)
{
    const auto control = static_cast<std::uint32_t>(controlWord);

    // Levels count from 0: the lowest value or, when basins grow from the maxima, the highest.
    const std::uint16_t allBits = source.depth() == 8 ? 0xFF : 0xFFFF;
    const std::uint16_t inverted =
        (isSigned(source.type) ? allBits ^ allBits >> 1 : 0) ^ ((control & PIM_WATERSHED_MAXIMA) != 0 ? allBits : 0);
    const WorkPiece levels = asWords(source, source.sizeX, source.sizeY);
    invert(levels.piece, inverted);
    const WorkPiece marks = marker != nullptr ? asWords(*marker, source.sizeX, source.sizeY) : WorkPiece{};
    const HostBuffer *const markedPiece = marker != nullptr ? &marks.piece : nullptr;

    const bool byLevels = (control & PIM_WATERSHED_BY_LEVELS) != 0;
    const std::optional<Basins> basins =
        byLevels ? floodByLevels(levels.piece, markedPiece, variation, control, destination.depth())
                 : floodByImmersion(levels.piece, markedPiece, variation, control);
    if (!basins)
        return currentThread().report(TooManyBasins);

    // All memory is there by now. The source comes first: of one image that is both, the basins remain.
    const BasinOutput output(*basins, control);
    if (byLevels && (control & PIM_WATERSHED_FILL_SOURCE) != 0) {
        invert(levels.piece, inverted);
        copyPixels(bitsOf(source), levels.piece);
    }
    output.write(destination);
}

} // namespace pelx::pim
