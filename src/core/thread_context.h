// What the core keeps for each thread: how deep it is in served calls, its settings, and its pending error.
#pragma once

#include "core/system.h"

#include <array>
#include <new>
#include <utility>
#include <vector>

namespace pelx {

constexpr std::uint32_t DefaultMarker = 0x10000000; // "the default" in arguments and settings

// What can go wrong: a number and a sub-number for programs, a sentence for people. Thrown, it ends the call.
struct Failure {
    std::int32_t number;
    std::int32_t subNumber;
    const char *sentence; // begins after "operation: ", without a full stop
};

constexpr Failure NoTemporaryMemory{8, 3, "there isn't enough memory for the work buffers"};

// What belongs to the running call.
struct CallState {
    std::int32_t NestingLevel = 0;    // above 0 while the thread runs inside a served call
    std::int32_t DirectCallDepth = 0; // raised with it around every direct call

    const char *operation = ""; // the outermost call, for error texts
    Failure pending{};          // number 0: none
    const char *failedOperation = "";
};

struct ThreadContext : CallState {
    bool DirectCallsAllowed = true; // inside a served call the arguments of others go unchecked to their workers
    bool callsDirectly() const { return NestingLevel > 0 && DirectCallsAllowed; }

    bool checking = true; // server halves check their arguments

    std::int32_t LastSimdPath = 0; // the `Tier` that was noted last (core/processor_tier.h)

    // Objects that the running call uses: they stay alive until it ends, even if another thread frees them.
    std::vector<Identifier> inUse;
    bool threadEnds = false; // then each call gives that memory back itself

    // Records a failure unless one is pending: the first one is what the caller must know.
    void report(const Failure &failure);
    void clearError() { pending = {}; }
    bool failed() const { return pending.number != 0; }
    std::array<char, 248> errorText() const; // "PimArith: what is wrong (44, 2)"
};

ThreadContext &currentThread();

// The road into the core and out of it: every function that an application calls, and every call that the core
// serves, lives inside one. The outermost starts with the error cleared.
class CallScope {
public:
    CallScope(ThreadContext &context, const char *operation);
    ~CallScope();
    CallScope(const CallScope &) = delete;
    CallScope &operator=(const CallScope &) = delete;

private:
    ThreadContext &context_;
    std::size_t inUse_;
};

// Runs work and turns a thrown failure, or a failed allocation, into an error. No exception leaves the libraries.
template <class Work>
void reportingFailures(ThreadContext &context, const Failure &outOfMemory, Work &&work)
{
    try {
        work();
    } catch (const Failure &failure) {
        context.report(failure);
    } catch (const std::bad_alloc &) {
        context.report(outOfMemory);
    }
}

// Calls a function of the application. Operations that it uses see a thread outside of any call: their arguments are
// checked, and their errors leave the one of the running call alone.
template <class Function>
void callApplication(ThreadContext &context, Function &&function)
{
    struct PutAside {
        ThreadContext &context;
        CallState running = std::exchange(static_cast<CallState &>(context), {});
        ~PutAside() { static_cast<CallState &>(context) = running; }
    } const call{context};
    function();
}

void printErrors(bool on);

} // namespace pelx
