// The systems of this process.
#include "core/system.h"

#include "core/lasting.h"
#include "core/lock_across_fork.h"

#include <deque>
#include <mutex>

namespace pelx {

namespace {
Lasting<SystemObject> host;
Lasting<std::deque<SystemObject>> others; // a deque: its elements never move
std::mutex mutex;                         // for them
const LockAcrossFork<mutex> acrossFork;
} // namespace

SystemObject &hostSystem() { return host.value; }

SystemObject *systemFromId(Identifier identifier)
{
    if (identifier == HostSystemIdentifier)
        return &hostSystem();
    const std::lock_guard lock(mutex);
    for (SystemObject &system : others.value)
        if (system.identifier == identifier)
            return &system;
    return nullptr;
}

SystemObject &addSystem(std::int32_t type, std::function<void(const CallObject &)> receive)
{
    const std::lock_guard lock(mutex);
    const auto identifier = static_cast<Identifier>(HostSystemIdentifier + 0x10000 * (others.value.size() + 1));
    return others.value.emplace_back(SystemObject{type, false, identifier, {}, std::move(receive)});
}

} // namespace pelx
