// Switches for tests.
#include "core/test_controls.h"

#include <atomic>

namespace pelx::test {

namespace {
// Holds what tests have set in atomics that all threads share; 0 or null means that a switch is
// off.
std::atomic<int> succeeding{0}, failing{0};
std::atomic<std::int32_t> rowsPerStrip{0};
std::atomic<const ProcessorFacts *> processor{nullptr};
} // namespace

void failAllocations(int first, int count)
{
    succeeding = first;
    failing = count;
}

bool allocationMustFail()
{
    if (failing.load(std::memory_order_relaxed) == 0)
        return false;
    // Successes are used up before failures: after failAllocations(2, 1) two calls return false,
    // the third true, and later ones false again.
    if (succeeding > 0) {
        --succeeding;
        return false;
    }
    --failing;
    return true;
}

void cutIntoStrips(std::int32_t rows) { rowsPerStrip = rows; }
std::int32_t stripRows() { return rowsPerStrip.load(std::memory_order_relaxed); }

void pretendProcessor(const ProcessorFacts *facts) { processor = facts; }
const ProcessorFacts *pretendedProcessor() { return processor; }

} // namespace pelx::test
