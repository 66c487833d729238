// Speed of measurements.
#include "bench.h"

namespace {

// Times histograms, extremes, statistics, events, projections and equalisation. Result buffers are
// allocated once and shared, and each run overwrites them. The pictures are made at registration,
// outside the measured time.
CoreIdentifier result(std::uint32_t kind, std::int32_t entries)
{
    return PimAllocResult(CORE_HOST_SYSTEM, entries, kind, nullptr);
}

const CoreIdentifier image = bench::randomImage();

// What a camera sees: light that changes slowly, with noise.
CoreIdentifier picture()
{
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 4);
    // Light rises from 60 at the left to 60 + 2047 / 16 = 187 at the right. The formula captures
    // by reference because each pixel must advance the generator.
    return bench::image([&](std::int32_t x, std::int32_t) { return 60 + x / 16 + noise(random); });
}

// 256 entries hold one count for each 8-bit value. As images are square, the same projection
// buffer fits columns and rows.
const CoreIdentifier histogram = result(PIM_HISTOGRAM_RESULT, 256), extremes = result(PIM_EXTREME_RESULT, 2),
                     statistics = result(PIM_STAT_RESULT, 1), projection = result(PIM_PROJECTION_RESULT, bench::Size);

// A 32-bit image with 65,536 levels.
CoreIdentifier deepImage()
{
    const CoreIdentifier result = bench::randomImage(CORE_UNSIGNED_32);
    // Keeps the upper 16 of 32 random bits, so values go from 0 to 65535.
    PimShift(result, result, -16);
    return result;
}

void stat(std::uint32_t what) { PimStat(image, statistics, what, PIM_ALL_PIXELS, 0, 0); }

const bool registered[] = {
    bench::inCopies("histogram", 12, [scene = picture()] { PimHistogram(scene, histogram); }),
    bench::inCopies("histogram of random pixels", 12, [] { PimHistogram(image, histogram); }),
    bench::inCopies("smallest and largest value", 1.5, [] { PimFindExtreme(image, extremes, PIM_FIND_BOTH); }),
    bench::inCopies("statistics: minimum, maximum", 1.5, [] { stat(PIM_STAT_MINIMUM | PIM_STAT_MAXIMUM); }),
    bench::inCopies("statistics: sum, mean, standard deviation", 2.5,
                    [] { stat(PIM_STAT_SUM | PIM_STAT_MEAN | PIM_STAT_STANDARD_DEVIATION); }),
    bench::inCopies("few events", 3.6,
                    [scene = picture(), found = result(PIM_EVENT_RESULT, 1000)] {
                        // 205 lies 18 above the brightest mean of 187, which is 4.5 standard
                        // deviations, so few pixels pass and 1000 entries are plenty.
                        PimLocateEvent(scene, found, PIM_GREATER, 205, 0);
                    }),
    bench::inCopies(
        "events of a 1-bit image, with room for all pixels", 40,
        [bits = bench::image([](std::int32_t x, std::int32_t) { return x % 999 == 0; }, CORE_ONE_BIT),
         found = result(PIM_EVENT_RESULT, bench::Size *bench::Size)] { PimLocateEvent(bits, found, PIM_EQUAL, 1, 0); }),
    bench::inCopies("projection on columns", 3, [] { PimProject(image, projection, PIM_COLUMNS); }),
    bench::inCopies("projection on rows", 3, [] { PimProject(image, projection, PIM_ROWS); }),
    bench::inCopies("histogram equalisation, 32-bit image with 65,536 levels", 115,
                    [source = deepImage(), result = bench::randomImage(CORE_UNSIGNED_32)] {
                        PimHistogramEqualize(source, result, PIM_EQUALIZE_UNIFORM, 0, 0, 4294967295);
                    }),
};

} // namespace
