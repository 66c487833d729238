// Digitizers: where live images come from.
#pragma once

#include "core/registry.h"
#include "pelx/pelx.h"

namespace pelx {

class Digitizer : public Object {
public:
    Digitizer(CoreGrabFunction function, void *userData)
        : Object(DigitizerKind), function_(function), userData_(userData)
    {
    }

    // Hands the image's identifier and the stored user pointer to the application's function. The
    // digitizer doesn't own what the pointer refers to, so that must stay valid as long as grabs
    // can happen.
    void grab(ThreadContext &context, Identifier image) const
    {
        callApplication(context, [&] { function_(image, userData_); });
    }

private:
    CoreGrabFunction function_;
    void *userData_;
};

constexpr Failure NoDigitizer{CORE_ERROR_KIND, 1, "an identifier names no digitizer"};

} // namespace pelx
