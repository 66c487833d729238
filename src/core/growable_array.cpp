// What growable arrays need of the system.
#include "core/growable_array.h"

#include "core/test_controls.h"

#include <cstdlib>
#include <new>

namespace pelx {

void *allocateScratch(std::size_t bytes)
{
    void *const memory = test::allocationMustFail() ? nullptr : std::malloc(bytes);
    if (memory == nullptr)
        throw std::bad_alloc();
    return memory;
}

} // namespace pelx
