// The search for the smallest and the largest pixels.
#include "core/extremes.h"

#include "core/pieces.h"
#include "core/pixel_copy.h"

namespace pelx {

ValueRange rangeOf(const HostBuffer &piece)
{
    return visitPixelType(piece.type, [&]<class T> { return rangeOfValues<T>(piece, std::identity(), NoFilter()); });
}

ValueRange magnitudesOf(const HostBuffer &piece)
{
    // Magnitudes of signed pixels are compared in the unsigned type, so an int8 -128 counts as
    // 128.
    return visitPixelType(piece.type, [&]<class T> { return rangeOfValues<T>(piece, magnitude, NoFilter()); });
}

namespace {

// The search runs on this computer: the walk brings the pixels.
template <class Search>
ValueRange searchPieces(BufferObject &source, Search search)
{
    // An empty destination on the host system gives the walk its place to work. Nothing is written
    // to it, hence the loop below has no store().
    HostBuffer nothing;
    nothing.system = &hostSystem();
    BufferObject here(nothing);
    BufferObject *const buffers[] = {&here, &source};
    // The bounds start inverted, so the first real value replaces both; without any piece they
    // stay that way.
    ValueRange found{std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
    for (PieceIterator pieces({{Shown::Fixed, Shown::Alike}}, buffers); pieces.next();) {
        const ValueRange range = search(pieces[1]);
        found = {std::min(found.lowest, range.lowest), std::max(found.highest, range.highest)};
    }
    return found;
}

} // namespace

ValueRange finiteRangeOf(BufferObject &source)
{
    // Replacing infinities with NAN is enough to drop them: both comparisons in rangeOfValues()
    // are false for it.
    return searchPieces(source, [](const HostBuffer &piece) {
        // An infinite pixel comes as one that is no number: those don't count.
        const auto finite = [](float pixel) { return std::isfinite(pixel) ? pixel : NAN; };
        return isFloat(piece.type) ? rangeOfValues<float>(piece, finite, NoFilter()) : rangeOf(piece);
    });
}

void findExtremes(BufferObject &result, BufferObject &source, Extreme which)
{
    const bool magnitudes = which == Extreme::MinimumAbs || which == Extreme::MaximumAbs || which == Extreme::BothAbs;
    const ValueRange found = searchPieces(source, magnitudes ? magnitudesOf : rangeOf);

    fillPixels(result.band(0), 0); // what else it held
    std::int32_t entry = 0;
    // Values beyond the result's width are dropped: asked for both extremes, a result one pixel
    // wide receives only the lowest.
    const auto write = [&](double value) {
        if (entry < result.sizeX())
            fillPixels(result.band(0).part(entry++, 0, 1, 1), value);
    };
    // Both and BothAbs pass this test and the next, so the lowest takes entry 0 and the highest
    // entry 1. A single extreme lands in entry 0.
    if (which != Extreme::Maximum && which != Extreme::MaximumAbs)
        write(found.lowest);
    if (which != Extreme::Minimum && which != Extreme::MinimumAbs)
        write(found.highest);
    result.markModified();
}

} // namespace pelx
