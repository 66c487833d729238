// PimTranslate.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/translation_layer.h"

#include <algorithm>
#include <cmath>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadMode{6, 1, "there is no such mode"};
constexpr Failure NoDistance{45, 9, "a distance is no number"};
constexpr std::uint32_t UsualMode = 0x8000 | PIM_BILINEAR; // 0x8000 is for other systems, and changes nothing

} // namespace

void PimTranslate(CoreIdentifier source, CoreIdentifier destination, double displacementX, double displacementY,
                  uint32_t mode)
{
    // The default is replaced before the call is packed, so the list of modes in
    // PimTranslateUnpack does without it.
    if (mode == PIM_DEFAULT)
        mode = UsualMode;
    // The order here sets the indexes that PimTranslateUnpack reads: source 0, destination 1,
    // displacements 2 and 3, mode 4.
    CallMessage("PimTranslate", 0x2801402, PimTranslateUnpack)
        .image(source)
        .image(destination)
        .value(displacementX)
        .value(displacementY)
        .value(mode)
        .run();
}

void PimTranslateUnpack(CallObject *call)
{
    const ServedCall served(call);
    constexpr std::uint32_t modes[] = {PIM_BILINEAR, UsualMode, PIM_BILINEAR | PIM_CLEAR_OUTSIDE,
                                       PIM_BILINEAR | PIM_INSIDE, PIM_BILINEAR | PIM_ANY_BORDER};
    // Whole words are compared, so flags don't combine freely: PIM_CLEAR_OUTSIDE together with
    // PIM_INSIDE is refused.
    if (served.checking() && std::ranges::find(modes, served.word(4)) == std::end(modes))
        throw BadMode;
    // This test runs even when checking is off. Infinities pass it.
    const double x = served.number(2), y = served.number(3);
    if (std::isnan(x) || std::isnan(y))
        throw NoDistance;
    // The destination goes first here, unlike in PimTranslate.
    TranslateOverPieces(served.buffer(1), served.buffer(0), x, y, served.integer(4));
}
