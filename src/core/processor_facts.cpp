// Facts about the processor.
#include "core/processor_facts.h"

#include "core/lasting.h"
#include "core/test_controls.h"

#include <algorithm>
#include <cpuid.h>
#include <unistd.h>

namespace pelx {

namespace {

ProcessorFacts askProcessor()
{
    ProcessorFacts facts;
    unsigned highest = 0, words[3] = {}, signature = 0, b = 0, c = 0, d = 0;
    if (__get_cpuid(0, &highest, &words[0], &words[2], &words[1]) != 0)
        facts.vendor.assign(reinterpret_cast<const char *>(words), sizeof words);
    if (__get_cpuid(1, &signature, &b, &c, &d) != 0) {
        // Families from 15 up, and the models of families 6 and 15, continue in extension fields.
        const unsigned family = signature >> 8 & 15, model = signature >> 4 & 15;
        facts.family = static_cast<std::int32_t>(family == 15 ? family + (signature >> 20 & 255) : family);
        facts.model =
            static_cast<std::int32_t>(family == 6 || family == 15 ? (signature >> 16 & 15) << 4 | model : model);
    }
    const long bytes = std::max(sysconf(_SC_LEVEL3_CACHE_SIZE), sysconf(_SC_LEVEL2_CACHE_SIZE));
    facts.cacheSizeKb = bytes >= 1024 ? static_cast<std::uint32_t>(bytes / 1024) : 1024;
    return facts;
}

// Asked when the library is loaded: a process forked while a thread asks would wait for the answer for ever.
const Lasting<ProcessorFacts> facts(askProcessor());

} // namespace

const ProcessorFacts &processorFacts()
{
    if (const ProcessorFacts *const pretended = test::pretendedProcessor())
        return *pretended;
    return facts.value;
}

} // namespace pelx
