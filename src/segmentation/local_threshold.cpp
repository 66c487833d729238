// Local thresholds. A pixel that is clearly dark or bright among those around it becomes a seed, with the lowest or the
// highest value there. Both sorts of seeds spread over the whole image, and halfway between the two lies the threshold.
#include "segmentation/local_threshold.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "pelxim/pelxim.h"
#include "segmentation/watershed.h"

#include <vector>

namespace pelx::pim {

namespace {

using Byte = std::uint8_t;

// Two values for each pixel: the lowest and the highest around it, later those of the dark and the bright seeds.
struct Extremes {
    WorkPiece low, high;

    explicit Extremes(const HostBuffer &source)
        : low(makeWorkPiece(*source.system, source.sizeX, source.sizeY, PixelType::U8)),
          high(makeWorkPiece(*source.system, source.sizeX, source.sizeY, PixelType::U8))
    {
    }
};

// Every pixel holds the extreme of the square around it, which grows by one pixel to each side, up to `halfSize`: that
// is the extreme of the nine squares around its centre. Only squares that lie inside the image are made.
template <class Extreme>
void growSquares(const HostBuffer &image, std::int32_t halfSize, Extreme extreme)
{
    const std::int32_t sizeX = image.sizeX;
    const auto rows = rowsOf<Byte>(image);
    std::vector<Byte> above(rows.row(halfSize - 1), rows.row(halfSize - 1) + sizeX), columns(above.size());
    const auto growRow = [=](Byte *own, const Byte *below, Byte *before, Byte *column) {
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x) {
            column[x] = extreme(before[x], extreme(own[x], below[x]));
            before[x] = own[x];
        }
        VECTORISE
        for (std::int32_t x = halfSize; x < sizeX - halfSize; ++x)
            own[x] = extreme(column[x - 1], extreme(column[x], column[x + 1]));
    };
    for (std::int32_t y = halfSize; y < image.sizeY - halfSize; ++y)
        growRow(rows.row(y), rows.row(y + 1), above.data(), columns.data());
}

// Of each pixel the extremes of the first square whose range reaches the contrast. Where there is none, the lower one
// is above the higher one.
Extremes findExtremes(const HostBuffer &source, const LocalThreshold &settings)
{
    Extremes found(source), square(source);
    fillPixels(found.low.piece, 255);
    copyPixels(square.low.piece, source);
    copyPixels(square.high.piece, source);
    const auto contrast = static_cast<Byte>(std::clamp(settings.minContrast, 0, 255));
    const std::int32_t largest = std::min((std::min(source.sizeX, source.sizeY) - 1) / 2, settings.maxHalfSize);
    for (std::int32_t halfSize = 1; halfSize <= largest && settings.minContrast <= 255; ++halfSize) {
        growSquares(square.low.piece, halfSize, [](Byte a, Byte b) { return std::min(a, b); });
        growSquares(square.high.piece, halfSize, [](Byte a, Byte b) { return std::max(a, b); });
        if (halfSize <= std::min(settings.startHalfSize, settings.maxHalfSize - 1))
            continue;
        const auto keepFirst = [=](Byte *low, Byte *high, const Byte *lowest, const Byte *highest, std::int32_t count) {
            VECTORISE
            for (std::int32_t x = 0; x < count; ++x) {
                // A mask, since the loop stays scalar with a choice.
                const Byte isFirst = low[x] > high[x] ? 0xFF : 0,
                           isClear = static_cast<Byte>(highest[x] - lowest[x]) >= contrast ? 0xFF : 0;
                const Byte taken = isFirst & isClear;
                low[x] = static_cast<Byte>((lowest[x] & taken) | (low[x] & ~taken));
                high[x] = static_cast<Byte>((highest[x] & taken) | (high[x] & ~taken));
            }
        };
        for (std::int32_t y = halfSize; y < source.sizeY - halfSize; ++y) {
            const auto row = [=](const WorkPiece &image) { return rowsOf<Byte>(image.piece).row(y) + halfSize; };
            keepFirst(row(found.low), row(found.high), row(square.low), row(square.high), source.sizeX - 2 * halfSize);
        }
    }
    return found;
}

// Replaces extremes by seeds: the lowest value where the pixel itself lies near it, the highest where it lies near that
// one, else 0. Seeds are 1 to 254: where they spread, 0 is none and 255 a wall.
void plantSeeds(const Extremes &extremes, const HostBuffer &source, std::int32_t percent)
{
    // Pixels below the first bound are dark, those above the second one bright.
    struct Bounds {
        Byte dark = 0, bright = 255;
    };
    std::vector<Bounds> bounds(0x10000);
    const double share = std::clamp(percent, 0, 100) * 0.005;
    for (std::size_t low = 0; low < 256; ++low)
        for (std::size_t high = low; high < 256; ++high) {
            const double distance = static_cast<double>(high - low) * share;
            bounds[low << 8 | high] = {static_cast<Byte>(std::floor(static_cast<double>(low) + distance)),
                                       static_cast<Byte>(std::ceil(static_cast<double>(high) - distance))};
        }
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        Byte *const low = rowsOf<Byte>(extremes.low.piece).row(y), *const high =
                                                                       rowsOf<Byte>(extremes.high.piece).row(y);
        const Byte *const pixels = rowsOf<Byte>(source).row(y);
        for (std::int32_t x = 0; x < source.sizeX; ++x) {
            const Bounds limits = bounds[static_cast<std::size_t>(low[x] << 8 | high[x])];
            const bool isDark = pixels[x] < limits.dark;
            low[x] = isDark ? std::max<Byte>(low[x], 1) : 0;
            high[x] = !isDark && pixels[x] > limits.bright ? std::min<Byte>(high[x], 254) : 0;
        }
    }
}

// Every pixel takes the value of the seed that reaches it first.
void spreadSeeds(const HostBuffer &seeds)
{
    constexpr std::uint32_t control = PIM_WATERSHED_LABELS | PIM_WATERSHED_MINIMA | PIM_WATERSHED_MARKER_LABELS |
                                      PIM_WATERSHED_BY_LEVELS | PIM_WATERSHED_FLOOD_8;
    DispatchWatershed(seeds, seeds, &seeds, 1, static_cast<std::int32_t>(control));
}

} // namespace

void DispatchThreshold(const HostBuffer &destination, const HostBuffer &source, const LocalThreshold *settings)
{
    const Extremes seeds = findExtremes(source, *settings);
    plantSeeds(seeds, source, settings->percent);
    spreadSeeds(seeds.low.piece);
    spreadSeeds(seeds.high.piece);

    const std::int32_t sizeX = source.sizeX;
    const WorkPiece result = makeWorkPiece(*source.system, sizeX, 1, PixelType::S16);
    const auto compare = [=, steps = settings->steps, to = rowsOf<std::int16_t>(result.piece).row(0)](
                             const Byte *pixels, const Byte *dark, const Byte *bright) {
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x) {
            const int threshold = (dark[x] + bright[x]) >> 1;
            to[x] = static_cast<std::int16_t>(steps <= 1   ? threshold
                                              : steps == 2 ? pixels[x] - threshold
                                                           : pixels[x] >= threshold);
        }
    };
    for (std::int32_t y = 0; y < source.sizeY; ++y) {
        compare(rowsOf<Byte>(source).row(y), rowsOf<Byte>(seeds.low.piece).row(y),
                rowsOf<Byte>(seeds.high.piece).row(y));
        copyPixels(destination.part(0, y, sizeX, 1), result.piece,
                   settings->steps <= 2 ? Conversion::Clamp : Conversion::Truth);
    }
}

} // namespace pelx::pim
