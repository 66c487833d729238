// Finding the peak of every row or column of an image: where a window of given width holds the most.
#include "measure/measure.h"

#include "core/pixel_loop.h"
#include "pelxim/pelxim.h"

#include <array>
#include <vector>

namespace pelx::pim {

namespace {

// The rows or the columns of an image, each a line of pixels.
template <class T>
struct Lines {
    Lines(const HostBuffer &source, bool rows) : first(rowsOf<const T>(source).row(0))
    {
        const auto pitch = source.pitchBytes / static_cast<std::ptrdiff_t>(sizeof(T));
        count = rows ? source.sizeY : source.sizeX;
        length = rows ? source.sizeX : source.sizeY;
        toNextLine = rows ? pitch : 1;
        toNextPixel = rows ? 1 : pitch;
    }

    std::int64_t pixel(std::int32_t line, std::int32_t position) const
    {
        return first[line * toNextLine + position * toNextPixel];
    }

    const T *first;
    std::int32_t count, length;
    std::ptrdiff_t toNextLine, toNextPixel;
};

// Several lines are searched side by side: neighbouring columns share their memory.
constexpr std::int32_t SideBySide = 64;
using Numbers = std::array<std::int64_t, SideBySide>;

// For each line the window with the largest sum, the last one among equals.
struct Peaks {
    Numbers start, sum{}, moment{}; // moment: of the pixels about the first one of the window
};

template <class T>
Peaks findPeaks(const Lines<T> &lines, std::int32_t firstLine, std::int32_t count, std::int32_t width)
{
    const std::int32_t lastStart = lines.length - width;
    Numbers sum{}, moment{};
    for (std::int32_t k = 0; k < width; ++k)
        for (std::int32_t line = 0; line < count; ++line) {
            const std::int64_t pixel = lines.pixel(firstLine + line, lastStart + k);
            sum[line] += pixel;
            moment[line] += k * pixel;
        }

    Peaks peaks{{}, sum, moment};
    peaks.start.fill(lastStart);
    for (std::int32_t start = lastStart - 1; start >= 0; --start)
        for (std::int32_t line = 0; line < count; ++line) {
            const std::int64_t entering = lines.pixel(firstLine + line, start),
                               leaving = lines.pixel(firstLine + line, start + width);
            moment[line] += sum[line] - width * leaving;
            sum[line] += entering - leaving;
            const bool larger = sum[line] > peaks.sum[line];
            peaks.start[line] = larger ? start : peaks.start[line];
            peaks.moment[line] = larger ? moment[line] : peaks.moment[line];
            peaks.sum[line] = larger ? sum[line] : peaks.sum[line];
        }
    return peaks;
}

// What is found for each line; -1 as the position where there is no peak.
struct Findings {
    std::vector<std::int64_t> positions, intensities;
};

template <class T>
Findings search(const Lines<T> &lines, std::int32_t width, double contrast, int fractionBits)
{
    const std::int64_t least = std::int64_t{narrowConstant<T>(std::round(contrast))} * width;
    Findings found;
    for (std::int32_t first = 0; first < lines.count; first += SideBySide) {
        const std::int32_t count = std::min(SideBySide, lines.count - first);
        const Peaks peaks = findPeaks(lines, first, count, width);
        for (std::int32_t line = 0; line < count; ++line) {
            const std::int64_t sum = peaks.sum[line], start = peaks.start[line], moment = peaks.moment[line];
            const bool peak = sum > 0 && sum >= least;
            found.positions.push_back(peak ? (start << fractionBits) + (moment << fractionBits) / sum : -1);
            found.intensities.push_back(peak ? sum / width : 0);
        }
    }
    return found;
}

void writeRow(const HostBuffer &image, std::int32_t y, const std::vector<std::int64_t> &values)
{
    visitPixelType(image.type, [&]<class T> {
        std::ranges::transform(values, rowsOf<T>(image).row(y),
                               [](std::int64_t value) { return static_cast<T>(value); });
    });
}

} // namespace

void DispatchLocatePeak1d(const HostBuffer &positions, const HostBuffer *intensities, const HostBuffer &source,
                          std::int32_t destinationRow, std::int32_t width, double contrast, std::int32_t control)
{
    const bool rows = (control & PIM_SCAN_ROWS) != 0;
    const int fractionBits = control & 7;
    // The destinations may be the source: nothing is written before all is found.
    const Findings found = source.depth() == 8
                               ? search(Lines<std::uint8_t>(source, rows), width, contrast, fractionBits)
                               : search(Lines<std::uint16_t>(source, rows), width, contrast, fractionBits);
    writeRow(positions, destinationRow, found.positions);
    if (intensities != nullptr)
        writeRow(*intensities, destinationRow, found.intensities);
}

} // namespace pelx::pim
