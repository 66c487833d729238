// Transforms of whole images, band by band. A source of one band serves each band of destinations that have three.
#pragma once

#include "core/buffer_object.h"

namespace pelx::pim {

// The real and the imaginary part of the result, either of which may be missing, and those of the source. `control`
// holds words of PimTransform, with one direction.
void TransformFftOverPieces(BufferObject *re, BufferObject *im, BufferObject &sourceRe, BufferObject *sourceIm,
                            bool signedPhases, std::uint32_t control);

void TransformDctOverPieces(BufferObject &destination, BufferObject &source, std::int32_t type, std::uint32_t control);

// The magnitudes and the angles of vectors, whose components are two images.
void TransformMagnitudeAngleOverPieces(BufferObject &magnitude, BufferObject &angle, BufferObject &x, BufferObject &y,
                                       std::uint32_t control);

} // namespace pelx::pim
