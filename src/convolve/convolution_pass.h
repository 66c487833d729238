// One pass of a convolution over a piece, with the loops for its pixel types.
#pragma once

#include "convolve/store_results.h"

#include <optional>

namespace pelx::pim {

// The least and the greatest sum that pixels of a range can give.
struct SumRange {
    double lowest = 0, highest = 0;

    SumRange(std::span<const Tap> taps, const ValueRange &pixels);

    // Whether a signed integer of so many bits can hold every sum.
    bool fits(int bits) const;
};

class ConvolutionPass {
public:
    ConvolutionPass() = default;

    // Sums of integers are exact, in the narrowest type that holds them. Their range follows from the source's type;
    // that of a second pass is known better. 1-bit images come as integers.
    ConvolutionPass(std::vector<Tap> taps, PixelType source, PixelType destination, const Finish &finish,
                    std::optional<SumRange> range = std::nullopt);

    // Computes every pixel of the destination. The source's pixel (0, 0) lies under the first element of the kernel
    // when that is applied to the destination's pixel (0, 0).
    void run(const HostBuffer &destination, const HostBuffer &source) const;

private:
    template <class Sum, void (*Loop)(Sum *, std::int32_t, const RunSource &, std::span<const Tap>)>
    void choose(PixelType destination);

    std::vector<Tap> taps_;
    Finish finish_;
    void (*sum_)(void *sums, std::int32_t count, const RunSource &source, std::span<const Tap> taps) = nullptr;
    void (*store_)(std::byte *pixels, void *sums, std::int32_t count, const Finish &finish) = nullptr;
};

} // namespace pelx::pim
