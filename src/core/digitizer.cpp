// Digitizers: where live images come from.
#include "core/digitizer.h"

namespace pelx {

const Digitizer *CoreDigitizerFromId(ThreadContext &context, Identifier identifier)
{
    const Object *const object = findObject(context, identifier);
    if (object != nullptr && (object->kind & DigitizerKind) != 0)
        return static_cast<const Digitizer *>(object);
    context.report({CORE_ERROR_KIND, 1, "an identifier names no digitizer"});
    return nullptr;
}

} // namespace pelx
