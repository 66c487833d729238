// The registry of objects.
#include "core/registry.h"

#include "core/graphics_context.h"
#include "core/lasting.h"
#include "pelx/pelx.h"

#include <mutex>
#include <shared_mutex>

namespace pelx {

namespace {

std::shared_mutex mutex;                                              // held for a few instructions only
constinit Lasting<std::shared_ptr<Object>[LastIdentifier + 1]> table; // untouched pages of it cost no memory
constexpr auto &objects = table.value;
Identifier lastGiven = LastIdentifier;

bool inRange(Identifier identifier) { return identifier >= FirstIdentifier && identifier <= LastIdentifier; }

} // namespace

Identifier registerObject(std::shared_ptr<Object> object, const Failure &whenFull)
{
    const std::unique_lock lock(mutex);
    for (Identifier tried = FirstIdentifier; tried <= LastIdentifier; ++tried) {
        lastGiven = lastGiven < LastIdentifier ? lastGiven + 1 : FirstIdentifier;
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
    const std::unique_lock lock(mutex);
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
    const std::shared_lock lock(mutex);
    const std::shared_ptr<Object> &object = objects[identifier];
    if (object)
        context.inUse.push_back(object);
    return object.get();
}

} // namespace pelx
