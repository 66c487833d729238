// Area opening and closing of packed pixels, which the blob-analysis module does.
#pragma once

#include "core/host_buffer.h"

namespace pelx::pim {

// Loads the module from the directory of this library, unless that is done. `fileName` names another one, for this and
// later calls. Returns false where the file or one of its functions is missing; the next call tries again.
bool LoadBlobModule(const char *fileName = nullptr);

// The module must be loaded. `word` is that of the element: the 3 x 3 cross connects pixels across their sides only.
void AreaOpenBinaryByBlob(const HostBuffer &destination, const HostBuffer &source, std::int32_t area,
                          std::int32_t word);
void AreaCloseBinaryByBlob(const HostBuffer &destination, const HostBuffer &source, std::int32_t area,
                           std::int32_t word);

} // namespace pelx::pim
