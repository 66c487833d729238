// Facts about the processor.
#pragma once

#include <cstdint>
#include <string>

namespace pelx {

struct ProcessorFacts {
    std::string vendor; // "GenuineIntel", "AuthenticAMD", ...
    std::int32_t family = 0;
    std::int32_t model = 0;
    std::uint32_t cacheSizeKb = 0; // of the last-level cache; never 0
};

const ProcessorFacts &processorFacts();

} // namespace pelx
