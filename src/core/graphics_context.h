// Graphics contexts: the settings of operations that draw.
#pragma once

#include "core/registry.h"

namespace pelx {

struct GraphicsContext : Object {
    GraphicsContext() : Object(GraphicsKind) {}

    double drawingValue = 1; // what a drawn pixel becomes
};

// The graphics context that an identifier names. For anything else it reports an error and returns null.
GraphicsContext *CoreGraphicsFromId(ThreadContext &context, Identifier identifier);

} // namespace pelx
