// Processing systems: where pixels live and who works on them. The local host is one; others receive their work as
// kernel-level records.
#pragma once

#include <cstdint>
#include <functional>

struct CallObject;

namespace pelx {

using Identifier = std::uint32_t;

constexpr std::int32_t HostSystemType = 1000;
constexpr Identifier HostSystemIdentifier = 0xFF0001;

// What the processor of a system offers. The answers decide which tier an operation records and, where a faster tier
// rounds in its own way, the last bit of a result.
struct Capabilities {
    bool mmx = true;
    bool mmxExt = true;
    bool mmxExtAlt = false; // a second way to admit the extended-MMX tier, asked when mmxExt is false
    bool sse = true;
};

struct SystemObject {
    std::int32_t type = HostSystemType;
    bool publicCallFlag = false; // takes image minus constant as the public call, not as a kernel-level record
    Identifier identifier = HostSystemIdentifier;
    Capabilities capabilities;
    std::function<void(const CallObject &)> receive; // runs a record there, throws what fails; the host has none
    SystemObject *previous = nullptr;                // the one that was made before

    bool isHost() const { return type == HostSystemType; }
};

SystemObject &hostSystem();

// The system with that identifier, or null.
SystemObject *systemFromId(Identifier identifier);

// Makes a further system in this process; it stays until the process ends.
SystemObject &addSystem(std::int32_t type, std::function<void(const CallObject &)> receive);

} // namespace pelx
