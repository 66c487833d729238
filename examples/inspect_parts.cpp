// A small inspection program: it draws a picture of parts under uneven light, with noise, and works on it as a machine
// would. Usage: inspect_parts DIRECTORY; the pictures go there.
#include <pelxim/pelxim.h>

#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr std::int32_t Width = 640, Height = 480;

// An image that frees itself. Any error ends the program with its text.
class Image {
public:
    explicit Image(std::uint32_t type = CORE_UNSIGNED_8)
        : identifier_(CoreBufAlloc2d(CORE_HOST_SYSTEM, Width, Height, type, CORE_IMAGE))
    {
    }
    ~Image() { CoreBufFree(identifier_); }
    Image(const Image &) = delete;
    Image &operator=(const Image &) = delete;
    operator CoreIdentifier() const { return identifier_; }

private:
    CoreIdentifier identifier_;
};

void check()
{
    CoreError error;
    if (CoreGetError(&error) != 0) {
        std::fprintf(stderr, "%s\n", error.text);
        std::exit(EXIT_FAILURE);
    }
}

void save(const Image &image, const std::string &path)
{
    std::vector<std::uint8_t> pixels(Width * Height);
    CoreBufGet2d(image, pixels.data());
    png_image file{};
    file.version = PNG_IMAGE_VERSION;
    file.width = Width;
    file.height = Height;
    file.format = PNG_FORMAT_GRAY;
    if (png_image_write_to_file(&file, path.c_str(), 0, pixels.data(), 0, nullptr) == 0) {
        std::fprintf(stderr, "%s: %s\n", path.c_str(), file.message);
        std::exit(EXIT_FAILURE);
    }
    std::printf("  %s\n", path.c_str());
}

// What the camera sees: a table, brighter on the right, with noise, and on it the parts, if any.
void shoot(const Image &image, bool withParts, unsigned seed)
{
    struct Disc {
        int x, y, radius, hole;
    };
    constexpr Disc parts[] = {{90, 90, 40, 0},    {230, 110, 50, 22}, {400, 80, 30, 0},
                              {540, 120, 55, 25}, {120, 300, 60, 0},  {300, 260, 35, 12},
                              {450, 300, 45, 20}, {580, 380, 38, 0},  {250, 410, 42, 0}};
    std::mt19937 random(seed);
    std::normal_distribution<double> noise(0, 5);
    std::vector<std::uint8_t> pixels;
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) {
            const bool onPart = withParts && std::any_of(std::begin(parts), std::end(parts), [=](const Disc &part) {
                                    const double distance = std::hypot(x - part.x, y - part.y);
                                    return distance <= part.radius && distance >= part.hole;
                                });
            const double light = 30 + 110.0 * x / Width + 20.0 * y / Height;
            pixels.push_back(
                static_cast<std::uint8_t>(std::clamp(light + (onPart ? 60 : 0) + noise(random), 0.0, 255.0)));
        }
    CoreBufPut2d(image, pixels.data());
}

} // namespace

int main(int count, char **arguments)
{
    const std::string directory = count > 1 ? arguments[1] : ".";
    const Image table, scene, parts;
    shoot(table, false, 1);
    shoot(scene, true, 2);
    check();

    std::printf("A picture of parts under uneven light, and the same with the empty table taken away:\n");
    save(scene, directory + "/1-scene.png");
    PimArith(scene, table, parts, PIM_SUB | PIM_SATURATE);
    PimArith(parts, 3, parts, PIM_MUL_CONST | PIM_SATURATE);
    check();
    save(parts, directory + "/2-parts.png");
}
