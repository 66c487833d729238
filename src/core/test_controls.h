// Switches for tests: failures and conditions that can't be had otherwise. Not installed.
#pragma once

#include <cstdint>

namespace pelx {
struct ProcessorFacts;
}

namespace pelx::test {

// Lets `count` allocations of pixels or scratch memory fail, after `first` that succeed.
void failAllocations(int first, int count);
bool allocationMustFail();

// Hands out pieces of at most so many rows wherever an operation may be cut; 0 ends it.
void cutIntoStrips(std::int32_t rows);
std::int32_t stripRows();

// Lets the core tell these facts about the processor instead of the true ones; null ends it.
void pretendProcessor(const ProcessorFacts *facts);
const ProcessorFacts *pretendedProcessor();

} // namespace pelx::test
