// The formulas of arithmetic: what becomes of the pixels a and b. One text serves every combination of pixel types;
// `storing` says whether a result that the destination can't hold wraps around or is clamped. Each formula computes in
// the narrowest type that holds its exact result.
#pragma once

#include "core/pixel_loop.h"

namespace pelx {

template <class... T>
constexpr std::size_t widest = std::max({sizeof(T)...});
template <class... T>
constexpr bool anyFloat = (std::is_floating_point_v<T> || ...);

// Holds every sum and difference of its operands.
template <class... T>
using Sum = std::conditional_t<anyFloat<T...>, float,
                               std::conditional_t<widest<T...> == 1, std::int16_t,
                                                  std::conditional_t<widest<T...> == 2, std::int32_t, std::int64_t>>>;

// destination = a + b
struct Add {
    template <Conversion storing, class D, class A, class B>
    static constexpr D apply(A a, B b)
    {
        if constexpr (anyFloat<D, A, B>) {
            return toPixel<storing, D>(a + b);
        } else if constexpr (storing == Conversion::Wrap) {
            return static_cast<D>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
        } else if constexpr (std::is_same_v<A, B> && std::is_same_v<A, D> && std::is_unsigned_v<D>) {
            const D sum = static_cast<D>(a + b); // smaller than a when it wrapped; no wider lanes are needed
            return sum < a ? std::numeric_limits<D>::max() : sum;
        } else {
            return toPixel<storing, D>(static_cast<Sum<A, B>>(Sum<A, B>{a} + Sum<A, B>{b}));
        }
    }
};

// destination = a - b
struct Subtract {
    template <Conversion storing, class D, class A, class B>
    static constexpr D apply(A a, B b)
    {
        if constexpr (anyFloat<D, A, B>)
            return toPixel<storing, D>(a - b);
        else if constexpr (storing == Conversion::Wrap)
            return static_cast<D>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
        else if constexpr (std::is_same_v<A, B> && std::is_same_v<A, D> && std::is_unsigned_v<D>)
            return static_cast<D>(std::max(a, b) - b);
        else
            return toPixel<storing, D>(static_cast<Sum<A, B>>(Sum<A, B>{a} - Sum<A, B>{b}));
    }
};

// destination = a x b
struct Multiply {
    template <Conversion storing, class D, class A, class B>
    static constexpr D apply(A a, B b)
    {
        if constexpr (anyFloat<D, A, B>) {
            return toPixel<storing, D>(a * b);
        } else if constexpr (storing == Conversion::Wrap) {
            return static_cast<D>(static_cast<std::uint32_t>(a) * static_cast<std::uint32_t>(b));
        } else if constexpr (widest<A, B> == 4) {
            // Doubles are exact within 32 bits; what lies beyond is clamped anyway. There is no fraction: rounding
            // gives the same as truncation, without branches.
            return toPixel<Conversion::Nearest, D>(static_cast<double>(a) * static_cast<double>(b));
        } else {
            constexpr bool bothUnsigned = std::is_unsigned_v<A> && std::is_unsigned_v<B>;
            using Wide = std::conditional_t<bothUnsigned, std::uint32_t, std::int32_t>;
            using Narrow = std::conditional_t<bothUnsigned, std::uint16_t, std::int16_t>;
            using Product = std::conditional_t<widest<A, B> == 1, Narrow, Wide>;
            return toPixel<storing, D>(static_cast<Product>(static_cast<Wide>(a) * static_cast<Wide>(b)));
        }
    }
};

// destination = | a - b |
struct AbsoluteDifference {
    template <Conversion storing, class D, class A, class B>
    static constexpr D apply(A a, B b)
    {
        if constexpr (std::is_same_v<A, B> && std::is_same_v<A, D> && std::is_unsigned_v<D>) {
            return static_cast<D>(std::max(a, b) - std::min(a, b));
        } else {
            const auto difference = static_cast<Sum<A, B>>(Sum<A, B>{a} - Sum<A, B>{b});
            return toPixel<storing, D>(difference >= 0 ? difference : static_cast<Sum<A, B>>(-difference));
        }
    }
};

// The type in which two operands are compared and divided: their own, or one that holds the numbers of both. 32-bit
// integers of different signs meet as unsigned ones, with their bits as they are.
template <class A, class B>
using Common =
    std::conditional_t<std::is_same_v<A, B>, A, std::conditional_t<widest<A, B> == 4, std::uint32_t, Sum<A, B>>>;

// The smaller and the larger of two operands; b when they are alike or can't be compared. The low bits are kept.
struct Minimum {
    template <Conversion storing, class D, class A, class B>
    static constexpr D apply(A a, B b)
    {
        const Common<A, B> x = static_cast<Common<A, B>>(a), y = static_cast<Common<A, B>>(b);
        return static_cast<D>(x < y ? x : y);
    }
};
struct Maximum {
    template <Conversion storing, class D, class A, class B>
    static constexpr D apply(A a, B b)
    {
        const Common<A, B> x = static_cast<Common<A, B>>(a), y = static_cast<Common<A, B>>(b);
        return static_cast<D>(x > y ? x : y);
    }
};

// destination = a / b, truncated toward zero, b not being 0. Vectors divide floating-point numbers only: single
// precision gives the exact quotient of integers up to 24 bits, double that of integers up to 53 bits.
struct Divide {
    template <class... T>
    using Number = std::conditional_t<!anyFloat<T...> && widest<T...> == 4, double, float>;

    template <class D, class N>
    static constexpr D apply(N a, N b)
    {
        if constexpr (std::is_floating_point_v<D>)
            return a / b;
        else
            return static_cast<D>(static_cast<std::conditional_t<sizeof(D) == 4, std::int64_t, std::int32_t>>(a / b));
    }
};

// Calls the visitor with Wrap or Clamp and the C++ types of the destination and its sources. Wrapping results have the
// same bits in signed and unsigned pixels, so that they need one loop for both.
template <class Visitor, class... Types>
void visitStores(Conversion storing, Visitor &&visitor, PixelType destination, Types... sources)
{
    if (storing == Conversion::Clamp)
        visitOneKind([&]<class D, class... S> { visitor.template operator()<Conversion::Clamp, D, S...>(); },
                     destination, sources...);
    else
        visitOneKind(
            [&]<class D, class... S> {
                if constexpr (!std::is_signed_v<D> || std::is_floating_point_v<D>)
                    visitor.template operator()<Conversion::Wrap, D, S...>();
            },
            unsignedOf(destination), sources...);
}

// destination = Formula(a, b) for all pixels.
template <class Formula>
void combineImages(const HostBuffer &destination, const HostBuffer &a, const HostBuffer &b, Conversion storing)
{
    visitStores(
        storing,
        [&]<Conversion rule, class D, class A, class B> {
            forEachPixel<D>(
                destination, [](A x, B y) { return Formula::template apply<rule, D>(x, y); }, rowsOf<A>(a),
                rowsOf<B>(b));
        },
        destination.type, a.type, b.type);
}

} // namespace pelx
