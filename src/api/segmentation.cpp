// PimDistance.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/segmentation_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadMetric{41, 3, "there is no such metric"};

void DistanceWorker(Identifier source, Identifier destination, std::int32_t metric, ThreadContext &context)
{
    if (metric != PIM_CHAMFER && metric != PIM_CITY_BLOCK && metric != PIM_CHESSBOARD)
        return context.report(BadMetric);
    BufferObject *const from = CoreBufferFromId(context, source), *const to = CoreBufferFromId(context, destination);
    if (from != nullptr && to != nullptr)
        DistanceOverPieces(*to, *from, metric, 7);
}

} // namespace

void PimDistance(CoreIdentifier source, CoreIdentifier destination, int32_t metric)
{
    if (metric == PIM_DEFAULT)
        metric = PIM_CHAMFER;
    if (runDirectly([=](ThreadContext &context) { DistanceWorker(source, destination, metric, context); }))
        return;
    CallMessage("PimDistance", 0x80100E, PimDistanceUnpack).image(source).image(destination).value(metric).run();
}

void PimDistanceUnpack(CallObject *call)
{
    const ServedCall served(call);
    DistanceWorker(served.identifier(0), served.identifier(1), served.integer(2), served.context());
}
