// PimFree: the end of results.
#include "api/call_protocol.h"
#include "api/result_object.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

void FreeWorker(Identifier identifier, ThreadContext &context)
{
    if (resultFromId(context, identifier, AnyResultKind) != nullptr)
        unregisterObject(identifier);
}

} // namespace

void PimFree(CoreIdentifier object)
{
    if (object == 0 || runDirectly([&](ThreadContext &context) { FreeWorker(object, context); }))
        return;
    CallMessage("PimFree", 0x221202, PimFreeUnpack).object(AnyResultKind, object).run();
}

void PimFreeUnpack(CallObject *call)
{
    const ServedCall served(call);
    FreeWorker(served.identifier(0), served.context());
}
