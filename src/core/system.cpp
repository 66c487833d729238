// The systems of this process.
#include "core/system.h"

#include "core/lasting.h"

#include <atomic>

namespace pelx {

namespace {
Lasting<SystemObject> host;
constinit std::atomic<SystemObject *> newest{&host.value}; // each leads to the one before, and none is ever removed
} // namespace

SystemObject &hostSystem() { return host.value; }

SystemObject *systemFromId(Identifier identifier)
{
    SystemObject *system = newest;
    while (system != nullptr && system->identifier != identifier)
        system = system->previous;
    return system;
}

SystemObject &addSystem(std::int32_t type, std::function<void(const CallObject &)> receive)
{
    auto *const added = new SystemObject{type, false, 0, {}, std::move(receive), newest};
    do
        added->identifier = added->previous->identifier + 0x10000;
    while (!newest.compare_exchange_weak(added->previous, added));
    return *added;
}

} // namespace pelx
