// PimLabel: measurements that are images themselves.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/label_across_pieces.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadLabelControl{6, 1, "the control word must name one connectivity and at most one choice of pixels"};

void LabelWorker(Identifier source, Identifier destination, std::int32_t control, ThreadContext &context)
{
    BufferObject *const from = CoreBufferFromId(context, source);
    BufferObject *const to = CoreBufferFromId(context, destination);
    if (from != nullptr && to != nullptr)
        LabelOverPieces(*to, *from, control);
}

} // namespace

void PimLabel(CoreIdentifier source, CoreIdentifier destination, uint32_t control)
{
    if (control == PIM_DEFAULT)
        control = PIM_EIGHT_NEIGHBOURS | PIM_LABEL_NONZERO;
    else if ((control & PIM_LABEL_MARKED) == 0)
        control |= PIM_LABEL_NONZERO;
    const auto word = static_cast<std::int32_t>(control);
    if (runDirectly([=](ThreadContext &context) { LabelWorker(source, destination, word, context); }))
        return;
    CallMessage("PimLabel", 0x801005, PimLabelUnpack).image(source).image(destination).value(word).run();
}

void PimLabelUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::int32_t control = served.integer(2);
    constexpr std::uint32_t allowed[] = {
        PIM_FOUR_NEIGHBOURS | PIM_LABEL_NONZERO, PIM_EIGHT_NEIGHBOURS | PIM_LABEL_NONZERO,
        PIM_FOUR_NEIGHBOURS | PIM_LABEL_MARKED, PIM_EIGHT_NEIGHBOURS | PIM_LABEL_MARKED};
    if (served.checking() && std::ranges::count(allowed, static_cast<std::uint32_t>(control)) == 0)
        return served.refuse(BadLabelControl);
    LabelWorker(served.identifier(0), served.identifier(1), control, served.context());
}
