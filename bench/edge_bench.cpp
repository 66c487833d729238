// Speed of PimEdgeDetect, and of vectors as magnitudes and angles.
#include "bench.h"

namespace {

// Times PimEdgeDetect with fast and exact settings, and PimTransform from vectors to magnitudes
// and angles. The source and both results of an edge benchmark have the same type, so the float
// one moves four times the bytes of the 8-bit ones.
bool edges(const char *name, bool withAngles, std::uint32_t control, double limit, std::uint32_t type = CORE_UNSIGNED_8)
{
    const CoreIdentifier source = bench::randomImage(type), magnitudes = bench::randomImage(type),
                         angles = bench::randomImage(type);
    // A 0 in place of the angle image asks for magnitudes alone.
    return bench::inCopies(
        name, limit, [=] { PimEdgeDetect(source, magnitudes, withAngles ? angles : 0, PIM_SOBEL, control, 100); });
}

bool vectors(const char *name, double limit)
{
    // The longest vector, (-32768, -32768), has a magnitude of about 46341, which fits into
    // unsigned 16 bits but not into signed ones.
    static const CoreIdentifier x = bench::randomImage(CORE_SIGNED_16), y = bench::randomImage(CORE_SIGNED_16),
                                magnitudes = bench::randomImage(CORE_UNSIGNED_16), angles = bench::randomImage();
    return bench::inCopies(name, limit,
                           [=] { PimTransform(x, y, magnitudes, angles, PIM_MAGNITUDE_AND_ANGLE, PIM_FORWARD); });
}

constexpr std::uint32_t BothExact = PIM_EXACT_ANGLE | PIM_EXACT_MAGNITUDE;

const bool registered[] = {
    edges("edges: exact magnitude", false, BothExact, 26),
    edges("edges: fast", true, PIM_DEFAULT, 64),
    edges("edges: fast, marked", true, PIM_FAST_ANGLE | PIM_FAST_MAGNITUDE | PIM_MARK_NO_EDGE, 98),
    edges("edges: fast, float", true, PIM_DEFAULT, 230, CORE_FLOAT_32),
    edges("edges: exact", true, BothExact, 65),
    edges("edges: exact, marked", true, BothExact | PIM_MARK_NO_EDGE, 195),
    vectors("vectors: 16 bits", 100),
};

} // namespace
