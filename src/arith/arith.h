// The dispatchers of arithmetic and logic. Each serves one piece of every operand: it chooses the loop for the pixel
// types and records the processor tier. Operands come in one kind, as the walk over the pieces hands them out.
// Saturation clamps results to the destination's range; without it they wrap around.
#pragma once

#include "core/pixel_copy.h"

namespace pelx::pim {

// add_subtract_multiply.cpp
void DispatchAddImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Saturation saturation);
void DispatchSubImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Saturation saturation);
void DispatchAbsDiffImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b,
                           Saturation saturation);
void DispatchMulImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Saturation saturation);
void DispatchConstMinusImage(const HostBuffer &destination, double constant, const HostBuffer &source,
                             Saturation saturation);

// divide.cpp: quotients are truncated toward zero and keep their low bits. The shifted forms shift the dividend left
// before, by 16 bits for the pieces of 32-bit images and by 8 for others.
void DispatchDivImages(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor);
void DispatchDivImagesShifted(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor);
void DispatchDivConstByImage(const HostBuffer &destination, double constant, const HostBuffer &source);
void DispatchDivConstByImageShifted(const HostBuffer &destination, double constant, const HostBuffer &source);
void DispatchDivImageByConstShifted(const HostBuffer &destination, const HostBuffer &source, double constant);

// minimum_maximum.cpp
void DispatchMinImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchMaxImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchMinConst(const HostBuffer &destination, const HostBuffer &source, double constant);
void DispatchMaxConst(const HostBuffer &destination, const HostBuffer &source, double constant);
void DispatchAbsImage(const HostBuffer &destination, const HostBuffer &source);

// bitwise_logic.cpp
void DispatchAndImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchOrImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchXorImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchNandImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchNorImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchXnorImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b);
void DispatchOrConst(const HostBuffer &destination, const HostBuffer &source, double constant);
void DispatchXorConst(const HostBuffer &destination, const HostBuffer &source, double constant);
void DispatchNandConst(const HostBuffer &destination, const HostBuffer &source, double constant);
void DispatchNorConst(const HostBuffer &destination, const HostBuffer &source, double constant);
void DispatchXnorConst(const HostBuffer &destination, const HostBuffer &source, double constant);

// multiple_operands.cpp: the divisor is a power of two. All pieces must be equally deep, and the sources of one type.
void DispatchWeightedSumImages(const HostBuffer &destination, const HostBuffer &a, double weightA, const HostBuffer &b,
                               double weightB, double divisor, Saturation saturation);
void DispatchScaleOffsetImage(const HostBuffer &destination, const HostBuffer &source, double scale, double offset,
                              double divisor, Saturation saturation);
void DispatchBlendImagesPow2(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, double divisor,
                             Saturation saturation);
void DispatchDiffTimesImage(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b,
                            const HostBuffer &c, double divisor, Saturation saturation);

} // namespace pelx::pim
