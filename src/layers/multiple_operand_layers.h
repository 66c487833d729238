// The elementary operations with several operands on whole buffers. Each writes the common area of its buffers and
// marks the destination as changed. The saturation may be the whole word of the public call, which further systems get
// as it is, like that call's last argument.
#pragma once

#include "arith/arith.h"
#include "layers/layer.h"

namespace pelx::pim {

constexpr WalkRule OneType = WalkRule::all(Shown::Uniform);

// (a x weightA + b x weightB) / divisor
inline constexpr PieceLayer<BufferObject &, BufferObject &, double, BufferObject &, double, double, Saturation,
                            std::int32_t>
    WeightedSumImages{
        0x800A04, OneType, Conversion::Wrap, leading<DispatchWeightedSumImages>, {1, 2, 3, 4, 5, 0, 6, 7}};

// (a x scale + offset) / divisor
inline constexpr PieceLayer<BufferObject &, BufferObject &, double, double, double, Saturation, std::int32_t>
    ScaleOffsetImage{0x800A03, OneType, Conversion::Wrap, leading<DispatchScaleOffsetImage>, {1, 2, 3, 4, 0, 5, 6}};

// b + (a - b) / divisor
inline constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, double, Saturation, std::int32_t>
    BlendImagesPow2{0x800A02, OneType, Conversion::Wrap, leading<DispatchBlendImagesPow2>, {1, 3, 2, 0, 4, 5}};

// (a - b) x c / divisor
inline constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, BufferObject &, double, Saturation,
                            std::int32_t>
    DiffTimesImage{0x800A01, OneType, Conversion::Wrap, leading<DispatchDiffTimesImage>, {1, 2, 3, 4, 0, 5, 6}};

} // namespace pelx::pim
