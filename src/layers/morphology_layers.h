// Morphology on whole buffers. Each operation marks its destination as changed.
#pragma once

#include "layers/layer.h"
#include "morphology/element_operations.h"

namespace pelx::pim {

// So many steps at once. Pixels beyond the images' common area take no part.
void Erode3x3OverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);
void Dilate3x3OverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);

// With a structuring element, or none and the word of a predefined one, to which flags for the border may be added.
void RankOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t rank,
                    std::int32_t word);

// The same in binary mode: counts the entries that agree.
void BinaryRankOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t rank,
                          std::int32_t word);

// With any structuring element, so many times. A 1-bit source makes it binary, whatever the mode.
void ErodeStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                               std::int32_t iterations, std::int32_t mode);
void DilateStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                                std::int32_t iterations, std::int32_t mode);
void ThinStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                              std::int32_t iterations, std::int32_t mode);
void ThickStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                               std::int32_t iterations, std::int32_t mode);

// Counts the entries that agree. `flags` is the mode, to which one of the flags of a match may be added.
void StructElemMatchOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                               std::int32_t flags, std::int32_t threshold);

// So many iterations, at least one, or until one changes nothing. The mode alone decides: PIM_GREY takes the masks,
// else PIM_BINARY the tables.
void ThickOverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);
void ThinOverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);

// Without an element `word` names a predefined one. A 1-bit source makes it binary, whatever the mode; that needs the
// blob-analysis module.
void AreaOpenOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t area,
                        std::int32_t mode, std::int32_t word);
void AreaCloseOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t area,
                         std::int32_t mode, std::int32_t word);

void ConnectMapOverPieces(BufferObject &destination, BufferObject &source, BufferObject &table);

} // namespace pelx::pim
