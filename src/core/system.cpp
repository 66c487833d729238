// The systems of this process.
#include "core/system.h"

#include <deque>
#include <mutex>

namespace pelx {

namespace {
std::mutex mutex;
std::deque<SystemObject> others; // a deque: its elements never move
} // namespace

SystemObject &hostSystem()
{
    static SystemObject host;
    return host;
}

SystemObject *systemFromId(Identifier identifier)
{
    if (identifier == HostSystemIdentifier)
        return &hostSystem();
    const std::lock_guard lock(mutex);
    for (SystemObject &system : others)
        if (system.identifier == identifier)
            return &system;
    return nullptr;
}

SystemObject &addSystem(std::int32_t type, std::function<void(const CallObject &)> receive)
{
    const std::lock_guard lock(mutex);
    const auto identifier = static_cast<Identifier>(HostSystemIdentifier + 0x10000 * (others.size() + 1));
    return others.emplace_back(SystemObject{type, false, identifier, {}, std::move(receive)});
}

} // namespace pelx
