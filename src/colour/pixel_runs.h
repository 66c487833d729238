// The frame of a colour conversion: a pixel needs its bands together, so the source's are read for a run of pixels of
// one row, then the results are computed, then stored. That is fastest, and right in place, too.
#pragma once

#include "core/pixel_copy.h"
#include "core/pixel_type.h"

#include <algorithm>
#include <array>
#include <vector>

namespace pelx::pim {

// A length is written only where it changes: the processor waits when it has to read at once what was just written in
// parts.
inline void setLength(HostBuffer &run, std::int32_t length)
{
    if (run.sizeX != length)
        run.sizeX = length;
}

template <class T>
struct Run {
    static constexpr std::int32_t Length = 4096 / sizeof(T); // six of them fit into the fastest cache

    // Longer than a run, so that half runs don't lie in the same places of the cache.
    alignas(64) std::array<T, Length + Length / 2> numbers;

    Run() = default;
    Run(const Run &) = delete;
    Run &operator=(const Run &) = delete;

    void read(const HostBuffer &pixels) { copyPixels(piece(pixels.sizeX), pixels); }
    void write(const HostBuffer &pixels, Conversion conversion) { copyPixels(pixels, piece(pixels.sizeX), conversion); }

private:
    const HostBuffer &piece(std::int32_t length)
    {
        setLength(piece_, length);
        return piece_;
    }

    HostBuffer piece_ = pieceOver(numbers.data(), Length);
};

template <class T>
using ThreeRuns = std::array<Run<T>, 3>;

// The source's first three bands; a single one stands for all.
template <class T>
using ThreeBands = std::array<const T *, 3>;

// A run of a band. Only what changes from run to run is written: to copy all that a piece tells takes as long as to
// copy its pixels.
struct MovingRun {
    HostBuffer band, run;

    explicit MovingRun(const HostBuffer &pixels) : band(pixels), run(pixels) { run.sizeY = 1; }

    const HostBuffer &at(std::int32_t x, std::int32_t y, std::int32_t length)
    {
        if (isBinary(band.type))
            return run = band.part(x, y, length, 1);
        run.address = band.address + y * band.pitchBytes + std::ptrdiff_t{x} * (band.depth() / 8);
        setLength(run, length);
        return run;
    }
};

// Calls compute(source bands, results, length) for each run; the results from `first` on go into the destination's
// bands, `count` of them at most. The pieces hold all bands and are equally large.
template <class In, class Out, class Compute>
void convertRuns(const HostBuffer &destination, const HostBuffer &source, Conversion storing, std::int32_t first,
                 std::int32_t count, Compute compute)
{
    ThreeRuns<In> pixels;
    ThreeRuns<Out> results;
    ThreeBands<In> bands;
    std::vector<MovingRun> from, to;
    for (std::int32_t band = 0; band < (source.bands < 3 ? 1 : 3); ++band)
        from.emplace_back(source.band(band));
    for (std::int32_t band = 0; band < std::min(count, destination.bands); ++band)
        to.emplace_back(destination.band(band));
    // Where there are several results, half runs leave the images room in the cache.
    const std::int32_t longest = std::min(Run<In>::Length, Run<Out>::Length) / (to.size() == 1 ? 1 : 2);
    const bool asTheyAre = source.type == PixelTypeOf<In>;
    for (std::int32_t y = 0; y < destination.sizeY; ++y)
        for (std::int32_t x = 0; x < destination.sizeX; x += longest) {
            const std::int32_t length = std::min(longest, destination.sizeX - x);
            for (std::size_t band = 0; band < from.size(); ++band) {
                const HostBuffer &run = from[band].at(x, y, length);
                if (!asTheyAre)
                    pixels[band].read(run);
                bands[band] = asTheyAre ? reinterpret_cast<const In *>(run.address) : pixels[band].numbers.data();
            }
            if (from.size() == 1)
                bands[1] = bands[2] = bands[0];
            compute(bands, results, length);
            for (std::size_t band = 0; band < to.size(); ++band)
                results[static_cast<std::size_t>(first) + band].write(to[band].at(x, y, length), storing);
        }
}

} // namespace pelx::pim
