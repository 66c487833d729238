// Result objects: what measurements write into and applications read from.
#pragma once

#include "api/call_protocol.h"
#include "core/growable_array.h"
#include "measure/result.h"

namespace pelx::pim {

// A read of a result that waits for an array: its function code and arguments.
struct DeferredCallRecord {
    std::uint32_t code;
    std::int32_t first, count;
    std::uint32_t word;
};

class DeferredCallList : public GrowableArray<DeferredCallRecord> {
public:
    DeferredCallList() : GrowableArray(10) {}

    void RemoveAll(std::uint32_t code)
    {
        const auto rest = std::remove_if(begin(), end(), [=](const auto &record) { return record.code == code; });
        const auto left = static_cast<std::int32_t>(rest - begin());
        left > 0 ? grow(left) : SetSize(0, false);
    }
};

class ResultObject : public BufferObject {
public:
    using BufferObject::BufferObject;

    DeferredCallList deferred;
};

// The result that an argument names. For anything else, or a result of none of the kinds, it throws a failure.
ResultObject &resultOf(const ServedCall &served, std::int32_t index, std::uint64_t kinds);

} // namespace pelx::pim
