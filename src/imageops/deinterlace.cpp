// Deinterlacing: full frames from frames whose even and odd rows were taken at two moments.
#include "imageops/deinterlace.h"

#include "core/pixel_loop.h"
#include "core/processor_tier.h"

#include <array>
#include <span>

namespace pelx::pim {

namespace {

// So many columns are rebuilt at once: what they need stays in the nearest cache.
constexpr std::int32_t Run = 1024;

template <class T>
using Mask = std::array<std::make_unsigned_t<T>, Run>; // all ones or 0

// The means of pixels in neighbouring rows. Of three, the one in the middle counts twice.
struct Truncated {
    static constexpr int two(int a, int b) { return (a + b) / 2; }
    static constexpr int three(int above, int here, int below) { return (above + 2 * here + below) / 4; }
};
struct Rounded {
    static constexpr int two(int a, int b) { return (a + b + 1) >> 1; }
    static constexpr int three(int above, int here, int below) { return (above + 2 * here + below + 2) >> 2; }
};
struct RoundedTwice { // as the packed averages of the faster tier do it
    static constexpr int two(int a, int b) { return Rounded::two(a, b); }
    static constexpr int three(int above, int here, int below) { return two(two(above, below), here); }
};

// What becomes of one source frame.
struct Task {
    const HostBuffer &source;
    std::span<const HostBuffer> window;  // the frames that are compared to find motion
    std::span<const HostBuffer> results; // one, or two of a split frame
};

// Marks where something moved in `height` rows: where the largest and the smallest value of the window differ by the
// threshold or more in any of them.
template <class T>
void findMotion(Mask<T> &moved, std::span<const HostBuffer> window, std::int32_t x, std::int32_t y, std::int32_t width,
                std::int32_t height, std::int32_t threshold)
{
    using Bits = std::make_unsigned_t<T>;
    moved.fill(0);
    if (threshold > std::numeric_limits<Bits>::max())
        return;
    std::array<T, Run> lowest, highest;
    for (std::int32_t row = y; row < y + height; ++row) {
        const auto pixelsOf = [&](const HostBuffer &frame) { return rowsOf<const T>(frame).row(row) + x; };
        const T *const first = pixelsOf(window.front()), *const second = pixelsOf(window[window.size() > 1 ? 1 : 0]);
        for (std::int32_t k = 0; k < width; ++k) {
            lowest[k] = std::min(first[k], second[k]);
            highest[k] = std::max(first[k], second[k]);
        }
        for (std::size_t frame = 2; frame < window.size(); ++frame) {
            const T *const pixels = pixelsOf(window[frame]);
            for (std::int32_t k = 0; k < width; ++k) {
                lowest[k] = std::min(lowest[k], pixels[k]);
                highest[k] = std::max(highest[k], pixels[k]);
            }
        }
        for (std::int32_t k = 0; k < width; ++k)
            moved[k] |=
                static_cast<Bits>(highest[k] - lowest[k]) >= static_cast<Bits>(threshold) ? AllOnes<Bits> : Bits{0};
    }
}

// Writes mean(k) into pixel k of a row, or keeps the source's own pixel where nothing moved.
template <class T, class Mean>
void writeMeans(T *result, const T *here, const std::make_unsigned_t<T> *moved, std::int32_t width, Mean mean)
{
    if (moved == nullptr) {
        VECTORISE
        for (std::int32_t k = 0; k < width; ++k)
            result[k] = static_cast<T>(mean(k));
    } else {
        VECTORISE
        for (std::int32_t k = 0; k < width; ++k)
            result[k] = static_cast<T>((mean(k) & moved[k]) | (here[k] & ~moved[k]));
    }
}

template <class T, class Means>
void rebuild(const Task &task, const DeinterlaceSettings &settings)
{
    const HostBuffer &source = task.source;
    const bool motion = settings.looksForMotion(), blend = settings.blends();
    alignas(64) Mask<T> moved;
    alignas(64) std::array<T, Run> means;
    const HostBuffer motionPiece = pieceOver(moved.data(), Run), meansPiece = pieceOver(means.data(), Run);

    const auto writeRow = [&](const HostBuffer &result, std::int32_t x, std::int32_t y) {
        // Beyond the frame lies its mirror image.
        const auto pixelsOf = [&](std::int32_t row) {
            return rowsOf<const T>(source).row(row < 0 ? 1 : row == source.sizeY ? row - 2 : row) + x;
        };
        const T *const above = pixelsOf(y - 1), *const here = pixelsOf(y), *const below = pixelsOf(y + 1);
        const bool oneDepth = result.depth() == source.depth();
        T *const to = oneDepth ? rowsOf<T>(result).row(0) : means.data();
        const auto *const where = motion ? moved.data() : nullptr;
        if (blend)
            writeMeans(to, here, where, result.sizeX,
                       [=](auto k) { return Means::three(above[k], here[k], below[k]); });
        else
            writeMeans(to, here, where, result.sizeX, [=](auto k) { return Means::two(above[k], below[k]); });
        if (!oneDepth)
            copyPixels(result, meansPiece);
    };

    for (std::int32_t pair = 0; pair < source.sizeY; pair += 2)
        for (std::int32_t x = 0; x < source.sizeX; x += Run) {
            const std::int32_t width = std::min(Run, source.sizeX - x), height = std::min(2, source.sizeY - pair);
            if (motion)
                findMotion<T>(moved, task.window, x, pair, width, height, settings.motionThreshold);
            for (std::size_t index = 0; index < task.results.size(); ++index)
                for (std::int32_t y = pair; y < std::min(pair + height, task.results[index].sizeY); ++y) {
                    const HostBuffer result = task.results[index].part(x, y, width, 1);
                    if (motion && settings.showMotion)
                        copyPixels(result, motionPiece);
                    else if (!blend && y - pair == settings.keptRow(index))
                        copyPixels(result, source.part(x, y, width, 1));
                    else
                        writeRow(result, x, y);
                }
        }
}

// The first of the frames that are compared for output k: they lie around its source as the settings say, as far as
// there are frames, and never reach further than the last output needs.
std::int32_t windowStart(const DeinterlaceSettings &settings, std::int32_t output, std::int32_t outputs,
                         std::int32_t sourceCount)
{
    const std::int64_t before = std::int64_t{settings.firstSource} - settings.reference;
    const std::int64_t last = std::int64_t{sourceCount} - settings.motionFrames;
    const std::int64_t needed =
        std::int64_t{settings.firstSource} + settings.reference + outputs - settings.motionFrames;
    return static_cast<std::int32_t>(
        std::max(std::min(std::max<std::int64_t>(before, 0), last), std::min({before + output, needed, last})));
}

} // namespace

void DispatchDeinterlace(const DeinterlaceSettings *settings, const HostBuffer *destinations, const HostBuffer *sources,
                         std::int32_t sourceCount, std::int32_t destinationCount)
{
    const bool motion = settings->looksForMotion();
    const bool packed =
        destinations->system->capabilities.mmxExt && sources->sizeX > 8 && destinations->depth() == sources->depth();
    const std::int32_t step = settings->framesFromOne(), outputs = destinationCount / step;
    for (std::int32_t output = 0; output < outputs; ++output) {
        const HostBuffer *const window =
            motion ? sources + windowStart(*settings, output, outputs, sourceCount) : nullptr;
        const Task task{sources[settings->firstSource + output],
                        {window, motion ? static_cast<std::size_t>(settings->motionFrames) : 0},
                        {destinations + output * step, static_cast<std::size_t>(step)}};
        visitPixelType(sources->type, [&]<class T> {
            if constexpr (sizeof(T) < 4) {
                if (packed)
                    rebuild<T, RoundedTwice>(task, *settings);
                else if (motion && !settings->splits())
                    rebuild<T, Rounded>(task, *settings);
                else
                    rebuild<T, Truncated>(task, *settings);
            }
        });
    }
    if (packed && !(motion && settings->showMotion))
        recordTier(Tier::Extended);
}

} // namespace pelx::pim
