// Delivery of call messages.
#include "core/call.h"

#include "core/registry.h"

namespace pelx {

namespace {

// Finds the objects that the message names.
bool identifiersFit(CallObject &call)
{
    for (std::int32_t index = 0; index < call.count; ++index) {
        Argument &argument = call.arguments[static_cast<std::size_t>(index)];
        if (argument.tag != Argument::Tag::Identifier)
            continue;
        Object *const object = findObject(*call.context, static_cast<Identifier>(argument.integer));
        if (object == nullptr) {
            call.context->report({3, index + 1, "an identifier among the arguments names nothing"});
            return false;
        }
        if ((object->kind & argument.kinds) == 0) {
            call.context->report({4, index + 1, "an identifier among the arguments names an object of the wrong kind"});
            return false;
        }
        argument.object = object;
    }
    return true;
}

} // namespace

void deliver(CallObject &call)
{
    ThreadContext &context = *call.context;
    const CallScope scope(context, call.operation, call.functionCode);
    reportingFailures(context, NoTemporaryMemory, [&] {
        if (!identifiersFit(call))
            return;
        struct Nesting {
            std::int32_t &level;
            explicit Nesting(std::int32_t &level) : level(level) { ++level; }
            ~Nesting() { --level; }
        } const nesting(context.NestingLevel);
        call.server(&call);
    });
}

} // namespace pelx
