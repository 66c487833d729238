// Results and processing contexts for tests: made, set and read in one line, freed by themselves.
#pragma once

#include <pelxim/pelxim.h>

#include <cstdint>
#include <initializer_list>
#include <utility>
#include <vector>

namespace test {

class Freed {
public:
    explicit Freed(CoreIdentifier identifier) : identifier_(identifier) {}
    ~Freed() { PimFree(identifier_); }
    Freed(const Freed &) = delete;
    Freed &operator=(const Freed &) = delete;
    operator CoreIdentifier() const { return identifier_; }

private:
    CoreIdentifier identifier_;
};

struct Context : Freed {
    explicit Context(std::uint32_t kind, std::initializer_list<std::pair<std::uint32_t, double>> settings = {})
        : Freed(PimAlloc(CORE_HOST_SYSTEM, kind, PIM_DEFAULT, nullptr))
    {
        for (const auto &[setting, value] : settings)
            PimControl(*this, setting, value);
    }
};

struct Result : Freed {
    explicit Result(std::uint32_t kind, std::int32_t entries = 1, CoreIdentifier system = CORE_HOST_SYSTEM)
        : Freed(PimAllocResult(system, entries, kind, nullptr))
    {
    }

    // Values in their natural form, unless T is double.
    template <class T = std::uint32_t>
    std::vector<T> read(std::int32_t count, std::uint32_t what = PIM_ENTRIES, std::int32_t first = 0) const
    {
        std::vector<T> values(static_cast<std::size_t>(count));
        PimGetResult1d(*this, first, count, sizeof(T) == 8 ? what | PIM_AS_DOUBLE : what, values.data());
        return values;
    }
};

} // namespace test
