// The sums of a convolution over a piece, with the loops for its pixel types.
#pragma once

#include "convolve/separable_kernel.h"
#include "convolve/store_results.h"

#include <memory>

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

    // Computes every pixel of the destination. The source's pixel (0, 0) lies under the first element of the kernel
    // when that is applied to the destination's pixel (0, 0).
    void run(const HostBuffer &destination, const HostBuffer &source) const { (this->*run_)(destination, source); }

private:
    template <class Sum>
    void choose(PixelType source, const HostBuffer &destination);
    void runAtOnce(const HostBuffer &destination, const HostBuffer &source) const;

    template <class Sum>
    void keepRows(std::int32_t width);
    template <class Sum>
    void runByRows(const HostBuffer &destination, const HostBuffer &source) const;
    template <class Sum>
    void sumAcross(Sum *sums, const RunSource &source, std::int32_t count) const;
    template <class Sum>
    void sumFlatColumn(Sum *sums, std::int32_t newest, std::int32_t count) const;

    // With a row, its sums are computed first, and the column's from these. Without one the column has all taps.
    Factors taps_;
    Finish finish_;
    void (ConvolutionPass::*run_)(const HostBuffer &, const HostBuffer &) const = nullptr;
    void (*read_)(void *numbers, std::int32_t count, const RunSource &source) = nullptr;
    void (*sum_)(void *sums, std::int32_t count, const RunSource &source, std::span<const Tap> taps) = nullptr;
    void (*store_)(std::byte *pixels, void *sums, std::int32_t count, const Finish &finish) = nullptr;

    // By rows: as many are kept as the column is high, for so many results at a time.
    std::int32_t rows_ = 0, width_ = 0;
    std::int32_t top_ = 0;   // the kernel's first row that counts
    std::int32_t reach_ = 0; // so many numbers more than results are in a row
    std::ptrdiff_t pitchBytes_ = 0;
    std::shared_ptr<std::byte> memory_;

    // A kept row, or one of those for work before and behind them. Loops write to a row before those that they read:
    // the processor goes by the last bits of addresses, and lets reads wait that seem to follow what was just written.
    enum : std::int32_t { Sums = -2, Since = -1 };
    template <class Sum>
    Sum *row(std::int32_t index) const
    {
        return reinterpret_cast<Sum *>(memory_.get() + (index - Sums) * pitchBytes_);
    }
};

} // namespace pelx::pim
