// PimAlloc, PimControl, PimInquire and PimFree: the life of processing contexts. The last two serve results, too.
#include "api/processing_context.h"
#include "api/result_object.h"

#include <cstring>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Makes, sets, queries and frees the objects behind context identifiers. A client half packs its
// arguments into a message, and its server half finds the object and does the work, handing any
// answer back through the address of a local variable of the client half. Settings are looked up
// with ProcessingContext::find, whether to store a value or to tell one. Inquiring and freeing
// also take results: they look for a context first and turn to resultOf when there is none.
constexpr std::uint64_t AnyContextKind = PIM_DEINTERLACE_CONTEXT | PIM_THRESHOLD_CONTEXT,
                        AnyKind = AnyContextKind | AnyResultKind;

constexpr Failure BadContext{6, 1, "there is no such kind of context, or the control word isn't PIM_DEFAULT"};
constexpr Failure BadInquiry{6, 1, "a result has nothing to tell under that number"};
constexpr Failure NoContextMemory{8, 8, "there isn't enough memory for a context"};
constexpr Failure BadSetting{6, 4, "the context has no such setting"};
constexpr Failure BadValue{6, 5, "the setting doesn't take that value, or another setting has to come first"};
constexpr Failure NoContext{6, 4, "an identifier names no context"};

// Kind and control word are tested in every call, whatever the check mode. A refusal is thrown
// before there is an object, so nothing has been registered by then.
std::unique_ptr<ProcessingContext> makeContext(std::uint32_t kind, std::uint32_t control)
{
    if (kind == PIM_DEINTERLACE_CONTEXT && control == PIM_DEFAULT)
        return std::make_unique<DeinterlaceContext>();
    if (kind == PIM_THRESHOLD_CONTEXT && control == PIM_DEFAULT)
        return std::make_unique<ThresholdSettings>();
    throw BadContext;
}

std::int64_t inquireContext(const ProcessingContext &settings, std::uint32_t what)
{
    // PIM_DEFAULT added to the number of a setting asks for its standard value instead of the
    // stored one. It has to be taken out for the lookup, which knows only the plain number.
    const ProcessingContext::Setting *const setting = settings.find(what & ~PIM_DEFAULT);
    if (setting == nullptr)
        throw BadSetting;
    return (what & PIM_DEFAULT) != 0 ? setting->standard : settings.stored(*setting);
}

std::int64_t inquireResult(const ResultObject &result, std::uint32_t what)
{
    switch (what) {
    // For events the answer is worked out from the width by eventCapacity; for the other kinds the
    // width itself is the number of entries.
    case PIM_RESULT_ENTRIES: return result.kind == PIM_EVENT_RESULT ? eventCapacity(result.sizeX()) : result.sizeX();
    case PIM_RESULT_KIND: return static_cast<std::int64_t>(result.kind);
    case PIM_RESULT_SYSTEM: return result.system().identifier;
    case PIM_RESULT_SYSTEM_TYPE: return result.system().type;
    case PIM_RESULT_TYPE: return typeWordOf(result.type());
    case PIM_RESULT_ADDRESS: return reinterpret_cast<std::intptr_t>(result.band(0).address);
    default: throw BadInquiry;
    }
}

// Bits that say how the answer is written, not what is asked for. The last one says the same as PIM_AS_INT32.
constexpr std::uint32_t Integer32Forms = PIM_AS_INT32 | 0x400000, AnswerForms = PIM_AS_DOUBLE | Integer32Forms;

} // namespace

CoreIdentifier PimAlloc(CoreIdentifier system, uint32_t kind, uint32_t control, CoreIdentifier *contextId)
{
    // This is what the caller gets if the server half stores no identifier.
    Identifier identifier = 0;
    CallMessage("PimAlloc", 0x9120D, PimAllocUnpack).value(system).value(kind).value(control).memory(&identifier).run();
    if (contextId != nullptr)
        *contextId = identifier;
    return identifier;
}

void PimAllocUnpack(CallObject *call)
{
    const ServedCall served(call);
    reportingFailures(served.context(), NoContextMemory, [&] {
        *served.memory<Identifier>(3) = registerObject(makeContext(served.word(1), served.word(2)), NoContextMemory);
    });
}

void PimControl(CoreIdentifier context, uint32_t setting, double value)
{
    CallMessage("PimControl", 0x120E, PimControlUnpack)
        .object(AnyContextKind, context)
        .value(setting)
        .value(value)
        .run();
}

void PimControlUnpack(CallObject *call)
{
    const ServedCall served(call);
    auto &settings = served.object<ProcessingContext>(0, NoContext);
    const ProcessingContext::Setting *const setting = settings.find(served.word(1));
    // An unknown setting is refused in every call, since the pointer is followed below. Whether
    // the setting takes the value is asked only in check mode.
    if (setting == nullptr)
        throw BadSetting;
    if (served.checking() && !settings.accepts(*setting, served.number(2)))
        throw BadValue;
    settings.set(*setting, served.number(2));
}

int64_t PimInquire(CoreIdentifier object, uint32_t what, void *answer)
{
    std::int64_t value = 0;
    CallMessage("PimInquire", 0x1281203, PimInquireUnpack).object(AnyKind, object).value(what).memory(&value).run();
    // The answer has no type, so its bytes are copied: 8 for an address or a double, 4 for a
    // 32-bit integer. The caller must provide that much room.
    const auto store = [answer](auto number) { std::memcpy(answer, &number, sizeof number); };
    if (answer == nullptr)
        return value;
    // An address comes first because it needs all its 64 bits. PIM_AS_DOUBLE counts only when no
    // 32-bit form is set beside it; with both, 4 bytes are written.
    if (what == PIM_RESULT_ADDRESS)
        store(value);
    else if ((what & AnswerForms) == PIM_AS_DOUBLE)
        store(static_cast<double>(value));
    else
        store(static_cast<std::int32_t>(value));
    // The returned value is the full 64-bit one, even where the stored answer was cut to 32 bits.
    return value;
}

void PimInquireUnpack(CallObject *call)
{
    const ServedCall served(call);
    // The form bits concern only the client half. Left in, they would keep the number from
    // matching any setting or case.
    const std::uint32_t what = served.word(1) & ~AnswerForms;
    const auto *const settings = served.find<const ProcessingContext>(0);
    *served.memory<std::int64_t>(2) =
        settings != nullptr ? inquireContext(*settings, what) : inquireResult(resultOf(served, 0, AnyResultKind), what);
}

void PimFree(CoreIdentifier object)
{
    const CallScope scope(currentThread(), "PimFree"); // to free nothing is a call, too
    if (object != 0)
        CallMessage("PimFree", 0x221202, PimFreeUnpack).object(AnyKind, object).run();
}

void PimFreeUnpack(CallObject *call)
{
    const ServedCall served(call);
    // The result of resultOf is dropped, as the call is only a test. It has to come before the
    // object is unregistered.
    if (served.find<ProcessingContext>(0) == nullptr)
        resultOf(served, 0, AnyResultKind); // nothing else is freed here
    unregisterObject(served.identifier(0));
}
