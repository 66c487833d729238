// The operations that measure an image and write numbers into a result.
#include "api/call_protocol.h"
#include "api/result_object.h"
#include "core/extremes.h"
#include "core/pixel_condition.h"
#include "layers/measurement_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure SeveralBands{44, 4, "an image with several bands can't be measured; take one band of it"};
constexpr Failure BadExtreme{6, 1, "there is no such extreme to look for"};
constexpr Failure ShortResult{6, 8, "the result has too few entries"};

// --- Statistics ---

constexpr Failure BadSelector{6, 1, "there is nothing to measure, or a statistic that doesn't exist"};
constexpr Failure BadCondition{6, 1, "there is no such condition for pixels"};
constexpr Failure BadBitLimit{6, 1, "a 1-bit image can only be compared with 0 and 1"};
constexpr Failure BadLimits{6, 1, "the low limit is above the high one"};
constexpr Failure OtherMaskSize{86, 1, "the mask is not as large as the image"};

// The first rule that the arguments break, or null.
const Failure *brokenStatRule(const ServedCall &served)
{
    constexpr std::uint32_t statistics = PIM_STAT_COUNT | PIM_STAT_MINIMUM | PIM_STAT_MAXIMUM | PIM_STAT_MINIMUM_ABS |
                                         PIM_STAT_MAXIMUM_ABS | PIM_STAT_SUM | PIM_STAT_SUM_ABS |
                                         PIM_STAT_SUM_OF_SQUARES | PIM_STAT_MEAN | PIM_STAT_STANDARD_DEVIATION;
    const BufferObject &source = served.buffer(0);
    const auto selector = served.word(2);
    const std::int32_t condition = served.integer(3);
    if (source.bands() != 1)
        return &SeveralBands;
    if (selector == 0 || ((selector & ~statistics) != 0 && selector != PIM_STAT_ALL))
        return &BadSelector;
    if (condition == PIM_ALL_PIXELS)
        return nullptr;
    if (condition == PIM_UNDER_MASK) {
        const BufferObject &mask = served.buffer(4);
        return mask.sizeX() == source.sizeX() && mask.sizeY() == source.sizeY() ? nullptr : &OtherMaskSize;
    }
    if (!isCondition(condition))
        return &BadCondition;
    const double low = served.number(4), high = served.number(5);
    const bool range = needsRange(condition);
    const auto isBit = [](double limit) { return limit == 0 || limit == 1; };
    if (isBinary(source.type()) && !(isBit(low) && (isBit(high) || !range)))
        return &BadBitLimit;
    return range && low > high ? &BadLimits : nullptr;
}

constexpr Failure BadAngle{6, 1, "an image is projected at an angle of 0 or of 90 degrees"};

} // namespace

void PimHistogram(CoreIdentifier image, CoreIdentifier histogram)
{
    CallMessage("PimHistogram", 0x801206, PimHistogramUnpack)
        .image(image)
        .object(PIM_HISTOGRAM_RESULT, histogram)
        .run();
}

void PimHistogramUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0);
    if (served.checking() && source.bands() != 1)
        throw SeveralBands;
    HistogramOverPieces(resultOf(served, 1, PIM_HISTOGRAM_RESULT), source);
}

void PimFindExtreme(CoreIdentifier image, CoreIdentifier extremes, int32_t which)
{
    CallMessage("PimFindExtreme", 0x801208, PimFindExtremeUnpack)
        .image(image)
        .object(PIM_EXTREME_RESULT, extremes)
        .value(which)
        .run();
}

void PimFindExtremeUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0);
    const std::int32_t which = served.integer(2);
    if (served.checking()) {
        const bool both = which == PIM_FIND_BOTH || which == PIM_FIND_BOTH_ABS;
        if (source.bands() != 1)
            throw SeveralBands;
        if (!both && (which < PIM_FIND_MAXIMUM || which > PIM_FIND_MAXIMUM_ABS))
            throw BadExtreme;
        if (both && served.buffer(1).sizeX() < 2)
            throw ShortResult;
    }
    findExtremes(resultOf(served, 1, PIM_EXTREME_RESULT), source, static_cast<Extreme>(which));
}

void PimStat(CoreIdentifier image, CoreIdentifier statistics, uint32_t what, int32_t condition, double low, double high)
{
    if (condition == static_cast<std::int32_t>(PIM_DEFAULT))
        condition = PIM_ALL_PIXELS;
    CallMessage message("PimStat", 0x80120C, PimStatUnpack);
    message.image(image).object(PIM_STAT_RESULT, statistics).value(what).value(condition);
    condition == PIM_UNDER_MASK ? message.image(identifierFrom(low)) : message.value(low);
    message.value(high).run();
}

void PimStatUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking())
        throwIf(brokenStatRule(served));
    BufferObject &source = served.buffer(0);
    BufferObject *const mask = served.integer(3) == PIM_UNDER_MASK ? &served.buffer(4) : nullptr;
    StatOverPieces(resultOf(served, 1, PIM_STAT_RESULT), source, mask, served.integer(2), served.integer(3),
                   served.number(4), served.number(5));
}

void PimProject(CoreIdentifier image, CoreIdentifier projection, double angle)
{
    CallMessage("PimProject", 0x801207, PimProjectUnpack)
        .image(image)
        .object(PIM_PROJECTION_RESULT, projection)
        .value(angle)
        .run();
}

void PimProjectUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0);
    const double angle = served.number(2);
    if (served.checking()) {
        if (source.bands() != 1)
            throw SeveralBands;
        if (angle != PIM_COLUMNS && angle != PIM_ROWS)
            throw BadAngle;
        if (served.buffer(1).sizeX() < (angle == PIM_COLUMNS ? source.sizeX() : source.sizeY()))
            throw ShortResult;
    }
    ProjectOverPieces(resultOf(served, 1, PIM_PROJECTION_RESULT), source,
                      static_cast<std::int32_t>(TruncateToInt(angle)));
}

void PimCountDifference(CoreIdentifier a, CoreIdentifier b, CoreIdentifier count)
{
    CallMessage("PimCountDifference", 0x80120A, PimCountDifferenceUnpack)
        .image(a)
        .image(b)
        .object(PIM_DIFFERENCE_RESULT, count)
        .run();
}

void PimCountDifferenceUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &a = served.buffer(0), &b = served.buffer(1);
    if (served.checking() && (a.bands() != 1 || b.bands() != 1))
        throw SeveralBands;
    CountDifferenceOverPieces(resultOf(served, 2, PIM_DIFFERENCE_RESULT), a, b);
}

void PimLocateEvent(CoreIdentifier image, CoreIdentifier events, int32_t condition, double low, double high)
{
    CallMessage("PimLocateEvent", 0x801209, PimLocateEventUnpack)
        .image(image)
        .object(PIM_EVENT_RESULT, events)
        .value(condition)
        .value(low)
        .value(high)
        .run();
}

void PimLocateEventUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0);
    const std::int32_t condition = served.integer(2);
    const double low = served.number(3), high = served.number(4);
    if (served.checking()) {
        if (source.bands() != 1)
            throw SeveralBands;
        if (!isCondition(condition))
            throw BadCondition;
        if (needsRange(condition) && low > high)
            throw BadLimits;
    }
    LocateEventOverPieces(resultOf(served, 1, PIM_EVENT_RESULT), source, condition, low, high);
}
