// Speed of PimConvert.
#include "bench.h"

namespace {

// An image with several bands of random pixels.
CoreIdentifier colourImage(std::int32_t bands, std::uint32_t type)
{
    const CoreIdentifier image = CoreBufAllocColor(CORE_HOST_SYSTEM, bands, bench::Size, bench::Size, type, CORE_IMAGE);
    // One noise image serves all bands, so a pixel has the same value in each of them.
    const CoreIdentifier noise = bench::randomImage(type);
    for (std::int32_t band = 0; band < bands; ++band)
        CoreBufCopy(noise, CoreBufChildColor2d(image, band, 0, 0, bench::Size, bench::Size));
    return image;
}

// Mixes all bands with each other.
std::uint32_t matrix()
{
    // Four columns and three rows: a row for each result band, with a weight for each source band
    // and then an offset. Equal bands of 100 give 103 in the first row.
    const CoreIdentifier result = CoreBufAlloc2d(CORE_HOST_SYSTEM, 4, 3, CORE_FLOAT_32, CORE_MATRIX);
    constexpr float weights[] = {0.5f, 0.3f, 0.2f, 3, -0.4f, 0.9f, 0.3f, 10, 0.1f, 0.2f, 0.7f, -5};
    CoreBufPut2d(result, weights);
    // The identifier of the matrix travels in the same word as the flag, so the two must not share
    // bits.
    return PIM_MATRIX | result;
}

bool conversion(const char *name, std::int32_t bands, std::uint32_t type, std::uint32_t word, double limit)
{
    // The source has three bands whatever the result has; `bands` counts those of the result.
    const CoreIdentifier source = colourImage(3, type), result = colourImage(bands, type);
    return bench::inCopies(name, limit, [=] { PimConvert(source, result, word); });
}

const bool registered[] = {
    conversion("colour matrix, 3 bands", 3, CORE_UNSIGNED_8, matrix(), 19),
    conversion("colour to grey", 1, CORE_UNSIGNED_8, PIM_RGB_TO_LUMINANCE, 8),
    conversion("colour matrix, 3 bands of 16 bits", 3, CORE_UNSIGNED_16, matrix(), 53),
    conversion("colour to hue, saturation, lightness", 3, CORE_UNSIGNED_8, PIM_RGB_TO_HSL, 100),
    conversion("hue, saturation, lightness to colour", 3, CORE_UNSIGNED_8, PIM_HSL_TO_RGB, 113),
};

} // namespace
