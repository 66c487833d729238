// Speed of PimConvolve.
#include "bench.h"

#include <numeric>

namespace {

template <class Weight>
CoreIdentifier kernel(std::int32_t size, std::uint32_t type, Weight weight, std::int32_t factor)
{
    const CoreIdentifier result = bench::image<signed char>(weight, type, CORE_KERNEL, size);
    CoreBufControlNeighborhood(result, CORE_KERNEL_FACTOR, factor);
    return result;
}

bool convolution(const char *name, std::uint32_t word, double limit)
{
    static const CoreIdentifier source = bench::randomImage(), result = bench::randomImage();
    return bench::inCopies(name, limit, [=] { PimConvolve(source, result, word); });
}

// Not separable, and without zeros: every coefficient counts.
int uneven(int x, int y) { return 2 * ((3 * x + 5 * y + x * y) % 4) - 3; }
int one(int, int) { return 1; }

const bool registered[] = {
    convolution("convolve 3 x 3", kernel(3, CORE_SIGNED_8, uneven, 9), 10),
    convolution("convolve 5 x 5", kernel(5, CORE_SIGNED_8, uneven, 25), 20),
    convolution("convolve 7 x 7", kernel(7, CORE_SIGNED_8, uneven, 49), 35),
    convolution("convolve 7 x 7, separable", kernel(7, CORE_UNSIGNED_8, one, 49), 20),
    convolution("convolve 15 x 15, positive",
                kernel(
                    15, CORE_UNSIGNED_8, [](int x, int y) { return 1 + (x * y) % 16; }, 1700),
                250),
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
