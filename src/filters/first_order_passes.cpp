// The passes of the first order. To smooth a line, one recursion runs from its start to its end, and another one over
// the results of the first back; the difference of two such recursions over the pixels is the derivative. Integers are
// exact to the last bit: their roundings and shifts are part of the filter.
#include "filters/first_order_passes.h"

#include "filters/recursion.h"
#include "filters/smoothness.h"

#include <cmath>
#include <functional>

namespace pelx::pim {

namespace {

constexpr Axis Rows = Axis::Rows, Columns = Axis::Columns;
constexpr Axis other(Axis axis) { return axis == Rows ? Columns : Rows; }

// y[0] = start(x[0]), y[n] = next(x[n], y[n-1])
template <class Start, class Next>
struct Recursion {
    static constexpr int lag = 0, steady = 1;
    Start start;
    Next next;

    template <int Position, class Pixel, class State>
    auto at(Pixel x, Pixel, State last, State) const
    {
        if constexpr (Position == 0)
            return start(x);
        else
            return next(x, last);
    }
};
template <class Start, class Next>
Recursion(Start, Next) -> Recursion<Start, Next>;

// finish(y) of the recursion back is the result.
template <class FirstState, class SecondState, class First, class Second, class Finish>
auto thereAndBack(const First &first, const Second &second, const Finish &finish)
{
    return [=]<class Out, class In>(PixelRows<Out> out, PixelRows<In> in, Lines lines) {
        const PixelRows<Out> back = backwards(out, lines);
        recurse<FirstState>(out, in, lines, first, [](Out &pixel, FirstState y) { pixel = y; });
        recurse<SecondState>(back, back, lines, second,
                             [=](Out &pixel, SecondState y) { pixel = static_cast<Out>(finish(y)); });
    };
}

// --- Floats: only what is computed first is rounded to single precision at every step ---

auto floatMean(float decay)
{
    const double before = decay, now = static_cast<float>(1 - before);
    return Recursion{asItIs, [=](double x, double last) { return now * x + before * last; }};
}

void smooth(Axis axis, const HostBuffer &to, const HostBuffer &from, float decay, double scale)
{
    along<float, float>(axis, to, from, thereAndBack<float, double>(floatMean(decay), floatMean(decay), [=](double y) {
                            return scale * y;
                        }));
}

void derive(Axis axis, const HostBuffer &to, const HostBuffer &from, float decay)
{
    const double sign = axis == Rows ? -1 : 1;
    const auto pass = twoHalves<float, double>(floatMean(decay), asItIs, floatMean(decay),
                                               [=](float pixel, double y) { return sign * (y - pixel); });
    along<float, float>(axis, to, from, rowsFromTheEnd(axis, pass));
}

void floatResponse(const HostBuffer &result, const HostBuffer &source, float b, Response response)
{
    const double firstGain = 4.0 / b, secondGain = 2 * (1 + 1.0 / b);
    const auto second = [&](Axis axis) {
        smooth(axis, result, source, b, 1);
        forEachPixel<float>(result, std::minus<float>{}, rowsOf<float>(result), rowsOf<float>(source));
        smooth(other(axis), result, result, b, secondGain);
    };
    switch (response) {
    case Response::Smooth: smooth(Columns, result, source, b, 1); return smooth(Rows, result, result, b, 1);
    case Response::X: derive(Rows, result, source, b); return smooth(Columns, result, result, b, firstGain);
    case Response::Y: derive(Columns, result, source, b); return smooth(Rows, result, result, b, firstGain);
    case Response::XX: return second(Rows);
    case Response::YY: return second(Columns);
    case Response::XY:
        derive(Rows, result, source, b);
        derive(Columns, result, result, b);
        const auto gain = static_cast<float>(0.25 / b * secondGain);
        return forEachPixel<float>(result, std::multiplies<float>{}, rowsOf<float>(result), Constant<float>{gain});
    }
}

// --- Integers: 128 times the pixels, and decays in units of 1/128 ---

using S16 = std::int16_t;
using U8 = std::uint8_t;

// What a result is multiplied by: factor / 2^shift.
struct Gain {
    std::int32_t factor = 1;
    int shift = 0;

    std::int32_t operator()(std::int32_t value) const
    {
        return (value * factor + (shift == 0 ? 0 : 1 << (shift - 1))) >> shift;
    }
};

// gain / 2^bits, as exactly as the highest factor allows.
Gain gainOf(double gain, int bits, double highestFactor)
{
    const int shift = std::bit_width(static_cast<std::uint32_t>(highestFactor / gain)) - 1;
    return {static_cast<std::int32_t>(std::ldexp(gain, shift)), shift + bits};
}

// Of pixels times 2^left.
auto wholeMean(std::int32_t decay, int left = 0)
{
    return Recursion{
        [=](std::int32_t x) { return x << left; },
        [=](std::int32_t x, std::int32_t last) { return ((128 - decay) * (x << left) + decay * last + 64) >> 7; }};
}

void smoothPixels(Axis axis, const HostBuffer &to, const HostBuffer &from, std::int32_t decay)
{
    along<S16, U8>(axis, to, from, thereAndBack<S16, S16>(wholeMean(decay, 7), wholeMean(decay), asItIs));
}
template <class Finish>
void smoothAgain(Axis axis, const HostBuffer &plane, std::int32_t decay, const Finish &finish)
{
    along<S16, S16>(axis, plane, plane, thereAndBack<S16, S16>(wholeMean(decay), wholeMean(decay), finish));
}

template <class In, class Start, class Next, class Finish>
void deriveWhole(Axis axis, const HostBuffer &to, const HostBuffer &from, const Recursion<Start, Next> &recursion,
                 const Finish &finish)
{
    along<S16, In>(axis, to, from,
                   twoHalves<S16, S16>(recursion, asItIs, recursion,
                                       [=](std::int32_t pixel, std::int32_t y) { return finish(y - pixel); }));
}
void derivePixels(Axis axis, const HostBuffer &to, const HostBuffer &from, std::int32_t decay, std::int32_t sign = 1)
{
    const Recursion recursion{
        [](std::int32_t x) { return x << 7; },
        [=](std::int32_t x, std::int32_t last) { return ((decay * last) >> 7) + (128 - decay) * x; }};
    deriveWhole<U8>(axis, to, from, recursion, [=](std::int32_t difference) { return sign * difference; });
}

// Derives the derivative across down as well, with the gain of XY. MMX halves it and rounds every term by itself.
void deriveAgain(const HostBuffer &plane, std::int32_t decay, const Gain &gain, bool mmx)
{
    if (mmx)
        return deriveWhole<S16>(Columns, plane, plane,
                                Recursion{[](std::int32_t x) { return x >> 1; },
                                          [=](std::int32_t x, std::int32_t last) {
                                              return ((decay * last) >> 7) + (((128 - decay) * (x >> 1)) >> 7);
                                          }},
                                [=](std::int32_t difference) {
                                    const std::int32_t product = (difference * gain.factor) >> 16;
                                    return gain.shift < 17 ? product * 2 : product >> (gain.shift - 17);
                                });
    deriveWhole<S16>(
        Columns, plane, plane,
        Recursion{asItIs, [=](std::int32_t x, std::int32_t last) { return ((128 - decay) * x + decay * last) >> 7; }},
        [=](std::int32_t difference) { return (difference * gain.factor) >> gain.shift; });
}

void wholeResponse(const HostBuffer &result, const HostBuffer &source, double b, Response response, bool mmx)
{
    const auto decay = static_cast<std::int32_t>(128 * b);
    const double c = decay / 128.0, firstGain = 1.0 / static_cast<float>(b), secondGain = 1 + 1 / c;
    const bool half = mmx && decay == 64; // takes gains of 1/16, which are nearly the same
    // The highest factor of a gain: products of the largest value have 30 bits, or the factors of MMX 16.
    const auto highest = [](double largest) { return 1073741823 / largest; };

    const auto second = [&](Axis axis) {
        const double largest = std::max(32767 * c / (c + 1), 65534 * c * (1 - c) / ((c + 1) * (c + 1)));
        smoothPixels(axis, result, source, decay);
        forEachPixel<S16>(
            result, [](S16 smoothed, U8 pixel) { return static_cast<S16>(smoothed - (pixel << 7)); },
            rowsOf<S16>(result), rowsOf<U8>(source));
        smoothAgain(other(axis), result, decay, gainOf(secondGain, 6, mmx ? 32767 : highest(largest)));
    };
    switch (response) {
    case Response::Smooth:
        smoothPixels(Columns, result, source, decay);
        return smoothAgain(Rows, result, decay, Gain{1, 7});
    case Response::X:
        derivePixels(Rows, result, source, decay);
        if (half) {
            const Recursion mean{asItIs, [](std::int32_t x, std::int32_t last) { return (last + x) >> 1; }};
            return along<S16, S16>(Columns, result, result, thereAndBack<S16, S16>(mean, mean, Gain{1, 4}));
        }
        return smoothAgain(Columns, result, decay, gainOf(firstGain, 5, mmx ? 32767 : highest(255 * decay)));
    case Response::Y: {
        // MMX derives with the opposite sign, and mends that in the end.
        derivePixels(Columns, result, source, decay, mmx ? -1 : 1);
        if (half)
            return smoothAgain(Rows, result, decay, [](std::int32_t value) { return -((value + 8) >> 4); });
        Gain gain = gainOf(firstGain, 5, highest(255 * decay));
        gain.factor = mmx ? -gain.factor : gain.factor;
        return smoothAgain(Rows, result, decay, gain);
    }
    case Response::XX: return second(Rows);
    case Response::YY: return second(Columns);
    case Response::XY:
        derivePixels(Rows, result, source, decay);
        return deriveAgain(result, decay, gainOf(secondGain * 0.25 / c, 6, mmx ? 32767 : highest(65534 * c * c)), mmx);
    }
}

} // namespace

void firstOrderResponse(const HostBuffer &result, const HostBuffer &source, double smoothness, Response response,
                        Arithmetic arithmetic)
{
    const double b = ShenDecayFromSmoothness(smoothness);
    if (arithmetic != Arithmetic::Floats)
        return wholeResponse(result, source, b, response, arithmetic == Arithmetic::Mmx);
    // Second derivatives of floats and integers have the same decay.
    const double known = response < Response::XX ? b : std::trunc(128 * b) / 128;
    floatResponse(result, source, static_cast<float>(known), response);
}

} // namespace pelx::pim
