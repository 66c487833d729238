// The Fourier transform of an image in one direction: 32 lines side by side, one vector lane each.
#pragma once

#include "core/host_buffer.h"

#include <vector>

namespace pelx::pim {

// The real and the imaginary parts of an image, as floats.
struct ComplexPlanes {
    HostBuffer re, im;

    // With both parts exchanged, before and after, a forward transform is an inverse one.
    ComplexPlanes exchanged() const { return {im, re}; }
};

// One element of each line. Both parts lie together: in arrays of their own, whose lines are powers of two apart, they
// would compete for the same places in the cache.
struct alignas(64) Elements {
    static constexpr std::int32_t Lines = 32;
    float re[Lines], im[Lines];
};

// Element k becomes the sum of x[i] e^(2 pi i k / length) over all elements x[i].
class LineTransform {
public:
    explicit LineTransform(std::int32_t length); // a power of two

    std::int32_t length() const { return static_cast<std::int32_t>(places_.size()); }

    // Where each element must lie before the transform, which leaves them in their order.
    std::int32_t placeOf(std::int32_t element) const { return places_[static_cast<std::size_t>(element)]; }
    void operator()(Elements *line) const { transform(line, length()); }

private:
    struct Wave {
        float re, im;
    };

    void transform(Elements *line, std::int32_t length) const;

    std::vector<std::int32_t> places_;
    std::vector<Wave> waves_; // e^(2 pi i k / length) for every k
};

// Transforms every column, multiplied by `scale`, and writes it as a row. Without a transform it only turns the image.
void columnsToRows(const ComplexPlanes &result, const ComplexPlanes &image, const LineTransform *transform,
                   float scale);

} // namespace pelx::pim
