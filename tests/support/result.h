// Result objects for tests: made and read in one line, freed by themselves.
#pragma once

#include <pelxim/pelxim.h>

#include <vector>

namespace test {

class Result {
public:
    explicit Result(std::uint32_t kind, std::int32_t entries = 1)
        : identifier_(PimAllocResult(CORE_HOST_SYSTEM, entries, kind, nullptr))
    {
    }
    ~Result() { PimFree(identifier_); }
    Result(const Result &) = delete;
    Result &operator=(const Result &) = delete;
    operator CoreIdentifier() const { return identifier_; }

    // Values in their natural form, unless T is double.
    template <class T = std::uint32_t>
    std::vector<T> read(std::int32_t count, std::uint32_t what = PIM_ENTRIES, std::int32_t first = 0) const
    {
        std::vector<T> values(static_cast<std::size_t>(count));
        PimGetResult1d(identifier_, first, count, sizeof(T) == 8 ? what | PIM_AS_DOUBLE : what, values.data());
        return values;
    }

private:
    CoreIdentifier identifier_;
};

} // namespace test
