// The images at both ends of a recursive filter.
#include "filters/filter_images.h"

#include "core/extremes.h"

#include <cmath>

namespace pelx::pim {

namespace {

// The bits of a value without its fraction, those of negative ones with their sign.
int bitsOf(double value)
{
    // As many as the largest floats have; frexp gives no defined exponent for infinity.
    if (std::isinf(value))
        return 128;
    const double whole = std::trunc(value);
    // A value between -1 and 0 still needs its sign.
    if (whole == 0)
        return value < 0 ? 1 : 0;
    int bits = 0;
    const double fraction = std::frexp(std::abs(whole), &bits);
    return whole < 0 && fraction > 0.5 ? bits + 1 : bits; // -128 has 8 bits, like 127 and its sign
}

} // namespace

// Fits the source into the range of 8 bits by one shift and one offset, found from all bands
// together so that they stay comparable. Binary and unsigned 8-bit sources keep both at 0.
WorkingSource::WorkingSource(const HostBuffer &source, PixelType type, bool aroundZero)
    : pixels_(source), type_(type), sourceType_(source.type)
{
    if (!isBinary(source.type) && source.type != PixelType::U8) {
        // Starting at -1 makes the range count as negative even if no pixel is, which puts 0 at
        // 128.
        ValueRange range{aroundZero ? -1 : std::numeric_limits<double>::infinity(),
                         -std::numeric_limits<double>::infinity()};
        for (std::int32_t band = 0; band < source.bands; ++band) {
            const ValueRange own = rangeOf(source.band(band));
            range = {std::min(range.lowest, own.lowest), std::max(range.highest, own.highest)};
        }
        const bool negative = range.lowest < 0;
        // Pixels from -300 to 200 need 10 bits and, with the sign, 9: the shift is 2, and with the
        // offset 128 they become 53 to 178. From 0 to 1000 the shift is 2 as well, without an
        // offset.
        if (negative ? range.lowest < -128 || range.highest > 127 : range.highest > 255)
            shift_ = std::max(bitsOf(range.lowest), bitsOf(range.highest) + negative) - 8;
        offset_ = negative ? 128 : 0;
    }
    // The source itself serves, and no memory is taken.
    if (source.type == type && shift_ == 0 && offset_ == 0)
        return;
    memory_.emplace(*source.system, source.bands, source.sizeX, source.sizeY, type);
    pixels_ = memory_->allBands();
    for (std::int32_t band = 0; band < source.bands; ++band)
        bring(pixels_.band(band), source.band(band));
}

void WorkingSource::bring(const HostBuffer &to, const HostBuffer &from) const
{
    if (isBinary(from.type)) {
        copyPixels(to, from, Conversion::Truth); // 255 in 8 bits
        // Truth is 1 in floats; scaled in place, it agrees with the 255 of the 8-bit images and of
        // operator().
        if (isFloat(to.type))
            forEachPixel<float>(
                to, [](float pixel) { return 255 * pixel; }, rowsOf<float>(to));
        return;
    }
    visitPixelType(from.type, [&]<class T> {
        if (isFloat(to.type)) {
            const auto scale = std::ldexp(1.0F, -shift_), offset = static_cast<float>(offset_);
            forEachPixel<float>(
                to, [=](T pixel) { return static_cast<float>(pixel) * scale + offset; }, rowsOf<T>(from));
        } else if constexpr (std::is_integral_v<T>) {
            forEachPixel<std::uint8_t>(
                to,
                [shift = shift_, offset = offset_](T pixel) {
                    // The shift rounds down, also below 0, and the range found before keeps the
                    // sum within 0 to 255, so the cast loses nothing.
                    return static_cast<std::uint8_t>((pixel >> shift) + offset);
                },
                rowsOf<T>(from));
        }
    });
}

// Takes a single value the way that bring takes the pixels; floor does what the shift does there.
// The value needn't occur in the image, so it is clamped for 8 bits: with shift 2 and offset 128,
// 10000 gives 255.
double WorkingSource::operator()(double pixel) const
{
    if (isBinary(sourceType_))
        return pixel != 0 ? 255 : 0;
    const double value = std::ldexp(pixel, -shift_) + offset_;
    return isFloat(type_) ? value : std::clamp(std::floor(value), 0.0, 255.0);
}

namespace {

// Calls the visitor with the type of a plane's pixels.
template <class Visitor>
void visitPlane(const HostBuffer &plane, const Visitor &visitor)
{
    // Planes must have one of these types or be float: any other would be read as floats.
    switch (plane.type) {
    case PixelType::U8: return visitor.template operator()<std::uint8_t>();
    case PixelType::U16: return visitor.template operator()<std::uint16_t>();
    case PixelType::S16: return visitor.template operator()<std::int16_t>();
    default: return visitor.template operator()<float>();
    }
}

template <class Value>
Value magnitudeIf(bool absolute, Value value)
{
    return absolute && value < 0 ? -value : value;
}

void storeBits(const HostBuffer &destination, const HostBuffer &plane, const ResultForm &form)
{
    // The sign of the factor makes no difference to bits.
    if (form.factor != 1 && form.factor != -1)
        return fillPixels(destination, 0); // a quotient below 1
    // Smoothed images and magnitudes have no sign: there the middle of the range divides them. Floats count from the
    // next whole number on, as integers do: flat images leave tiny derivatives.
    const std::int32_t threshold = form.bits == 8 || form.bits == 15 ? 1 << (form.bits - 1) : 0;
    // The plane is overwritten with truth values, so its results are gone afterwards. With 8 bits
    // 129 is set and 128 is not; with absolute results, -129 is set too.
    visitPlane(plane, [&]<class Result> {
        forEachPixel<Result>(
            plane,
            [=, absolute = form.absolute](Result result) {
                return magnitudeIf<double>(absolute, result) >= threshold + 1;
            },
            rowsOf<Result>(plane));
    });
    copyPixels(destination, plane);
}

void storeFloats(const HostBuffer &destination, const HostBuffer &plane, const ResultForm &form)
{
    // Floats get the scale of 16 bits: results of 8 bits are multiplied by 256, those of 16 stay.
    const float scale = std::ldexp(1.0F, 16 - form.bits);
    forEachPixel<float>(
        destination, [=, absolute = form.absolute](float result) { return magnitudeIf(absolute, result) * scale; },
        rowsOf<float>(plane));
}

// Brings the highest bit of results to that of the destination's pixels, and 0 to the middle of those without a sign.
template <class Pixel>
void storeIntegers(const HostBuffer &destination, const HostBuffer &plane, const ResultForm &form)
{
    using Wide = std::conditional_t<sizeof(Pixel) == 4, std::int64_t, std::int32_t>; // holds results that are shifted
    // One of the two shifts is 0 at least: 15 bits go 7 to the right for 8-bit pixels, 8 bits go 8
    // to the left for 16-bit ones.
    const int depth = destination.depth(), right = std::max(form.bits - depth, 0),
              left = std::max(depth - form.bits, 0);
    // The offset is added between the shifts, so it is half the range of the narrower side. Signed
    // 16-bit results in unsigned 8-bit pixels get 128: -32768 becomes 0, and 0 becomes 128.
    const std::int32_t middle = 1 << (std::min(form.bits, depth) - 1);
    const std::int32_t offset = form.isSigned == std::is_signed_v<Pixel> ? 0 : form.isSigned ? middle : -middle;
    const float down = std::ldexp(1.0F, -right), up = std::ldexp(1.0F, left);
    const bool absolute = form.absolute;
    visitPlane(plane, [&]<class Result> {
        const auto aligned = [=](Result result) {
            if constexpr (std::is_integral_v<Result>) {
                // Widened before the sign is dropped, because 32768 doesn't fit where -32768 does.
                const Wide value = magnitudeIf<Wide>(absolute, result);
                return toPixel<Conversion::Clamp, Pixel>(((value >> right) + offset) << left);
            } else {
                // Offsets are added to whole numbers where these are scaled up.
                const float value = magnitudeIf(absolute, result) * down + static_cast<float>(offset);
                // A signed 1.5 of 8 bits in unsigned 16-bit pixels is 129.5 with its offset, cut
                // to 129 and scaled to 33024. Without an offset the fraction survives the scaling:
                // 1.5 gives 384.
                return toPixel<Conversion::Nearest, Pixel>(std::trunc((offset != 0 ? std::trunc(value) : value) * up));
            }
        };
        forEachPixel<Pixel>(destination, aligned, rowsOf<Result>(plane));
    });
}

// Works in place on the pixels already stored. A factor of 0 gives an empty image instead of a
// division by zero.
void divide(const HostBuffer &destination, std::int32_t factor)
{
    if (factor == 1)
        return;
    if (factor == 0)
        return fillPixels(destination, 0);
    // Shifts round down, divisions towards 0: -5 gives -3 for factor 2, but -1 for 3. Exchanging
    // them would change negative pixels.
    const bool shifts = factor > 0 && std::has_single_bit(static_cast<std::uint32_t>(factor));
    const int shift = std::countr_zero(static_cast<std::uint32_t>(factor));
    visitPixelType(destination.type, [&]<class Pixel> {
        const auto quotient = [=](Pixel pixel) {
            if constexpr (std::is_floating_point_v<Pixel>)
                return pixel / static_cast<float>(factor);
            else
                return toPixel<Conversion::Clamp, Pixel>(shifts ? std::int64_t{pixel} >> shift
                                                                : std::int64_t{pixel} / factor);
        };
        forEachPixel<Pixel>(destination, quotient, rowsOf<Pixel>(destination));
    });
}

} // namespace

void storeResults(const HostBuffer &destination, const HostBuffer &plane, const ResultForm &form)
{
    // Bits take the factor into account themselves and must not reach divide.
    if (isBinary(destination.type))
        return storeBits(destination, plane, form);
    if (isFloat(destination.type))
        storeFloats(destination, plane, form);
    else
        visitPixelType(destination.type, [&]<class Pixel> {
            if constexpr (std::is_integral_v<Pixel>)
                storeIntegers<Pixel>(destination, plane, form);
        });
    // The division follows scaling, offset and clamping, so it divides the offset too: a signed 0
    // stored as 128 becomes 64 with factor 2.
    divide(destination, form.factor);
}

} // namespace pelx::pim
