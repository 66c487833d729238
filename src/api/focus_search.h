// The search for the lens position at which a live image is sharpest.
#pragma once

#include "core/buffer_object.h"
#include "core/digitizer.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

// What a search is told, defaults resolved. Its rules hold; see api/focus.cpp.
struct FocusRequest {
    const Digitizer *digitizer = nullptr; // null: the application's function brings the images
    BufferObject *grabImage = nullptr, *focusImage = nullptr;
    PimFocusFunction function;
    void *userData;
    std::int32_t lowest, start, highest, step;
    std::uint32_t mode;     // without the low byte
    std::int32_t dropLimit; // so many drops of the score in a row end a scan
};

// Runs the search and returns the best position, or how sharp the image is where only that is asked for.
std::int32_t SearchFocus(ThreadContext &context, const FocusRequest &request);

} // namespace pelx::pim
