// What the core does itself with whole buffers: copies, fills and arithmetic with a constant, over the common area of
// both. Results that the destination can't hold wrap around, unless a function says otherwise.
#pragma once

#include "core/pieces.h"
#include "core/pixel_copy.h"

namespace pelx {

// Into a 1-bit image every value but 0 is a 1, whatever the conversion.
void copyBuffer(BufferObject &destination, BufferObject &source, Conversion conversion = Conversion::Wrap);
void fillBuffer(BufferObject &destination, double value);

void complementBuffer(BufferObject &destination, BufferObject &source); // of every bit of the destination's width
void negateBuffer(BufferObject &destination, BufferObject &source);
void andWithConstant(BufferObject &destination, BufferObject &source, double constant);
void multiplyByConstant(BufferObject &destination, BufferObject &source, double constant, Saturation saturation);
void divideByConstant(BufferObject &destination, BufferObject &source, double constant); // by 0: all ones, or -1.0
void shiftLeft(BufferObject &destination, BufferObject &source, std::int32_t bits);
void shiftRight(BufferObject &destination, BufferObject &source, std::int32_t bits); // before the value is narrowed

// Single pieces of one kind.
void addConstant(const HostBuffer &destination, const HostBuffer &source, double constant, Saturation saturation);
void subtractConstant(const HostBuffer &destination, const HostBuffer &source, double constant, Saturation saturation);

// How bitwise operations of one image see 1-bit pixels: into a 1-bit image they work on packed pixels, else a 1-bit
// source comes as 0 and all ones.
inline WalkRule bitwiseRule(const BufferObject &destination)
{
    return WalkRule::all(isBinary(destination.type()) ? Shown::Packed : Shown::AlikeMask);
}

} // namespace pelx
