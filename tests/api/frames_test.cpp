// PimFlip, PimDeinterlace and PimDraw.
#include "core/call.h"
#include "core/test_controls.h"
#include "layers/record_server.h"
#include "support/error.h"
#include "support/operation_check.h"
#include "support/result.h"
#include "support/tiers.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <thread>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// The call is stored and not made at once, so it runs under the settings in force when
// expectErrors gets to it. Two zeros stand for a call that has to succeed.
struct WrongCall {
    int number, subNumber;
    std::function<void()> call;
};

void expectErrors(const std::vector<WrongCall> &cases)
{
    for (const WrongCall &wrong : cases) {
        wrong.call();
        SCOPED_TRACE(&wrong - cases.data());
        test::expectError(wrong.number, wrong.subNumber);
    }
}

// --- Flips ---

TEST(Flip, MirrorsImagesOfAllTypes)
{
    for (const std::uint32_t source : test::AllTypes)
        for (const std::uint32_t destination : test::AllTypes) {
            const auto check = [&](const char *name, std::uint32_t operation) {
                test::check(
                    {name,
                     {source},
                     destination,
                     [=](const auto &sources, CoreIdentifier to) { PimFlip(sources[0], to, operation, PIM_DEFAULT); },
                     [=](const std::vector<Picture> &sources, std::int32_t x, std::int32_t y) {
                         const Picture &from = sources[0];
                         // In an image of 5 rows, row 0 has to come from row 4, since 5 - 1 - 0 =
                         // 4. The value is then wrapped to the destination type, which may be
                         // narrower than the source.
                         return test::wrapTo(destination, operation == PIM_FLIP_TOP_BOTTOM
                                                              ? from.at(x, from.height - 1 - y)
                                                              : from.at(from.width - 1 - x, y));
                     }});
            };
            check("top to bottom", PIM_FLIP_TOP_BOTTOM);
            check("left to right", PIM_FLIP_LEFT_RIGHT);
        }
}

TEST(Flip, TurnsWideImagesInPlace)
{
    std::mt19937 random(1);
    for (const std::uint32_t type : {CORE_FLOAT_32, CORE_ONE_BIT}) {
        // The view begins at column 3, so in the 1-bit image its rows do not start at a byte
        // boundary.
        const Image whole(type, 2600, 6), image(whole, 3, 0, 2500, 6), result(type, 2500, 6);
        whole.putNoise(random);
        // The flip into another image comes first, while the source is still intact, and is the
        // model for the one in place. There, rows have to be exchanged: copying row 5 to row 0
        // alone would lose what row 5 needs.
        PimFlip(image, result, PIM_FLIP_TOP_BOTTOM, PIM_DEFAULT);
        PimFlip(image, image, PIM_FLIP_TOP_BOTTOM, PIM_DEFAULT);
        EXPECT_EQ(image.pixels(), result.pixels()) << test::nameOf(type);
    }
}

TEST(Flip, SaysWhatIsWrong)
{
    const Image image(CORE_UNSIGNED_8, 2, 2, {1, 2, 3, 4});
    CoreControl(CORE_CHECK_ARGUMENTS, 0); // these rules always hold
    expectErrors({{6, 1, [&] { PimFlip(image, image, 3, PIM_DEFAULT); }},
                  {6, 1, [&] { PimFlip(image, image, PIM_FLIP_TOP_BOTTOM, 0); }}});
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    // Both refused calls were to work in place, so the pixels also show that nothing was flipped
    // before the refusal.
    EXPECT_EQ(image.pixels(), (std::vector<Value>{1, 2, 3, 4}));
}

// --- Deinterlacing ---

struct Deinterlacer : test::Context {
    explicit Deinterlacer(std::initializer_list<std::pair<std::uint32_t, double>> settings)
        : Context(PIM_DEINTERLACE_CONTEXT, settings)
    {
    }
};

using Images = std::vector<std::unique_ptr<Image>>;

// Images are held by pointer, so that a growing vector moves only the pointers and not the images
// themselves.
Images makeImages(std::size_t count, std::uint32_t type, std::int32_t width, std::int32_t height)
{
    Images images;
    while (images.size() < count)
        images.push_back(std::make_unique<Image>(type, width, height));
    return images;
}

void deinterlace(CoreIdentifier settings, const std::vector<CoreIdentifier> &sources,
                 const std::vector<CoreIdentifier> &destinations)
{
    PimDeinterlace(settings, sources.data(), destinations.data(), static_cast<std::int32_t>(sources.size()),
                   static_cast<std::int32_t>(destinations.size()), PIM_DEFAULT);
}

// The identifiers are only borrowed: the images have to outlive the list.
std::vector<CoreIdentifier> namesOf(const Images &images)
{
    std::vector<CoreIdentifier> names;
    for (const auto &image : images)
        names.push_back(*image);
    return names;
}

// Frames of a still scene in which a noisy square moves down to the right.
Images film(std::size_t frames, std::uint32_t type, std::int32_t width, std::int32_t height)
{
    Images images = makeImages(frames, type, width, height);
    std::mt19937 random(1);
    Picture scene = images[0]->get();
    for (Value &pixel : scene.pixels)
        pixel = test::randomPixel(type, random);
    // In frame n the square covers 3 rows from row n and 4 columns from column 2 * n, cut at the
    // borders: rows 2 to 4 and columns 4 to 7 in frame 2. An image of 2 rows therefore has no
    // square from frame 2 on.
    for (std::int32_t frame = 0; frame < static_cast<std::int32_t>(frames); ++frame) {
        // Each frame starts from the still scene, so the square leaves no trace, and both its old
        // and its new place differ between two frames.
        Picture picture = scene;
        for (std::int32_t y = frame; y < std::min(frame + 3, height); ++y)
            for (std::int32_t x = 2 * frame; x < std::min(2 * frame + 4, width); ++x)
                picture.at(x, y) = test::randomPixel(type, random);
        images[static_cast<std::size_t>(frame)]->put(picture);
    }
    return images;
}

// A slow model of PimDeinterlace. It works out each pixel by itself from the same settings that
// check() gives to the context, so both have to be kept in step.
struct Deinterlacing {
    std::int32_t method, keptField = 2, splitOrder = 2, firstSource = 0, threshold = 0, frames = 2, reference = 1;
    bool packed = false; // the rounding of the packed averages

    // These two methods make two destinations from each frame, one for each field.
    bool splits() const { return method == PIM_DEINTERLACE_SPLIT || method == PIM_DEINTERLACE_SPLIT_MOTION; }
    // Relies on the order of the constants, in which the methods with motion come last. With a
    // threshold of 0 nothing is compared, and all pixels are rebuilt.
    bool adapts() const { return method >= PIM_DEINTERLACE_BLEND_MOTION && threshold > 0; }

    int two(int a, int b) const
    {
        // Averages of 3 and 4 are 4 when rounded and 3 when truncated. The floor matters for
        // negative sums: for -2 and -2 it turns -1.5 into -2, while an integer division would give
        // -1.
        const bool rounded = packed || (adapts() && !splits());
        return rounded ? static_cast<int>(std::floor((a + b + 1) / 2.0)) : (a + b) / 2;
    }
    int three(int above, int here, int below) const
    {
        // The packed average rounds twice. With 1 above, 1 here and 2 below, the outer two give 2,
        // and 2 with 1 gives 2 again, where the single rounding below makes 1 of the sum 5.
        if (packed)
            return two(two(above, below), here);
        const int sum = above + 2 * here + below;
        return adapts() ? static_cast<int>(std::floor((sum + 2) / 4.0)) : sum / 4;
    }

    // Where the frames that are compared begin: the window follows the output, but not beyond what the last one needs.
    std::int32_t windowStart(std::int32_t output, std::int32_t outputs, std::int32_t sources) const
    {
        std::int32_t start = std::min(std::max(firstSource - reference, 0), sources - frames);
        const std::int32_t limit = std::min(firstSource + reference + outputs - frames, sources - frames);
        // The window stays until the frame has enough frames before it. With 6 sources, 4 outputs,
        // 3 compared frames, reference 1 and first source 0, the limit is 2, and the windows of
        // the four outputs start at 0, 0, 1 and 2.
        for (std::int32_t frame = firstSource; frame < firstSource + output; ++frame)
            start += frame >= reference && start < limit;
        return start;
    }

    // Pixel (x, y) of a destination.
    int expected(const std::vector<Picture> &sources, std::int32_t destination, std::int32_t destinations,
                 std::int32_t x, std::int32_t y) const
    {
        // For the methods that split, destinations 0 and 1 come from the first frame used, 2 and 3
        // from the one after it.
        const std::int32_t perFrame = splits() ? 2 : 1, output = destination / perFrame;
        const Picture &source = sources[static_cast<std::size_t>(firstSource + output)];
        const auto at = [&](std::int32_t row) { return static_cast<int>(source.at(x, row)); };

        // Motion is decided for two rows together, an even one and the odd one below it, but for
        // each column by itself.
        const std::int32_t pair = y - y % 2, start = windowStart(output, destinations / perFrame,
                                                                 static_cast<std::int32_t>(sources.size()));
        // Without a comparison everything counts as moved, so the loop below does not run and each
        // pixel takes the path that rebuilds it.
        bool moved = !adapts();
        // The limit by the height leaves the last row of an odd image alone in its pair.
        for (std::int32_t row = pair; row < std::min(pair + 2, source.height) && !moved; ++row) {
            Value lowest = 1e9, highest = -1e9;
            for (std::int32_t frame = start; frame < start + frames; ++frame) {
                lowest = std::min(lowest, sources[static_cast<std::size_t>(frame)].at(x, row));
                highest = std::max(highest, sources[static_cast<std::size_t>(frame)].at(x, row));
            }
            // Reaching the threshold is enough: with a threshold of 10, levels of 9 and 19 count
            // as motion and 9 and 18 do not.
            moved = highest - lowest >= threshold;
        }

        const bool first = y == 0, last = y == source.height - 1;
        if (!moved)
            return at(y);
        // The first and the last row have only one neighbour, so they are the average of two rows,
        // while the others weigh three.
        if (method == PIM_DEINTERLACE_BLEND || method == PIM_DEINTERLACE_BLEND_MOTION)
            return first ? two(at(0), at(1)) : last ? two(at(y - 1), at(y)) : three(at(y - 1), at(y), at(y + 1));
        // Field 0 means the even rows and field 1 the odd ones. A split order of 1 makes the first
        // of two destinations keep the odd rows and the second the even ones; an order of 2 does
        // the opposite.
        const std::int32_t field = splits() ? (destination % 2 == 0) == (splitOrder == 1) : keptField - 1;
        if (y % 2 == field)
            return at(y);
        // A missing row at the border is a copy of its only neighbour. Row 0 reads row 1 for that,
        // so images need at least two rows.
        return first ? at(1) : last ? at(y - 1) : two(at(y - 1), at(y + 1));
    }
};

void check(Deinterlacing wanted, std::uint32_t sourceType, std::uint32_t destinationType, std::int32_t width,
           std::int32_t height, std::int32_t destinations)
{
    const Images sources = film(6, sourceType, width, height);
    const Images results = makeImages(static_cast<std::size_t>(destinations), destinationType, width, height);
    const Deinterlacer settings{{PIM_DEINTERLACE_METHOD, wanted.method},
                                {PIM_DEINTERLACE_KEPT_FIELD, wanted.keptField},
                                {PIM_DEINTERLACE_SPLIT_ORDER, wanted.splitOrder},
                                {PIM_DEINTERLACE_FIRST_SOURCE, wanted.firstSource},
                                {PIM_DEINTERLACE_MOTION_THRESHOLD, wanted.threshold},
                                {PIM_DEINTERLACE_MOTION_FRAMES, wanted.frames},
                                {PIM_DEINTERLACE_REFERENCE, wanted.reference}};
    // The model works on pixels read back from the sources, in the values their type can hold.
    std::vector<Picture> frames;
    for (const auto &source : sources)
        frames.push_back(source->get());
    deinterlace(settings, namesOf(sources), namesOf(results));
    // After an error the comparison below would only produce noise, so the check stops here. This
    // leaves only check() itself, which is why callers in a loop look for fatal failures.
    ASSERT_EQ(test::errorText(), "");

    for (std::int32_t index = 0; index < destinations; ++index) {
        const Picture result = results[static_cast<std::size_t>(index)]->get();
        for (std::int32_t y = 0; y < height; ++y)
            for (std::int32_t x = 0; x < width; ++x)
                ASSERT_EQ(result.at(x, y),
                          test::wrapTo(destinationType, wanted.expected(frames, index, destinations, x, y)))
                    << "method " << wanted.method << ", " << test::nameOf(destinationType) << " <- "
                    << test::nameOf(sourceType) << ", " << width << " x " << height << ", frame " << index << " (" << x
                    << ", " << y << ")";
    }
}

TEST(Deinterlace, RebuildsFramesOfAllTypes)
{
    constexpr std::uint32_t types[] = {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_SIGNED_16};
    for (const bool faster : {false, true}) {
        const test::Offering only(faster ? test::Extended : test::Mmx);
        for (const std::uint32_t source : types)
            for (const std::uint32_t destination : types)
                for (const std::int32_t width : {8, 19})
                    for (const std::int32_t height : {2, 7, 8})
                        for (std::int32_t method = PIM_DEINTERLACE_BLEND; method <= PIM_DEINTERLACE_SPLIT_MOTION;
                             ++method) {
                            // The low byte of a type is its depth, so types that differ only in
                            // their sign have one depth. The packed rounding is expected just for
                            // those, on the faster tier and for images wider than 8 pixels.
                            const bool oneDepth = (source & 0xFF) == (destination & 0xFF);
                            // The height of 7 chooses the first field, the other split order and a
                            // first source of 1; the heights of 2 and 8 choose the opposite,
                            // without a loop of its own.
                            const std::int32_t variant = height % 2;
                            check({.method = method,
                                   .keptField = 1 + variant,
                                   .splitOrder = 1 + variant,
                                   .firstSource = variant,
                                   .threshold = height == 2 ? 256 + 20 : 20, // more than bytes can differ by
                                   .packed = faster && width > 8 && oneDepth},
                                  source, destination, width, height, 4);
                            if (testing::Test::HasFatalFailure())
                                return;
                        }
    }
}

TEST(Deinterlace, ComparesTheFramesAroundEachOne)
{
    // Goes through all windows that fit into the six frames of the film and all places of the
    // reference in them. A first source of 2 with 4 outputs uses the film to its last frame. With
    // a window of one frame nothing can differ, so frames come out as they are.
    for (std::int32_t frames = 1; frames <= 6; ++frames)
        for (std::int32_t reference = 0; reference < frames; ++reference)
            for (std::int32_t first = 0; first < 3; ++first) {
                // Wider than what is rebuilt at once.
                check({.method = PIM_DEINTERLACE_INTERPOLATE_MOTION,
                       .firstSource = first,
                       .threshold = 1,
                       .frames = frames,
                       .reference = reference,
                       .packed = true},
                      CORE_UNSIGNED_8, CORE_UNSIGNED_8, reference == 0 ? 1040 : 12, 8, 4);
            }
}

TEST(Deinterlace, WritesFramesOverItsSources)
{
    for (const std::int32_t method : {PIM_DEINTERLACE_BLEND, PIM_DEINTERLACE_SPLIT_MOTION}) {
        const Deinterlacer settings{{PIM_DEINTERLACE_METHOD, method}, {PIM_DEINTERLACE_MOTION_THRESHOLD, 20}};
        const Images sources = film(5, CORE_SIGNED_16, 20, 9), results = makeImages(4, CORE_SIGNED_16, 20, 9);
        // Results in separate images come first, as a model, because the second call destroys its
        // sources.
        deinterlace(settings, namesOf(sources), namesOf(results));
        // The first result goes where a later one is still read.
        std::vector<CoreIdentifier> own = namesOf(sources);
        // Turned round and without its last entry, the list sends result 0 to source 4, result 1
        // to source 3, and so on down to result 3 in source 1. The comparison below uses the same
        // order.
        std::ranges::reverse(own);
        own.pop_back();
        deinterlace(settings, namesOf(sources), own);
        EXPECT_EQ(CoreGetError(nullptr), 0);
        for (std::size_t index = 0; index < results.size(); ++index)
            EXPECT_EQ(sources[sources.size() - 1 - index]->pixels(), results[index]->pixels()) << method << index;
    }
}

TEST(Deinterlace, ShowsWhereSomethingMoved)
{
    // Compared with these nines, the 19 differs by 10 and reaches the threshold, while the 18 and
    // the 0 differ by 9 and do not. The 250 lies in the third row, which has no partner.
    const Image before(CORE_UNSIGNED_8, 4, 3, {9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9});
    const Image after(CORE_UNSIGNED_8, 4, 3, {9, 18, 19, 9, 9, 9, 9, 0, 9, 250, 9, 9});
    const Image motion(CORE_UNSIGNED_16, 4, 3);
    const Deinterlacer settings{{PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_BLEND_MOTION},
                                {PIM_DEINTERLACE_MOTION_THRESHOLD, 10},
                                {PIM_DEINTERLACE_OUTPUT, PIM_OUTPUT_MOTION}};
    deinterlace(settings, {before, after}, {motion});
    // Both rows of a pair move together; the last one is alone. 9 levels are too few.
    EXPECT_EQ(motion.pixels(), (std::vector<Value>{0, 0, 255, 0, 0, 0, 255, 0, 0, 255, 0, 0}));
}

TEST(Deinterlace, TakesBandsAsTheyAre)
{
    // Three bands of 1 x 2 pixels, so six bytes hold one band after the other: 10 and 20 in the
    // first, 30 and 40 in the second, 50 and 60 in the third.
    const auto colour = [] { return CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 1, 2, CORE_UNSIGNED_8, CORE_IMAGE); };
    const CoreIdentifier source = colour(), result = colour();
    const std::uint8_t pixels[6] = {10, 20, 30, 40, 50, 60};
    std::uint8_t rebuilt[6];
    CoreBufPut2d(source, pixels);
    const Deinterlacer settings{{PIM_DEINTERLACE_KEPT_FIELD, 1}};
    deinterlace(settings, {source}, {result});
    CoreBufGet2d(result, rebuilt);
    // The kept field is the even row, and the odd row of each band becomes a copy of it.
    EXPECT_EQ(std::vector(rebuilt, rebuilt + 6), (std::vector<std::uint8_t>{10, 10, 30, 30, 50, 50}));

    const Image grey(CORE_UNSIGNED_8, 1, 2, {7, 8});
    // A source with one band fills all bands of a destination that has three.
    deinterlace(settings, {grey}, {result});
    CoreBufGet2d(result, rebuilt);
    EXPECT_EQ(std::vector(rebuilt, rebuilt + 6), std::vector<std::uint8_t>(6, 7));
    // Destinations of one call may differ in their bands: the grey one gets the first band, the
    // other one all three.
    deinterlace(settings, {source, source}, {grey, result});
    CoreBufGet2d(result, rebuilt);
    EXPECT_EQ(grey.pixels(), (std::vector<Value>{10, 10}));
    EXPECT_EQ(std::vector(rebuilt, rebuilt + 6), (std::vector<std::uint8_t>{10, 10, 30, 30, 50, 50}));
    CoreBufFree(source);
    CoreBufFree(result);
}

TEST(Deinterlace, SaysWhatIsWrong)
{
    const Image a(CORE_UNSIGNED_8, 4, 4), b(CORE_UNSIGNED_8, 4, 4), c(CORE_UNSIGNED_8, 4, 4), d(CORE_UNSIGNED_8, 4, 4);
    const Image deep(CORE_UNSIGNED_16, 4, 4), wide(CORE_UNSIGNED_8, 5, 4), row(CORE_UNSIGNED_8, 4, 1);
    const Image real(CORE_FLOAT_32, 4, 4);
    const Image table(test::OnSystem{CORE_HOST_SYSTEM}, CORE_UNSIGNED_8, 4, 4, CORE_LOOK_UP_TABLE);
    const Deinterlacer usual{}, split{{PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_SPLIT}};
    const Deinterlacer third{{PIM_DEINTERLACE_FIRST_SOURCE, 2}};
    const Deinterlacer three{{PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_BLEND_MOTION},
                             {PIM_DEINTERLACE_MOTION_FRAMES, 3}};
    const Deinterlacer beside{{PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_BLEND_MOTION}, {PIM_DEINTERLACE_REFERENCE, 2}};
    const CoreIdentifier frames[] = {a, b};
    CoreControl(CORE_CHECK_ARGUMENTS, 0); // these rules always hold
    // Made while arguments are not checked. The error is expected from PimDeinterlace, when it
    // meets the negative first source.
    const Deinterlacer negative{{PIM_DEINTERLACE_FIRST_SOURCE, -1}};
    expectErrors({{0, 0,
                   [&] {
                       // Two frames are enough for four results when each frame is split, so this
                       // call has to succeed.
                       deinterlace(split, {a, b, c}, {a, b, c, d});
                   }},
                  {97, 5, [&] { PimDeinterlace(usual, nullptr, frames, 2, 2, PIM_DEFAULT); }},
                  {97, 6, [&] { PimDeinterlace(usual, frames, frames, 2, -1, PIM_DEFAULT); }},
                  {97, 6,
                   [&] {
                       // Split frames give results in pairs, so three destinations are refused
                       // although there are enough sources.
                       deinterlace(split, {a, b, c}, {a, b, c});
                   }},
                  {97, 5,
                   [&] {
                       deinterlace(usual, {a}, {b, c});
                   }},
                  {94, 9, [&] { deinterlace(negative, {a}, {b}); }},
                  {97, 6,
                   [&] {
                       // The first source is the last of three frames, so there is one frame left
                       // for two results.
                       deinterlace(third, {a, b, c}, {a, b});
                   }},
                  {97, 5,
                   [&] {
                       // Comparing three frames needs three sources, even for a single result.
                       deinterlace(three, {a, b}, {c});
                   }},
                  {97, 7,
                   [&] {
                       deinterlace(beside, {a, b}, {c});
                   }},
                  {47, 2, [&] { PimDeinterlace(usual, frames, frames, 2, 2, 0); }},
                  {94, 3,
                   [&] {
                       deinterlace(usual, {a, b}, {wide});
                   }},
                  {48, 1,
                   [&] {
                       deinterlace(usual, {a, deep}, {c});
                   }},
                  {48, 2,
                   [&] {
                       deinterlace(usual, {a, b}, {c, deep});
                   }},
                  {94, 8, [&] { deinterlace(usual, {row}, {row}); }},
                  {97, 1, [&] { deinterlace(usual, {real}, {a}); }},
                  {97, 2, [&] { deinterlace(usual, {a}, {real}); }},
                  {3, 2, [&] { deinterlace(usual, {3}, {a}); }},
                  {3, 3, [&] { deinterlace(usual, {a}, {0}); }},
                  {4, 2, [&] { deinterlace(usual, {table}, {a}); }},
                  {4, 3, [&] { deinterlace(usual, {a}, {table}); }}});
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
}

// --- Drawing ---

// Draws into an image of 6 x 5 pixels and tells its rows; a point stands for 0.
std::vector<std::string> drawn(const Image &positions, CoreIdentifier colours, std::uint32_t marks, double size,
                               std::uint32_t format = PIM_DEFAULT, std::uint32_t type = CORE_UNSIGNED_8)
{
    const Image image(type, 6, 5);
    PimDraw(PIM_DEFAULT, positions, colours, image, PIM_DRAW_GRAPH | marks, 0, size, format);
    EXPECT_EQ(test::errorText(), "");
    const Picture picture = image.get();
    // A pixel of 1 becomes the character 1, so that the expected pictures can be written as text.
    std::vector<std::string> rows(5);
    for (std::int32_t y = 0; y < 5; ++y)
        for (std::int32_t x = 0; x < 6; ++x)
            rows[static_cast<std::size_t>(y)] +=
                picture.at(x, y) == 0 ? '.' : static_cast<char>('0' + picture.at(x, y));
    return rows;
}

TEST(Draw, ShowsARowAsAGraph)
{
    constexpr std::uint32_t alongX = PIM_DRAW_ALONG_X, dots = PIM_DRAW_DOTS;
    using Rows = std::vector<std::string>;
    const struct {
        const char *name;
        // A position of 255 is a missing point. In the first case the points in columns 0 and 3,
        // at rows 1 and 4, are joined across two of them, through row 2 and row 3. The seventh
        // position would be in column 6, outside the image, and no line towards it is drawn.
        std::vector<Value> positions;
        std::uint32_t marks;
        double size;
        Rows expected;
    } cases[] = {
        {"joined across missing points",
         {1, 255, 255, 4, 255, 255, 0},
         alongX,
         1,
         {"......", "1.....", ".1....", "..1...", "...1.."}},
        {"steep", {0, 4}, alongX | PIM_DRAW_LINES, 1, {"1.....", "......", "......", "......", ".1...."}},
        {"cut at both borders", {0, 4}, alongX, 3, {"1.....", "1.....", "......", ".1....", ".1...."}},
        {"beginning where the sum is truncated",
         {0, 255, 1},
         alongX,
         3,
         {"111...", "111...", ".11...", "......", "......"}},
        {"along the other axis", {3, 0, 200}, 0, 1, {"...1..", "1.....", "......", "......", "......"}},
        {"dots", {255, 255, 2, 255, 255, 0}, alongX | dots, 2, {"....11", ".11...", ".11...", "......", "......"}},
        {"dots along the other axis", {0, 255, 5}, dots, 3, {"11....", "11..11", "....11", "....11", "......"}},
        {"nothing", {255, 255}, alongX, 5, {"......", "......", "......", "......", "......"}},
        {"as large as can be", {0}, dots, 1e300, {"111111", "111111", "111111", "111111", "111111"}},
    };
    // Each graph is drawn twice, into 8 bits and into 1 bit, and has to look the same in both.
    for (const auto &graph : cases) {
        const Image positions(CORE_UNSIGNED_8, static_cast<std::int32_t>(graph.positions.size()), 1, graph.positions);
        EXPECT_EQ(drawn(positions, 0, graph.marks, graph.size), graph.expected) << graph.name;
        EXPECT_EQ(drawn(positions, 0, graph.marks, graph.size, PIM_DEFAULT, CORE_ONE_BIT), graph.expected)
            << graph.name;
    }
    // With three fraction bits a position counts eighths of a row: 8 is row 1, 17 is row 2 and a
    // bit, which is cut off, and 32 is row 4.
    const Image eighths(CORE_UNSIGNED_8, 4, 1, {8, 17, 255, 32}); // 255 is no position, whatever the format
    EXPECT_EQ(drawn(eighths, 0, alongX | dots, 1, PIM_FRACTION_BITS(3)),
              (Rows{"......", "1.....", ".1....", "......", "...1.."}));
}

TEST(Draw, TakesColoursFromAnImageOrAContext)
{
    // The row argument of 2.9 is truncated to 2, so the last row counts: a point at row 1, a
    // missing one and two points at row 0.
    const Image positions(CORE_UNSIGNED_16, 4, 3, {0, 0, 0, 0, 0, 0, 0, 0, 1, 65535, 0, 0});
    const Image colours(CORE_UNSIGNED_16, 5, 3, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1000, 1, 2001, 3000, 1});
    const Image integers(CORE_SIGNED_32, 4, 2), reals(CORE_FLOAT_32, 4, 2);
    constexpr std::uint32_t graph = PIM_DRAW_GRAPH | PIM_DRAW_ALONG_X;
    PimDraw(PIM_DEFAULT, positions, colours, integers, graph, 2.9, 1, PIM_DEFAULT);
    PimDraw(PIM_DEFAULT, positions, colours, reals, graph, 2.9, 1, PIM_DEFAULT);
    // A line has the average colour of its two ends. The first one joins columns 0 and 2, so it
    // gets (1000 + 2001) / 2 = 1500.5 and ignores the colour of the missing point. The next one
    // gets (2001 + 3000) / 2 = 2500.5 and is drawn over it in column 2. Integers lose the
    // fraction.
    EXPECT_EQ(integers.pixels(), (std::vector<Value>{0, 1500, 2500, 2500, 1500, 0, 0, 0}));
    EXPECT_EQ(reals.pixels(), (std::vector<Value>{0, 1500.5, 2500.5, 2500.5, 1500.5, 0, 0, 0}));

    const CoreIdentifier graphics = CoreGraphicsAlloc(CORE_HOST_SYSTEM, 0);
    CoreGraphicsControl(graphics, CORE_DRAWING_VALUE, 300.5);
    CoreGraphicsControl(CORE_DEFAULT_GRAPHICS, CORE_DRAWING_VALUE, -2);
    // Another thread sets its own default graphics, so the value of -2 set in this thread has to
    // stay.
    std::thread([] { CoreGraphicsControl(CORE_DEFAULT_GRAPHICS, CORE_DRAWING_VALUE, 5); }).join();
    const Image bytes(CORE_UNSIGNED_8, 4, 2);
    PimDraw(graphics, positions, 0, bytes, graph | PIM_DRAW_DOTS, 2, 1, PIM_DEFAULT);
    PimDraw(graphics, positions, 0, reals, graph | PIM_DRAW_DOTS, 2, 1, PIM_DEFAULT);
    PimDraw(CORE_DEFAULT_GRAPHICS, positions, 0, integers, graph | PIM_DRAW_DOTS, 2, 1, PIM_DEFAULT);
    // The value 300.5 becomes 300 and then 300 - 256 = 44 in a byte. Column 1 has no dot, as its
    // position is missing.
    EXPECT_EQ(bytes.pixels(), (std::vector<Value>{0, 0, 44, 44, 44, 0, 0, 0}));
    // Pixels without a dot keep what the earlier graph left there, such as the 1500.5 in column 1.
    EXPECT_EQ(reals.pixels(), (std::vector<Value>{0, 1500.5, 300.5, 300.5, 300.5, 0, 0, 0}));
    EXPECT_EQ(integers.pixels(), (std::vector<Value>{0, 1500, -2, -2, -2, 0, 0, 0}));
    // The default graphics outlive this test, so their value is put back for the tests that
    // follow.
    CoreGraphicsControl(CORE_DEFAULT_GRAPHICS, CORE_DRAWING_VALUE, 1);
    CoreGraphicsFree(graphics);
}

TEST(Draw, MayDrawIntoItsOwnPositions)
{
    // The positions are the first row, 2, 1, 0 and 1, and the point of column 2 falls right onto
    // its own position. They have to be read before anything is drawn: a position changed from 0
    // to 1 would put that point into row 1.
    const Image image(CORE_UNSIGNED_8, 4, 3, {2, 1, 0, 1, 7, 7, 7, 7, 7, 7, 7, 7});
    PimDraw(PIM_DEFAULT, image, 0, image, PIM_DRAW_GRAPH | PIM_DRAW_ALONG_X, 0, 1, PIM_DEFAULT);
    EXPECT_EQ(image.pixels(), (std::vector<Value>{2, 1, 1, 1, 7, 1, 7, 1, 1, 7, 7, 7}));
}

TEST(Draw, ShowsThePeaksOfAnImage)
{
    const Image image(CORE_UNSIGNED_8, 5, 4, {0, 0, 0, 9, 0, 0, 9, 0, 0, 0, 9, 0, 0, 0, 0, 0, 0, 0, 0, 9});
    const Image positions(CORE_UNSIGNED_8, 5, 2), result(CORE_UNSIGNED_8, 5, 4);
    // Both calls need the same number of fraction bits. With five of them a peak in row 3 is
    // stored as 96, and a different format in PimDraw would place it in another row.
    PimLocatePeak1d(image, positions, 0, 1, 1, 0, PIM_SCAN_COLUMNS | PIM_FRACTION_BITS(5), PIM_DEFAULT);
    PimDraw(PIM_DEFAULT, positions, 0, result, PIM_DRAW_GRAPH | PIM_DRAW_ALONG_X | PIM_DRAW_DOTS, 1, 1,
            PIM_FRACTION_BITS(5));
    // The dots have the value 1, so multiplying by 9 gives the first image again, with column 2
    // empty because it has no peak.
    PimArith(result, 9, result, PIM_MUL_CONST);
    EXPECT_EQ(result.pixels(), image.pixels());
}

TEST(Draw, SaysWhatIsWrong)
{
    const Image bytes(CORE_UNSIGNED_8, 6, 3), words(CORE_UNSIGNED_16, 6, 2), negative(CORE_SIGNED_8, 6, 3);
    const Image bits(CORE_ONE_BIT, 6, 3);
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 6, 3, CORE_UNSIGNED_8, CORE_IMAGE);
    const CoreIdentifier graphics = CoreGraphicsAlloc(CORE_HOST_SYSTEM, 0);
    const auto draw = [=](CoreIdentifier positions, CoreIdentifier colours, CoreIdentifier destination,
                          std::uint32_t operation = PIM_DRAW_GRAPH, double row = 0, double size = 1,
                          std::uint32_t format = PIM_DEFAULT, CoreIdentifier context = PIM_DEFAULT) {
        // All arguments are captured by value, since the call is made only after this lambda has
        // returned. The defaults form a valid call, so each case below names just what it changes.
        return [=] { PimDraw(context, positions, colours, destination, operation, row, size, format); };
    };
    constexpr std::uint32_t graph = PIM_DRAW_GRAPH, alongX = graph | PIM_DRAW_ALONG_X,
                            alongY = graph | PIM_DRAW_ALONG_Y;
    CoreControl(CORE_CHECK_ARGUMENTS, 0); // these rules always hold
    // A row of -0.5 is truncated to 0, so the first case has to succeed. For graphs of lines, the
    // size may not exceed the image across the graph: 4 is too much for 3 rows along X, and 7 for
    // 6 columns along Y.
    expectErrors({{0, 0, draw(bytes, words, words, alongX, -0.5, 2, PIM_FRACTION_BITS(7))},
                  {87, 4, draw(bytes, 0, bytes, PIM_DRAW_ALONG_X)},
                  {45, 1, draw(bytes, 0, colour)},
                  {45, 1, draw(bytes, colour, bytes)},
                  {45, 6, draw(negative, 0, bytes)},
                  {45, 6, draw(bytes, negative, bytes)},
                  {45, 4, draw(bits, 0, bytes)},
                  {45, 4, draw(bytes, bytes, negative)},
                  {45, 4, draw(bytes, words, bytes)},
                  {87, 4, draw(bytes, 0, bytes, graph | 0xF0)},
                  {87, 4, draw(bytes, 0, bytes, graph | 0x100)},
                  {6, 1, draw(bytes, bytes, bytes, graph, 0, 1, PIM_DEFAULT, graphics)},
                  {6, 2, draw(bytes, 0, bytes, graph, 3)},
                  {6, 2, draw(bytes, words, words, graph, 2)},
                  {6, 2, draw(bytes, 0, bytes, graph, NAN)},
                  {46, 5, draw(bytes, 0, bytes, graph, 0, 0.9)},
                  {46, 5, draw(bytes, 0, bytes, alongX, 0, 4)},
                  {46, 5, draw(bytes, 0, bytes, alongY, 0, 7)},
                  {86, 9, draw(bytes, 0, bytes, graph, 0, 1, 0x4008)},
                  {86, 9, draw(bytes, 0, bytes, graph, 0, 1, 3)},
                  {CORE_ERROR_KIND, 1, draw(bytes, 0, bytes, graph, 0, 1, PIM_DEFAULT, bytes)}});
    CoreControl(CORE_CHECK_ARGUMENTS, 1);
    CoreBufFree(colour);
    CoreGraphicsFree(graphics);
}

// --- All three ---

TEST(Frames, AreMadeInStripsAndOnAnotherSystem)
{
    int received = 0;
    // The added system hands each record to this function, which counts it and then runs it right
    // here, so work sent to the system gives real pixels.
    const pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        ++received;
        pelx::pim::ServeKernelRecord(record);
    });
    const Images frames = film(3, CORE_UNSIGNED_8, 30, 11);
    const Deinterlacer settings{{PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_BLEND_MOTION},
                                {PIM_DEINTERLACE_MOTION_THRESHOLD, 5}};
    const std::function<void(CoreIdentifier)> operations[] = {
        [&](CoreIdentifier to) { PimFlip(*frames[0], to, PIM_FLIP_TOP_BOTTOM, PIM_DEFAULT); },
        [&](CoreIdentifier to) { PimFlip(*frames[0], to, PIM_FLIP_LEFT_RIGHT, PIM_DEFAULT); },
        [&](CoreIdentifier to) { deinterlace(settings, namesOf(frames), {to}); },
        [&](CoreIdentifier to) { PimDraw(PIM_DEFAULT, *frames[0], 0, to, PIM_DRAW_GRAPH, 3, 2, PIM_DEFAULT); }};
    for (const auto &operation : operations) {
        const Image here(CORE_SIGNED_16, 30, 11), there(test::OnSystem{system.identifier}, CORE_SIGNED_16, 30, 11);
        operation(here);
        // Set back after the images are made and the first call is done, so that only the
        // operation on the other system is counted.
        received = 0;
        pelx::test::cutIntoStrips(4);
        operation(there);
        // Cutting ends before the pixels are read and compared, so it affects nothing but the
        // operation itself.
        pelx::test::cutIntoStrips(0);
        // Without a record the operation would have been done elsewhere, and equal pixels would
        // say nothing about the other system.
        EXPECT_GE(received, 1);
        EXPECT_EQ(there.pixels(), here.pixels()) << &operation - operations;
    }
}

} // namespace
