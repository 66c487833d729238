// Hue, saturation and lightness.
#include "colour/hue.h"

#include "colour/pixel_runs.h"

#include <cmath>

namespace pelx::pim {

namespace {

// How the pixels of an image hold fractions.
struct Scale {
    // For pixels of 0 .. 255, `one` is 255 but `turn` is 256, since 256 would be the same hue as
    // 0. Float images keep the 1s.
    float one = 1, turn = 1; // what stands for 1, and for a whole turn
    float wholeTurn = 1;     // from here on a hue is rounded to a whole turn, which is 0 again
    float perPixel = 1, perTurn = 1;
    float lowest;

    explicit Scale(const HostBuffer &image) : lowest(static_cast<float>(image.range.lowest))
    {
        if (isFloat(image.type))
            return;
        one = static_cast<float>(image.range.highest);
        turn = static_cast<float>(image.range.highest + 1);
        // With 8 bits this is 255.5: a hue of 0.997 turns gives 255.2 and stays, while 0.999 gives
        // 255.7, would round to 256, and becomes 0.
        wholeTurn = static_cast<float>(image.range.highest + 0.5);
        perPixel = 1 / one;
        perTurn = 1 / turn;
    }

    // The order of the arguments matters: std::max returns its first one when a comparison with
    // NaN fails. With the two swapped, NaN would end as 1.
    static float cut(float fraction) { return std::min(1.0f, std::max(0.0f, fraction)); } // NaN is 0
    float fraction(float pixel) const { return cut(pixel * perPixel); }
    float turns(float pixel) const { return cut(pixel * perTurn); }

    // Needs no upper limit, as callers pass fractions up to 1. The lower one matters for ranges
    // that start above 0.
    float pixel(float fraction) const { return std::max(fraction * one, lowest); }
    float hue(float turns) const
    {
        const float value = turns * turn;
        return std::max(value < wholeTurn ? value : 0, lowest);
    }
};

} // namespace

void RgbToHsl(const HostBuffer &destination, const HostBuffer &source, std::int32_t first, std::int32_t count)
{
    const Scale from(source), to(destination);
    // All three results are computed whichever are wanted; `first` and `count` are only passed on.
    convertRuns<float, float>(destination, source, Conversion::Nearest, first, count,
                              [=](const ThreeBands<float> &rgb, ThreeRuns<float> &results, std::int32_t length) {
                                  const float *const reds = rgb[0], *const greens = rgb[1], *const blues = rgb[2];
                                  for (std::int32_t x = 0; x < length; ++x) {
                                      const float r = from.fraction(reds[x]), g = from.fraction(greens[x]),
                                                  b = from.fraction(blues[x]);
                                      const float highest = std::max(std::max(r, g), b),
                                                  lowest = std::min(std::min(r, g), b);
                                      const float range = highest - lowest, sum = highest + lowest;
                                      // Greys have no range; 0 here avoids a division by zero and
                                      // gives them hue 0.
                                      const float sixth = range > 0 ? 1 / (6 * range) : 0;
                                      // The highest colour picks the third of the circle, and the
                                      // difference of the other two moves up to a sixth of a turn
                                      // from its middle. Around red that can be negative, hence
                                      // the added 1: for r = 1, g = 0, b = 0.5 the hue is -0.5 / 6
                                      // + 1 = 0.917.
                                      const float hue = highest == r   ? (g - b) * sixth + (g < b ? 1.0f : 0.0f)
                                                        : highest == g ? (b - r) * sixth + 1.0f / 3
                                                                       : (r - g) * sixth + 2.0f / 3;
                                      const float most = sum < 1 ? sum : 2 - sum; // of the range, with this lightness
                                      // Dividing only if the range is below `most` keeps the
                                      // divisor above 0 and the result below 1, even after
                                      // rounding. For 1, 0.5, 0.5 both are 0.5, so the saturation
                                      // is 1; white has 0 for both and gets 0.
                                      const float saturation = range < most ? range / most : range > 0 ? 1.0f : 0.0f;
                                      results[0].numbers[x] = to.hue(hue);
                                      results[1].numbers[x] = to.pixel(saturation);
                                      results[2].numbers[x] = to.pixel(sum / 2);
                                  }
                              });
}

void HslToRgb(const HostBuffer &destination, const HostBuffer &source)
{
    const Scale from(source), to(destination);
    convertRuns<float, float>(
        destination, source, Conversion::Nearest, 0, 3,
        [=](const ThreeBands<float> &hsl, ThreeRuns<float> &results, std::int32_t length) {
            const float *const hues = hsl[0], *const saturations = hsl[1], *const lightnesses = hsl[2];
            for (std::int32_t x = 0; x < length; ++x) {
                const float twelfths = 12 * from.turns(hues[x]), lightness = from.fraction(lightnesses[x]);
                // How far a colour may lie above or below the lightness; the smaller distance to 0
                // or 1 bounds it, so results stay within 0 .. 1.
                const float reach = from.fraction(saturations[x]) * std::min(lightness, 1 - lightness);
                // Each colour is brightest around its own third of the circle.
                const auto colour = [=](float start) {
                    // The place runs from 0 to 20, and choosing 6 or 18 replaces a remainder by
                    // 12. At `opposite` the colour is darkest.
                    const float place = start + twelfths, opposite = place < 12 ? 6 : 18;
                    const float nearness = 3 - std::fabs(place - opposite);
                    return to.pixel(lightness - reach * std::max(std::min(nearness, 1.0f), -1.0f));
                };
                // The starts put the peaks of red, green and blue at 0, 4 and 8 twelfths. For hue
                // 0, saturation 1 and lightness 0.5, red has nearness -3, cut to -1, and becomes
                // 1; green and blue have 1 and become 0.
                results[0].numbers[x] = colour(0);
                results[1].numbers[x] = colour(8);
                results[2].numbers[x] = colour(4);
            }
        });
}

} // namespace pelx::pim
