// PimLutMap: operations that treat every pixel by itself. The core performs them; here they are called and checked.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "core/look_up.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

void LutMapWorker(Identifier source, Identifier destination, Identifier table, ThreadContext &context)
{
    BufferObject *const to = CoreBufferFromId(context, destination);
    BufferObject *const from = CoreBufferFromId(context, source);
    BufferObject *const entries = CoreBufferFromId(context, table);
    if (to != nullptr && from != nullptr && entries != nullptr)
        mapThroughTable(*to, *from, *entries);
}

} // namespace

void PimLutMap(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier table)
{
    if (runDirectly([=](ThreadContext &context) { LutMapWorker(source, destination, table, context); }))
        return;
    CallMessage("PimLutMap", 0x800C01, PimLutMapUnpack)
        .image(source)
        .image(destination)
        .object(LookUpTableKind, table)
        .run();
}

void PimLutMapUnpack(CallObject *call)
{
    const ServedCall served(call);
    LutMapWorker(served.identifier(0), served.identifier(1), served.identifier(2), served.context());
}
