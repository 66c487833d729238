// A small inspection program: it draws a noisy picture of parts under uneven light, finds the parts and measures them.
// Usage: inspect_parts DIRECTORY; the pictures of each step go there.
#include "support.h"

#include <algorithm>
#include <random>

namespace {

// What the colour camera sees: a grey table, brighter on the right, with noise, and on it the brass parts, if any.
void shoot(const Buffer &image, bool withParts, unsigned seed)
{
    struct Part {
        int x, y, radius, hole;
    };
    constexpr Part parts[] = {{90, 90, 40, 0},   {230, 110, 50, 22}, {400, 80, 30, 0},   {540, 120, 55, 25},
                              {120, 300, 60, 0}, {300, 260, 35, 12}, {450, 300, 45, 20}, {580, 380, 38, 0},
                              {250, 410, 42, 0}, {325, 400, 40, 0}};
    std::mt19937 random(seed);
    std::normal_distribution<double> noise(0, 12);
    std::vector<std::uint8_t> pixels;
    for (const int shine : {75, 57, 30}) // of the parts, in red, green and blue
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x) {
                const auto covers = [=](const Part &part) {
                    const double distance = std::hypot(x - part.x, y - part.y);
                    return distance <= part.radius && distance >= part.hole;
                };
                const bool onPart = withParts && std::any_of(std::begin(parts), std::end(parts), covers);
                const double light = 30 + 110.0 * x / Width + 20.0 * y / Height;
                const double pixel = light + (onPart ? shine : 0) + noise(random);
                pixels.push_back(static_cast<std::uint8_t>(std::clamp(pixel, 0.0, 255.0)));
            }
    CoreBufPut2d(image, pixels.data());
}

} // namespace

int main(int count, char **arguments)
{
    CoreControl(CORE_PRINT_ERRORS, 1); // tells every error when it happens
    const std::string directory = count > 1 ? arguments[1] : ".";
    const Buffer colour(3), table, scene, even, mask, labels, painted(3);
    shoot(colour, false, 1);
    PimConvert(colour, table, PIM_RGB_TO_LUMINANCE);
    shoot(colour, true, 2);
    PimConvert(colour, scene, PIM_RGB_TO_LUMINANCE);
    check();
    save(colour, directory + "/1-scene.png");

    // Against uneven light: what the empty table looks like is taken away. Against noise: a pixel becomes the median of
    // those around it, which keeps the edges of the parts.
    PimConvolve(table, table, PIM_SMOOTH);
    PimArith(scene, table, even, PIM_SUB | PIM_SATURATE);
    PimRank(even, even, PIM_SQUARE_5, PIM_MEDIAN, PIM_GREY);
    check();
    save(even, directory + "/2-even.png");

    const std::int32_t threshold = PimBinarize(even, 0, PIM_DEFAULT, PIM_DEFAULT, 0);
    PimBinarize(even, mask, PIM_GREATER_OR_EQUAL, threshold, 0);

    // Two parts touch. Where they do, they are narrow: pixels there lie nearer to the background than those on either
    // side, and a watershed of these distances cuts them apart.
    const Buffer distances, cuts;
    PimDistance(mask, distances, PIM_DEFAULT);
    PimWatershed(distances, 0, cuts, 5, PIM_WATERSHED_LINES | PIM_WATERSHED_MAXIMA | PIM_WATERSHED_SKIP_LAST);
    PimArith(mask, cuts, mask, PIM_AND);
    PimLabel(mask, labels, PIM_DEFAULT);
    check();
    save(mask, directory + "/3-mask.png");

    const Result highest(PIM_EXTREME_RESULT, 1), statistics(PIM_STAT_RESULT, 1);
    const Result columns(PIM_PROJECTION_RESULT, Width), rows(PIM_PROJECTION_RESULT, Height);
    PimFindExtreme(labels, highest, PIM_FIND_MAXIMUM);
    const int regions = static_cast<int>(highest.read()[0]);

    // The centre of a region, from the number of its pixels in each column or row.
    const auto centre = [](const Result &projection) {
        double sum = 0, pixels = 0, position = 0;
        for (const double here : projection.read()) {
            pixels += here;
            sum += here * position++;
        }
        return sum / pixels;
    };

    std::printf("Brighter than the table by %d or more:\n\n  part    centre      area   hole   brightness\n",
                threshold);
    const Buffer part(1, CORE_ONE_BIT), filled(1, CORE_ONE_BIT);
    int parts = 0;
    for (int label = 1; label <= regions; ++label) {
        PimBinarize(labels, part, PIM_EQUAL, label, 0);
        PimStat(scene, statistics, PIM_STAT_COUNT | PIM_STAT_MEAN, PIM_UNDER_MASK, part, 0);
        const double area = statistics.read(PIM_STAT_COUNT)[0];
        if (area < 100)
            continue; // a speck
        const double brightness = statistics.read(PIM_STAT_MEAN)[0];
        // What is dark and no larger than this is a hole. With it the part has its full area.
        constexpr std::int32_t largestHole = 5000;
        PimMorphic(part, filled, PIM_CROSS_3, PIM_MORPHIC_AREA_CLOSE, largestHole, PIM_BINARY);
        check();
        PimStat(scene, statistics, PIM_STAT_COUNT, PIM_UNDER_MASK, filled, 0);
        const double hole = statistics.read(PIM_STAT_COUNT)[0] - area;
        PimProject(part, columns, PIM_COLUMNS);
        PimProject(part, rows, PIM_ROWS);
        std::printf("  %4d   %4.0f,%4.0f  %6.0f  %5.0f   %6.1f\n", ++parts, centre(columns), centre(rows), area, hole,
                    brightness);
    }

    // In the last picture each part has its colour, and a red outline: what a dilation with a round element adds to it.
    constexpr std::uint16_t none = CORE_DONT_CARE;
    constexpr std::uint16_t disc[] = {none, 0, 0, 0, none, //
                                      0,    0, 0, 0, 0,    //
                                      0,    0, 0, 0, 0,    //
                                      0,    0, 0, 0, 0,    //
                                      none, 0, 0, 0, none};
    const Buffer element(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, 5, CORE_UNSIGNED_16, CORE_STRUCTURING_ELEMENT)), outline;
    CoreBufPut2d(element, disc);
    PimMorphic(mask, outline, element, PIM_MORPHIC_DILATE, 1, PIM_GREY);
    PimArith(outline, mask, outline, PIM_SUB);
    paint(labels, painted);
    PimArith(painted, outline, painted, PIM_OR); // in the first band, the only one that both have
    check();
    save(painted, directory + "/4-parts.png");
    std::printf("\n%d parts. The pictures of each step are in %s.\n", parts, directory.c_str());
}
