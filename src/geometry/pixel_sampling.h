// The value of an image between its pixels, by cubic convolution: for kernels that rotate, warp and resize. Computed in
// double precision, neither clamped nor rounded.
#pragma once

#include "core/cubic_weight.h"

#include <cmath>
#include <cstddef>
#include <cstdint>

namespace pelx::pim {

// The pixels of columns left to left + 3 and rows top to top + 3, weighted by their distance from (x, y). Pitches count
// pixels.
template <class T>
double CubicInterpolate4x4(const T *pixels, std::ptrdiff_t pitch, double x, double y, std::int32_t left,
                           std::int32_t top)
{
    double weights[4], sum = 0;
    for (int column = 0; column < 4; ++column)
        weights[column] = cubicWeight(std::fabs(x - (left + column)));
    for (int row = 0; row < 4; ++row) {
        const T *const line = pixels + (top + row) * pitch + left;
        const double weight = cubicWeight(std::fabs(y - (top + row)));
        for (int column = 0; column < 4; ++column)
            sum += weights[column] * static_cast<double>(line[column]) * weight;
    }
    return sum;
}

// For positions whose nearest pixel lies in the image. Within 0.0001 of a whole coordinate that coordinate counts, and
// where the 4 x 4 neighbourhood leaves the image, the nearest pixel does.
template <class T>
double SamplePixel(const T *pixels, std::int32_t sizeX, std::int32_t sizeY, std::ptrdiff_t pitch, double x, double y)
{
    const auto nearest = [](double coordinate) { return static_cast<std::int32_t>(coordinate + 0.5); };
    const auto snap = [&](double &coordinate) {
        const double fraction = coordinate - std::trunc(coordinate);
        const bool whole = fraction < 0.0001 || fraction > 0.9999;
        if (whole)
            coordinate = nearest(coordinate);
        return whole;
    };
    const bool wholeX = snap(x), wholeY = snap(y);
    const auto left = static_cast<std::int32_t>(std::ceil(x - 2)), top = static_cast<std::int32_t>(std::ceil(y - 2));
    const bool inside = left >= 0 && left + 3 < sizeX && top >= 0 && top + 3 < sizeY;
    if ((wholeX && wholeY) || !inside)
        return static_cast<double>(pixels[nearest(y) * pitch + nearest(x)]);
    return CubicInterpolate4x4(pixels, pitch, x, y, left, top);
}

// For positions whose 4 x 4 neighbourhood lies in the image.
template <class T>
double SamplePixelUnchecked(const T *pixels, std::ptrdiff_t pitch, double x, double y)
{
    const auto column = static_cast<std::int32_t>(x), row = static_cast<std::int32_t>(y);
    if (x == column && y == row)
        return static_cast<double>(pixels[row * pitch + column]);
    return CubicInterpolate4x4(pixels, pitch, x, y, static_cast<std::int32_t>(std::ceil(x - 2)),
                               static_cast<std::int32_t>(std::ceil(y - 2)));
}

} // namespace pelx::pim
