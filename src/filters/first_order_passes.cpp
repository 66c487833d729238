// The passes of the first order. To smooth a line, one recursion runs from its start to its end, and another one over
// the results of the first back; the difference of two such recursions over the pixels is the derivative. Integers are
// exact to the last bit: their roundings and shifts are part of the filter.
#include "filters/first_order_passes.h"

#include "core/buffer_object.h"
#include "filters/recursion.h"
#include "filters/smoothness.h"

#include <bit>
#include <cmath>
#include <functional>

namespace pelx::pim {

namespace {

using Axis = bool;
constexpr Axis Rows = false, Columns = true;

template <class Out, class In, class Filter>
void along(Axis axis, const HostBuffer &to, const HostBuffer &from, const Filter &filter)
{
    axis == Rows ? alongRows<Out, In>(to, from, filter) : alongColumns<Out, In>(to, from, filter);
}

// --- Floats: only the first recursion is rounded to single precision at every step ---

struct FloatMean {
    static constexpr int lag = 0, steady = 1;
    float decay, rest = static_cast<float>(1.0 - decay);

    template <int Position>
    double at(float x, float, double last, double) const
    {
        return Position == 0 ? x : double{rest} * x + double{decay} * last;
    }
};

void smoothFloats(Axis axis, const HostBuffer &to, const HostBuffer &from, float decay, double scale)
{
    along<float, float>(axis, to, from, [=](PixelRows<float> out, PixelRows<float> in, Lines lines) {
        const PixelRows<float> back = backwards(out, lines);
        recurse<float>(out, in, lines, FloatMean{decay}, [](float &pixel, float y) { pixel = y; });
        recurse<double>(back, back, lines, FloatMean{decay},
                        [=](float &pixel, double y) { pixel = static_cast<float>(scale * y); });
    });
}

// Columns start from the top, rows from the right.
void deriveFloats(Axis axis, const HostBuffer &to, const HostBuffer &from, float decay)
{
    const double sign = axis == Rows ? -1 : 1;
    along<float, float>(axis, to, from, [=](PixelRows<float> out, PixelRows<float> in, Lines lines) {
        PixelRows<float> backOut = backwards(out, lines), backIn = backwards(in, lines);
        if (axis == Rows) {
            std::swap(out, backOut);
            std::swap(in, backIn);
        }
        recurse<float>(out, in, lines, FloatMean{decay}, [](float &pixel, float y) { pixel = y; });
        recurse<double>(backOut, backIn, lines, FloatMean{decay},
                        [=](float &pixel, double y) { pixel = static_cast<float>(sign * (y - pixel)); });
    });
}

void floatResponse(const HostBuffer &result, const HostBuffer &source, float b, Response response)
{
    const double secondGain = 2 * (1 + 1.0 / b);
    const auto second = [&](Axis axis) {
        smoothFloats(axis, result, source, b, 1);
        forEachPixel<float>(result, std::minus<float>{}, rowsOf<float>(result), rowsOf<float>(source));
        smoothFloats(!axis, result, result, b, secondGain);
    };
    switch (response) {
    case Response::Smooth: smoothFloats(Columns, result, source, b, 1); return smoothFloats(Rows, result, result, b, 1);
    case Response::X: deriveFloats(Rows, result, source, b); return smoothFloats(Columns, result, result, b, 4.0 / b);
    case Response::Y: deriveFloats(Columns, result, source, b); return smoothFloats(Rows, result, result, b, 4.0 / b);
    case Response::XX: return second(Rows);
    case Response::YY: return second(Columns);
    case Response::XY: {
        const WorkPiece across = makeWorkPiece(*result.system, result.sizeX, result.sizeY, result.type);
        deriveFloats(Rows, across.piece, source, b);
        deriveFloats(Columns, result, across.piece, b);
        const float gain = static_cast<float>(0.25 / b * secondGain);
        forEachPixel<float>(result, std::multiplies<float>{}, rowsOf<float>(result), Constant<float>{gain});
    }
    }
}

// --- Integers: 128 times the pixels, and decays in units of 1/128 ---

using S16 = std::int16_t;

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

struct WholeMean {
    static constexpr int lag = 0, steady = 1;
    std::int32_t decay;
    int left = 0; // shift of the pixels

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t) const
    {
        return Position == 0 ? x << left : ((128 - decay) * (x << left) + decay * last + 64) >> 7;
    }
};

// Of two equal weights, rounded down.
struct HalfMean {
    static constexpr int lag = 0, steady = 1;

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t) const
    {
        return Position == 0 ? x : (last + x) >> 1;
    }
};

template <class In, class Mean, class Finish>
void smoothWhole(Axis axis, const HostBuffer &to, const HostBuffer &from, const Mean &first, const Mean &second,
                 const Finish &finish)
{
    along<S16, In>(axis, to, from, [=](PixelRows<S16> out, PixelRows<In> in, Lines lines) {
        const PixelRows<S16> back = backwards(out, lines);
        recurse<S16>(out, in, lines, first, [](S16 &pixel, std::int32_t y) { pixel = static_cast<S16>(y); });
        recurse<S16>(back, back, lines, second,
                     [=](S16 &pixel, std::int32_t y) { pixel = static_cast<S16>(finish(y)); });
    });
}
void smoothPixels(Axis axis, const HostBuffer &to, const HostBuffer &from, std::int32_t decay)
{
    smoothWhole<std::uint8_t>(axis, to, from, WholeMean{decay, 7}, WholeMean{decay}, Gain{});
}
template <class Finish>
void smoothAgain(Axis axis, const HostBuffer &plane, std::int32_t decay, const Finish &finish)
{
    smoothWhole<S16>(axis, plane, plane, WholeMean{decay}, WholeMean{decay}, finish);
}

// Weighs the new pixel and the last state, each rounded down by itself.
struct Steps {
    static constexpr int lag = 0, steady = 1;
    std::int32_t decay;

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t) const
    {
        return Position == 0 ? x << 7 : ((decay * last) >> 7) + (128 - decay) * x;
    }
};

template <class In, class Recursion, class Finish>
void deriveWhole(Axis axis, const HostBuffer &to, const HostBuffer &from, const Recursion &recursion,
                 const Finish &finish)
{
    along<S16, In>(axis, to, from, [=](PixelRows<S16> out, PixelRows<In> in, Lines lines) {
        recurse<S16>(out, in, lines, recursion, [](S16 &pixel, std::int32_t y) { pixel = static_cast<S16>(y); });
        recurse<S16>(backwards(out, lines), backwards(in, lines), lines, recursion,
                     [=](S16 &pixel, std::int32_t y) { pixel = static_cast<S16>(finish(y - pixel)); });
    });
}

// The derivative of a derivative.
struct StepsAgain {
    static constexpr int lag = 0, steady = 1;
    std::int32_t decay;

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t) const
    {
        return Position == 0 ? x : ((128 - decay) * x + decay * last) >> 7;
    }
};
// The same of halved pixels, with each term rounded down.
struct HalvedStepsAgain {
    static constexpr int lag = 0, steady = 1;
    std::int32_t decay;

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t) const
    {
        return Position == 0 ? x >> 1 : ((decay * last) >> 7) + (((128 - decay) * (x >> 1)) >> 7);
    }
};

// The derivative across, again down; with the gain of XY.
void deriveAgain(const HostBuffer &to, const HostBuffer &from, std::int32_t decay, const Gain &gain, bool mmx)
{
    if (mmx)
        deriveWhole<S16>(Columns, to, from, HalvedStepsAgain{decay}, [=](std::int32_t difference) {
            const std::int32_t product = (-difference * -gain.factor) >> 16;
            return gain.shift < 17 ? product * 2 : product >> (gain.shift - 17);
        });
    else
        deriveWhole<S16>(Columns, to, from, StepsAgain{decay},
                         [=](std::int32_t difference) { return (difference * gain.factor) >> gain.shift; });
}

void wholeResponse(const HostBuffer &result, const HostBuffer &source, double b, Response response, bool mmx)
{
    const auto decay = static_cast<std::int32_t>(128 * b);
    const bool half = mmx && decay == 64;
    const double c = decay / 128.0;

    // The factor of a gain: products of the largest value have 30 bits; MMX takes factors of 16 bits instead.
    const auto highestFactor = [](bool narrow, double largest) { return narrow ? 32767 : 1073741823 / largest; };
    const double firstGain = 1.0 / static_cast<float>(b);

    const auto second = [&](Axis axis) {
        const double largest = std::max(32767 * c / (c + 1), 65534 * c * (1 - c) / ((c + 1) * (c + 1)));
        smoothPixels(axis, result, source, decay);
        forEachPixel<S16>(
            result, [](S16 smoothed, std::uint8_t pixel) { return static_cast<S16>(smoothed - (pixel << 7)); },
            rowsOf<S16>(result), rowsOf<std::uint8_t>(source));
        smoothAgain(!axis, result, decay, gainOf(1 + 1 / c, 6, highestFactor(mmx, largest)));
    };
    switch (response) {
    case Response::Smooth:
        smoothPixels(Columns, result, source, decay);
        return smoothAgain(Rows, result, decay, Gain{1, 7});
    case Response::X:
        deriveWhole<std::uint8_t>(Rows, result, source, Steps{decay}, Gain{});
        if (half)
            return smoothWhole<S16>(Columns, result, result, HalfMean{}, HalfMean{}, Gain{1, 4});
        return smoothAgain(Columns, result, decay, gainOf(firstGain, 5, highestFactor(mmx, 255 * decay)));
    case Response::Y: {
        // MMX derives with the opposite sign, and mends that in the end.
        deriveWhole<std::uint8_t>(Columns, result, source, Steps{decay}, Gain{mmx ? -1 : 1, 0});
        if (half)
            return smoothAgain(Rows, result, decay, [](std::int32_t value) { return -((value + 8) >> 4); });
        Gain gain = gainOf(firstGain, 5, highestFactor(false, 255 * decay));
        gain.factor = mmx ? -gain.factor : gain.factor;
        return smoothAgain(Rows, result, decay, gain);
    }
    case Response::XX: return second(Rows);
    case Response::YY: return second(Columns);
    case Response::XY: {
        const WorkPiece across = makeWorkPiece(*result.system, result.sizeX, result.sizeY, result.type);
        deriveWhole<std::uint8_t>(Rows, across.piece, source, Steps{decay}, Gain{});
        const Gain gain = gainOf((1 + 1 / c) * 0.25 / c, 6, highestFactor(mmx, 65534 * c * c));
        return deriveAgain(result, across.piece, decay, gain, mmx);
    }
    }
}

} // namespace

void firstOrderResponse(const HostBuffer &result, const HostBuffer &source, double smoothness, Response response,
                        Arithmetic arithmetic)
{
    const double b = ShenDecayFromSmoothness(smoothness);
    if (arithmetic != Arithmetic::Floats)
        return wholeResponse(result, source, b, response, arithmetic == Arithmetic::Mmx);
    // Second derivatives have the same gains with integers.
    const double known = response < Response::XX ? b : std::trunc(128 * b) / 128;
    floatResponse(result, source, static_cast<float>(known), response);
}

} // namespace pelx::pim
