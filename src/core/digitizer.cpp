// Digitizers: where live images come from.
#include "core/digitizer.h"

namespace pelx {

const Digitizer *CoreDigitizerFromId(ThreadContext &context, Identifier identifier)
{
    const auto *const digitizer = findObject<Digitizer>(context, identifier);
    if (digitizer == nullptr)
        context.report({CORE_ERROR_KIND, 1, "an identifier names no digitizer"});
    return digitizer;
}

} // namespace pelx
