// Speed of PimArith.
#include "bench.h"

namespace {

// Times PimArith on whole images and on a small one, as multiples of an image copy. Each
// initialiser of the array below registers one benchmark before main() runs; the work itself runs
// later, when the benchmark does. The images must therefore be defined above the array.
bool operation(const char *name, std::uint32_t word, double limit)
{
    static const CoreIdentifier a = bench::randomImage(), b = bench::randomImage(), result = bench::randomImage();
    return bench::inCopies(name, limit, [=] { PimArith(a, b, result, word); });
}

// Values go from 0 to 99.9. Times 3 they reach 299.7, so saturation into 8 bits has work to do;
// added to themselves they stay below 200 and fit.
const CoreIdentifier floats = bench::image<float>([](std::int32_t x, std::int32_t y) { return 0.1f * (x * y % 1000); },
                                                  CORE_FLOAT_32),
                     bytes = bench::randomImage();

const bool registered[] = {
    operation("add", PIM_ADD, 2.1),
    operation("add, saturated", PIM_ADD | PIM_SATURATE, 2.1),
    operation("multiply, saturated", PIM_MUL | PIM_SATURATE, 2.6),
    operation("divide", PIM_DIV, 8.5),
    operation("minimum", PIM_MIN, 2),
    operation("maximum", PIM_MAX, 2),
    operation("absolute difference", PIM_ABS_DIFF, 2),
    operation("AND", PIM_AND, 2),
    operation("NOT", PIM_NOT, 1.4),
    bench::inCopies("multiply by a constant, saturated, 32 bits", 48,
                    [image = bench::randomImage(CORE_SIGNED_32), result = bench::randomImage(CORE_SIGNED_32)] {
                        // Random pixels fill the whole signed range, so about two thirds of the
                        // products leave it.
                        PimArith(image, 3, result, PIM_MUL_CONST | PIM_SATURATE);
                    }),
    bench::inCopies("multiply floats by a constant, saturated into 8 bits", 21,
                    [] { PimArith(floats, 3, bytes, PIM_MUL_CONST | PIM_SATURATE); }),
    bench::inCopies("add floats into 8 bits", 21, [] { PimArith(floats, floats, bytes, PIM_ADD); }),
    // A whole exported call on a small image.
    bench::inMultiples("add, 16 x 16, in nanoseconds", 300,
                       [a = bench::randomImage(CORE_UNSIGNED_8, 16), b = bench::randomImage(CORE_UNSIGNED_8, 16)] {
                           constexpr int calls = 10000;
                           const double time = bench::shortest([=] {
                               for (int call = 0; call < calls; ++call)
                                   PimArith(a, b, a, PIM_ADD);
                           });
                           // Dividing by 1e-9 turns seconds into nanoseconds: 0.003 s for 10000
                           // calls gives 300, just the limit.
                           return std::pair{time / calls, 1e-9};
                       }),
};

} // namespace
