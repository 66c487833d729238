// The operations that measure an image and write numbers into a result.
#include "api/call_protocol.h"
#include "api/result_object.h"
#include "core/extremes.h"
#include "layers/measurement_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure SeveralBands{44, 4, "an image with several bands can't be measured; take one band of it"};
constexpr Failure BadExtreme{6, 1, "there is no such extreme to look for"};
constexpr Failure ShortResult{6, 8, "the result has too few entries"};

// --- Histogram ---

void HistogramWorker(Identifier image, Identifier histogram, ThreadContext &context)
{
    BufferObject *const source = CoreBufferFromId(context, image);
    BufferObject *const result = resultFromId(context, histogram, PIM_HISTOGRAM_RESULT);
    if (source != nullptr && result != nullptr)
        HistogramOverPieces(*result, *source);
}

// --- Statistics ---

constexpr Failure BadSelector{6, 1, "there is nothing to measure, or a statistic that doesn't exist"};
constexpr Failure BadCondition{6, 1, "there is no such condition for pixels"};
constexpr Failure BadBitLimit{6, 1, "a 1-bit image can only be compared with 0 and 1"};
constexpr Failure BadLimits{6, 1, "the low limit is above the high one"};
constexpr Failure OtherMaskSize{86, 1, "the mask is not as large as the image"};

// With PIM_UNDER_MASK, `low` names the mask.
void StatWorker(Identifier image, Identifier statistics, std::uint32_t selector, std::int32_t condition, double low,
                double high, ThreadContext &context)
{
    const bool masked = condition == PIM_UNDER_MASK;
    BufferObject *const source = CoreBufferFromId(context, image);
    BufferObject *const mask = masked ? CoreBufferFromId(context, identifierFrom(low)) : nullptr;
    BufferObject *const result = resultFromId(context, statistics, PIM_STAT_RESULT);
    if (source != nullptr && result != nullptr && masked == (mask != nullptr))
        StatOverPieces(*result, *source, mask, static_cast<std::int32_t>(selector), condition, low, high);
}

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
    if (condition < PIM_IN_RANGE || condition > PIM_LESS_OR_EQUAL)
        return &BadCondition;
    const double low = served.number(4), high = served.number(5);
    const bool range = condition == PIM_IN_RANGE || condition == PIM_OUT_OF_RANGE;
    const auto isBit = [](double limit) { return limit == 0 || limit == 1; };
    if (isBinary(source.type()) && !(isBit(low) && (isBit(high) || !range)))
        return &BadBitLimit;
    return range && low > high ? &BadLimits : nullptr;
}

// --- Projections ---

constexpr Failure BadAngle{6, 1, "an image is projected at an angle of 0 or of 90 degrees"};

void ProjectWorker(Identifier image, Identifier projection, double angle, ThreadContext &context)
{
    BufferObject *const source = CoreBufferFromId(context, image);
    BufferObject *const result = resultFromId(context, projection, PIM_PROJECTION_RESULT);
    if (source != nullptr && result != nullptr)
        ProjectOverPieces(*result, *source, static_cast<std::int32_t>(TruncateToInt(angle)));
}

// --- Differences ---

void CountDifferenceWorker(Identifier a, Identifier b, Identifier count, ThreadContext &context)
{
    BufferObject *const first = CoreBufferFromId(context, a), *const second = CoreBufferFromId(context, b);
    BufferObject *const result = resultFromId(context, count, PIM_DIFFERENCE_RESULT);
    if (first != nullptr && second != nullptr && result != nullptr)
        CountDifferenceOverPieces(*result, *first, *second);
}

// --- Events ---

void LocateEventWorker(Identifier image, Identifier events, std::int32_t condition, double low, double high,
                       ThreadContext &context)
{
    BufferObject *const source = CoreBufferFromId(context, image);
    BufferObject *const result = resultFromId(context, events, PIM_EVENT_RESULT);
    if (source != nullptr && result != nullptr)
        LocateEventOverPieces(*result, *source, condition, low, high);
}

// --- Extreme values ---

void FindExtremeWorker(Identifier image, Identifier extremes, std::int32_t which, ThreadContext &context)
{
    BufferObject *const source = CoreBufferFromId(context, image);
    BufferObject *const result = resultFromId(context, extremes, PIM_EXTREME_RESULT);
    if (source != nullptr && result != nullptr)
        findExtremes(*result, *source, static_cast<Extreme>(which));
}

} // namespace

void PimHistogram(CoreIdentifier image, CoreIdentifier histogram)
{
    if (runDirectly([&](ThreadContext &context) { HistogramWorker(image, histogram, context); }))
        return;
    CallMessage("PimHistogram", 0x801206, PimHistogramUnpack)
        .image(image)
        .object(PIM_HISTOGRAM_RESULT, histogram)
        .run();
}

void PimHistogramUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking() && served.buffer(0).bands() != 1)
        return served.refuse(SeveralBands);
    HistogramWorker(served.identifier(0), served.identifier(1), served.context());
}

void PimFindExtreme(CoreIdentifier image, CoreIdentifier extremes, int32_t which)
{
    if (runDirectly([&](ThreadContext &context) { FindExtremeWorker(image, extremes, which, context); }))
        return;
    CallMessage("PimFindExtreme", 0x801208, PimFindExtremeUnpack)
        .image(image)
        .object(PIM_EXTREME_RESULT, extremes)
        .value(which)
        .run();
}

void PimFindExtremeUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::int32_t which = served.integer(2);
    if (served.checking()) {
        const bool both = which == PIM_FIND_BOTH || which == PIM_FIND_BOTH_ABS;
        if (served.buffer(0).bands() != 1)
            return served.refuse(SeveralBands);
        if (!both && (which < PIM_FIND_MAXIMUM || which > PIM_FIND_MAXIMUM_ABS))
            return served.refuse(BadExtreme);
        if (both && served.buffer(1).sizeX() < 2)
            return served.refuse(ShortResult);
    }
    FindExtremeWorker(served.identifier(0), served.identifier(1), which, served.context());
}

void PimStat(CoreIdentifier image, CoreIdentifier statistics, uint32_t what, int32_t condition, double low, double high)
{
    if (condition == static_cast<std::int32_t>(PIM_DEFAULT))
        condition = PIM_ALL_PIXELS;
    const auto run = [=](ThreadContext &context) {
        StatWorker(image, statistics, what, condition, low, high, context);
    };
    if (runDirectly(run))
        return;
    CallMessage message("PimStat", 0x80120C, PimStatUnpack);
    message.image(image).object(PIM_STAT_RESULT, statistics).value(what).value(condition);
    condition == PIM_UNDER_MASK ? message.image(identifierFrom(low)) : message.value(low);
    message.value(high).run();
}

void PimStatUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking())
        if (const Failure *const failure = brokenStatRule(served))
            return served.refuse(*failure);
    StatWorker(served.identifier(0), served.identifier(1), served.word(2), served.integer(3), served.number(4),
               served.number(5), served.context());
}

void PimProject(CoreIdentifier image, CoreIdentifier projection, double angle)
{
    if (runDirectly([=](ThreadContext &context) { ProjectWorker(image, projection, angle, context); }))
        return;
    CallMessage("PimProject", 0x801207, PimProjectUnpack)
        .image(image)
        .object(PIM_PROJECTION_RESULT, projection)
        .value(angle)
        .run();
}

void PimProjectUnpack(CallObject *call)
{
    const ServedCall served(call);
    const double angle = served.number(2);
    if (served.checking()) {
        const BufferObject &source = served.buffer(0);
        if (source.bands() != 1)
            return served.refuse(SeveralBands);
        if (angle != PIM_COLUMNS && angle != PIM_ROWS)
            return served.refuse(BadAngle);
        if (served.buffer(1).sizeX() < (angle == PIM_COLUMNS ? source.sizeX() : source.sizeY()))
            return served.refuse(ShortResult);
    }
    ProjectWorker(served.identifier(0), served.identifier(1), angle, served.context());
}

void PimCountDifference(CoreIdentifier a, CoreIdentifier b, CoreIdentifier count)
{
    if (runDirectly([=](ThreadContext &context) { CountDifferenceWorker(a, b, count, context); }))
        return;
    CallMessage("PimCountDifference", 0x80120A, PimCountDifferenceUnpack)
        .image(a)
        .image(b)
        .object(PIM_DIFFERENCE_RESULT, count)
        .run();
}

void PimCountDifferenceUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking() && (served.buffer(0).bands() != 1 || served.buffer(1).bands() != 1))
        return served.refuse(SeveralBands);
    CountDifferenceWorker(served.identifier(0), served.identifier(1), served.identifier(2), served.context());
}

void PimLocateEvent(CoreIdentifier image, CoreIdentifier events, int32_t condition, double low, double high)
{
    if (runDirectly([=](ThreadContext &context) { LocateEventWorker(image, events, condition, low, high, context); }))
        return;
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
    const std::int32_t condition = served.integer(2);
    const double low = served.number(3), high = served.number(4);
    if (served.checking()) {
        if (served.buffer(0).bands() != 1)
            return served.refuse(SeveralBands);
        if (condition < PIM_IN_RANGE || condition > PIM_LESS_OR_EQUAL)
            return served.refuse(BadCondition);
        if ((condition == PIM_IN_RANGE || condition == PIM_OUT_OF_RANGE) && low > high)
            return served.refuse(BadLimits);
    }
    LocateEventWorker(served.identifier(0), served.identifier(1), condition, low, high, served.context());
}
