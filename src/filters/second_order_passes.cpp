// The passes of the second order: each pixel becomes the sum (smoothing) or the difference (derivative) of two
// recursions, one from either end of its row or column. Integers are exact to the last bit: their roundings and shifts
// are part of the filter.
#include "filters/second_order_passes.h"

#include "filters/recursion.h"
#include "filters/smoothness.h"

#include <cmath>

namespace pelx::pim {

namespace {

// Filters an image in a chain of passes over rows and columns, in floats or in one of two integer
// forms. The entry point at the end turns smoothness into alpha and picks the form; its response
// function then runs the passes, the first from source to result, the later ones in place. Each
// pass derives weights from the same parameters, builds one recursion per direction, has the two
// joined and runs them strip by strip. Integer passes hand on values scaled by powers of two, so
// the scale that one pass leaves and the shift in the next belong together.
constexpr Axis Rows = Axis::Rows, Columns = Axis::Columns;

// Members are computed in the order of their declaration, so alpha must come first, and e and e2
// before k. Alpha must be above 0, where k would become 0 / 0. For alpha = ln 2, e is 0.5, e2
// 0.25, g 0.25 and k 0.25 / 1.443 = 0.173.
struct Parameters {
    explicit Parameters(double filterAlpha) : alpha(filterAlpha) {}

    double alpha;
    double e = std::exp(-alpha), e2 = std::exp(-2 * alpha);
    double k = (1 - e) * (1 - e) / (1 + 2 * alpha * e - e2); // weight of the pixel itself when smoothed
    double g = (1 - e) * (1 - e);                            // weight of its neighbour in a derivative
};

// --- Floats: only the half that is computed first is rounded to single precision at every step ---

template <int Lag>
struct FloatRecursion {
    // With lag 0 a recursion takes in the pixel it computes, with lag 1 only those behind it, so
    // that two halves of a smoothing count that pixel once. From position `steady` on, one formula
    // serves all positions.
    static constexpr int lag = Lag, steady = 1;
    double start, now, before, y1, y2; // the weights

    template <int Position>
    double at(float x, float xBefore, double last, double beforeLast) const
    {
        return Position == 0 ? start * x : now * x + before * xBefore + y1 * last + y2 * beforeLast;
    }
};

void smooth(Axis axis, const HostBuffer &to, const HostBuffer &from, float alpha, double scale)
{
    const Parameters p(alpha);
    // The start is where the recursion would settle if the edge pixel went on for ever: k (1 + e
    // (alpha - 1)) / (1 - e)^2 = (1 + k) / 2. The other half starts with (1 - k) / 2, so a flat
    // line gives itself, times scale.
    const FloatRecursion<0> first{(1 + p.k) / 2, p.k, p.k * p.e * (p.alpha - 1), 2 * p.e, -p.e2};
    const FloatRecursion<1> second{(1 - p.k) / 2, p.k * p.e * (p.alpha + 1), -p.k * p.e2, 2 * p.e, -p.e2};
    along<float, float>(axis, to, from, twoHalves<float, double>(first, asItIs, second, [=](float pixel, double y) {
                            return scale * (pixel + y);
                        }));
}

void derive(Axis axis, const HostBuffer &to, const HostBuffer &from, float alpha, double scale = 1)
{
    const Parameters p(alpha);
    // Since g + 2e - e^2 = 1, a flat line keeps its value from a start weight of 1, and the two
    // halves cancel.
    const FloatRecursion<1> recursion{1, p.g, 0, 2 * p.e, -p.e2};
    // In columns, second half minus first is later minus earlier pixels. Rows run from the end,
    // which swaps the halves, so the sign is turned to keep rising values positive.
    const double signedScale = axis == Rows ? -scale : scale;
    const auto pass = twoHalves<float, double>(recursion, asItIs, recursion,
                                               [=](float pixel, double y) { return signedScale * (y - pixel); });
    along<float, float>(axis, to, from, rowsFromTheEnd(axis, pass));
}

void floatResponse(const HostBuffer &result, const HostBuffer &source, double alpha, Response response)
{
    const float plain = static_cast<float>(alpha), steep = static_cast<float>(1.6 * plain);
    switch (response) {
    case Response::Smooth: smooth(Columns, result, source, plain, 1); return smooth(Rows, result, result, plain, 1);
    case Response::X: smooth(Columns, result, source, plain, 4); return derive(Rows, result, result, plain);
    case Response::Y: derive(Columns, result, source, plain); return smooth(Rows, result, result, plain, 4);
    case Response::XX:
        // The whole factor of 2 is applied here; both derivatives keep the scale.
        smooth(Columns, result, source, plain, 2);
        derive(Rows, result, result, steep);
        return derive(Rows, result, result, steep);
    case Response::YY:
        derive(Columns, result, source, steep);
        derive(Columns, result, result, steep);
        return smooth(Rows, result, result, plain, 2);
    case Response::XY: derive(Rows, result, source, steep); return derive(Columns, result, result, steep, 2);
    }
}

// --- Integers ---

using S16 = std::int16_t;
using U8 = std::uint8_t;

// Truncates toward zero, so a weight is rounded to nearest only where 0.5 is added with its own
// sign: whole(2.7) is 2, whole(-(2.7 + 0.5)) is -3.
constexpr std::int32_t whole(double value) { return static_cast<std::int32_t>(value); }
constexpr std::int32_t clampTo16(std::int32_t value) { return std::clamp(value, -32768, 32767); }

// Runs a pass over 8-bit or signed 16-bit pixels.
template <class Pass>
void alongWhole(Axis axis, const HostBuffer &to, const HostBuffer &from, const Pass &pass)
{
    // Any type but U8 is read as S16. The output is S16 either way, so the result must be of that
    // type, and passes in place take the second branch.
    from.type == PixelType::U8 ? along<S16, U8>(axis, to, from, pass) : along<S16, S16>(axis, to, from, pass);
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
        // Rounds to nearest, ties upward. With 14 bits, start 16384 and left 5, a pixel of 100
        // gives (16384 * 3200 + 8192) >> 14 = 3200.
        constexpr std::int32_t half = 1 << (Bits - 1);
        if constexpr (Position == 0)
            return (start * (x << left) + half) >> Bits;
        else
            return (now * (x << left) + before * (xBefore << left) + y1 * last + y2 * beforeLast + half) >> Bits;
    }
};

// Smooths rows, 32 times as large as the pixels. Most weights are products of others, and each product is rounded by
// itself; a line of odd length has one position where the last one isn't. With Halves, e is taken for 1/2 in the
// feedback.
template <int Lag, bool Halves>
struct RowRecursion {
    static constexpr int lag = Lag, steady = 3;
    // Two weights are kept as quotients: the previous pixel weighs beforeByNow * now, the value
    // before last y2ByY1 * y1. `second` is the first of these products multiplied out; only lag 1
    // reads it, at position 1.
    std::int32_t start, now, beforeByNow, second, y1, y2, y2ByY1; // in units of 2^-9
    bool odd;

    static std::int32_t times(std::int32_t weight, std::int32_t value) { return (weight * value + 256) >> 9; }
    // Shifting by 4 instead of 9 leaves the factor 32: weight 256, a half, and pixel 100 give
    // (25600 + 8) >> 4 = 1600 = 32 * 50.
    static std::int32_t times32(std::int32_t weight, std::int32_t x) { return (weight * x + 8) >> 4; }

    // Position 1 has a single value behind it, which stands for both earlier ones, hence y1 + y2.
    // The start weight is in units of 2^-15, so that a shift by 10 leaves the factor 32, too.
    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t xBefore, std::int32_t last, std::int32_t beforeLast) const
    {
        if constexpr (Position == 0)
            return (start * x + 512) >> 10;
        else if constexpr (Position == 1)
            return (Lag == 0 ? times(now, times32(beforeByNow, xBefore)) : times32(second, xBefore)) + times32(now, x) +
                   times(y1 + y2, last);
        // The order of the factors decides which product gets rounded. For lag 0, position 1
        // multiplies the other way round, so the two can't be merged without changing low bits.
        const std::int32_t known = times32(now, x) + times(beforeByNow, times32(now, xBefore));
        if constexpr (Halves)
            return known + last - ((beforeLast + 2) >> 2);
        else
            return known + times(y1, last) +
                   (Position == 2 && odd ? times(y2, beforeLast) : times(y2ByY1, times(y1, beforeLast)));
    }
};

// `length` must be that of the filtered rows, as its parity selects the rounding at position 2.
template <bool Halves, class Keep, class Add>
auto smoothRow(const Parameters &p, std::int32_t length, const Keep &keep, const Add &add)
{
    const bool odd = length % 2 != 0;
    const std::int32_t a0 = whole(512 * p.k), a2 = whole(512 * p.k * p.e * (p.alpha + 1)), b1 = whole(1024 * p.e + 0.5),
                       b2 = whole(-(512 * p.e2 + 0.5)), b2ByB1 = whole(-(256 * p.e + 0.5));
    const std::int32_t a1ByA0 = whole(512 * (p.alpha - 1) * p.e), a3ByA2 = whole(-(512 * p.e / (p.alpha + 1) + 0.5));
    const std::int32_t a3 = (a3ByA2 * a2 + 256) >> 9;
    return twoHalves<std::int32_t, std::int32_t>(
        RowRecursion<0, Halves>{whole(16384 * (1 + p.k)), a0, a1ByA0, 0, b1, b2, b2ByB1, odd}, keep,
        RowRecursion<1, Halves>{whole(16384 * (1 - p.k)), a2, a3ByA2, a3, b1, b2, b2ByB1, odd}, add);
}

namespace portable {

constexpr std::int32_t Limit = 1023; // of derivatives

// Divides by 2^shift, toward zero.
constexpr std::int32_t divide(std::int32_t value, int shift)
{
    // Only negative values get the bias: -5 by 2 bits is (-5 + 3) >> 2 = -1, where a bare shift
    // gives -2.
    return (value + ((value >> 31) & ((1 << shift) - 1))) >> shift;
}

// 4 times as large as 8-bit pixels, an eighth of 16-bit ones.
void smoothRows(const HostBuffer &to, const HostBuffer &from, float alpha)
{
    // The recursion yields 32 times the pixels. From 8 bits, 100 becomes 3200, then 400. From 16
    // bits, each half also loses 5 bits first: 8000 becomes about 1000, and sums are cut off at
    // 1023.
    const bool narrow = from.type == PixelType::U8;
    const int down = narrow ? 0 : 5;
    const std::int32_t limit = narrow ? 32767 : Limit;
    alongWhole(
        Rows, to, from,
        smoothRow<false>(
            Parameters(alpha), from.sizeX, [=](std::int32_t y) { return y >> down; },
            [=](std::int32_t pixel, std::int32_t y) { return std::clamp((pixel + (y >> down)) >> 3, -limit, limit); }));
}

// Divided by 2^right.
void smoothColumns(const HostBuffer &plane, float alpha, int right)
{
    const Parameters p(alpha);
    const std::int32_t b1 = whole(1024 * p.e - 0.5), b2 = whole(-(512 * p.e2 + 0.5));
    const WholeRecursion<0, 9> first{whole(256 * (1 + p.k)), whole(512 * p.k),
                                     whole(512 * p.k * p.e * (p.alpha - 1) + 0.5), b1, b2};
    const WholeRecursion<1, 9> second{whole(256 * (1 - p.k)), whole(512 * p.k * p.e * (p.alpha + 1) + 0.5),
                                      whole(0.5 - 512 * p.k * p.e2), b1, b2};
    along<S16, S16>(Columns, plane, plane,
                    twoHalves<S16, S16>(first, asItIs, second, [=](std::int32_t pixel, std::int32_t y) {
                        return std::clamp(divide(pixel + y, right), -Limit, Limit);
                    }));
}

// The pixels times 2^left; the result is divided by 2^right. Rows are columns from the end, with the opposite sign.
void derive(Axis axis, const HostBuffer &to, const HostBuffer &from, float alpha, int left, int right = 0)
{
    const Parameters p(alpha);
    const std::int32_t g = whole(16384 * p.g), b1 = whole(32768 * p.e), b2 = whole(-16384 * p.e2);
    // Clamping comes before the division, so the limit is scaled up: with right = 3 sums stay
    // within 8184, which becomes 1023.
    const std::int32_t sign = axis == Rows ? 1 : -1, limit = right == 0 ? 32767 : Limit << right;
    // The second half has negated weights, so adding the two yields their difference.
    const auto pass = twoHalves<S16, S16>(WholeRecursion<1, 14>{16384, g, 0, b1, b2, left}, asItIs,
                                          WholeRecursion<1, 14>{-16384, -g, 0, b1, b2, left},
                                          [=](std::int32_t pixel, std::int32_t y) {
                                              return divide(std::clamp(sign * (pixel + y), -limit, limit), right);
                                          });
    alongWhole(axis, to, from, rowsFromTheEnd(axis, pass));
}

void wholeResponse(const HostBuffer &result, const HostBuffer &source, double alpha, Response response)
{
    const float plain = static_cast<float>(alpha), steep = static_cast<float>(1.6 * plain);
    switch (response) {
    case Response::Smooth: smoothRows(result, source, plain); return smoothColumns(result, plain, 2);
    // The shifts must add up to the promised scale: 32 times from the derivative, divided by 8, is
    // 4. Second derivatives begin with 16 and end at 2.
    case Response::X: derive(Rows, result, source, plain, 5); return smoothColumns(result, plain, 3);
    case Response::Y: derive(Columns, result, source, plain, 5); return smoothRows(result, result, plain);
    case Response::XX:
        derive(Rows, result, source, steep, 4);
        derive(Rows, result, result, steep, 0);
        return smoothColumns(result, plain, 3);
    case Response::YY:
        derive(Columns, result, source, steep, 4);
        derive(Columns, result, result, steep, 0);
        return smoothRows(result, result, plain);
    case Response::XY: derive(Rows, result, source, steep, 4); return derive(Columns, result, result, steep, 0, 3);
    }
}

} // namespace portable

namespace mmx {

// Where e is close to 1/2, recursions take it for that.
template <class Run>
void withHalves(const Parameters &p, const Run &run)
{
    // True for e from about 0.496 to 0.504. The answer is passed as a type, since the recursions
    // choose their formula at compile time.
    whole(128 * p.e + 0.5) == 64 ? run(std::true_type{}) : run(std::false_type{});
}

// 32 times as large as the pixels.
void smoothRows(const HostBuffer &to, const HostBuffer &from, double alpha)
{
    // Reads 8-bit pixels only, so it can serve only as a first pass.
    const Parameters p(alpha);
    withHalves(p, [&]<bool Halves>(std::bool_constant<Halves>) {
        along<S16, U8>(Rows, to, from, smoothRow<Halves>(p, from.sizeX, asItIs, std::plus<std::int32_t>{}));
    });
}

// Of pixels times 2, with weights in units of 2^-14.
template <int Lag>
struct SmoothingColumn : WholeRecursion<Lag, 14> {
    // Hides the base's at(), which doesn't clamp. The first value doubles the pixel itself instead
    // of using `left`: for 100 and k = 0.5, start is 24576 and the result (200 * 24576 >> 16) * 2
    // = 150.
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
void smoothColumns(const HostBuffer &plane, double alpha, int right)
{
    const Parameters p(alpha);
    const std::int32_t a0 = whole(16384 * p.k), a1ByA0 = whole(16384 * (p.alpha - 1) * p.e + 0.5),
                       a2ByA0 = whole(16384 * (p.alpha + 1) * p.e + 0.5), b1 = whole(32768 * p.e + 0.5),
                       b2 = whole(-(16384 * p.e2 + 0.5));
    const SmoothingColumn<0> first{{whole(16384 * (1 + p.k)), a0, (a1ByA0 * a0) >> 14, b1, b2, 1}};
    const SmoothingColumn<1> second{{whole(16384 * (0.99 - p.k)), (a2ByA0 * a0) >> 14, (b2 * a0) >> 14, b1, b2, 1}};
    // Needs right to be at least 1. Values 32 times the image are doubled to 64 times, so right =
    // 6 restores its scale.
    const auto shifted = [=](std::int32_t y) { return (y + (1 << (right - 1))) >> right; };
    along<S16, S16>(Columns, plane, plane,
                    twoHalves<S16, S16>(first, shifted, second,
                                        [=](std::int32_t pixel, std::int32_t y) { return pixel + shifted(y); }));
}

// The negative half of a derivative; the difference of two such is the whole.
template <bool Halves>
struct DerivativeRow {
    static constexpr int lag = 1, steady = 3;
    std::int32_t g, y1, y2, y2ByY1; // in units of 2^-14
    int left;                       // shift of the pixels
    bool odd;

    // Because of the lag, x is the first pixel at both position 0 and position 1. There g + 2e -
    // e^2 = 1 makes the half equal to that pixel, which is taken without rounding.
    template <int Position>
    std::int32_t at(std::int32_t x, std::int32_t, std::int32_t last, std::int32_t beforeLast) const
    {
        const std::int32_t pixel = x << left;
        if constexpr (Position < 2)
            return -pixel;
        else if constexpr (Halves)
            return last - (beforeLast >> 2) - (pixel >> 2);
        // y1 is 2e and y2ByY1 is -e / 2, so together they weigh -e^2. Every product is cut by its
        // own shift, so merging the shifts would change low bits.
        const std::int32_t far = Position == 2 && odd ? y2 * beforeLast : y2ByY1 * ((y1 * beforeLast) >> 14);
        return ((y1 * last) >> 14) + (far >> 14) + ((g * pixel) >> 14);
    }
};
template <bool Halves>
struct DerivativeColumn : WholeRecursion<1, 14> {
    // With Halves, position 2 shifts before it negates, later ones after: for x = 5 that is -2
    // against -3.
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
    const std::int32_t g = whole(-16384 * p.g - (narrow ? 0 : 0.5)), b1 = whole(32768 * p.e + 0.5),
                       b2 = whole(-(16384 * p.e2 + 0.5)), b2ByB1 = whole(-(8192 * p.e + 0.5));
    const auto run = [&]<bool Halves>(std::bool_constant<Halves>) {
        const DerivativeRow<Halves> recursion{g, b1, b2, b2ByB1, narrow ? 5 : 0, from.sizeX % 2 != 0};
        // Both halves are negative, so first minus second is later minus earlier pixels.
        alongWhole(Rows, to, from, twoHalves<S16, S16>(recursion, asItIs, recursion, std::minus<std::int32_t>{}));
    };
    // 16-bit rows, such as those of a second pass, use the full weights even where e is close to
    // 1/2.
    narrow ? withHalves(p, run) : run(std::false_type{});
}

// Twice as large, then divided by 2^right.
void deriveColumns(const HostBuffer &plane, double alpha, int right)
{
    const Parameters p(alpha);
    withHalves(p, [&]<bool Halves>(std::bool_constant<Halves>) {
        // The start weight is 0 because positions 0 and 1 never read it; the last number is
        // `left`, which doubles the pixels.
        const DerivativeColumn<Halves> recursion{
            {0, whole(-16384 * p.g), 0, whole(32768 * p.e + 0.5), whole(-(16384 * p.e2 + 0.5)), 1}};
        along<S16, S16>(Columns, plane, plane,
                        twoHalves<S16, S16>(
                            recursion, [=](std::int32_t y) { return y >> right; }, recursion,
                            [=](std::int32_t pixel, std::int32_t y) { return pixel - (y >> right); }));
    });
}

void wholeResponse(const HostBuffer &result, const HostBuffer &source, double alpha, Response response)
{
    const double plain = static_cast<float>(alpha), steep = 1.6 * plain;
    switch (response) {
    case Response::Smooth: smoothRows(result, source, plain); return smoothColumns(result, plain, 6);
    case Response::X: deriveRows(result, source, plain); return smoothColumns(result, plain, 4);
    // Unlike the portable order, smoothing precedes the derivative, because these rows must be
    // read from the 8-bit source.
    case Response::Y: smoothRows(result, source, plain); return deriveColumns(result, plain, 4);
    case Response::XX:
        deriveRows(result, source, steep);
        // Reading 16 bits, this pass adds no factor: 32 from the first one, times 2 / 32 in the
        // columns, leaves 2.
        deriveRows(result, result, steep);
        return smoothColumns(result, plain, 5);
    case Response::YY:
        smoothRows(result, source, plain);
        // right = 1 only undoes the doubling, so the factor 32 lasts until the final pass.
        deriveColumns(result, steep, 1);
        return deriveColumns(result, steep, 5);
    case Response::XY: deriveRows(result, source, steep); return deriveColumns(result, steep, 5);
    }
}

} // namespace mmx

} // namespace

// Anything but Floats and Mmx runs the portable integers. Smoothness 50 gives alpha 1.386 and e =
// 0.25; at 76, e is 0.501 and unsteepened Mmx passes that have a Halves form use it.
void secondOrderResponse(const HostBuffer &result, const HostBuffer &source, double smoothness, Response response,
                         Arithmetic arithmetic)
{
    const auto run = arithmetic == Arithmetic::Floats ? floatResponse
                     : arithmetic == Arithmetic::Mmx  ? mmx::wholeResponse
                                                      : portable::wholeResponse;
    run(result, source, DericheAlphaFromSmoothness(smoothness), response);
}

} // namespace pelx::pim
