// Convolution and the predefined 3x3 filters on whole buffers. Each marks the destination as changed.
#pragma once

#include "convolve/predefined_filters.h"
#include "layers/layer.h"

namespace pelx::pim {

void ConvolveOverPieces(BufferObject &destination, BufferObject &source, BufferObject &kernel);

// The predefined filters, some of which take a weight before their flags. Call them through FilterOverPieces.
using FilterLayer = PieceLayer<BufferObject &, BufferObject &, std::int32_t>;
using WeightedFilterLayer = PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t>;

constexpr WalkRule Around1 = [] {
    WalkRule rule = WalkRule::all(Shown::Alike);
    rule.surroundings.reach = {1, 1, 1, 1};
    return rule;
}();
inline constexpr FilterLayer SmoothFilter{
    0x2800E03, Around1, Conversion::Clamp, leading<DispatchSmoothFilter>, {1, 0, 2}};
inline constexpr FilterLayer VerticalEdgeFilter{
    0x2800E07, Around1, Conversion::Clamp, leading<DispatchVerticalEdgeFilter>, {1, 0, 2}};
inline constexpr FilterLayer HorizontalEdgeFilter{
    0x2800E08, Around1, Conversion::Clamp, leading<DispatchHorizontalEdgeFilter>, {1, 0, 2}};
inline constexpr WeightedFilterLayer Sharpen8Filter{
    0x2800E04, Around1, Conversion::Clamp, leading<DispatchSharpen8Filter>, {1, 0, 2, 3}};
inline constexpr WeightedFilterLayer Sharpen4Filter{
    0x2800E05, Around1, Conversion::Clamp, leading<DispatchSharpen4Filter>, {1, 0, 2, 3}};
inline constexpr WeightedFilterLayer GradientFilter{
    0x2800E06, Around1, Conversion::Clamp, leading<DispatchGradientFilter>, {1, 0, 2, 3}};

// With PIM_INSIDE or PIM_ANY_BORDER as flags, pixels whose neighbourhood reaches beyond the source are left as they
// are.
template <auto &Layer>
void FilterOverPieces(BufferObject &destination, BufferObject &source, std::int32_t weight, std::int32_t flags)
{
    WalkRule rule = Layer.rule;
    if (flags != 0)
        rule.surroundings.border = Surroundings::Border::Skipped;
    if constexpr (requires { Layer(rule, destination, source, weight, flags); })
        Layer(rule, destination, source, weight, flags);
    else
        Layer(rule, destination, source, flags);
}

} // namespace pelx::pim
