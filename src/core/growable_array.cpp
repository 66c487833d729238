// What growable arrays need of the system.
#include "core/growable_array.h"

#include "core/test_controls.h"

#include <cstdio>
#include <cstdlib>

namespace pelx {

void *allocateScratch(std::size_t bytes) { return test::allocationMustFail() ? nullptr : std::malloc(bytes); }

void FatalMemoryError(const char *text)
{
    std::fprintf(stderr, "Fatal memory error. %s\n", text);
    std::exit(EXIT_FAILURE);
}

} // namespace pelx
