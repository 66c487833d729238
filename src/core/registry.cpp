// The registry of objects.
#include "core/registry.h"

#include "core/graphics_context.h"
#include "core/lasting.h"
#include "pelx/pelx.h"

#include <atomic>

namespace pelx {

namespace {

// Where an object is found. No thread waits for another one here, and one that a fork() loses leaves a place taken at
// worst.
struct Place {
    std::atomic<Object *> object;    // null while the place is free
    std::atomic<std::uint32_t> uses; // one by each running call that found the object, and Named
};
constexpr std::uint32_t Named = 0x80000000; // while the identifier names it

// After the last use.
void clear(Place &place)
{
    const std::unique_ptr<Object> object(place.object);
    place.object.store(nullptr, std::memory_order_release);
}

constexpr std::uint32_t PlaceCount = LastIdentifier + 1 - FirstIdentifier;
constinit Place places[PlaceCount]; // untouched pages of it cost no memory
constinit std::atomic<std::uint64_t> turn;

bool inRange(Identifier identifier) { return identifier >= FirstIdentifier && identifier <= LastIdentifier; }
Place &placeOf(Identifier identifier) { return places[identifier - FirstIdentifier]; }

} // namespace

Identifier registerObject(std::unique_ptr<Object> object, const Failure &whenFull)
{
    // All places have their turn, since 11 has no factor in common with their number; and new objects of several
    // threads don't share a cache line. Threads that search share the turns, too, so that one of them may miss the only
    // free place: hence several rounds.
    constexpr std::uint32_t step = 11, rounds = 8;
    for (std::uint32_t tried = 0; tried < rounds * PlaceCount; ++tried) {
        const auto identifier = static_cast<Identifier>(FirstIdentifier + turn.fetch_add(step) % PlaceCount);
        Place &place = placeOf(identifier);
        if (Object *none = nullptr; !place.object.compare_exchange_strong(none, object.get()))
            continue;
        object.release()->identifier = identifier;
        place.uses.store(Named, std::memory_order_release);
        return identifier;
    }
    throw whenFull;
}

bool unregisterObject(Identifier identifier)
{
    if (!inRange(identifier))
        return false;
    const std::uint32_t uses = placeOf(identifier).uses.fetch_and(~Named);
    if (uses == Named)
        clear(placeOf(identifier));
    return uses >= Named;
}

Object *findObject(ThreadContext &context, Identifier identifier)
{
    if (identifier == CORE_DEFAULT_GRAPHICS) {
        thread_local Lasting<GraphicsContext> graphics;
        return &graphics.value;
    }
    if (!inRange(identifier))
        return nullptr;
    context.inUse.push_back(identifier); // first, since there may be no memory for it
    Place &place = placeOf(identifier);
    for (std::uint32_t uses = place.uses; (uses & Named) != 0;)
        if (place.uses.compare_exchange_weak(uses, uses + 1))
            return place.object;
    context.inUse.pop_back();
    return nullptr;
}

void giveBackObject(Identifier identifier)
{
    if (--placeOf(identifier).uses == 0)
        clear(placeOf(identifier));
}

} // namespace pelx
