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
