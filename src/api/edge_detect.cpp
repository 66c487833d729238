// PimEdgeDetect: the words that choose how to compute, and the two images that may be missing.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/edge_layer.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Finds the strength and direction of edges, either of which can be left out by giving 0 for its
// image. The client half fills up the control word with complete and sends it along with the
// kernel word. The server half tests both words in check mode, then hands the images to
// EdgeDetectOverPieces.
constexpr Failure NoSobel{41, 4, "the kernel must be PIM_SOBEL"};
constexpr Failure BadControl{41, 5, "the control word takes one way to find angles and one to find magnitudes"};

constexpr std::uint32_t InsideFlags = PIM_INSIDE | PIM_ANY_BORDER;
constexpr std::uint32_t BothFast = PIM_FAST_ANGLE | PIM_FAST_MAGNITUDE;
constexpr std::uint32_t BothExact = PIM_EXACT_ANGLE | PIM_EXACT_MAGNITUDE;

// The control word as the server half expects it: one that tells only half of it gets the other half alike.
std::uint32_t complete(std::uint32_t control, std::uint32_t kernel, Identifier magnitude, Identifier angle)
{
    // The mark is set aside so that PIM_DEFAULT is recognised with or without it; it is put back
    // at the end.
    const std::uint32_t mark = control & PIM_MARK_NO_EDGE;
    control &= ~PIM_MARK_NO_EDGE;
    if (control == PIM_DEFAULT)
        control = BothFast;
    const std::uint32_t fast = control & BothFast, exact = control & BothExact;
    // This applies only to kernel words with the top bit set, and only if the ways named are all
    // fast or all exact. PIM_FAST_ANGLE alone gets PIM_FAST_MAGNITUDE added, while a mixture of
    // fast and exact stays as it is.
    if ((kernel & 0x80000000) != 0 && (fast == 0) != (exact == 0))
        control |= fast != 0 ? BothFast : BothExact;
    // The layer gets the control word but not the kernel word, so the border bits have to travel
    // in here, too.
    const std::uint32_t missing = magnitude == 0 ? NoMagnitude : angle == 0 ? NoAngle : 0;
    return control | mark | missing | (kernel & InsideFlags);
}

} // namespace

void PimEdgeDetect(CoreIdentifier source, CoreIdentifier magnitude, CoreIdentifier angle, uint32_t kernel,
                   uint32_t control, int32_t threshold)
{
    CallMessage("PimEdgeDetect", 0x2800E06, PimEdgeDetectUnpack)
        .image(source)
        .optionalImage(magnitude)
        .optionalImage(angle)
        .value(kernel)
        .value(complete(control, kernel, magnitude, angle))
        .value(threshold)
        .run();
}

void PimEdgeDetectUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t kernel = served.word(3), control = served.word(4);
    if (served.checking()) {
        if ((kernel & ~InsideFlags) != PIM_SOBEL)
            throw NoSobel;
        constexpr std::uint32_t ways[] = {BothFast, BothExact, PIM_FAST_ANGLE | PIM_EXACT_MAGNITUDE,
                                          PIM_EXACT_ANGLE | PIM_FAST_MAGNITUDE};
        // The bits that complete adds are ignored in the comparison. A border bit is ignored only
        // if the kernel word has it as well.
        const std::uint32_t others = NoAngle | NoMagnitude | PIM_MARK_NO_EDGE | (kernel & InsideFlags);
        if (std::ranges::find(ways, control & ~others) == std::end(ways))
            throw BadControl;
    }
    EdgeDetectOverPieces(served.optionalBuffer(1), served.optionalBuffer(2), served.buffer(0),
                         static_cast<std::int32_t>(control), served.integer(5));
}
