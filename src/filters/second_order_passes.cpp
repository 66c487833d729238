// The passes of the second order: each pixel becomes the sum (smoothing) or the difference (derivative) of two
// recursions, one from either end of its row or column. Integers are exact to the last bit: their roundings and shifts
// are part of the filter.
#include "filters/second_order_passes.h"

#include "core/buffer_object.h"
#include "filters/recursion.h"
#include "filters/smoothness.h"

#include <cmath>

namespace pelx::pim {

namespace {

struct Parameters {
    explicit Parameters(double filterAlpha) : alpha(filterAlpha) {}

    double alpha;
    double e = std::exp(-alpha), e2 = std::exp(-2 * alpha);
    double k = (1 - e) * (1 - e) / (1 + 2 * alpha * e - e2); // weight of the pixel itself when smoothed
    double g = (1 - e) * (1 - e);                            // weight of its neighbour in a derivative
};

// The same filter from the other end of each line.
template <class Filter>
auto fromTheEnd(const Filter &filter)
{
    return [=](auto out, auto in, Lines lines) { filter(backwards(out, lines), backwards(in, lines), lines); };
}

// --- Floats: the half that is computed first is rounded to single precision at every step, the other one isn't ---

template <int Lag>
struct FloatRecursion {
    static constexpr int lag = Lag, steady = 1;
    double start, now, before, y1, y2; // the weights

    template <int Position>
    double at(float x, float xBefore, double last, double beforeLast) const
    {
        return Position == 0 ? start * x : now * x + before * xBefore + y1 * last + y2 * beforeLast;
    }
};

template <int Lag>
auto floatFilter(const FloatRecursion<Lag> &first, double firstScale, const FloatRecursion<1> &second, double scale)
{
    return [=](PixelRows<float> out, PixelRows<float> in, Lines lines) {
        recurse<float>(out, in, lines, first, [](float &pixel, float y) { pixel = y; });
        recurse<double>(backwards(out, lines), backwards(in, lines), lines, second,
                        [=](float &pixel, double y) { pixel = static_cast<float>(firstScale * pixel + scale * y); });
    };
}

auto smoothFloats(float alpha, double scale)
{
    const Parameters p(alpha);
    const double b1 = 2 * p.e, b2 = -p.e2;
    return floatFilter<0>({(1 + p.k) / 2, p.k, p.k * p.e * (p.alpha - 1), b1, b2}, scale,
                          {(1 - p.k) / 2, p.k * p.e * (p.alpha + 1), -p.k * p.e2, b1, b2}, scale);
}

auto deriveFloats(float alpha, double scale)
{
    const Parameters p(alpha);
    const FloatRecursion<1> recursion{1, p.g, 0, 2 * p.e, -p.e2};
    return floatFilter<1>(recursion, -scale, recursion, scale);
}

void smoothRows(const HostBuffer &to, const HostBuffer &from, float alpha, double scale)
{
    alongRows<float, float>(to, from, smoothFloats(alpha, scale));
}
void smoothColumns(const HostBuffer &to, const HostBuffer &from, float alpha, double scale)
{
    alongColumns<float, float>(to, from, smoothFloats(alpha, scale));
}
void deriveRows(const HostBuffer &to, const HostBuffer &from, float alpha)
{
    alongRows<float, float>(to, from, fromTheEnd(deriveFloats(alpha, -1)));
}
void deriveColumns(const HostBuffer &to, const HostBuffer &from, float alpha, double scale)
{
    alongColumns<float, float>(to, from, deriveFloats(alpha, scale));
}

void floatResponse(const HostBuffer &result, const HostBuffer &source, const HostBuffer &other, double alpha,
                   Response response)
{
    const float plain = static_cast<float>(alpha), steep = static_cast<float>(1.6 * plain);
    switch (response) {
    case Response::Smooth: smoothColumns(other, source, plain, 1); return smoothRows(result, other, plain, 1);
    case Response::X: smoothColumns(other, source, plain, 4); return deriveRows(result, other, plain);
    case Response::Y: deriveColumns(other, source, plain, 1); return smoothRows(result, other, plain, 4);
    case Response::XX:
        smoothColumns(result, source, plain, 2);
        deriveRows(result, result, steep);
        return deriveRows(result, result, steep);
    case Response::YY:
        deriveColumns(result, source, steep, 1);
        deriveColumns(other, result, steep, 1);
        return smoothRows(result, other, plain, 2);
    case Response::XY: deriveRows(other, source, steep); return deriveColumns(result, other, steep, 2);
    }
}

// --- Integers ---

constexpr std::int32_t whole(double value) { return static_cast<std::int32_t>(value); }
constexpr std::int32_t clampTo16(std::int32_t value) { return std::clamp(value, -32768, 32767); }

// Both halves of a filter: keep(y) of the first is stored, add(pixel, y) of the second is the result.
template <class State, class First, class Keep, class Second, class Add>
auto wholeFilter(const First &first, const Keep &keep, const Second &second, const Add &add)
{
    return [=](PixelRows<std::int16_t> out, auto in, Lines lines) {
        recurse<State>(out, in, lines, first,
                       [=](std::int16_t &pixel, std::int32_t y) { pixel = static_cast<std::int16_t>(keep(y)); });
        recurse<State>(backwards(out, lines), backwards(in, lines), lines, second,
                       [=](std::int16_t &pixel, std::int32_t y) { pixel = static_cast<std::int16_t>(add(pixel, y)); });
    };
}

// Calls the visitor with the type of the source's pixels, 8 or signed 16 bits.
template <class Visitor>
void visitWhole(const HostBuffer &source, const Visitor &visitor)
{
    if (source.type == PixelType::U8)
        visitor.template operator()<std::uint8_t>();
    else
        visitor.template operator()<std::int16_t>();
}

// A recursion whose weights are in units of 2^-Bits.
template <int Lag, int Bits>
struct WholeRecursion {
    static constexpr int lag = Lag, steady = 1;
    std::int32_t start, now, before, y1, y2;
    int left = 0; // shift of the pixels

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t xBefore, std::int32_t last, std::int32_t beforeLast) const
    {
        constexpr std::int32_t half = 1 << (Bits - 1);
        if constexpr (Position == 0)
            return (start * (x << left) + half) >> Bits;
        else
            return (now * (x << left) + before * (xBefore << left) + y1 * last + y2 * beforeLast + half) >> Bits;
    }
};

// The recursion that smooths rows, 32 times as large as the pixels. All weights are products of a few, and each product
// is rounded by itself. A line of odd length has one position where the last feedback isn't factorised. With Halves, e
// is taken as 1/2 in the feedback.
template <int Lag, bool Halves>
struct RowRecursion {
    static constexpr int lag = Lag, steady = 3;
    std::int32_t start, now, ratio, second, y1, y2, y2ByY1; // in units of 2^-9
    bool odd;

    static std::int32_t times(std::int32_t weight, std::int32_t value) { return (weight * value + 256) >> 9; }
    static std::int32_t times32(std::int32_t weight, std::int32_t x) { return (weight * x + 8) >> 4; }

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t xBefore, std::int32_t last, std::int32_t beforeLast) const
    {
        if constexpr (Position == 0)
            return (start * x + 512) >> 10;
        else if constexpr (Position == 1)
            return (Lag == 0 ? times(now, times32(ratio, xBefore)) : times32(second, xBefore)) + times32(now, x) +
                   times(y1 + y2, last);
        std::int32_t feedback;
        if constexpr (Halves)
            feedback = last - ((beforeLast + 2) >> 2);
        else
            feedback =
                times(y1, last) + (Position == 2 && odd ? times(y2, beforeLast) : times(y2ByY1, times(y1, beforeLast)));
        return times32(now, x) + times(ratio, times32(now, xBefore)) + feedback;
    }
};

template <bool Halves, class Keep, class Add>
auto smoothWholeRows(const Parameters &p, std::int32_t length, const Keep &keep, const Add &add)
{
    const bool odd = length % 2 != 0;
    const std::int32_t a0 = whole(512 * p.k), a2 = whole(512 * p.k * p.e * (p.alpha + 1)), b1 = whole(1024 * p.e + 0.5),
                       b2 = whole(-(512 * p.e2 + 0.5)), b2ByB1 = whole(-(256 * p.e + 0.5));
    const std::int32_t a1ByA0 = whole(512 * (p.alpha - 1) * p.e), a3ByA2 = whole(-(512 * p.e / (p.alpha + 1) + 0.5));
    const std::int32_t a3 = (a3ByA2 * a2 + 256) >> 9;
    return wholeFilter<std::int32_t>(
        RowRecursion<0, Halves>{whole(32768 * (1 + p.k) / 2), a0, a1ByA0, 0, b1, b2, b2ByB1, odd}, keep,
        RowRecursion<1, Halves>{whole(32768 * (1 - p.k) / 2), a2, a3ByA2, a3, b1, b2, b2ByB1, odd}, add);
}

namespace portable {

// Derivatives are limited to this, times what results are divided by.
constexpr std::int32_t Limit = 1023;

// Divides by 2^shift, toward zero.
constexpr std::int32_t divide(std::int32_t value, int shift)
{
    return (value + ((value >> 31) & ((1 << shift) - 1))) >> shift;
}

// 4 times as large as 8-bit pixels, an eighth of 16-bit ones.
void smoothRows(const HostBuffer &to, const HostBuffer &from, float alpha)
{
    const Parameters p(alpha);
    if (from.type == PixelType::U8)
        alongRows<std::int16_t, std::uint8_t>(to, from,
                                              smoothWholeRows<false>(
                                                  p, from.sizeX, [](std::int32_t y) { return y; },
                                                  [](std::int32_t pixel, std::int32_t y) { return (pixel + y) >> 3; }));
    else
        alongRows<std::int16_t, std::int16_t>(
            to, from,
            smoothWholeRows<false>(
                p, from.sizeX, [](std::int32_t y) { return y >> 5; },
                [](std::int32_t pixel, std::int32_t y) { return std::clamp((pixel + (y >> 5)) >> 3, -Limit, Limit); }));
}

// Divided by 2^right.
void smoothColumns(const HostBuffer &to, const HostBuffer &from, float alpha, int right)
{
    const Parameters p(alpha);
    const std::int32_t b1 = whole(1024 * p.e - 0.5), b2 = whole(-(512 * p.e2 + 0.5));
    alongColumns<std::int16_t, std::int16_t>(
        to, from,
        wholeFilter<std::int16_t>(
            WholeRecursion<0, 9>{whole(256 * (1 + p.k)), whole(512 * p.k), whole(512 * p.k * p.e * (p.alpha - 1) + 0.5),
                                 b1, b2},
            [](std::int32_t y) { return y; },
            WholeRecursion<1, 9>{whole(256 * (1 - p.k)), whole(512 * p.k * p.e * (p.alpha + 1) + 0.5),
                                 whole(0.5 - 512 * p.k * p.e2), b1, b2},
            [=](std::int32_t pixel, std::int32_t y) { return std::clamp(divide(pixel + y, right), -Limit, Limit); }));
}

// The pixels times 2^left; the result is divided by 2^right.
auto derive(float alpha, std::int32_t sign, int left, int right)
{
    const Parameters p(alpha);
    const std::int32_t g = whole(16384 * p.g), b1 = whole(32768 * p.e), b2 = whole(-16384 * p.e2);
    return wholeFilter<std::int16_t>(
        WholeRecursion<1, 14>{16384, g, 0, b1, b2, left}, [](std::int32_t y) { return y; },
        WholeRecursion<1, 14>{-16384, -g, 0, b1, b2, left},
        [=](std::int32_t pixel, std::int32_t y) {
            const std::int32_t difference = sign * (pixel + y), limit = Limit << right;
            return right == 0 ? difference : divide(std::clamp(difference, -limit, limit), right);
        });
}
void deriveRows(const HostBuffer &to, const HostBuffer &from, float alpha, int left)
{
    visitWhole(from, [&]<class In> { alongRows<std::int16_t, In>(to, from, fromTheEnd(derive(alpha, 1, left, 0))); });
}
void deriveColumns(const HostBuffer &to, const HostBuffer &from, float alpha, int left, int right = 0)
{
    visitWhole(from, [&]<class In> { alongColumns<std::int16_t, In>(to, from, derive(alpha, -1, left, right)); });
}

void response(const HostBuffer &result, const HostBuffer &source, const HostBuffer &other, double alpha,
              Response response)
{
    const float plain = static_cast<float>(alpha), steep = static_cast<float>(1.6 * plain);
    switch (response) {
    case Response::Smooth: smoothRows(other, source, plain); return smoothColumns(result, other, plain, 2);
    case Response::X: deriveRows(other, source, plain, 5); return smoothColumns(result, other, plain, 3);
    case Response::Y: deriveColumns(other, source, plain, 5); return smoothRows(result, other, plain);
    case Response::XX:
        deriveRows(other, source, steep, 4);
        deriveRows(other, other, steep, 0);
        return smoothColumns(result, other, plain, 3);
    case Response::YY:
        deriveColumns(result, source, steep, 4);
        deriveColumns(other, result, steep, 0);
        return smoothRows(result, other, plain);
    case Response::XY: deriveRows(other, source, steep, 4); return deriveColumns(result, other, steep, 0, 3);
    }
}

} // namespace portable

namespace mmx {

// Where e is close to 1/2, recursions take it for that.
bool isHalf(const Parameters &p) { return whole(128 * p.e + 0.5) == 64; }

// 32 times as large as the pixels.
void smoothRows(const HostBuffer &to, const HostBuffer &from, double alpha)
{
    const Parameters p(alpha);
    const auto run = [&]<bool Halves>(std::bool_constant<Halves>) {
        alongRows<std::int16_t, std::uint8_t>(to, from,
                                              smoothWholeRows<Halves>(
                                                  p, from.sizeX, [](std::int32_t y) { return y; },
                                                  [](std::int32_t pixel, std::int32_t y) { return pixel + y; }));
    };
    isHalf(p) ? run(std::true_type{}) : run(std::false_type{});
}

// Of pixels times 2, with weights in units of 2^-14.
template <int Lag>
struct SmoothingColumn : WholeRecursion<Lag, 14> {
    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t xBefore, std::int32_t last, std::int32_t beforeLast) const
    {
        if constexpr (Position == 0)
            return ((2 * x * this->start) >> 16) * 2;
        else
            return clampTo16(WholeRecursion<Lag, 14>::template at<Position>(x, xBefore, last, beforeLast));
    }
};

// Twice as large, then divided by 2^right.
void smoothColumns(const HostBuffer &to, const HostBuffer &from, double alpha, int right)
{
    const Parameters p(alpha);
    const std::int32_t a0 = whole(16384 * p.k), a1ByA0 = whole(16384 * (p.alpha - 1) * p.e + 0.5),
                       a2ByA0 = whole(16384 * (p.alpha + 1) * p.e + 0.5), b1 = whole(32768 * p.e + 0.5),
                       b2 = whole(-(16384 * p.e2 + 0.5));
    const std::int32_t half = 1 << (right - 1);
    alongColumns<std::int16_t, std::int16_t>(
        to, from,
        wholeFilter<std::int16_t>(
            SmoothingColumn<0>{{whole(32768 * (1 + p.k) / 2), a0, (a1ByA0 * a0) >> 14, b1, b2, 1}},
            [=](std::int32_t y) { return (y + half) >> right; },
            SmoothingColumn<1>{{whole(32768 * (0.99 - p.k) / 2), (a2ByA0 * a0) >> 14, (b2 * a0) >> 14, b1, b2, 1}},
            [=](std::int32_t pixel, std::int32_t y) { return pixel + ((y + half) >> right); }));
}

// Negative, like both of the following.
template <bool Halves>
struct DerivativeRow {
    static constexpr int lag = 1, steady = 3;
    std::int32_t g, y1, y2, y2ByY1; // in units of 2^-14
    int left;                       // shift of the pixels
    bool odd;

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t beforeLast) const
    {
        const std::int32_t pixel = x << left;
        if constexpr (Position < 2)
            return -pixel;
        else if constexpr (Halves)
            return last - (beforeLast >> 2) - (pixel >> 2);
        const std::int32_t far = Position == 2 && odd ? y2 * beforeLast : y2ByY1 * ((y1 * beforeLast) >> 14);
        return ((y1 * last) >> 14) + (far >> 14) + ((g * pixel) >> 14);
    }
};

template <bool Halves>
struct DerivativeColumn : WholeRecursion<1, 14> {
    static constexpr int steady = Halves ? 3 : 2;

    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t xBefore, std::int32_t last, std::int32_t beforeLast) const
    {
        if constexpr (Position < 2)
            return -2 * x;
        else if constexpr (Halves)
            return last + (-beforeLast >> 2) + (Position == 2 ? -(x >> 1) : -x >> 1);
        else
            return clampTo16(WholeRecursion<1, 14>::template at<Position>(x, xBefore, last, beforeLast));
    }
};

// 32 times as large as 8-bit pixels, as large as 16-bit ones.
void deriveRows(const HostBuffer &to, const HostBuffer &from, double alpha)
{
    const Parameters p(alpha);
    const bool narrow = from.type == PixelType::U8;
    const std::int32_t g = narrow ? whole(-16384 * p.g) : whole(-(16384 * p.g + 0.5));
    const auto run = [&]<class In, bool Halves>(std::type_identity<In>, std::bool_constant<Halves>) {
        const DerivativeRow<Halves> recursion{g,
                                              whole(32768 * p.e + 0.5),
                                              whole(-(16384 * p.e2 + 0.5)),
                                              whole(-(8192 * p.e + 0.5)),
                                              narrow ? 5 : 0,
                                              from.sizeX % 2 != 0};
        alongRows<std::int16_t, In>(to, from,
                                    wholeFilter<std::int16_t>(
                                        recursion, [](std::int32_t y) { return y; }, recursion,
                                        [](std::int32_t pixel, std::int32_t y) { return pixel - y; }));
    };
    if (!narrow)
        run(std::type_identity<std::int16_t>{}, std::false_type{});
    else if (isHalf(p))
        run(std::type_identity<std::uint8_t>{}, std::true_type{});
    else
        run(std::type_identity<std::uint8_t>{}, std::false_type{});
}

// Twice as large, then divided by 2^right.
void deriveColumns(const HostBuffer &to, const HostBuffer &from, double alpha, int right)
{
    const Parameters p(alpha);
    const auto run = [&]<bool Halves>(std::bool_constant<Halves>) {
        const DerivativeColumn<Halves> recursion{
            {0, whole(-16384 * p.g), 0, whole(32768 * p.e + 0.5), whole(-(16384 * p.e2 + 0.5)), 1}};
        alongColumns<std::int16_t, std::int16_t>(
            to, from,
            wholeFilter<std::int16_t>(
                recursion, [=](std::int32_t y) { return y >> right; }, recursion,
                [=](std::int32_t pixel, std::int32_t y) { return pixel - (y >> right); }));
    };
    isHalf(p) ? run(std::true_type{}) : run(std::false_type{});
}

void response(const HostBuffer &result, const HostBuffer &source, const HostBuffer &other, double alpha,
              Response response)
{
    const double plain = static_cast<float>(alpha), steep = 1.6 * plain;
    switch (response) {
    case Response::Smooth: smoothRows(other, source, plain); return smoothColumns(result, other, plain, 6);
    case Response::X: deriveRows(other, source, plain); return smoothColumns(result, other, plain, 4);
    case Response::Y: smoothRows(other, source, plain); return deriveColumns(result, other, plain, 4);
    case Response::XX:
        deriveRows(other, source, steep);
        deriveRows(other, other, steep);
        return smoothColumns(result, other, plain, 5);
    case Response::YY:
        smoothRows(result, source, plain);
        deriveColumns(other, result, steep, 1);
        return deriveColumns(result, other, steep, 5);
    case Response::XY: deriveRows(other, source, steep); return deriveColumns(result, other, steep, 5);
    }
}

} // namespace mmx

} // namespace

void secondOrderResponse(const HostBuffer &result, const HostBuffer &source, double smoothness, Response response,
                         Arithmetic arithmetic)
{
    const double alpha = DericheAlphaFromSmoothness(smoothness);
    const WorkPiece other = makeWorkPiece(*result.system, result.sizeX, result.sizeY, result.type);
    const auto run = arithmetic == Arithmetic::Floats ? floatResponse
                     : arithmetic == Arithmetic::Mmx  ? mmx::response
                                                      : portable::response;
    run(result, source, other.piece, alpha, response);
}

} // namespace pelx::pim
