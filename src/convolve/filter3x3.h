// The predefined filters of 3 x 3 pixels. Every row of the source is summed up across once; three rows of such sums
// give a row of results.
#pragma once

#include <cstdint>
#include <type_traits>

namespace pelx::pim {

// Sums wrap around in unsigned integers. What counts in the end is the signed number with the same bits.
template <class Sum>
constexpr auto signedOf(Sum sum)
{
    if constexpr (std::is_floating_point_v<Sum>)
        return sum;
    else
        return static_cast<std::make_signed_t<Sum>>(sum);
}

template <class Sum>
constexpr Sum magnitudeOf(Sum sum)
{
    return static_cast<Sum>(signedOf(sum) < 0 ? -sum : sum);
}

// A filter tells the sums of a pixel and its neighbours in one row, and the result from those of three rows. S is the
// type of the source's pixels. The order of the terms is that in which floats are rounded.
template <class Sum>
struct RowSums {
    Sum first, second;
};

struct Smoothing {
    static constexpr bool TwoSums = false;

    template <class Sum>
    RowSums<Sum> across(Sum left, Sum here, Sum right) const
    {
        return {static_cast<Sum>(left + 2 * here + right), 0};
    }
    template <class S, class Sum>
    auto down(RowSums<Sum> above, RowSums<Sum> here, RowSums<Sum> below) const
    {
        const auto sum = signedOf(static_cast<Sum>(above.first + 2 * here.first + below.first));
        if constexpr (std::is_floating_point_v<Sum>)
            return sum / 16;
        else if constexpr (sizeof(S) == 4)
            return sum / 16; // toward zero
        else
            return static_cast<decltype(sum)>(sum >> 4); // down
    }
};

struct Laplacian8 {
    static constexpr bool TwoSums = true;
    std::int32_t centre;

    template <class Sum>
    RowSums<Sum> across(Sum left, Sum here, Sum right) const
    {
        Sum row = static_cast<Sum>(left + here + right);
        if constexpr (std::is_floating_point_v<Sum>)
            row = static_cast<float>(row);
        return {row, static_cast<Sum>(static_cast<Sum>(centre + 1) * here - row)};
    }
    template <class S, class Sum>
    auto down(RowSums<Sum> above, RowSums<Sum> here, RowSums<Sum> below) const
    {
        return signedOf(static_cast<Sum>(here.second - above.first - below.first));
    }
};

struct Laplacian4 {
    static constexpr bool TwoSums = true;
    std::int32_t centre;

    template <class Sum>
    RowSums<Sum> across(Sum left, Sum here, Sum right) const
    {
        return {here, static_cast<Sum>(static_cast<Sum>(centre) * here - right - left)};
    }
    template <class S, class Sum>
    auto down(RowSums<Sum> above, RowSums<Sum> here, RowSums<Sum> below) const
    {
        return signedOf(static_cast<Sum>(here.second - above.first - below.first));
    }
};

struct VerticalEdge {
    static constexpr bool TwoSums = true;

    template <class Sum>
    RowSums<Sum> across(Sum left, Sum, Sum right) const
    {
        return {static_cast<Sum>(2 * right), static_cast<Sum>(2 * left)};
    }
    template <class S, class Sum>
    auto down(RowSums<Sum> above, RowSums<Sum> here, RowSums<Sum> below) const
    {
        return signedOf(magnitudeOf(
            static_cast<Sum>(here.first - here.second + below.first - below.second + above.first - above.second)));
    }
};

struct HorizontalEdge {
    static constexpr bool TwoSums = false;

    template <class Sum>
    RowSums<Sum> across(Sum left, Sum here, Sum right) const
    {
        return {static_cast<Sum>(2 * left + 2 * here + 2 * right), 0};
    }
    template <class S, class Sum>
    auto down(RowSums<Sum> above, RowSums<Sum>, RowSums<Sum> below) const
    {
        return signedOf(magnitudeOf(static_cast<Sum>(below.first - above.first)));
    }
};

// Half the sum of both differences; the middle row and column count `weight` times.
struct GradientMagnitude {
    static constexpr bool TwoSums = true;
    std::int32_t weight;

    template <class Sum>
    RowSums<Sum> across(Sum left, Sum here, Sum right) const
    {
        return {static_cast<Sum>(right - left), static_cast<Sum>(left + static_cast<Sum>(weight) * here + right)};
    }
    template <class S, class Sum>
    auto down(RowSums<Sum> above, RowSums<Sum> here, RowSums<Sum> below) const
    {
        const Sum x = magnitudeOf(static_cast<Sum>(above.first + static_cast<Sum>(weight) * here.first + below.first));
        const Sum y = magnitudeOf(static_cast<Sum>(above.second - below.second));
        const auto sum = signedOf(static_cast<Sum>(x + y));
        if constexpr (std::is_floating_point_v<Sum>)
            return sum / 2;
        else
            return static_cast<decltype(sum)>(sum >> 1);
    }
};

} // namespace pelx::pim
