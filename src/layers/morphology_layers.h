// Morphology on whole buffers. Each operation marks its destination as changed.
#pragma once

#include "layers/layer.h"

namespace pelx::pim {

constexpr std::int32_t BinaryMode = 0x1000; // the bit of a processing mode: pixels are 0 or not

// So many steps at once. Pixels beyond the images' common area take no part.
void Erode3x3OverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);
void Dilate3x3OverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);

// With a structuring element, or none and the word of a predefined one, to which flags for the border may be added.
void RankOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t rank,
                    std::int32_t word);

void ConnectMapOverPieces(BufferObject &destination, BufferObject &source, BufferObject &table);

// Runs a record of one of these operations on the pieces that it carries; false when the code is another's.
bool serveMorphologyRecord(const CallObject &record);

} // namespace pelx::pim
