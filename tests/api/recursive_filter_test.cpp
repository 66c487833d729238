// Recursive filters of PimConvolve: against plain weighted sums, and from every pixel type into every other.
#include "support/image.h"

#include "core/system.h"
#include "core/test_controls.h"
#include "layers/record_server.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Compares PimConvolve with results worked out the slow way. Expected turns a smoothness into
// decays and composes smoothings and derivatives from sums of weighted pixels, one axis after the
// other. For the many pairs of types, a plain run from 8 bits into 16 or between floats gives the
// result; workingForm prepares its source and stored converts what comes out. Further tests use
// Kernel, a buffer with settings, and compare runs of the filter with each other, over border
// modes, areas, bands, failing allocations and another system.
constexpr std::uint32_t families[] = {PIM_FIRST_ORDER, PIM_SECOND_ORDER};

// --- What the filters compute, as plain sums ---

constexpr int Reach = 150;
using Weights = std::array<double, 2 * Reach + 1>; // of the pixels at each distance

// Distance d is kept at index d + 150, so 0 sits in the middle. Cutting the sums off there loses
// next to nothing: the largest decay that Expected gets here is 0.9, and 0.9 to the power 150 is
// about 1e-7.
Weights weights(const std::function<double(int)> &weight)
{
    Weights result;
    for (int distance = -Reach; distance <= Reach; ++distance)
        result[static_cast<std::size_t>(distance + Reach)] = weight(distance);
    return result;
}

// Beyond the image lies its nearest pixel.
enum Axis { Across, Down };
Picture weigh(const Picture &picture, Axis axis, const Weights &weights)
{
    Picture result = picture;
    for (std::int32_t y = 0; y < picture.height; ++y)
        for (std::int32_t x = 0; x < picture.width; ++x) {
            double sum = 0;
            // The comparison with the axis is 0 or 1 and so moves just one coordinate. A weight
            // belongs to the pixel at x + distance, so weights with the sign of the distance give
            // a derivative that is positive where pixels grow to the right or downwards. In column
            // 2, distance -5 reads column 0.
            for (int distance = -Reach; distance <= Reach; ++distance)
                sum +=
                    weights[static_cast<std::size_t>(distance + Reach)] *
                    static_cast<double>(picture.at(std::clamp(x + (axis == Across) * distance, 0, picture.width - 1),
                                                   std::clamp(y + (axis == Down) * distance, 0, picture.height - 1)));
            result.at(x, y) = sum;
        }
    return result;
}

// Both pictures need the same number of pixels. With 0 as the second weight this just scales the
// first, which is how the methods below apply their factors.
Picture combine(const Picture &a, Value weightA, const Picture &b, Value weightB)
{
    Picture result = a;
    for (std::size_t k = 0; k < a.pixels.size(); ++k)
        result.pixels[k] = weightA * a.pixels[k] + weightB * b.pixels[k];
    return result;
}

// The results of a family before they go into a destination.
struct Expected {
    Expected(std::uint32_t family, int smoothness, const Picture &source)
        : secondOrder(family == PIM_SECOND_ORDER), image(source)
    {
        constexpr double start = 0.1353352832366127; // e^-2
        const double bend = start - 0.1;
        // From smoothness 10 on the decay is a straight line, 0.5 at 50 and 0.9 at 100. Below
        // that, a parabola starts at e^-2 and meets the line at 10 with the same value, 0.18, and
        // the same slope, 0.008.
        decay = smoothness >= 10 ? 0.1 + 0.008 * smoothness
                                 : start + (0.008 - 0.2 * bend) * smoothness + 0.01 * bend * smoothness * smoothness;
        // Has to come before decay is squared. With the smoothness 50 the second order gets
        // 0.5^3.2, about 0.109, and then a decay of 0.25. The first order rounds down to 128ths,
        // so 76 turns 0.708 into 90/128 = 0.703125.
        steeper = secondOrder ? std::pow(decay, 3.2) : std::floor(128 * decay) / 128;
        decay = secondOrder ? decay * decay : decay;
    }

    Picture smooth(const Picture &picture, Axis axis, double b) const
    {
        const auto tail = [b](int distance) { return (1 - b) * std::pow(b, std::abs(distance)); };
        // Inside the image the two passes amount to the weights (1 - b) / (1 + b) * b^|d|, 1/3 in
        // the middle for b = 0.5. They can't be merged into one sum: beyond the border the second
        // pass repeats the last result of the first, not the last pixel of the image.
        if (!secondOrder) // from one end, then from the other
            return weigh(weigh(picture, axis, weights([&](int d) { return d > 0 ? 0 : tail(d); })), axis,
                         weights([&](int d) { return d < 0 ? 0 : tail(d); }));
        // k makes the weights sum to 1, so that flat areas keep their level. For b = 0.25, alpha
        // is about 1.386 and k about 0.46.
        const double alpha = -std::log(b), k = (1 - b) / (1 + 2 * alpha * b - b * b);
        return weigh(picture, axis, weights([&](int d) { return k * (alpha * std::abs(d) + 1) * tail(d); }));
    }
    Picture derive(const Picture &picture, Axis axis, double b) const
    {
        // Weights at opposite distances cancel, so a flat area gives 0. Those on one side add up
        // to b in the first order and to 1 in the second.
        return weigh(picture, axis, weights([&](int d) {
                         return (1 - b) * std::pow(b, std::abs(d)) *
                                (secondOrder ? (1 - b) / b * d : (d > 0) - (d < 0));
                     }));
    }
    Picture first(Axis axis) const
    {
        const Picture result = smooth(derive(image, axis, decay), axis == Across ? Down : Across, decay);
        // Dividing by decay undoes the b that the weights on one side sum to in the first order.
        // Right beside a long straight step of height h, both families thus give 4 * h, which is
        // 1020 for 255.
        return combine(result, secondOrder ? 4 : 4 / decay, result, 0);
    }
    Picture second(Axis axis) const
    {
        const Axis other = axis == Across ? Down : Across;
        const Picture result = secondOrder
                                   ? smooth(derive(derive(image, axis, steeper), axis, steeper), other, decay)
                                   : smooth(combine(smooth(image, axis, steeper), 1, image, -1), other, steeper);
        // In the first order, a long line one pixel wide and h brighter than its surroundings
        // gives -4 * h. Smoothing leaves (1 - b) / (1 + b) of it, taking the image off makes that
        // -2 * b / (1 + b), and 2 * (1 + 1 / b) turns it into -4.
        return combine(result, secondOrder ? 2 : 2 * (1 + 1 / steeper), result, 0);
    }
    Picture mixed() const
    {
        // Each derivative already spreads along its own axis, so no smoothing is added.
        const Picture result = derive(derive(image, Across, steeper), Down, steeper);
        return combine(result, secondOrder ? 2 : (1 + 1 / steeper) / 2 / steeper, result, 0);
    }

    Picture result(std::uint32_t operation) const
    {
        const Picture smoothed = smooth(smooth(image, Down, decay), Across, decay);
        switch (operation) {
        case PIM_SMOOTHED: return smoothed;
        case PIM_MINUS_LAPLACIAN: return combine(second(Across), -1, second(Down), -1);
        case PIM_SHARPENED: return combine(smoothed, 1, combine(second(Across), 1, second(Down), 1), -0.5);
        case PIM_GRADIENT_MAGNITUDE:
        case PIM_GRADIENT_SQUARED: {
            const Picture x = first(Across), y = first(Down);
            Picture magnitude = x;
            for (std::size_t k = 0; k < x.pixels.size(); ++k) {
                const Value square = x.pixels[k] * x.pixels[k] + y.pixels[k] * y.pixels[k];
                // Both forms are scaled for 15 bits: a step of 255 along one axis gives 1020 *
                // 1020 / 64 = 16256, or 16 * 1020 = 16320.
                magnitude.pixels[k] = operation == PIM_GRADIENT_SQUARED ? square / 64 : 16 * std::sqrt(square);
            }
            return magnitude;
        }
        case PIM_DX: return first(Across);
        case PIM_DY: return first(Down);
        case PIM_DXX: return second(Across);
        case PIM_DYY: return second(Down);
        default: return mixed();
        }
    }

    bool secondOrder;
    // One of these is the b of smooth and derive: decay for smoothed pixels and first derivatives,
    // steeper for second and mixed ones. The exception is the second order, which smooths across a
    // second derivative with decay.
    double decay, steeper;
    Picture image;
};

// Significant bits of results, with their sign.
int bitsOf(std::uint32_t operation)
{
    // For pixels up to 255 a derivative reaches 1020 either way, which takes 11 bits with the
    // sign, and the sum of two second ones takes 12. The filter's results are compared at 65536 >>
    // bits, so 8 bits mean a factor of 256 and 11 bits one of 32.
    switch (operation) {
    case PIM_SMOOTHED:
    case PIM_SHARPENED: return 8;
    case PIM_MINUS_LAPLACIAN: return 12;
    case PIM_GRADIENT_MAGNITUDE:
    case PIM_GRADIENT_SQUARED: return 15;
    default: return 11;
    }
}

// Told by the number of bits alone, so an unsigned operation given 11 or 12 bits above would count
// as signed. Absolute derivatives would fall under the default there, which is why TakesAllTypes
// lists bits and sign itself.
bool isSigned(std::uint32_t operation) { return bitsOf(operation) == 11 || bitsOf(operation) == 12; }

// Steps, thin lines and a slope.
Picture scene(std::int32_t width, std::int32_t height)
{
    // The first rule that fits wins, so both lines run through the areas behind them. The slope
    // ends at the middle, where 3 * x is at most 120 for the widths in use, up to 80.
    Picture picture{width, height, {}};
    for (std::int32_t y = 0; y < height; ++y)
        for (std::int32_t x = 0; x < width; ++x)
            picture.pixels.push_back(x == width / 4 || y == height / 3 ? 255
                                     : x > width / 2                   ? 200
                                     : y > height / 2                  ? 3 * x % 256
                                                                       : 20);
    return picture;
}

// Small images and those from 16 x 16 on are rounded in different ways, and so are lines of odd length and, with the
// smoothness 50 or 76, round decays.
TEST(RecursiveFilter, WeighsAllPixels)
{
    for (const std::uint32_t family : families)
        for (const auto &[width, height] : {std::pair{3, 4}, {15, 16}, {33, 18}})
            for (const int smoothness : {5, 50, 76, 100}) {
                const Picture picture = scene(width, height);
                const Expected expected(family, smoothness, picture);
                const Image bytes(CORE_UNSIGNED_8, width, height), floats(CORE_FLOAT_32, width, height);
                bytes.put(picture);
                floats.put(picture);
                for (const std::uint32_t operation :
                     {PIM_SMOOTHED, PIM_MINUS_LAPLACIAN, PIM_SHARPENED, PIM_DX, PIM_DY, PIM_DXX, PIM_DYY, PIM_DXY,
                      PIM_GRADIENT_MAGNITUDE, PIM_GRADIENT_SQUARED}) {
                    const Picture exact = expected.result(operation);
                    const Image single(CORE_FLOAT_32, width, height), whole(CORE_SIGNED_16, width, height);
                    const std::uint32_t word = family + PIM_SMOOTHNESS(smoothness) + operation;
                    PimConvolve(floats, single, word);
                    PimConvolve(bytes, whole, word);
                    const Picture singles = single.get(), wholes = whole.get();
                    // Results fill 16 bits in floats too. Into CORE_SIGNED_16 the unsigned ones
                    // are moved down by half the range: a smoothed 200 is 51200 as a float and
                    // 18432 as a whole number.
                    const Value scale = 65536 >> bitsOf(operation), middle = isSigned(operation) ? 0 : 32768;
                    // That is 655 for the first order and about 2949 for the second, while floats
                    // may be off by just 0.1.
                    const Value accuracy = 65536 * (family == PIM_FIRST_ORDER ? 0.01 : 0.045);
                    for (std::size_t k = 0; k < singles.pixels.size(); ++k) {
                        const Value value = exact.pixels[k] * scale;
                        ASSERT_NEAR(singles.pixels[k], value, 0.1) << std::hex << word << ", pixel " << std::dec << k;
                        ASSERT_NEAR(wholes.pixels[k], std::clamp<Value>(value - middle, -32768, 32767), accuracy)
                            << std::hex << word << ", pixel " << std::dec << k;
                    }
                }
            }
}

TEST(RecursiveFilter, KeepsFlatImagesFlat)
{
    for (const std::int32_t size : {15, 16})
        for (const std::uint32_t smoothness : {0u, 17u, 50u, 76u, 93u, 100u})
            for (const Value level : {1, 90, 200, 255}) {
                const Image image(CORE_UNSIGNED_8, size, size,
                                  std::vector<Value>(static_cast<std::size_t>(size * size), level));
                PimConvolve(image, image, PIM_FIRST_ORDER + PIM_SMOOTHNESS(smoothness));
                // The first order has to return each level exactly, even in place. The second
                // order then starts from that same image and may be off by 8 % and 1 more, which
                // is 1.08 for level 1 and 21.4 for 255.
                EXPECT_EQ(image.pixels(), std::vector<Value>(static_cast<std::size_t>(size * size), level));
                PimConvolve(image, image, PIM_SECOND_ORDER + PIM_SMOOTHNESS(smoothness));
                for (const Value pixel : image.pixels())
                    ASSERT_NEAR(pixel, level, 0.08 * level + 1) << size << ", " << smoothness;
            }
}

// What rounding leaves of their derivatives is no edge.
TEST(RecursiveFilter, FindsNoEdgesInFlatFloats)
{
    for (const std::uint32_t family : families)
        for (const std::uint32_t operation : {PIM_MINUS_LAPLACIAN, PIM_ABSOLUTE_DX, PIM_DY, PIM_DXX, PIM_DXY})
            for (const Value level : {0.1L, 90.0L, 201.7L}) {
                // 0.1 and 201.7 have no exact binary form, so weighted pixels needn't cancel to
                // exactly 0. A 1-bit destination has to take such a remainder for nothing.
                const Image image(CORE_FLOAT_32, 20, 9, std::vector<Value>(180, level)), edges(CORE_ONE_BIT, 20, 9);
                PimConvolve(image, edges, family + PIM_SMOOTHNESS(60) + operation);
                EXPECT_EQ(edges.pixels(), std::vector<Value>(180, 0)) << std::hex << family + operation;
            }
}

// --- Pixel types ---

// The bits of a whole number; those of a negative one with its sign.
int bitsOf(Value value)
{
    // For example, 200 gives 8, 256 gives 9, -128 gives 8 and -129 gives 9. The type of the
    // argument decides between this function and the one for operations.
    return static_cast<int>(value < 0   ? std::ceil(std::log2(-value)) + 1
                            : value < 1 ? 0
                                        : std::floor(std::log2(value)) + 1);
}

// The 8-bit image, or the float image, that stands for one of any type.
Picture workingForm(const Picture &picture, std::uint32_t type, bool whole, bool aroundZero)
{
    // The extremes of the whole picture settle one shift for all its pixels, so a single bright
    // one changes how the others are rounded. The picture must not be empty.
    Value lowest = *std::ranges::min_element(picture.pixels), highest = *std::ranges::max_element(picture.pixels);
    if (aroundZero)
        lowest = std::min<Value>(lowest, -1);
    const bool negative = lowest < 0, fits = negative ? lowest >= -128 && highest <= 127 : highest <= 255;
    // For -100 to 130 the lower end needs 8 bits and the upper one 8 and a sign, so 9 in all:
    // pixels are halved, and -100 becomes -50 + 128 = 78. For 0 to 1000 it is 10 bits, and 1000
    // becomes 250.
    const int bits = std::max(bitsOf(lowest), bitsOf(highest) + negative);
    Picture result = picture;
    for (Value &pixel : result.pixels) {
        pixel = type == CORE_ONE_BIT ? 255 * pixel : fits ? pixel : std::ldexp(pixel, 8 - bits);
        pixel = (whole ? std::floor(pixel) : pixel) + (negative ? 128 : 0);
    }
    return result;
}

// A result as a pixel of the destination.
Value stored(Value result, int bits, bool isSigned, bool whole, std::uint32_t type)
{
    // Results of 8 bits are set from 129 on and others from 1 on, so a negative derivative gives
    // 0.
    if (type == CORE_ONE_BIT)
        return result >= (bits == 8 ? 129 : 1);
    if (test::isFloat(type))
        return std::ldexp(result, 16 - bits);
    // The low byte of a type is its depth. A result with more bits than that is shifted down
    // before its sign is settled; one with fewer is shifted up at the very end. So middle belongs
    // to the smaller of the two ranges.
    const int depth = static_cast<int>(type & 0xFF), up = depth - bits;
    const Value middle = std::ldexp(1.0, std::min(bits, depth) - 1);
    Value value = up < 0 ? std::ldexp(result, up) : result;
    value = whole ? std::floor(value) : value;
    const bool destinationSigned = type >> 31 != 0;
    // Half the range is added or taken off where just one side is signed. A derivative of 1000
    // into unsigned 8 bits is 1000 / 8 + 128 = 253; a smoothed 200 into signed 16 bits is (200 -
    // 128) * 256 = 18432.
    if (isSigned != destinationSigned)
        value = std::trunc(static_cast<float>(value + (isSigned ? middle : -middle)));
    return test::clampTo(type, std::trunc(up > 0 ? std::ldexp(value, up) : value));
}

TEST(RecursiveFilter, TakesAllTypes)
{
    constexpr std::int32_t width = 19, height = 5;
    const struct {
        std::uint32_t word;
        int bits;
        bool isSigned;
    } operations[] = {
        {PIM_SMOOTHED, 8, false}, {PIM_MINUS_LAPLACIAN, 12, true}, {PIM_ABSOLUTE_DX, 11, false}, {PIM_DY, 11, true}};
    std::mt19937 random(3);
    for (const auto &[lowest, highest] :
         {std::pair<Value, Value>{0, 200}, {-100, 130}, {0, 1000}, {-40000, 3000}, {0, 4000000000}})
        for (const std::uint32_t source : test::AllTypes)
            for (const std::uint32_t destination : test::AllTypes)
                for (const auto &[operation, bits, isSigned] : operations) {
                    Picture picture{width, height, {}};
                    for (int k = 0; k < width * height; ++k) {
                        const Value pixel =
                            test::clampTo(source, lowest + (highest - lowest) * (random() % 1001) / 1000);
                        // Single precision has 24 significant bits and 4000000000 takes 32, so the
                        // last 8 must be 0: multiples of 256 go through a float unchanged.
                        const Value step = pixel > 1e9 ? 256 : 1; // what single precision holds
                        picture.pixels.push_back(std::floor(pixel / step) * step);
                    }
                    const Image image(source, width, height), result(destination, width, height);
                    image.put(picture);
                    PimConvolve(image, result, PIM_FIRST_ORDER + PIM_SMOOTHNESS(60) + operation);

                    // The same from 8 bits into 16, or from floats into floats, tells the result before it is stored.
                    const bool whole = !test::isFloat(source) && !test::isFloat(destination);
                    // Between signed whole types a smoothed pixel keeps its level: 50 goes in as
                    // 178, and stored takes the 128 off again. Without this, a picture with no
                    // negative pixel would go in as 50 and be expected as -78 in signed 8 bits.
                    const bool aroundZero = bits == 8 && whole && source >> 31 != 0 && destination >> 31 != 0;
                    const Image plain(whole ? CORE_UNSIGNED_8 : CORE_FLOAT_32, width, height);
                    // Whole results are read back with the sign that the operation has, so no half
                    // range has been added to them.
                    const Image known(!whole     ? CORE_FLOAT_32
                                      : isSigned ? CORE_SIGNED_16
                                                 : CORE_UNSIGNED_16,
                                      width, height);
                    plain.put(workingForm(picture, source, whole, aroundZero));
                    PimConvolve(plain, known, PIM_FIRST_ORDER + PIM_SMOOTHNESS(60) + operation);
                    std::vector<Value> expected = known.pixels();
                    // Goes from the scale of 16 bits back to that of the operation: 3200 for an
                    // 11-bit derivative is 100 before stored converts it.
                    for (Value &pixel : expected)
                        pixel = stored(std::ldexp(pixel, bits - 16), bits, isSigned, whole, destination);
                    ASSERT_EQ(result.pixels(), expected)
                        << test::nameOf(source) << " into " << test::nameOf(destination) << ", operation " << operation
                        << ", up to " << highest;
                }
}

// --- Kernel buffers ---

Picture part(const Picture &picture, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height)
{
    Picture result{width, height, {}};
    for (std::int32_t row = y; row < y + height; ++row)
        for (std::int32_t column = x; column < x + width; ++column)
            result.pixels.push_back(picture.at(column, row));
    return result;
}

struct Kernel : Image {
    // Takes the family from the size of the word, which needs all words of the first order to be
    // smaller than PIM_SECOND_ORDER, and the operation from its low byte.
    Kernel(std::uint32_t type, std::int32_t size, std::uint32_t word, std::int32_t smoothness)
        : Image(test::OnSystem{CORE_HOST_SYSTEM}, type, size, size, CORE_KERNEL)
    {
        set(CORE_KERNEL_KIND, word < PIM_SECOND_ORDER ? CORE_FIRST_ORDER : CORE_SECOND_ORDER);
        set(CORE_KERNEL_OPERATION, PIM_KERNEL_OPERATION(word & 0xFF));
        set(CORE_KERNEL_SMOOTHNESS, smoothness);
    }
    void set(std::uint32_t setting, std::int32_t value) const { CoreBufControlNeighborhood(*this, setting, value); }
};

Picture convolve(const Picture &picture, std::uint32_t type, std::uint32_t kernel)
{
    const Image source(type, picture.width, picture.height), result(type, picture.width, picture.height);
    source.put(picture);
    // Pixels that the filter leaves out keep this 77, which the test of the overscan modes looks
    // for.
    CoreBufClear(result, 77);
    PimConvolve(source, result, kernel);
    return result.get();
}

TEST(RecursiveFilter, TakesSettingsFromAKernel)
{
    const Picture picture = scene(20, 20);
    for (const std::uint32_t family : families) {
        const Kernel kernel(CORE_UNSIGNED_8, 3, family + PIM_DY, 70);
        // Without the approximation the buffer has to give exactly what the word gives, although
        // it is just 3 x 3.
        kernel.set(CORE_KERNEL_APPROXIMATION, CORE_OFF);
        const Picture whole = convolve(picture, CORE_SIGNED_16, family + PIM_SMOOTHNESS(70) + PIM_DY);
        EXPECT_EQ(convolve(picture, CORE_SIGNED_16, kernel).pixels, whole.pixels);
        Picture expected = whole;
        for (const std::int32_t factor : {0, 64, -3}) { // powers of two are shifts
            kernel.set(CORE_KERNEL_FACTOR, factor);
            // A shift rounds down and a division towards 0: -100 becomes -2 with the factor 64,
            // and 100 becomes -33 with -3.
            for (std::size_t k = 0; k < whole.pixels.size(); ++k)
                expected.pixels[k] = factor == 0    ? 0
                                     : factor == 64 ? std::floor(whole.pixels[k] / 64)
                                                    : std::trunc(whole.pixels[k] / -3);
            EXPECT_EQ(convolve(picture, CORE_SIGNED_16, kernel).pixels, expected.pixels) << factor;
        }
        // The factor is still -3 from the last turn of the loop, so the absolute values come out
        // negative or 0.
        kernel.set(CORE_KERNEL_ABSOLUTE, CORE_ON);
        for (Value &value : expected.pixels)
            value = -std::fabs(value);
        EXPECT_EQ(convolve(picture, CORE_SIGNED_16, kernel).pixels, expected.pixels);

        // A 1-bit image takes quotients from 1 on, whatever their sign.
        const Picture bits = convolve(picture, CORE_ONE_BIT, family + PIM_SMOOTHNESS(70) + PIM_ABSOLUTE_DY);
        for (const std::int32_t factor : {1, -1, 2}) {
            kernel.set(CORE_KERNEL_FACTOR, factor);
            EXPECT_EQ(convolve(picture, CORE_ONE_BIT, kernel).pixels,
                      factor == 2 ? std::vector<Value>(400, 0) : bits.pixels);
        }
    }
}

constexpr std::uint32_t plainOperations[] = {PIM_SMOOTHED, PIM_SHARPENED, PIM_DX, PIM_DY, PIM_DXX, PIM_DYY, PIM_DXY};

// Where the weights fit their kernel, and away from the border.
TEST(RecursiveFilter, IsWellApproximatedBySampledKernels)
{
    const Picture picture = scene(60, 50);
    for (const std::uint32_t family : families)
        for (const std::uint32_t operation : plainOperations) {
            const Picture expected = convolve(picture, CORE_FLOAT_32, family + PIM_SMOOTHNESS(40) + operation),
                          result = convolve(picture, CORE_FLOAT_32, Kernel(CORE_FLOAT_32, 31, family + operation, 40));
            // 31 columns reach 15 to each side, so rows 15 to 34 of 50 and columns 15 to 44 of 60
            // have the whole kernel inside the image. 655 is 1 % of the 16-bit scale.
            for (std::int32_t y = 15; y < 35; ++y)
                for (std::int32_t x = 15; x < 45; ++x)
                    ASSERT_NEAR(result.at(x, y), expected.at(x, y), 655) << std::hex << family + operation;
        }
}

TEST(RecursiveFilter, SampledTreatsTheBorderByTheOverscanMode)
{
    constexpr std::int32_t width = 30, height = 24, beyond = 9;
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_FLOAT_32})
        for (const std::uint32_t operation : plainOperations) {
            const Kernel kernel(CORE_SIGNED_8, beyond, PIM_SECOND_ORDER + operation, 30);
            const Picture picture = scene(width, height);
            // Paints the surroundings by hand, filters the larger picture with the same kernel and
            // cuts the middle out again. The kernel reaches 4 pixels and the margin is 9, so the
            // outer edge has no influence on what is compared.
            const auto withAround = [&](const std::function<Value(std::int32_t, std::int32_t)> &around) {
                Picture larger{width + 2 * beyond, height + 2 * beyond, {}};
                for (std::int32_t y = -beyond; y < height + beyond; ++y)
                    for (std::int32_t x = -beyond; x < width + beyond; ++x)
                        larger.pixels.push_back(around(x, y));
                return part(convolve(larger, type, kernel), beyond, beyond, width, height);
            };
            const auto inside = [](std::int32_t x, std::int32_t y) {
                return x >= 0 && x < width && y >= 0 && y < height;
            };
            const Picture nearest = withAround([&](std::int32_t x, std::int32_t y) {
                return picture.at(std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1));
            });
            EXPECT_EQ(convolve(picture, type, kernel).pixels, nearest.pixels);

            kernel.set(CORE_KERNEL_OVERSCAN_VALUE, 99);
            kernel.set(CORE_KERNEL_OVERSCAN, CORE_OVERSCAN_CONSTANT);
            const Picture constant =
                withAround([&](std::int32_t x, std::int32_t y) { return inside(x, y) ? picture.at(x, y) : 99; });
            EXPECT_EQ(convolve(picture, type, kernel).pixels, constant.pixels);

            // Derivatives are 0 where they would need more, smoothed pixels stay as they were.
            const bool stays = operation == PIM_SMOOTHED || operation == PIM_SHARPENED;
            // 77 is what convolve filled in. A derivative of 0 lies at 128 in unsigned 8 bits and
            // at 0 in floats.
            const Value frame = stays ? 77 : type == CORE_UNSIGNED_8 ? 128 : 0;
            for (const std::int32_t overscan : {CORE_OVERSCAN_NONE, CORE_OVERSCAN_ANY}) {
                kernel.set(CORE_KERNEL_OVERSCAN, overscan);
                const Picture result = convolve(picture, type, kernel);
                EXPECT_EQ(result.at(1, 0), frame);
                EXPECT_EQ(result.at(width - 1, height - 2), frame);
                // From 4 pixels inwards nothing beyond the image is needed, so the mode makes no
                // difference.
                EXPECT_EQ(part(result, 4, 4, width - 8, height - 8).pixels,
                          part(nearest, 4, 4, width - 8, height - 8).pixels);
            }
        }
}

TEST(RecursiveFilter, SampledMovesWithTheCentreOfItsKernel)
{
    const Picture picture = scene(40, 30);
    for (const std::uint32_t family : families) {
        const Kernel kernel(CORE_UNSIGNED_8, 12, family, 20);
        const Picture middle = convolve(picture, CORE_UNSIGNED_8, kernel);
        // The default centre of 12 columns is 5. Moving it 6 to the right and 2 up moves the
        // result along: the pixel at (16, 8) now sees what (10, 10) saw before, columns and rows 5
        // to 16 in both cases.
        kernel.set(CORE_KERNEL_CENTRE_X, 5 + 6); // the last column
        kernel.set(CORE_KERNEL_CENTRE_Y, 5 - 2);
        const Picture moved = convolve(picture, CORE_UNSIGNED_8, kernel);
        EXPECT_EQ(part(moved, 16, 8, 16, 12).pixels, part(middle, 10, 10, 16, 12).pixels);
    }
}

// However far its centre lies from the middle, a kernel is never larger than the buffer allows.
TEST(RecursiveFilter, SampledTakesACentreBesideItsWeights)
{
    constexpr std::int32_t width = 50001;
    Picture picture{width, 3, std::vector<Value>(3 * width, 10)};
    for (std::int32_t y = 0; y < 3; ++y)
        std::fill_n(&picture.at(width - 100, y), 100, 200);
    for (const std::uint32_t family : families) {
        const Image kernel(test::OnSystem{CORE_HOST_SYSTEM}, CORE_UNSIGNED_16, width, 3, CORE_KERNEL);
        const Image image(CORE_UNSIGNED_8, width, 3);
        CoreBufControlNeighborhood(kernel, CORE_KERNEL_KIND,
                                   family == PIM_FIRST_ORDER ? CORE_FIRST_ORDER : CORE_SECOND_ORDER);
        CoreBufControlNeighborhood(kernel, CORE_KERNEL_CENTRE_X, 0); // reads 25000 columns to the right
        image.put(picture);
        PimConvolve(image, image, kernel);
        EXPECT_EQ(CoreGetError(nullptr), 0);
        const Picture result = image.get();
        // The weights peak in the middle of the buffer, 25000 columns right of the centre. So
        // column 0 shows column 25000, still 10; column 25000 shows the last one, 200; and the
        // last column looks beyond the image, where the nearest pixel is 200.
        EXPECT_NEAR(result.at(0, 1), 10, 1);
        EXPECT_NEAR(result.at(width - 1 - width / 2, 1), 200, 15);
        EXPECT_NEAR(result.at(width - 1, 1), 200, 15);
    }
}

// --- Images and places ---

TEST(RecursiveFilter, SeesOnlyTheCommonArea)
{
    const Picture picture = scene(80, 70);
    for (const std::uint32_t family : families)
        for (const std::uint32_t word : {family + PIM_SMOOTHED, family + PIM_DX, family + PIM_DYY + PIM_INSIDE}) {
            // Alone.
            const Image source(CORE_UNSIGNED_8, 66, 21), expected(CORE_UNSIGNED_8, 66, 21);
            source.put(part(picture, 5, 9, 66, 21));
            PimConvolve(source, expected, word);

            // As a view, in place, and into a smaller destination.
            const Image parent(CORE_UNSIGNED_8, 80, 70), view(parent, 5, 9, 66, 21);
            parent.put(picture);
            // corner starts where view does but is larger than the destination, so 66 x 21 pixels
            // are common. What lies to the right of them and below must not reach the result, or
            // it would differ from that of the image alone.
            const Image larger(CORE_UNSIGNED_8, 80, 70), corner(larger, 5, 9, 75, 61), smaller(CORE_UNSIGNED_8, 66, 21);
            larger.put(picture);
            PimConvolve(corner, smaller, word);
            EXPECT_EQ(smaller.pixels(), expected.pixels());
            PimConvolve(view, view, word);
            EXPECT_EQ(view.pixels(), expected.pixels());
            // With the original pixels put back into the view, the parent must be whole again; a
            // difference that remains was written outside the view.
            Picture around = parent.get();
            for (std::int32_t y = 9; y < 30; ++y)
                for (std::int32_t x = 5; x < 71; ++x)
                    around.at(x, y) = picture.at(x, y);
            EXPECT_EQ(around.pixels, picture.pixels);
        }
}

// All bands of a source take the same way into 8 bits.
TEST(RecursiveFilter, FiltersBandsOneByOne)
{
    constexpr std::int32_t size = 20, pixels = size * size;
    const CoreIdentifier colours = CoreBufAllocColor(CORE_HOST_SYSTEM, 2, size, size, CORE_UNSIGNED_16, CORE_IMAGE);
    const CoreIdentifier results = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, size, size, CORE_UNSIGNED_8, CORE_IMAGE);
    CoreBufClear(results, 9);
    // 1000 takes 10 bits, so the second band is divided by 4. The first one is too, though 40
    // would fit as it is, and gives 10.
    std::vector<std::uint16_t> levels(2 * pixels, 40);
    std::fill(levels.begin() + pixels, levels.end(), std::uint16_t{1000});
    CoreBufPut2d(colours, levels.data());
    PimConvolve(colours, results, PIM_FIRST_ORDER);
    std::vector<std::uint8_t> found(3 * pixels), expected(pixels, 40 / 4);
    CoreBufGet2d(results, found.data());
    expected.insert(expected.end(), pixels, 1000 / 4);
    // No source band belongs to the third one, which keeps its 9.
    expected.insert(expected.end(), pixels, 9);
    EXPECT_EQ(found, expected);
    CoreBufFree(colours);
    CoreBufFree(results);
}

TEST(RecursiveFilter, TakesThreeBandsTogetherForOneMagnitude)
{
    constexpr std::int32_t width = 30, height = 20;
    const Picture picture = scene(width, height);
    const CoreIdentifier colours = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, width, height, CORE_FLOAT_32, CORE_IMAGE);
    std::vector<float> bands;
    for (int band = 0; band < 3; ++band)
        bands.insert(bands.end(), picture.pixels.begin(), picture.pixels.end());
    CoreBufPut2d(colours, bands.data());
    const Image result(CORE_FLOAT_32, width, height);
    PimConvolve(colours, result, PIM_FIRST_ORDER + PIM_GRADIENT_MAGNITUDE);
    const std::vector<Value> found = result.pixels();
    const Picture one = convolve(picture, CORE_FLOAT_32, PIM_FIRST_ORDER + PIM_GRADIENT_MAGNITUDE);
    // Squares are summed over the bands before the root is taken, and three equal bands triple the
    // sum, hence the root of 3.
    for (std::size_t k = 0; k < found.size(); ++k)
        ASSERT_NEAR(found[k], std::sqrt(3) * one.pixels[k], 1) << k;
    CoreBufFree(colours);
}

TEST(RecursiveFilter, ThatFindsNoMemoryLeavesTheDestination)
{
    const Picture picture = scene(20, 20);
    const Image image(CORE_SIGNED_16, 20, 20);
    image.put(picture);
    int first = 0;
    // Starts as 8, the error of a failed allocation, to enter the loop. Each turn fails a later
    // allocation, until the run needs fewer than that and succeeds.
    for (int error = 8; error != 0; ++first) {
        pelx::test::failAllocations(first, 1);
        // Source and destination are the same, so a half-done run would also spoil the input of
        // the next turn.
        PimConvolve(image, image, PIM_SECOND_ORDER + PIM_SHARPENED);
        error = CoreGetError(nullptr);
        EXPECT_TRUE(error == 0 || (error == 8 && image.pixels() == picture.pixels)) << first;
    }
    pelx::test::failAllocations(0, 0);
    // first counts the successful run too, so at least 5 turns ended without memory.
    EXPECT_GT(first, 5);
}

TEST(RecursiveFilter, RunsOnAnotherSystem)
{
    int received = 0;
    const pelx::SystemObject &system = pelx::addSystem(1002, [&](const CallObject &record) {
        ++received;
        pelx::pim::ServeKernelRecord(record);
    });
    const Image source(CORE_UNSIGNED_8, 30, 20), here(CORE_SIGNED_16, 30, 20);
    const Image there(test::OnSystem{system.identifier}, CORE_SIGNED_16, 30, 20);
    source.put(scene(30, 20));
    for (const std::uint32_t family : families) {
        PimConvolve(source, here, family + PIM_DX);
        PimConvolve(source, there, family + PIM_DX);
        EXPECT_EQ(there.pixels(), here.pixels());
    }
    // Of the four calls just those into there arrive as records, one for each family.
    EXPECT_EQ(received, 2);
}

} // namespace
