// The Fourier transform of many lines at once.
#include "transform/line_transform.h"

#include "core/pixel_loop.h"

#include <cmath>
#include <numbers>

namespace pelx::pim {

// Transforms the columns of an image in groups of 32 and writes them as rows. The constructor
// prepares the order of the elements and the waves; columnsToRows puts each element where placeOf
// says, runs the transform in place and writes the lines out. Elements that aren't reordered first
// give wrong sums. For length 8 the places are 0, 4, 2, 6, 1, 5, 3, 7, built from the leading 0 by
// adding 4, then 2, then 1 to what is there already.
LineTransform::LineTransform(std::int32_t length) : places_(static_cast<std::size_t>(length))
{
    waves_.reserve(places_.size());
    for (std::int32_t k = 0; k < length; ++k) {
        const double angle = 2 * std::numbers::pi * k / length;
        waves_.push_back({static_cast<float>(std::cos(angle)), static_cast<float>(std::sin(angle))});
    }
    // With its bits reversed: the even elements first, and so on within both halves.
    for (std::size_t half = 1, step = places_.size() / 2; half < places_.size(); half *= 2, step /= 2)
        for (std::size_t k = 0; k < half; ++k)
            places_[half + k] = places_[k] + static_cast<std::int32_t>(step);
}

// Quarter by quarter, each down to its smallest parts, which keeps them in the fastest cache; then all four are
// combined in one sweep. They hold the elements 0, 2, 1 and 3 of every four.
void LineTransform::transform(Elements *line, std::int32_t length) const
{
    constexpr std::int32_t Lines = Elements::Lines;
    // Lengths shrink by a factor of 4, so powers of 4 end at single elements, which are their own
    // transform, and the other powers of two end at these pairs.
    if (length == 2)
        for (std::int32_t i = 0; i < Lines; ++i) {
            const float re = line[1].re[i], im = line[1].im[i];
            line[1].re[i] = line[0].re[i] - re;
            line[1].im[i] = line[0].im[i] - im;
            line[0].re[i] += re;
            line[0].im[i] += im;
        }
    if (length <= 2)
        return;
    const std::int32_t quarter = length / 4;
    for (std::int32_t part = 0; part < 4; ++part)
        transform(line + part * quarter, quarter);

    // The waves belong to the full length, so shorter parts skip through them: a part of 4 in a
    // line of 16 takes every fourth. As k stays below a quarter, 3 * turn stays inside the table.
    const std::size_t step = waves_.size() / static_cast<std::size_t>(length);
    for (std::int32_t k = 0; k < quarter; ++k) {
        Elements &a = line[k], &b = line[k + quarter], &c = line[k + 2 * quarter], &d = line[k + 3 * quarter];
        const std::size_t turn = static_cast<std::size_t>(k) * step;
        // The second quarter holds elements 2, 6, 10 and so on, hence w2; the third starts from
        // element 1 and takes w, the fourth from 3 and takes w3.
        const Wave w = waves_[turn], w2 = waves_[2 * turn], w3 = waves_[3 * turn];
        VECTORISE
        for (std::int32_t i = 0; i < Lines; ++i) {
            const float bRe = b.re[i] * w2.re - b.im[i] * w2.im, bIm = b.re[i] * w2.im + b.im[i] * w2.re;
            const float cRe = c.re[i] * w.re - c.im[i] * w.im, cIm = c.re[i] * w.im + c.im[i] * w.re;
            const float dRe = d.re[i] * w3.re - d.im[i] * w3.im, dIm = d.re[i] * w3.im + d.im[i] * w3.re;
            const float evenRe = a.re[i] + bRe, evenIm = a.im[i] + bIm;
            const float oddRe = a.re[i] - bRe, oddIm = a.im[i] - bIm;
            const float sumRe = cRe + dRe, sumIm = cIm + dIm;
            const float turnedRe = dIm - cIm, turnedIm = cRe - dRe; // their difference, times i
            // All inputs were read above, so the results can replace them. For length 4 this gives
            // a = x0 + x1 + x2 + x3 and b = x0 - x2 + i (x1 - x3).
            a.re[i] = evenRe + sumRe;
            a.im[i] = evenIm + sumIm;
            b.re[i] = oddRe + turnedRe;
            b.im[i] = oddIm + turnedIm;
            c.re[i] = evenRe - sumRe;
            c.im[i] = evenIm - sumIm;
            d.re[i] = oddRe - turnedRe;
            d.im[i] = oddIm - turnedIm;
        }
    }
}

// The result must be other planes than the image, because rows are written while columns further
// right are still unread. A transform must have the image's height as its length, for which the
// lines are allocated.
void columnsToRows(const ComplexPlanes &result, const ComplexPlanes &image, const LineTransform *transform, float scale)
{
    constexpr std::int32_t Lines = Elements::Lines, Tile = 4;
    const std::int32_t length = image.re.sizeY;
    const auto re = rowsOf<float>(image.re), im = rowsOf<float>(image.im);
    const auto resultRe = rowsOf<float>(result.re), resultIm = rowsOf<float>(result.im);
    std::vector<Elements> lines(static_cast<std::size_t>(length));

    for (std::int32_t left = 0; left < image.re.sizeX; left += Lines) {
        // The scale is applied here, and so also when there is no transform.
        const auto read = [&](std::int32_t count) {
            for (std::int32_t y = 0; y < length; ++y) {
                Elements &elements = lines[static_cast<std::size_t>(transform != nullptr ? transform->placeOf(y) : y)];
                const float *const rowRe = re.row(y) + left, *const rowIm = im.row(y) + left;
                for (std::int32_t i = 0; i < count; ++i) {
                    elements.re[i] = rowRe[i] * scale;
                    elements.im[i] = rowIm[i] * scale;
                }
            }
        };
        // In tiles, so that each visit of a row writes a few neighbours.
        const auto write = [&](std::int32_t first, std::int32_t elements, std::int32_t count) {
            const Elements *const tile = &lines[static_cast<std::size_t>(first)];
            for (std::int32_t i = 0; i < count; ++i) {
                float *const rowRe = resultRe.row(left + i) + first, *const rowIm = resultIm.row(left + i) + first;
                for (std::int32_t k = 0; k < elements; ++k) {
                    rowRe[k] = tile[k].re[i];
                    rowIm[k] = tile[k].im[i];
                }
            }
        };
        // In a last group of fewer than 32 columns the other lanes keep old numbers. They are
        // transformed along with the rest but never written.
        const std::int32_t count = std::min(Lines, image.re.sizeX - left);
        count == Lines ? read(Lines) : read(count); // known counts let the compiler vectorise
        if (transform != nullptr)
            (*transform)(lines.data());
        for (std::int32_t y = 0; y < length; y += Tile) {
            // Less than a full tile remains when the height is no multiple of 4, as with 1 or 2
            // rows.
            const std::int32_t elements = std::min(Tile, length - y);
            count == Lines &&elements == Tile ? write(y, Tile, Lines) : write(y, elements, count);
        }
    }
}

} // namespace pelx::pim
