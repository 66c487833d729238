// The cosine transform. Blocks go through one flow graph for eight numbers, which leaves out a factor for each
// coefficient; tables hold these. Between integer images all is computed in integers, so that coefficients that were
// stored or come from elsewhere mean the same to the last bit.
#include "transform/cosine.h"

#include "core/buffer_object.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"
#include "pelxim/pelxim.h"
#include "transform/fourier.h"
#include "transform/spectrum.h"

#include <cmath>
#include <numbers>

namespace pelx::pim {

namespace {

// Turns pixels into cosine coefficients, and coefficients in blocks of 8 x 8 back into pixels.
// DispatchDct picks the path: transformBlocks loads a strip of blocks, runs it through transform
// or restore and stores it, while transformImage mirrors the image, hands it to DispatchFft and
// turns the result. The graphs work on columns only, so both block paths call turnBlocks twice and
// end upright. Only blocks have a way back; an inverse that can't take that path ends in this
// failure.
constexpr Failure NoInverse{48, 6, "a cosine transform of a whole image has no inverse"};

// StripSize must stay a multiple of Block, since turnBlocks and forEachCoefficient step through a
// strip in whole blocks; 256 columns are 32 blocks.
constexpr std::int32_t Block = 8, StripSize = 256;

// Eight rows of numbers: blocks side by side.
template <class Number>
using Strip = std::array<std::array<Number, StripSize>, Block>;
using Table = std::array<std::array<std::int32_t, Block>, Block>;

// 4096 / (a(u) a(v)), but for the last digits of some.
constexpr Table forwardFactors{{{4096, 2953, 3135, 3483, 4096, 5213, 7568, 14847},
                                {2953, 2129, 2260, 2511, 2953, 3759, 5457, 10703},
                                {3135, 2260, 2400, 2666, 3135, 3990, 5793, 11363},
                                {3483, 2508, 2666, 2962, 3483, 4434, 6437, 12627},
                                {4096, 2953, 3135, 3483, 4096, 5213, 7568, 14847},
                                {5213, 3759, 3990, 4434, 5213, 6635, 9633, 18893},
                                {7568, 5457, 5793, 6437, 7568, 9633, 13984, 27437},
                                {14847, 10703, 11363, 12626, 14847, 18893, 27487, 53817}}};

// 16384 a(u) a(v), where a(0) = 1 and a(k) = sqrt(2) cos(k pi / 16). Not every compiler knows cosines beforehand.
const Table inverseFactors = [] {
    // Positive for every k from 0 to 7, so the 0.5 added below rounds to the nearest: a(1) a(1) =
    // 1.92388 gives 31520.84 and is stored as 31521.
    const auto a = [](int k) { return k == 0 ? 1 : std::numbers::sqrt2 * __builtin_cos(k * std::numbers::pi / 16); };
    Table result{};
    for (int u = 0; u < Block; ++u)
        for (int v = 0; v < Block; ++v)
            result[u][v] = static_cast<std::int32_t>(16384 * a(u) * a(v) + 0.5);
    return result;
}();

// A constant of the graph, and the one with 12 bits of fraction that integers take; not all of those are rounded.
struct Constant {
    float value;
    std::int32_t fixed;
};
float operator*(float value, const Constant &constant) { return value * constant.value; }
// The shift rounds down, also below zero: with 2896, 1 becomes 0 but -1 becomes -1. Each product
// is cut at once, so regrouping terms in the graphs changes the last bits of integer results.
std::int64_t operator*(std::int64_t value, const Constant &constant) { return (value * constant.fixed) >> 12; }

// Rows become columns in every block.
template <class Number>
void turnBlocks(Strip<Number> &strip)
{
    // The copy is needed because elements trade places: the one in row 2, column 11 goes to row 3,
    // column 10, within the block that starts at column 8.
    const Strip<Number> from = strip;
    for (int left = 0; left < StripSize; left += Block)
        for (int y = 0; y < Block; ++y)
            for (int x = 0; x < Block; ++x)
                strip[y][left + x] = from[x][left + y];
}

// The graph, down every column. Integers lose so many bits after its first step.
template <class Number>
void transformColumns(Strip<Number> &strip, [[maybe_unused]] int dropped)
{
    constexpr Constant c1{0.707106781F, 2896}, c2{0.382683433F, 1567}, c3{0.5411961F, 2217}, c4{1.306562965F, 5352};
    // The shift applies to integers alone; for floats the table of factors makes up for the whole
    // scale.
    const auto drop = [=](Number value) {
        if constexpr (std::is_integral_v<Number>)
            return value >> dropped;
        else
            return value;
    };
    for (int x = 0; x < StripSize; ++x) {
        const auto at = [&](int row) -> Number & { return strip[row][x]; };
        // Sums of mirrored rows feed the even coefficients, their differences the odd ones. All
        // eight rows are read here, before the first is overwritten.
        const Number t0 = drop(at(0) + at(7)), t7 = drop(at(0) - at(7)), t1 = drop(at(1) + at(6)),
                     t6 = drop(at(1) - at(6)), t2 = drop(at(2) + at(5)), t5 = drop(at(2) - at(5)),
                     t3 = drop(at(3) + at(4)), t4 = drop(at(3) - at(4));

        const Number e10 = t0 + t3, e13 = t0 - t3, e11 = t1 + t2, e12 = t1 - t2, z1 = (e12 + e13) * c1;
        at(0) = e10 + e11;
        at(4) = e10 - e11;
        at(2) = e13 + z1;
        at(6) = e13 - z1;

        // A rotation by pi / 8 with three products in place of four: z5 is shared, and c2 + c3 =
        // c4 - c2 = 0.92388, so z2 = 0.92388 o10 - 0.38268 o12 and z4 = 0.38268 o10 + 0.92388 o12.
        const Number o10 = t4 + t5, o11 = t5 + t6, o12 = t6 + t7, z5 = (o10 - o12) * c2;
        const Number z2 = o10 * c3 + z5, z4 = o12 * c4 + z5, z3 = o11 * c1, z11 = t7 + z3, z13 = t7 - z3;
        at(5) = z13 + z2;
        at(3) = z13 - z2;
        at(1) = z11 + z4;
        at(7) = z11 - z4;
    }
}

// The way back.
template <class Number>
void restoreColumns(Strip<Number> &strip)
{
    // The fixed numbers are part of the integer results and must not be derived anew from the
    // floats: 1.847759065 * 4096 is 7568.4, but 7569 is used.
    constexpr Constant c1{1.414213562F, 5793}, c2{1.847759065F, 7569}, c3{-2.61312593F, -10703}, c4{1.0823922F, 4434};
    for (int x = 0; x < StripSize; ++x) {
        const auto at = [&](int row) -> Number & { return strip[row][x]; };
        const Number t10 = at(0) + at(4), t11 = at(0) - at(4), t13 = at(2) + at(6), t12 = (at(2) - at(6)) * c1 - t13;
        const Number e0 = t10 + t13, e3 = t10 - t13, e1 = t11 + t12, e2 = t11 - t12;

        const Number z13 = at(5) + at(3), z10 = at(5) - at(3), z11 = at(1) + at(7), z12 = at(1) - at(7);
        // Each of s6, s5 and s4 builds on the one before, so their order is fixed.
        const Number s7 = z11 + z13, z5 = (z10 + z12) * c2, s6 = z10 * c3 + z5 - s7, s5 = (z11 - z13) * c1 - s6,
                     s4 = z12 * c4 - z5 + s5;
        at(0) = e0 + s7;
        at(7) = e0 - s7;
        at(1) = e1 + s6;
        at(6) = e1 - s6;
        at(2) = e2 + s5;
        at(5) = e2 - s5;
        // Here row 4 takes the sum and row 3 the difference, the other way round than in the pairs
        // above, because of the sign with which s4 is formed.
        at(4) = e3 + s4;
        at(3) = e3 - s4;
    }
}

// Replaces every coefficient by formula(coefficient, u, v).
template <class Number, class Formula>
void forEachCoefficient(Strip<Number> &strip, Formula formula)
{
    for (int u = 0; u < Block; ++u)
        for (int left = 0; left < StripSize; left += Block)
            for (int v = 0; v < Block; ++v)
                strip[u][left + v] = formula(strip[u][left + v], u, v);
}

// Rows first, then columns. In a flat block of integers p, the first pass gives 8p, the second
// drops 4 bits and gives 4p, and the factor 4096 with 8 bits taken off makes it 64p, the sum of
// the pixels. Normalized, 11 bits go and 8p remains. Floats reach the same scale by dividing by 1
// or by 8.
template <class Number>
void transform(Strip<Number> &strip, bool normalized)
{
    turnBlocks(strip);
    transformColumns(strip, 0);
    turnBlocks(strip);
    transformColumns(strip, 4);
    forEachCoefficient(strip, [=](Number value, int u, int v) {
        if constexpr (std::is_integral_v<Number>) {
            const int bits = normalized ? 11 : 8;
            const Number product = value * forwardFactors[u][v];
            // Rounds the magnitude and puts the sign back, so that halves move away from zero on
            // both sides: with 8 bits, 384 gives 2 and -384 gives -2.
            const Number rounded = (std::abs(product) + (Number{1} << bits) / 2) >> bits;
            return product < 0 ? -rounded : rounded;
        } else {
            return value / (static_cast<Number>(inverseFactors[u][v]) / (normalized ? 2048 : 16384));
        }
    });
}

// Undoes the scale of transform: a normalized 8p becomes p in the first step, and both passes
// spread it over the block. Columns come first here, and for integers that order shows in the last
// bits.
template <class Number>
void restore(Strip<Number> &strip, bool normalized)
{
    forEachCoefficient(strip, [=](Number value, int u, int v) {
        // The factor is rounded from 14 to 12 bits of fraction, 31521 to 7880. The shift by 15
        // takes off these 12 and divides by 8.
        if constexpr (std::is_integral_v<Number>)
            return value * ((inverseFactors[u][v] + 2) >> 2) >> 15;
        else
            return value * (static_cast<Number>(inverseFactors[u][v]) / (normalized ? 131072 : 1048576));
    });
    restoreColumns(strip);
    turnBlocks(strip);
    restoreColumns(strip);
    turnBlocks(strip);
    // Without normalization another division by 8 is due. Integers do it after both passes, which
    // therefore work with three more bits: 64p, 8p, then p.
    if constexpr (std::is_integral_v<Number>)
        forEachCoefficient(strip, [=](Number value, int, int) { return value >> (normalized ? 0 : 3); });
}

// --- Pixels in and out: integers are shifted to the left by `bits`, and back to the nearest one ---

// So many columns of a strip.
template <class Number>
HostBuffer pieceOf(Strip<Number> &strip, std::int32_t sizeX)
{
    return pieceOver(&strip[0][0], sizeX, Block, StripSize);
}

void load(Strip<float> &strip, const HostBuffer &source, int) { copyPixels(pieceOf(strip, source.sizeX), source); }
void store(const HostBuffer &destination, Strip<float> &strip, int)
{
    copyPixels(destination, pieceOf(strip, destination.sizeX), Conversion::Nearest);
}

void load(Strip<std::int64_t> &strip, const HostBuffer &source, int bits)
{
    // Zeros fill the columns to the right of a narrow source, which the copy leaves alone but the
    // loop below reads.
    Strip<std::int32_t> pixels{};
    copyPixels(pieceOf(pixels, source.sizeX), source);
    // For U32 the 32 bits are widened without a sign, so that an int32 of -1 counts as 4294967295.
    // The other mask changes nothing.
    const std::int64_t mask = source.type == PixelType::U32 ? 0xFFFFFFFFLL : -1LL;
    for (int y = 0; y < Block; ++y)
        for (int x = 0; x < StripSize; ++x)
            strip[y][x] = (pixels[y][x] & mask) * (std::int64_t{1} << bits);
}
void store(const HostBuffer &destination, Strip<std::int64_t> &strip, int bits)
{
    const auto lowest = static_cast<std::int64_t>(lowestValue(destination.type));
    const auto highest = static_cast<std::int64_t>(highestValue(destination.type));
    // Halves go up: with 3 bits, 20 becomes 3 and -20 becomes -2. With 0 bits, half is 0 and the
    // value stays. The clamp works on 64 bits, before the cast can cut off upper ones.
    const std::int64_t half = (std::int64_t{1} << bits) / 2;
    Strip<std::int32_t> pixels;
    for (int y = 0; y < Block; ++y)
        for (int x = 0; x < StripSize; ++x)
            pixels[y][x] = static_cast<std::int32_t>(std::clamp((strip[y][x] + half) >> bits, lowest, highest));
    copyPixels(destination, pieceOf(pixels, destination.sizeX));
}

template <class Number>
void transformBlocks(const HostBuffer &destination, const HostBuffer &source, bool forward, bool normalized)
{
    // The pixels' image is the first argument and the coefficients' the second in both directions,
    // so the bits added on loading forward are the bits taken off on storing back.
    const int bits = forward ? fractionBits(source, destination) : fractionBits(destination, source);
    for (std::int32_t y = 0; y < source.sizeY; y += Block)
        for (std::int32_t x = 0; x < source.sizeX; x += StripSize) {
            // The last strip may be narrower, but as the width is a multiple of 8 it still ends
            // with a whole block. The graphs run over all 256 columns regardless, and the unused
            // ones hold zeros.
            const std::int32_t sizeX = std::min(StripSize, source.sizeX - x);
            Strip<Number> strip{};
            load(strip, source.part(x, y, sizeX, Block), forward ? bits : 0);
            forward ? transform(strip, normalized) : restore(strip, normalized);
            store(destination.part(x, y, sizeX, Block), strip, forward ? 0 : bits);
        }
}

// --- Whole images ---

// The transform of an image that is mirrored to the right and down has the cosine transform in its first quarter, each
// element turned by its own angle.
void transformImage(const HostBuffer &destination, const HostBuffer &source, bool normalized)
{
    // Powers of two stay so when doubled, which lets DispatchFft accept the mirrored image.
    requireFourierSides(source);
    const std::int32_t sizeX = source.sizeX, sizeY = source.sizeY;
    const WorkPiece re = makeWorkPiece(*destination.system, 2 * sizeX, 2 * sizeY, PixelType::F32);
    const WorkPiece im = makeWorkPiece(*destination.system, 2 * sizeX, 2 * sizeY, PixelType::F32);
    const auto rowsRe = rowsOf<float>(re.piece), rowsIm = rowsOf<float>(im.piece);
    copyPixels(re.piece, source);
    // A row a b becomes a b b a, and only then is it copied, at full width, to its mirrored place
    // below.
    for (std::int32_t y = 0; y < sizeY; ++y) {
        float *const row = rowsRe.row(y);
        std::reverse_copy(row, row + sizeX, row + sizeX);
        std::copy_n(row, 2 * sizeX, rowsRe.row(2 * sizeY - 1 - y));
    }
    // No centring is asked for, so frequency 0 stays at (0, 0) and the quarter read below starts
    // there.
    DispatchFft(&re.piece, &im.piece, re.piece, nullptr,
                static_cast<std::int32_t>(normalized ? PIM_FORWARD | PIM_NORMALIZED : PIM_FORWARD));

    // The mirrored image holds each pixel four times; that factor is part of what the 16 takes
    // out.
    const float scale = static_cast<float>(1 << fractionBits(source, destination)) / 16;
    for (std::int32_t v = 0; v < sizeY; ++v)
        for (std::int32_t u = 0; u < sizeX; ++u) {
            // The mirror axis lies half a pixel beside the last element, which turns frequency u
            // by pi u / (2 sizeX). Turning back by the sum of both directions' angles leaves the
            // cosine sum in the real part, the only one computed.
            const double angle = std::numbers::pi / 2 * (1.0 * u / sizeX + 1.0 * v / sizeY);
            const double value = rowsRe.row(v)[u] * std::cos(angle) - rowsIm.row(v)[u] * std::sin(angle);
            // Element (0, 0) gets both factors, 0.49 in all.
            rowsRe.row(v)[u] = static_cast<float>(value * scale * (u == 0 ? 0.7 : 1) * (v == 0 ? 0.7 : 1));
        }
    copyPixels(destination, re.piece.part(0, 0, sizeX, sizeY), Conversion::Nearest);
    recordTier(Tier::Plain);
}

} // namespace

// Sides of 24 x 16 go through the blocks. Sides of 4 x 4 are transformed as a whole, and 12 x 12
// fails there, as 12 is no power of two.
void DispatchDct(const HostBuffer &destination, const HostBuffer &source, std::int32_t type, std::int32_t control)
{
    const bool forward = (control & PIM_FORWARD) != 0, normalized = (control & PIM_NORMALIZED) != 0;
    if (type == PIM_DCT && source.sizeX % Block == 0 && source.sizeY % Block == 0) {
        // One image of floats is enough for the float path; the exact integer path needs integers
        // on both sides.
        if (isFloat(source.type) || isFloat(destination.type))
            transformBlocks<float>(destination, source, forward, normalized);
        else
            transformBlocks<std::int64_t>(destination, source, forward, normalized);
        recordTier(Tier::Plain);
    } else if (forward) {
        transformImage(destination, source, normalized);
    } else {
        throw NoInverse;
    }
}

} // namespace pelx::pim
