// The processor tiers that an operation may find.
#pragma once

#include "core/system.h"

namespace test {

struct Tiers {
    const char *name; // for failure messages
    pelx::Capabilities offered;
};
constexpr Tiers Extended{"extended", {}}, Mmx{"MMX", {true, false, false, false}},
    Portable{"portable", {false, false, false, false}};

// Lets this computer offer only those as long as it lives.
struct Offering {
    explicit Offering(const Tiers &tiers) { pelx::hostSystem().capabilities = tiers.offered; }
    ~Offering() { pelx::hostSystem().capabilities = {}; }
};

} // namespace test
