// The registry of objects.
#include "core/registry.h"

#include "core/graphics_context.h"
#include "core/lasting.h"
#include "core/lock_across_fork.h"
#include "pelx/pelx.h"

#include <array>
#include <mutex>

namespace pelx {

namespace {

constinit Lasting<std::shared_ptr<Object>[LastIdentifier + 1]> table; // untouched pages of it cost no memory
constexpr auto &objects = table.value;
Identifier lastGiven = LastIdentifier;

// Held for a few instructions only. Every identifier belongs to one of 32 locks, so that threads seldom meet. (Not
// more: ThreadSanitizer lets a thread hold 64, and a fork holds them all.)
struct Locks {
    struct alignas(64) Lock : std::mutex {}; // on a cache line of its own

    Lock giving; // for lastGiven; taken before that of an identifier
    std::array<Lock, 32> each;

    std::mutex &of(Identifier identifier) { return each[identifier % each.size()]; }

    void lock()
    {
        giving.lock();
        for (Lock &one : each)
            one.lock();
    }
    void unlock()
    {
        for (Lock &one : each)
            one.unlock();
        giving.unlock();
    }
};
constinit Locks locks;
const LockAcrossFork<locks> acrossFork;

bool inRange(Identifier identifier) { return identifier >= FirstIdentifier && identifier <= LastIdentifier; }

} // namespace

Identifier registerObject(std::shared_ptr<Object> object, const Failure &whenFull)
{
    const std::lock_guard giving(locks.giving);
    for (Identifier tried = FirstIdentifier; tried <= LastIdentifier; ++tried) {
        lastGiven = lastGiven < LastIdentifier ? lastGiven + 1 : FirstIdentifier;
        const std::lock_guard lock(locks.of(lastGiven));
        if (objects[lastGiven])
            continue;
        object->identifier = lastGiven;
        objects[lastGiven] = std::move(object);
        return lastGiven;
    }
    throw whenFull;
}

bool unregisterObject(Identifier identifier)
{
    if (!inRange(identifier))
        return false;
    std::shared_ptr<Object> object; // released after the lock: that may free a large image
    const std::lock_guard lock(locks.of(identifier));
    object.swap(objects[identifier]);
    return object != nullptr;
}

Object *findObject(ThreadContext &context, Identifier identifier)
{
    if (identifier == CORE_DEFAULT_GRAPHICS) {
        thread_local Lasting<GraphicsContext> graphics;
        return &graphics.value;
    }
    if (!inRange(identifier))
        return nullptr;
    const std::lock_guard lock(locks.of(identifier));
    const std::shared_ptr<Object> &object = objects[identifier];
    if (object)
        context.inUse.push_back(object);
    return object.get();
}

} // namespace pelx
