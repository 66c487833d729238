// Speed of PimConvolve.
#include "bench.h"

namespace {

// Times PimConvolve with kernels built here and with the library's predefined filters. A kernel is
// filled from a formula of x and y, gets a divisor, and is passed as the operation word, in the
// place where predefined filters pass their constants. Kernels and images are made while the array
// at the end is initialised, so their cost is not measured. Limits count copies of a 2048 x 2048
// 8-bit image, whatever the size or type of the images filtered.
template <class Pixel = signed char, class Weight>
CoreIdentifier kernel(std::int32_t size, std::uint32_t type, Weight weight, std::int32_t factor)
{
    // `Pixel` must have the width of `type`, since the buffer is filled from an array of it. The
    // default, signed char, also serves unsigned 8-bit kernels as long as no weight exceeds 127.
    const CoreIdentifier result = bench::image<Pixel>(weight, type, CORE_KERNEL, size);
    CoreBufControlNeighborhood(result, CORE_KERNEL_FACTOR, factor);
    return result;
}

// A 64 x 64 image has 1/1024 of the pixels of the reference, so a limit of 0.22 allows about 225
// copies of its own size.
const CoreIdentifier source = bench::randomImage(), result = bench::randomImage(),
                     words = bench::randomImage(CORE_UNSIGNED_16), wordResult = bench::randomImage(CORE_UNSIGNED_16),
                     floats = bench::randomImage(CORE_FLOAT_32), floatResult = bench::randomImage(CORE_FLOAT_32),
                     small = bench::randomImage(CORE_UNSIGNED_8, 64),
                     smallResult = bench::randomImage(CORE_UNSIGNED_8, 64),
                     smallFloats = bench::randomImage(CORE_FLOAT_32, 400),
                     smallFloatResult = bench::randomImage(CORE_FLOAT_32, 400);

bool convolution(const char *name, std::uint32_t word, double limit, CoreIdentifier from = source,
                 CoreIdentifier to = result)
{
    return bench::inCopies(name, limit, [=] { PimConvolve(from, to, word); });
}

// Not separable, and without zeros: every coefficient counts.
int uneven(int x, int y) { return 2 * ((3 * x + 5 * y + x * y) % 4) - 3; }
// The weights add up to the area, which is why the divisors are 49 for 7 x 7, 961 for 31 x 31 and
// 3721 for 61 x 61.
int one(int, int) { return 1; }

// Separable: the weights rise to the middle of so many elements.
template <int size>
int hill(int x, int y)
{
    // For 15 elements one direction is 1, 2 ... 8 ... 2, 1 with the sum 64, so all weights add up
    // to 64 * 64 = 4096, the divisor used below. For 31 elements the sum is 256 * 256 = 65536, and
    // the middle weight of 256 needs more than 8 bits.
    return (1 + std::min(x, size - 1 - x)) * (1 + std::min(y, size - 1 - y));
}

const bool registered[] = {
    convolution("convolve 3 x 3", kernel(3, CORE_SIGNED_8, uneven, 9), 10),
    convolution("convolve 5 x 5", kernel(5, CORE_SIGNED_8, uneven, 25), 20),
    convolution("convolve 7 x 7", kernel(7, CORE_SIGNED_8, uneven, 49), 35),
    convolution("convolve 7 x 7, separable", kernel(7, CORE_UNSIGNED_8, one, 49), 13),
    convolution("convolve 15 x 15, positive",
                kernel(
                    15, CORE_UNSIGNED_8, [](int x, int y) { return 1 + (x * y) % 16; }, 1700),
                210),
    convolution("convolve 7 x 7, float coefficients",
                kernel<float>(
                    7, CORE_FLOAT_32, [](int x, int y) { return 0.01 + 0.001 * uneven(x, y); }, 1),
                240),
    convolution("mean of 61 x 61", kernel(61, CORE_UNSIGNED_8, one, 3721), 30),
    convolution("mean of 61 x 61, 16 bits", kernel(61, CORE_UNSIGNED_8, one, 3721), 60, words, wordResult),
    convolution("mean of 61 x 61, float", kernel(61, CORE_UNSIGNED_8, one, 3721), 150, floats, floatResult),
    convolution("mean of 31 x 31, 64 x 64 pixels", kernel(31, CORE_UNSIGNED_8, one, 961), 0.22, small, smallResult),
    convolution("mean of 31 x 31, float, 400 x 400 pixels", kernel(31, CORE_UNSIGNED_8, one, 961), 4.2, smallFloats,
                smallFloatResult),
    convolution("weighted mean of 15 x 15, float", kernel<std::uint16_t>(15, CORE_UNSIGNED_16, hill<15>, 4096), 180,
                floats, floatResult),
    convolution("weighted mean of 31 x 31, 16 bits", kernel<std::uint16_t>(31, CORE_UNSIGNED_16, hill<31>, 65536), 330,
                words, wordResult),
    convolution("smooth", PIM_SMOOTH, 5),
    convolution("Laplacian, 4 neighbours", PIM_LAPLACIAN_4, 5),
    convolution("Laplacian, 8 neighbours", PIM_LAPLACIAN_8, 5),
    convolution("gradient magnitude", PIM_SOBEL, 8),
    // The same time at any smoothness.
    convolution("recursive smoothing, first order, 20", PIM_FIRST_ORDER + PIM_SMOOTHNESS(20), 95),
    convolution("recursive smoothing, first order, 90", PIM_FIRST_ORDER + PIM_SMOOTHNESS(90), 95),
    convolution("recursive smoothing, second order, 20", PIM_SECOND_ORDER + PIM_SMOOTHNESS(20), 120),
    convolution("recursive smoothing, second order, 90", PIM_SECOND_ORDER + PIM_SMOOTHNESS(90), 120),
    convolution("recursive gradient magnitude, second order", PIM_SECOND_ORDER + PIM_GRADIENT_MAGNITUDE, 270),
};

} // namespace
