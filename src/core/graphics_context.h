// Graphics contexts: the settings of operations that draw.
#pragma once

#include "core/registry.h"

namespace pelx {

struct GraphicsContext : Object {
    GraphicsContext() : Object(GraphicsKind) {}

    double drawingValue = 1; // what a drawn pixel becomes
};

} // namespace pelx
