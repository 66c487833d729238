// Values that outlive everything else.
#pragma once

#include <utility>

namespace pelx {

// Holds a value and never destroys it: for what a call needs wherever it comes from. An application's own objects may
// call the library while the process or a thread ends, and other threads go on working then.
template <class T>
union Lasting {
    T value;

    template <class... Arguments>
    constexpr explicit Lasting(Arguments &&...arguments) : value(std::forward<Arguments>(arguments)...)
    {
    }
    constexpr ~Lasting() {}
};

} // namespace pelx
