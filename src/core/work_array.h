// Memory for algorithms that jump about in whole images.
#pragma once

#include "core/buffer_object.h"

#include <memory>

namespace pelx {

// Zeroed memory for so many elements; what isn't touched takes hardly any. Throws std::bad_alloc.
template <class T>
class WorkArray {
public:
    explicit WorkArray(std::int32_t count) : memory_(allocatePixels(static_cast<std::size_t>(count) * sizeof(T))) {}
    WorkArray(WorkArray &&) = default; // and no copies, which would share the memory

    T *data() { return reinterpret_cast<T *>(memory_.get()); }
    const T *data() const { return reinterpret_cast<const T *>(memory_.get()); }
    T &operator[](std::int32_t index) { return data()[index]; }
    const T &operator[](std::int32_t index) const { return data()[index]; }

private:
    std::shared_ptr<std::byte> memory_;
};

} // namespace pelx
