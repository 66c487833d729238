// Graphics contexts: the settings of operations that draw.
#pragma once

#include "core/registry.h"
#include "pelx/pelx.h"

namespace pelx {

struct GraphicsContext : Object {
    GraphicsContext() : Object(GraphicsKind) {}

    double drawingValue = 1; // what a drawn pixel becomes
};

constexpr Failure NoGraphicsContext{CORE_ERROR_KIND, 1, "an identifier names no graphics context"};

} // namespace pelx
