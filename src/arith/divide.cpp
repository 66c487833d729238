// Divisions of images by images, of constants by images, and with a dividend that is shifted left before.
#include "arith/arith.h"
#include "arith/constant_operand.h"
#include "arith/processor_tier.h"

#include "core/pixel_copy.h"
#include "core/pixel_formulas.h"

#include <cstring>

namespace pelx::pim {

namespace {

// What comes before the division.
struct Unchanged {
    template <class Number>
    Number operator()(Number dividend) const
    {
        return dividend;
    }
};
struct Shifted {
    explicit Shifted(const HostBuffer &destination) : factor(destination.wholeDepth == 32 ? 0x10000 : 0x100) {}

    template <class Number>
    Number operator()(Number dividend) const
    {
        return dividend * static_cast<Number>(factor);
    }

    int factor;
};

// destination = prepare(dividend) / divisor, computed in numbers of type N. A divisor of 0 gives all ones, or -1.0, but
// in the SSE tier 0, or what float numbers give.
template <class D, class N, class Dividend, class Divisor, class Prepare>
void divide(const HostBuffer &destination, Dividend dividend, Divisor divisor, Prepare prepare, Tier tier)
{
    const bool portable = tier == Tier::Portable;
    const D byZero = static_cast<D>(portable ? -1 : 0);
    forEachPixel<D>(
        destination,
        [=](auto a, auto b) {
            const N x = prepare(static_cast<N>(a)), y = static_cast<N>(b);
            if constexpr (std::is_floating_point_v<D>)
                return portable && y == 0 ? byZero : x / y;
            else
                return y == 0 ? byZero : Divide::apply<D>(x, y == 0 ? N{1} : y);
        },
        dividend, divisor);
    recordTier(tier);
}

// The same for unsigned 8-bit images, but for the last columns, whose number it returns. Four pixels stay in one 32-bit
// number, where shifts reach them: widening and packing them would take longer than the divisions.
std::int32_t divideBytes(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor,
                         Tier tier)
{
    const std::uint32_t byZero = tier == Tier::Portable ? 0xFF : 0;
    const std::int32_t words = destination.sizeX / 4;
    for (std::int32_t y = 0; y < destination.sizeY; ++y) {
        std::byte *const result = rowsOf<std::byte>(destination).row(y);
        const std::byte *const a = rowsOf<std::byte>(dividend).row(y), *const b = rowsOf<std::byte>(divisor).row(y);
#pragma GCC ivdep
        for (std::ptrdiff_t word = 0; word < words; ++word) {
            std::uint32_t dividends = 0, divisors = 0, quotients = 0;
            std::memcpy(&dividends, a + 4 * word, 4);
            std::memcpy(&divisors, b + 4 * word, 4);
            for (int shift = 0; shift < 32; shift += 8) {
                const auto x = static_cast<std::int32_t>(dividends >> shift & 0xFF);
                const auto y = static_cast<std::int32_t>(divisors >> shift & 0xFF);
                const float quotient = static_cast<float>(x) / static_cast<float>(std::max(y, 1));
                quotients |= (y == 0 ? byZero : static_cast<std::uint32_t>(static_cast<std::int32_t>(quotient)))
                             << shift;
            }
            std::memcpy(result + 4 * word, &quotients, 4);
        }
    }
    return destination.sizeX % 4;
}

template <class Prepare>
void divideImages(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor, Prepare prepare,
                  Tier tier)
{
    visitStores(
        false,
        [&]<class, class D, class A, class B> {
            // 32-bit integers of different signs are divided as unsigned ones.
            constexpr bool asUnsigned = widest<A, B> == 4 && !std::is_same_v<A, B>;
            using Dividend = std::conditional_t<asUnsigned, std::uint32_t, A>;
            using Divisor = std::conditional_t<asUnsigned, std::uint32_t, B>;
            divide<D, Divide::Number<A, B>>(destination, rowsOf<Dividend>(dividend), rowsOf<Divisor>(divisor), prepare,
                                            tier);
        },
        destination.type, dividend.type, divisor.type);
}

template <class Prepare>
void divideConstant(const HostBuffer &destination, double constant, HostBuffer source, Prepare prepare, Tier tier)
{
    constant = constantBeside(source, destination, constant);
    visitStores(
        false,
        [&]<class, class D, class S> {
            using N = Divide::Number<S>;
            divide<D, N>(destination, Constant<N>{static_cast<N>(constant)}, rowsOf<S>(source), prepare, tier);
        },
        destination.type, source.type);
}

// The SSE tier divides float images whose rows start at multiples of 16 bytes. It asks less than those of other
// operations: neither the attributes nor the destination count.
Tier chooseDivisionTier(const HostBuffer &destination, std::initializer_list<const HostBuffer *> sources,
                        bool hasKernel)
{
    const bool aligned = !isFloat(destination.type) || std::ranges::all_of(sources, [](const HostBuffer *source) {
        return source->pitchBytes % 16 == 0;
    });
    return hasKernel && aligned && destination.sizeX > 8 && destination.system->capabilities.sse ? Tier::Extended
                                                                                                 : Tier::Portable;
}

} // namespace

void DispatchDivImages(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor)
{
    const bool hasKernel = isFloat(destination.type) || (destination.depth() < 32 && !isSigned(destination.type));
    const Tier tier = chooseDivisionTier(destination, {&dividend, &divisor}, hasKernel);
    if (destination.type != PixelType::U8 || dividend.type != PixelType::U8 || divisor.type != PixelType::U8)
        return divideImages(destination, dividend, divisor, Unchanged{}, tier);
    const std::int32_t rest = divideBytes(destination, dividend, divisor, tier), x = destination.sizeX - rest;
    const auto lastColumns = [&](const HostBuffer &piece) { return piece.part(x, 0, rest, destination.sizeY); };
    divideImages(lastColumns(destination), lastColumns(dividend), lastColumns(divisor), Unchanged{}, tier);
}

void DispatchDivImagesShifted(const HostBuffer &destination, const HostBuffer &dividend, const HostBuffer &divisor)
{
    divideImages(destination, dividend, divisor, Shifted(destination), Tier::Portable);
}

void DispatchDivConstByImage(const HostBuffer &destination, double constant, const HostBuffer &source)
{
    divideConstant(destination, constant, source, Unchanged{},
                   chooseDivisionTier(destination, {&source}, isFloat(destination.type)));
}

void DispatchDivConstByImageShifted(const HostBuffer &destination, double constant, const HostBuffer &source)
{
    divideConstant(destination, constant, source, Shifted(destination), Tier::Portable);
}

void DispatchDivImageByConstShifted(const HostBuffer &destination, const HostBuffer &source, double constant)
{
    HostBuffer pixels = source;
    constant = constantBeside(pixels, destination, constant);
    visitStores(
        false,
        [&]<class, class D, class S> {
            using N = Divide::Number<S>;
            divide<D, N>(destination, rowsOf<S>(pixels), Constant<N>{static_cast<N>(constant)}, Shifted(destination),
                         Tier::Portable);
        },
        destination.type, pixels.type);
}

} // namespace pelx::pim
