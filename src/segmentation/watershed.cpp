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

// The pixels of an 8- or 16-bit image go to and from a grid as unsigned numbers, with some of their bits inverted.
class PixelWords {
public:
    PixelWords(const HostBuffer &image, std::uint16_t inverted) : image_(image), inverted_(inverted)
    {
        image_.type = unsignedOf(image.type);
    }

    WordGrid read() const
    {
        WordGrid grid(image_.sizeX, image_.sizeY);
        grid.fillBorder(0xFFFF);
        copyPixels(grid.image(), image_);
        invert(grid);
        return grid;
    }
    void write(WordGrid &grid) const // changes it
    {
        invert(grid);
        copyPixels(image_, grid.image());
    }

private:
    void invert(WordGrid &grid) const
    {
        const HostBuffer words = grid.image();
        forEachPixel<std::uint16_t>(
            words, [bits = inverted_](std::uint16_t word) { return static_cast<std::uint16_t>(word ^ bits); },
            rowsOf<std::uint16_t>(words));
    }

    HostBuffer image_;
    std::uint16_t inverted_;
};

} // namespace

void DispatchWatershed(const HostBuffer &destination, const HostBuffer &source, const HostBuffer *marker,
                       std::int32_t variation, std::int32_t controlWord)
{
    const auto control = static_cast<std::uint32_t>(controlWord);

    // Levels count from 0: the lowest value or, when basins grow from the maxima, the highest.
    const std::uint16_t allBits = source.depth() == 8 ? 0xFF : 0xFFFF;
    const std::uint16_t inverted =
        (isSigned(source.type) ? allBits ^ allBits >> 1 : 0) ^ ((control & PIM_WATERSHED_MAXIMA) != 0 ? allBits : 0);
    const PixelWords relief(source, inverted);
    WordGrid levels = relief.read();
    std::optional<WordGrid> marks;
    if (marker != nullptr)
        marks.emplace(PixelWords(*marker, 0).read());

    const bool byLevels = (control & PIM_WATERSHED_BY_LEVELS) != 0;
    const std::optional<Basins> basins =
        byLevels ? floodByLevels(levels, std::move(marks), variation, control, destination.depth())
                 : floodByImmersion(levels, marks, variation, control);
    if (!basins)
        throw TooManyBasins;

    // All memory is there by now. The source comes first: of one image that is both, the basins remain.
    const BasinOutput output(*basins, control, destination);
    if (byLevels && (control & PIM_WATERSHED_FILL_SOURCE) != 0)
        relief.write(levels);
    output.write();
}

} // namespace pelx::pim
