// Sampling of the responses of recursive filters.
#include "filters/sampled_kernel.h"

#include "core/buffer_object.h"
#include "core/pixel_loop.h"
#include "filters/second_order_passes.h"
#include "filters/smoothness.h"

#include <cmath>
#include <functional>
#include <span>

namespace pelx::pim {

namespace {

// The scale of integers: the power of two that brings the highest weight to the highest bit, and the sum of all
// positive weights, or a measure for that, to at most 2^22.
int exponentOf(double sum, double highest, int bits)
{
    // The whole part of the logarithm: 426 has a bit width of 9 and gives 8. A quotient below 1
    // gives -1, which the outer maximum lifts to 0.
    const auto log2 = [](double quotient) {
        return static_cast<int>(std::bit_width(static_cast<std::uint64_t>(quotient))) - 1;
    };
    // For 8 bits and a highest weight of 0.3, 128 / 0.3 is 426, so the exponent is at most 8 and
    // the weight becomes 76.8. One more would take it past 128.
    return std::max(0, std::min(log2(std::ldexp(1.0, 22) / sum), log2(std::ldexp(1.0, bits - 1) / highest)));
}

// A response in closed form: a product of weights along both axes.
struct Shape {
    std::function<double(int)> across, down;
    double gain, sum, highest; // see exponentOf

    double at(int x, int y) const { return gain * across(x) * down(y); }
};

Shape firstOrderShape(Response response, double smoothness)
{
    const double exact = ShenDecayFromSmoothness(smoothness);
    // The decay is used as precisely as each response asks: as it is for smoothing, as a float for
    // first derivatives, in steps of 1/128 for second ones. There 0.7 becomes 89/128, as 128 * 0.7
    // is 89.6.
    const double b = response == Response::Smooth ? exact
                     : response < Response::XX    ? static_cast<float>(exact)
                                                  : std::trunc(128 * exact) / 128;
    // With c, the smoothing weights of a line add up to 1: for b = 0.5 they are 1/3 in the centre,
    // then 1/6, 1/12 and so on to both sides.
    const double c = (1 - b) / (1 + b), secondGain = 2 * (1 + 1 / b);
    const auto smooth = [=](int n) { return c * std::pow(b, std::abs(n)); };
    // One side of this adds up to b, so a gain of 4 / b makes the positive weights of a first
    // derivative add up to 4.
    const auto derive = [=](int n) { return ((n > 0) - (n < 0)) * (1 - b) * std::pow(b, std::abs(n)); };
    // Taking 1 from the centre makes the line add up to 0, so even areas give no second
    // derivative. For b = 0.5 the centre is -2/3 and its neighbours are 1/6.
    const auto deriveTwice = [=](int n) { return smooth(n) - (n == 0); };
    switch (response) {
    case Response::X: return {derive, smooth, 4 / b, 4, 4 * (1 - b) * c};
    case Response::Y: return {smooth, derive, 4 / b, 4, 4 * (1 - b) * c};
    case Response::XX: return {deriveTwice, smooth, secondGain, 2 * b * secondGain / (1 + b), (1 - c) * c * secondGain};
    case Response::YY: return {smooth, deriveTwice, secondGain, 2 * b * secondGain / (1 + b), (1 - c) * c * secondGain};
    case Response::XY: {
        const double gain = 0.25 * secondGain / b;
        return {derive, derive, gain, 2 * b * b * gain, b * b * (1 - b) * (1 - b) * gain};
    }
    default: return {smooth, smooth, 1, 1, c * c};
    }
}

// Only smoothing and first derivatives have a closed form here.
Shape secondOrderShape(Response response, double smoothness)
{
    const double alpha = static_cast<float>(DericheAlphaFromSmoothness(smoothness)), e = std::exp(-alpha);
    // Here k makes the smoothing weights of a line add up to 1, and c does so for one side of the
    // derivative.
    const double k = (1 - e) * (1 - e) / (1 + 2 * alpha * e - e * e), c = (1 - e) * (1 - e) / e;
    const auto smooth = [=](int n) { return k * (1 + alpha * std::abs(n)) * std::pow(e, std::abs(n)); };
    const auto derive = [=](int n) { return c * n * std::pow(e, std::abs(n)); };
    // The curve n * e^n is highest at n = 1 / alpha, where it is exp(-1) / alpha. This bounds the
    // weights at whole n from above. As it also stands in for the sum, the number of bits alone
    // decides the exponent for derivatives.
    const double peak = 4 * std::exp(-1.0) * k * c / alpha;
    switch (response) {
    case Response::X: return {derive, smooth, 4, peak, peak};
    case Response::Y: return {smooth, derive, 4, peak, peak};
    default: return {smooth, smooth, 1, 1, k * k};
    }
}

// The sides for second derivatives of the second order, each up to a smoothness.
struct Side {
    std::uint8_t smoothness, side;
};
// Entries must rise in smoothness, since tabulatedSide searches by halves, and each table must end
// at 100, or the search could run past its end. The mixed tables serve XY, the others XX and YY.
constexpr Side unmixed16[] = {{6, 7},   {22, 9},   {29, 11},  {38, 13},  {45, 15}, {48, 17}, {53, 19}, {58, 21},
                              {62, 23}, {63, 25},  {66, 27},  {69, 29},  {72, 31}, {73, 33}, {74, 35}, {76, 37},
                              {78, 39}, {80, 41},  {81, 43},  {83, 45},  {85, 51}, {86, 53}, {87, 55}, {88, 57},
                              {89, 59}, {90, 63},  {91, 69},  {92, 71},  {93, 75}, {94, 79}, {95, 83}, {96, 87},
                              {97, 97}, {98, 103}, {99, 111}, {100, 119}};
constexpr Side mixed16[] = {{8, 5},   {24, 7},  {37, 9},  {47, 11}, {55, 13}, {59, 15}, {64, 17}, {69, 19},
                            {72, 21}, {74, 23}, {77, 25}, {80, 27}, {81, 29}, {82, 31}, {84, 33}, {86, 35},
                            {87, 37}, {88, 39}, {90, 43}, {91, 45}, {92, 47}, {93, 51}, {94, 53}, {95, 55},
                            {96, 61}, {97, 65}, {98, 69}, {99, 73}, {100, 79}};
constexpr Side unmixed8[] = {{11, 5},  {34, 7},  {47, 9},  {59, 11}, {63, 13}, {70, 15}, {73, 17}, {77, 19},
                             {81, 21}, {83, 23}, {86, 27}, {88, 29}, {90, 31}, {92, 37}, {93, 39}, {94, 41},
                             {95, 43}, {96, 45}, {97, 51}, {98, 55}, {99, 57}, {100, 61}};
constexpr Side mixed8[] = {{9, 3},   {38, 5},  {57, 7},  {64, 9},  {72, 11}, {76, 13}, {81, 15}, {82, 17}, {86, 19},
                           {88, 21}, {89, 23}, {91, 25}, {93, 27}, {95, 29}, {96, 35}, {98, 37}, {99, 39}, {100, 43}};

std::int32_t tabulatedSide(Response response, double smoothness, int bits)
{
    const bool mixed = response == Response::XY;
    const std::span<const Side> sides = bits == 16 ? mixed ? std::span<const Side>(mixed16) : unmixed16
                                        : mixed    ? std::span<const Side>(mixed8)
                                                   : unmixed8;
    // Finds the first entry that isn't below the rounded smoothness: in unmixed16, 48.4 becomes 48
    // and gives 17, while 48.5 becomes 49 and gives 19. The smoothness must not exceed 100.
    return std::ranges::lower_bound(sides, std::floor(smoothness + 0.5), {}, &Side::smoothness)->side;
}

using Weights = std::vector<double>; // row after row

// Second derivatives of the second order: what the filter makes of a single pixel of 1.
Weights filteredPixel(Response response, double smoothness, std::int32_t side)
{
    const WorkPiece pixel = makeWorkPiece(hostSystem(), side, side, PixelType::F32),
                    result = makeWorkPiece(hostSystem(), side, side, PixelType::F32);
    // All other pixels must be 0, so that the result holds the weights themselves, with their
    // centre in the middle of the odd side.
    rowsOf<float>(pixel.piece).row(side / 2)[side / 2] = 1;
    secondOrderResponse(result.piece, pixel.piece, smoothness, response, Arithmetic::Floats);
    Weights weights;
    for (std::int32_t y = 0; y < side; ++y)
        weights.insert(weights.end(), rowsOf<float>(result.piece).row(y), rowsOf<float>(result.piece).row(y) + side);
    return weights;
}

// The quarter up to the centre stands for all; the lines through the centre count twice.
int exponentOf(const Weights &weights, std::int32_t side, int bits)
{
    double positive = 0, negative = 0, highest = 0;
    for (std::int32_t y = 0; y <= side / 2; ++y)
        for (std::int32_t x = 0; x <= side / 2; ++x) {
            const double weight = weights[static_cast<std::size_t>(y * side + x)];
            // For a side of 3, pixel (0, 0) counts once, while (1, 0), (0, 1) and (1, 1) count
            // twice.
            const int count = x == side / 2 || y == side / 2 ? 2 : 1;
            (weight > 0 ? positive : negative) += count * std::abs(weight);
            highest = std::max(highest, std::abs(weight));
        }
    return exponentOf(std::max(positive, negative), highest, bits);
}

// Gives positive and negative weights the same sum.
void balance(Weights &weights, bool whole, bool mendCentre)
{
    const auto sums = [&] {
        double positive = 0, negative = 0;
        for (const double weight : weights)
            (weight > 0 ? positive : negative) += std::abs(weight);
        return std::pair(positive, negative);
    };
    const auto [positive, negative] = sums();
    // Both sums p and n end up as 2pn / (p + n): for 3 and 5 the change is 0.25, and 3 * 1.25 and
    // 5 * 0.75 are both 3.75. At least one weight must differ from 0.
    const double change = (negative - positive) / (negative + positive);
    for (double &weight : weights) {
        weight *= weight > 0 ? 1 + change : 1 - change;
        weight = whole ? std::trunc(weight) : weight;
    }
    // Cutting to whole numbers can part the sums again, so the centre takes up the difference:
    // with 4 above and 5 below it rises by 1. A mixed derivative has its 0 there and is left
    // alone.
    if (whole && mendCentre) {
        const auto [above, below] = sums();
        weights[weights.size() / 2] -= above - below;
    }
}

} // namespace

std::int32_t sampledSide(FilterFamily family, Response response, double smoothness, int bits)
{
    if (family == FilterFamily::SecondOrder && response >= Response::XX)
        return tabulatedSide(response, smoothness, bits);
    // Derivatives down are as large as those across.
    const Response across = response == Response::Y ? Response::X : response == Response::YY ? Response::XX : response;
    // Second derivatives of the second order have returned by now, so the closed forms suffice.
    Shape shape =
        family == FilterFamily::FirstOrder ? firstOrderShape(across, smoothness) : secondOrderShape(across, smoothness);
    if (response == Response::XY) // sized by the gain of the others
        for (double *const value : {&shape.gain, &shape.sum, &shape.highest})
            *value *= 4 * std::trunc(128 * ShenDecayFromSmoothness(smoothness)) / 128;
    const double scale = std::ldexp(1.0, exponentOf(shape.sum, shape.highest, bits));
    // A weight below 1 after scaling would be cut to 0, so it needs no room.
    const auto isVisible = [&](int x, int y) { return std::abs(shape.at(x, y)) * scale >= 1; };
    int reach = 1;
    // Two probes are needed because some responses are 0 on an axis: X vanishes in the middle
    // column and XY in the middle row, too, so column 1 is looked at for the extent down. A reach
    // of 3 gives a side of 7.
    while (isVisible(reach + 1, 0) || isVisible(1, reach + 1))
        ++reach;
    return 2 * reach + 1;
}

KernelView sampleResponse(FilterFamily family, Response response, double smoothness, std::int32_t side, PixelType type)
{
    const bool whole = !isFloat(type), firstOrder = family == FilterFamily::FirstOrder,
               second = response >= Response::XX;
    Weights weights;
    int exponent = 0;
    if (second && !firstOrder) {
        weights = filteredPixel(response, smoothness, side);
        exponent = whole ? exponentOf(weights, side, depthOf(type)) : 0;
    } else {
        const Shape shape = firstOrder ? firstOrderShape(response, smoothness) : secondOrderShape(response, smoothness);
        exponent = whole ? exponentOf(shape.sum, shape.highest, depthOf(type)) : 0;
        // The side has to be odd: 5 gives -2 to 2, five values, but 4 would give five as well and
        // no longer match the rows that the taps are counted in.
        for (std::int32_t y = -side / 2; y <= side / 2; ++y)
            for (std::int32_t x = -side / 2; x <= side / 2; ++x)
                weights.push_back(shape.at(x, y));
    }

    for (double &weight : weights) {
        weight = std::ldexp(weight, exponent);
        if (!whole)
            weight = static_cast<float>(weight);
        else if (second && !firstOrder)
            weight = std::clamp(std::nearbyint(weight), lowestValue(type), highestValue(type));
        else if (firstOrder && (response == Response::X || response == Response::Y))
            weight = std::copysign(std::trunc(std::max(std::abs(weight) - 0.5, 0.0)), weight);
        else
            weight = std::trunc(weight);
    }
    // This has to follow the rounding, which would upset the sums again.
    if (second && firstOrder)
        balance(weights, whole, response != Response::XY);

    KernelView kernel;
    kernel.sizeX = kernel.sizeY = side;
    kernel.centreX = kernel.centreY = side / 2;
    kernel.type = type;
    kernel.factor = 1 << exponent;
    // Weights of 0 get no tap. A tap holds column, row and weight: with a side of 5, number 7 is
    // column 2 of row 1.
    for (std::int32_t k = 0; k < side * side; ++k)
        if (weights[static_cast<std::size_t>(k)] != 0)
            kernel.taps.push_back({k % side, k / side, weights[static_cast<std::size_t>(k)]});
    return kernel;
}

} // namespace pelx::pim
