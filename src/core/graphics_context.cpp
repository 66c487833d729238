// Graphics contexts: the settings of operations that draw.
#include "core/graphics_context.h"

#include "pelx/pelx.h"

namespace pelx {

GraphicsContext *CoreGraphicsFromId(ThreadContext &context, Identifier identifier)
{
    Object *const object = findObject(context, identifier);
    if (object != nullptr && (object->kind & GraphicsKind) != 0)
        return static_cast<GraphicsContext *>(object);
    context.report({CORE_ERROR_KIND, 1, "an identifier names no graphics context"});
    return nullptr;
}

} // namespace pelx
