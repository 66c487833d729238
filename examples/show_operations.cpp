// Pictures of what single operations do, each from the same scene. Usage: show_operations DIRECTORY
#include "support.h"

namespace {

// A dim room: a disc, a ring and a bar on a ground that gets brighter towards the right.
void drawScene(const Buffer &scene)
{
    std::vector<std::uint8_t> pixels;
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) {
            const double toDisc = std::hypot(x - 150, y - 170), toRing = std::hypot(x - 420, y - 220);
            const bool onBar = x > 60 && x < 330 && std::abs(y - x / 4 - 320) < 18;
            const bool covered = toDisc < 80 || (toRing > 70 && toRing < 130) || onBar;
            pixels.push_back(static_cast<std::uint8_t>(20 + x / 16 + (covered ? 50 : 0)));
        }
    CoreBufPut2d(scene, pixels.data());
}

// Three quarters of the ring, unrolled: its edges become straight.
void showStrip(const Buffer &scene, const std::string &directory)
{
    const Buffer strip;
    PimPolarTransform(scene, strip, 420, 220, 60, 135, 0, 270, PIM_TO_POLAR, PIM_BILINEAR, nullptr, nullptr);
    save(strip, directory + "/strip.png");
}

void showEqualisation(const Buffer &scene, const std::string &directory)
{
    const Buffer bright;
    PimHistogramEqualize(scene, bright, PIM_EQUALIZE_UNIFORM, 0, 0, 255);
    save(bright, directory + "/equalised.png");
}

// The brightness along the middle row, drawn over the scene: the brighter, the higher.
void showProfile(const Buffer &scene, const std::string &directory)
{
    const Buffer picture, row(CoreBufChild2d(scene, 0, Height / 2, Width, 1));
    const Buffer positions(CoreBufAlloc2d(CORE_HOST_SYSTEM, Width, 1, CORE_UNSIGNED_16, CORE_IMAGE));
    CoreBufCopy(scene, picture);
    PimShift(row, positions, 2);
    PimArith(Height, positions, positions, PIM_CONST_SUB);
    CoreGraphicsControl(CORE_DEFAULT_GRAPHICS, CORE_DRAWING_VALUE, 255);
    PimDraw(PIM_DEFAULT, positions, 0, picture, PIM_DRAW_GRAPH | PIM_DRAW_ALONG_X, 0, 3, PIM_DEFAULT);
    save(picture, directory + "/profile.png");
}

// The scene smoothed a little and a lot, and the edges that are left.
void showRecursiveFilters(const Buffer &scene, const std::string &directory)
{
    for (const int smoothness : {40, 90}) {
        const std::uint32_t filter = PIM_SECOND_ORDER + PIM_SMOOTHNESS(smoothness);
        const std::string name = std::to_string(smoothness) + ".png";
        const Buffer smoothed, edges;
        PimConvolve(scene, smoothed, filter + PIM_SMOOTHED);
        save(smoothed, directory + "/smoothed_" + name);
        PimConvolve(scene, edges, filter + PIM_GRADIENT_MAGNITUDE);
        PimArith(edges, 10, edges, PIM_MUL_CONST | PIM_SATURATE); // the scene has little contrast
        save(edges, directory + "/gradients_" + name);
    }
}

// How strong each frequency is, 0 in the middle: edges are lines across their own direction.
void showSpectrum(const Buffer &scene, const std::string &directory)
{
    constexpr std::int32_t size = 256, left = (Width - size) / 2, top = (Height - size) / 2;
    const Buffer part(CoreBufChild2d(scene, 60, 60, size, size));
    const Buffer spectrum(CoreBufAlloc2d(CORE_HOST_SYSTEM, size, size, CORE_FLOAT_32, CORE_IMAGE));
    PimTransform(part, 0, spectrum, 0, PIM_FFT, PIM_FORWARD | PIM_CENTRED | PIM_MAGNITUDE | PIM_DISPLAY_SCALE);
    const Buffer picture, middle(CoreBufChild2d(picture, left, top, size, size));
    CoreBufCopy(spectrum, middle);
    save(picture, directory + "/spectrum.png");
}

// The edges, each in the colour of the direction in which the picture gets brighter.
void showEdges(const Buffer &scene, const std::string &directory)
{
    const Buffer strengths, directions, painted(3);
    PimEdgeDetect(scene, strengths, directions, PIM_SOBEL, PIM_DEFAULT, 0);
    // Of 256 units make eight directions, 1 to 8. The first one begins 16 units before 0.
    PimArith(directions, 16, directions, PIM_ADD_CONST);
    PimShift(directions, directions, -5);
    PimArith(directions, 1, directions, PIM_ADD_CONST);
    PimBinarize(strengths, strengths, PIM_GREATER, 20, 0);
    PimArith(directions, strengths, directions, PIM_AND);
    paint(directions, painted);
    save(painted, directory + "/edges.png");
}

// The scene turned around the middle of its disc, and lying on a table.
void showWarps(const Buffer &scene, const std::string &directory)
{
    const Buffer turned, lying, matrix(CoreBufAlloc2d(CORE_HOST_SYSTEM, 3, 3, CORE_FLOAT_32, CORE_MATRIX));
    PimRotate(scene, turned, 30, 150, 170, 150, 170, PIM_BILINEAR);
    save(turned, directory + "/turned.png");

    // Twice as far away at the top as at the bottom.
    const float entries[3][3] = {
        {1, 0.25f * Width / Height, -0.25f * Width}, {0, 1.5f, -0.5f * Height}, {0, 0.5f / Height, 0.5f}};
    CoreBufPut2d(matrix, entries);
    PimWarp(scene, lying, matrix, 0, PIM_WARP_MATRIX, PIM_BILINEAR);
    save(lying, directory + "/lying.png");
}

} // namespace

int main(int count, char **arguments)
{
    CoreControl(CORE_PRINT_ERRORS, 1); // tells every error when it happens
    const std::string directory = count > 1 ? arguments[1] : ".";
    const Buffer scene;
    drawScene(scene);
    save(scene, directory + "/scene.png");
    showStrip(scene, directory);

    showEqualisation(scene, directory);
    showProfile(scene, directory);
    showRecursiveFilters(scene, directory);
    showEdges(scene, directory);
    showSpectrum(scene, directory);
    showWarps(scene, directory);
}
