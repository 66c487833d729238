// Graphics contexts: the settings of operations that draw.
#include "core/graphics_context.h"

#include "pelx/pelx.h"

namespace pelx {

GraphicsContext *CoreGraphicsFromId(ThreadContext &context, Identifier identifier)
{
    auto *const graphics = findObject<GraphicsContext>(context, identifier);
    if (graphics == nullptr)
        context.report({CORE_ERROR_KIND, 1, "an identifier names no graphics context"});
    return graphics;
}

} // namespace pelx
