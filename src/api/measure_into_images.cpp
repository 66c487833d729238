// PimHistogramEqualize and PimLabel: measurements that are images themselves.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/equalize_histogram.h"
#include "layers/label_across_pieces.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

// --- Histogram equalisation ---

constexpr Failure BadDistribution{6, 1, "there is no such distribution to equalise to"};
constexpr Failure BadAlpha{6, 1, "this distribution needs an alpha above 0"};
constexpr Failure BadLevels{6, 1, "min and max must be levels of the source, min at least 0 and below max"};
constexpr Failure OneBitImage{6, 1, "a 1-bit image has no grey levels to equalise"};

// The first rule that the arguments break, or null.
const Failure *brokenRule(const Equalization &wanted, PixelType source, PixelType destination)
{
    if (wanted.type < PIM_EQUALIZE_UNIFORM || wanted.type > PIM_EQUALIZE_LOGARITHMS)
        return &BadDistribution;
    const bool hasAlpha = wanted.type == PIM_EQUALIZE_EXPONENTIAL || wanted.type == PIM_EQUALIZE_RAYLEIGH;
    if (hasAlpha && !(wanted.alpha > 0))
        return &BadAlpha;
    if (!(wanted.min >= 0) ||
        (!hasAlpha && !(wanted.min < wanted.max && wanted.max <= highestValue(unsignedOf(source)))))
        return &BadLevels;
    return isBinary(source) || isBinary(destination) ? &OneBitImage : nullptr;
}

// --- Labels ---

constexpr Failure BadLabelControl{6, 1, "the control word must name one connectivity and at most one choice of pixels"};

} // namespace

void PimHistogramEqualize(CoreIdentifier source, CoreIdentifier destination, int32_t distribution, double alpha,
                          double min, double max)
{
    CallMessage("PimHistogramEqualize", 0x80120B, PimHistogramEqualizeUnpack)
        .image(source)
        .object(ImageKind | LookUpTableKind, destination)
        .value(distribution)
        .value(alpha)
        .value(min)
        .value(max)
        .run();
}

void PimHistogramEqualizeUnpack(CallObject *call)
{
    const ServedCall served(call);
    const Equalization wanted{served.integer(2), served.number(3), served.number(4), served.number(5)};
    if (served.checking())
        throwIf(brokenRule(wanted, served.buffer(0).type(), served.buffer(1).type()));
    EqualizeHistogram(served.buffer(1), served.buffer(0), wanted);
}

void PimLabel(CoreIdentifier source, CoreIdentifier destination, uint32_t control)
{
    if (control == PIM_DEFAULT)
        control = PIM_EIGHT_NEIGHBOURS | PIM_LABEL_NONZERO;
    else if ((control & PIM_LABEL_MARKED) == 0)
        control |= PIM_LABEL_NONZERO;
    CallMessage("PimLabel", 0x801005, PimLabelUnpack).image(source).image(destination).value(control).run();
}

void PimLabelUnpack(CallObject *call)
{
    const ServedCall served(call);
    constexpr std::uint32_t allowed[] = {
        PIM_FOUR_NEIGHBOURS | PIM_LABEL_NONZERO, PIM_EIGHT_NEIGHBOURS | PIM_LABEL_NONZERO,
        PIM_FOUR_NEIGHBOURS | PIM_LABEL_MARKED, PIM_EIGHT_NEIGHBOURS | PIM_LABEL_MARKED};
    if (served.checking() && std::ranges::count(allowed, served.word(2)) == 0)
        throw BadLabelControl;
    LabelOverPieces(served.buffer(1), served.buffer(0), served.integer(2));
}
