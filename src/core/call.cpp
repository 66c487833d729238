// Delivery of call messages.
#include "core/call.h"

#include "core/registry.h"

namespace pelx {

namespace {

// Fills in the object of each identifier before the server half starts. The first one that fails
// throws, so later arguments aren't examined.
void findObjects(CallObject &call)
{
    for (std::int32_t index = 0; index < call.count; ++index) {
        Argument &argument = call.arguments[static_cast<std::size_t>(index)];
        if (argument.tag == Argument::Tag::Identifier)
            argument.object =
                &findArgument(*call.context, static_cast<Identifier>(argument.integer), argument.kinds, index);
    }
}

} // namespace

// The index counts from 0, the number in the failure from 1.
Object &findArgument(ThreadContext &context, Identifier identifier, std::uint64_t kinds, std::int32_t index)
{
    Object *const object = findObject(context, identifier);
    if (object == nullptr)
        throw Failure{3, index + 1, "an identifier names nothing; the second number tells in which argument"};
    // Kinds are bits of a mask, so an argument can take several; a mask of 0 refuses every object.
    if ((object->kind & kinds) == 0)
        throw Failure{4, index + 1,
                      "an identifier names an object of the wrong kind; the second number tells in which argument"};
    return *object;
}

void deliver(CallObject &call)
{
    ThreadContext &context = *call.context;
    // This must be read before Nesting raises DirectCallDepth below, so that it describes the
    // caller's state and not this call's own.
    call.direct = context.callsDirectly();
    const CallScope scope(context, call.operation);
    reportingFailures(context, NoTemporaryMemory, [&] {
        if (!call.direct)
            findObjects(call);
        // The destructor takes both counters back even when the server half throws. As direct is 0
        // or 1, only direct calls change DirectCallDepth.
        struct Nesting {
            ThreadContext &context;
            std::int32_t direct;
            Nesting(ThreadContext &context, std::int32_t direct) : context(context), direct(direct)
            {
                ++context.NestingLevel;
                context.DirectCallDepth += direct;
            }
            ~Nesting()
            {
                --context.NestingLevel;
                context.DirectCallDepth -= direct;
            }
        } const nesting(context, call.direct);
        call.server(&call);
    });
}

} // namespace pelx
