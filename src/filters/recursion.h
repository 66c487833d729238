// The loop behind all passes of recursive filters: it goes down all lines of a strip at once, pixel by pixel.
#pragma once

#include "filters/turned_strips.h"

#include <array>

namespace pelx::pim {

// The same lines from their other end.
template <class T>
PixelRows<T> backwards(PixelRows<T> rows, Lines lines)
{
    return {rows.first + (lines.length - 1) * rows.pitchBytes, -rows.pitchBytes};
}

// Calls store(out[n], y[n]) for every line, where y[n] = formula.at(x, x', y[n-1], y[n-2]). x is the pixel at n less
// Formula::lag, x' the one before; the first pixel stands for those before the line, and y[0] for y[-1]. The formula is
// told the position n, up to Formula::steady, from which on it is always the same.
template <class State, class Out, class In, class Formula, class Store>
void recurse(PixelRows<Out> out, PixelRows<In> in, Lines lines, const Formula &formula, const Store &store)
{
    alignas(64) std::array<State, StripWidth> states{}, others{};
    State *last = states.data(), *beforeLast = others.data();
    const auto step = [&]<int Position>(std::integral_constant<int, Position>, std::int32_t n) {
        const In *const x = in.row(std::max(n - Formula::lag, 0));
        const In *const before = in.row(std::max(n - Formula::lag - 1, 0));
        Out *const pixels = out.row(n);
        State *const y1 = last, *const y2 = beforeLast;
        const Formula local = formula; // stores of pixels can't alias it
        const Store keep = store;
        VECTORISE
        for (std::int32_t k = 0; k < lines.count; ++k) {
            const auto y = static_cast<State>(local.template at<Position>(x[k], before[k], y1[k], y2[k]));
            y2[k] = y;
            if constexpr (Position == 0)
                y1[k] = y;
            keep(pixels[k], y);
        }
        std::swap(last, beforeLast);
    };
    step(std::integral_constant<int, 0>{}, 0);
    step(std::integral_constant<int, std::min(1, Formula::steady)>{}, 1);
    step(std::integral_constant<int, std::min(2, Formula::steady)>{}, 2);
    for (std::int32_t n = 3; n < lines.length; ++n)
        step(std::integral_constant<int, Formula::steady>{}, n);
}

// A pass of two halves: keep(y) of a recursion from the start of each line is stored, then add(pixel, y) of one from
// its end is the result. Each keeps its states in a type of its own.
template <class FirstState, class SecondState, class First, class Keep, class Second, class Add>
auto twoHalves(const First &first, const Keep &keep, const Second &second, const Add &add)
{
    return [=]<class Out, class In>(PixelRows<Out> out, PixelRows<In> in, Lines lines) {
        recurse<FirstState>(out, in, lines, first, [=](Out &pixel, auto y) { pixel = static_cast<Out>(keep(y)); });
        recurse<SecondState>(backwards(out, lines), backwards(in, lines), lines, second,
                             [=](Out &pixel, auto y) { pixel = static_cast<Out>(add(pixel, y)); });
    };
}

// The same pass, but rows go from their other end.
template <class Pass>
auto rowsFromTheEnd(Axis axis, const Pass &pass)
{
    return [=](auto out, auto in, Lines lines) {
        axis == Axis::Rows ? pass(backwards(out, lines), backwards(in, lines), lines) : pass(out, in, lines);
    };
}

constexpr auto asItIs = [](auto y) { return y; };

} // namespace pelx::pim
