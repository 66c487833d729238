// The sums of a convolution over a piece, with the loops for its pixel types.
#pragma once

#include "convolve/separable_kernel.h"
#include "convolve/store_results.h"
#include "core/buffer_object.h"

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

    // The destination tells type and size. 1-bit images come as integers. Throws std::bad_alloc.
    ConvolutionPass(const KernelView &kernel, PixelType source, const HostBuffer &destination, const Finish &finish);
    ConvolutionPass(ConvolutionPass &&) = default; // and no copies, which would share the memory
    ConvolutionPass &operator=(ConvolutionPass &&) = default;

    // Computes every pixel of the destination. The source's pixel (0, 0) lies under the first element of the kernel
    // when that is applied to the destination's pixel (0, 0).
    void run(const HostBuffer &destination, const HostBuffer &source);

private:
    void makeLines(std::int32_t width);
    template <class Sum>
    void sumAtOnce(const HostBuffer &destination, const HostBuffer &source) const;
    template <class Sum>
    void sumFactors(const HostBuffer &destination, const HostBuffer &source) const;
    void sumDoubles(const HostBuffer &destination, const HostBuffer &source);

    // With a row, the sums down the columns come first, and those across are made from these. Without one the column
    // has all taps.
    Factors taps_;
    Finish finish_;
    int bits_ = 64;                                         // of the sums; 64 are those of doubles
    std::int32_t reach_ = 0;                                // so many pixels more than results are in a row
    std::int32_t top_ = 0;                                  // the first row of pixels that counts
    std::int32_t width_ = RunLength, height_ = LargestSide; // so many results at a time

    // Lines of doubles, for pixels that become such before they are summed up. Each line stands before those that it is
    // made from: the processor goes by the last bits of addresses, and lets reads wait that seem to follow what was
    // just written.
    enum : std::int32_t { Sums, Halves, Columns, Below, First };
    std::ptrdiff_t pitchBytes_ = 0;
    std::shared_ptr<std::byte> memory_;
    double *line(std::int32_t index) { return reinterpret_cast<double *>(memory_.get() + index * pitchBytes_); }
};

} // namespace pelx::pim
