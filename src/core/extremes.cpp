// The search for the smallest and the largest pixels.
#include "core/extremes.h"

#include "core/pieces.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"

namespace pelx {

namespace {

// The range of valueOf(pixel).
template <class T, class Formula>
ValueRange rangeOfValues(const HostBuffer &piece, Formula valueOf)
{
    // The compiler spreads comparisons of integers over vector lanes by itself. Of floats it must keep the order, so
    // that these run as many searches side by side.
    constexpr std::int32_t searches = std::is_floating_point_v<T> ? 256 : 1;
    using Value = std::invoke_result_t<Formula, T>;
    std::array<Value, searches> lowest, highest;
    lowest.fill(std::numeric_limits<Value>::max());
    highest.fill(std::numeric_limits<Value>::lowest());

    const auto rows = rowsOf<const T>(piece);
    for (std::int32_t y = 0; y < piece.sizeY; ++y)
        for (std::int32_t x = 0; x < piece.sizeX; x += searches) {
            const T *const pixels = rows.row(y) + x;
            const std::int32_t count = std::min(searches, piece.sizeX - x);
#pragma GCC ivdep
            for (std::int32_t k = 0; k < count; ++k) {
                const Value value = valueOf(pixels[k]);
                lowest[k] = value < lowest[k] ? value : lowest[k];
                highest[k] = value > highest[k] ? value : highest[k];
            }
        }
    return {static_cast<double>(*std::ranges::min_element(lowest)),
            static_cast<double>(*std::ranges::max_element(highest))};
}

} // namespace

ValueRange rangeOf(const HostBuffer &piece)
{
    return visitPixelType(piece.type, [&]<class T> { return rangeOfValues<T>(piece, [](T pixel) { return pixel; }); });
}

ValueRange magnitudesOf(const HostBuffer &piece)
{
    return visitPixelType(piece.type,
                          [&]<class T> { return rangeOfValues<T>(piece, [](T pixel) { return magnitude(pixel); }); });
}

void findExtremes(BufferObject &result, BufferObject &source, Extreme which)
{
    const bool magnitudes = which == Extreme::MinimumAbs || which == Extreme::MaximumAbs || which == Extreme::BothAbs;
    BufferObject *const buffers[] = {&result, &source};
    ValueRange found{std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
    for (PieceIterator pieces({{Shown::Fixed, Shown::Alike}}, buffers); pieces.next();) {
        const ValueRange range = magnitudes ? magnitudesOf(pieces[1]) : rangeOf(pieces[1]);
        found = {std::min(found.lowest, range.lowest), std::max(found.highest, range.highest)};
    }

    std::int32_t entry = 0;
    const auto write = [&](double value) {
        if (entry < result.sizeX())
            fillPixels(result.band(0).part(entry++, 0, 1, 1), value);
    };
    if (which != Extreme::Maximum && which != Extreme::MaximumAbs)
        write(found.lowest);
    if (which != Extreme::Minimum && which != Extreme::MinimumAbs)
        write(found.highest);
    result.markModified();
}

} // namespace pelx
