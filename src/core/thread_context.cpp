// Per-thread state and error reporting.
#include "core/thread_context.h"

#include "core/lasting.h"
#include "core/registry.h"

#include <atomic>
#include <cstdio>

namespace pelx {

namespace {
// Gives each thread one context, which keeps the first failure of a call until the next outermost
// call clears it. Scopes nest: each notes how long inUse was at its start and, at its end, gives
// back only the objects added since.
std::atomic<bool> printing{false};
}

ThreadContext &currentThread()
{
    thread_local Lasting<ThreadContext> lasting;
    // Threads come and go: their memory must go with them. Objects of the thread that end later may still make calls.
    struct End {
        ThreadContext &context;
        ~End()
        {
            context.threadEnds = true;
            context.inUse.shrink_to_fit();
        }
    };
    thread_local const End end{lasting.value};
    return lasting.value;
}

void printErrors(bool on) { printing = on; }

void ThreadContext::report(const Failure &failure)
{
    if (failed())
        return;
    pending = failure;
    failedOperation = operation;
    if (printing)
        std::fprintf(stderr, "%s\n", errorText().data());
}

std::array<char, 248> ThreadContext::errorText() const
{
    std::array<char, 248> text{};
    if (failed())
        std::snprintf(text.data(), text.size(), "%s: %s (%d, %d)", failedOperation, pending.sentence, pending.number,
                      pending.subNumber);
    return text;
}

CallScope::CallScope(ThreadContext &context, const char *operation) : context_(context), inUse_(context.inUse.size())
{
    // A nested call keeps the outer one's name and pending error, so a failure deep inside is
    // reported under the outermost operation.
    if (context.NestingLevel > 0)
        return;
    context.clearError();
    context.operation = operation;
}

CallScope::~CallScope()
{
    while (context_.inUse.size() > inUse_) {
        const Identifier last = context_.inUse.back();
        context_.inUse.pop_back();
        giveBackObject(last);
    }
    // End has run by now and won't run again, so whatever this late call made the vector allocate
    // must be released here.
    if (context_.threadEnds)
        context_.inUse.shrink_to_fit();
}

} // namespace pelx
