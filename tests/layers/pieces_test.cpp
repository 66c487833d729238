// How operations meet their buffers: in strips, through shared memory, on another system, from several threads, and
// when memory runs out.
#include "core/buffer_object.h"
#include "core/call.h"
#include "core/test_controls.h"
#include "layers/record_server.h"
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <functional>
#include <thread>

namespace {

using test::Image;
using test::Picture;

// Computes the expected sum in plain arithmetic, apart from the library, and brings it into the
// range of the destination's type. The size comes from a, so b must have at least as many pixels.
Picture sumOf(const Picture &a, const Picture &b, std::uint32_t type)
{
    Picture result = a;
    for (std::size_t index = 0; index < result.pixels.size(); ++index)
        result.pixels[index] = test::wrapTo(type, a.pixels[index] + b.pixels[index]);
    return result;
}

TEST(Pieces, OfOverlappingViewsAreReadBeforeTheyAreWritten)
{
    // The destination lies a little beside its source, in every direction.
    for (const std::uint32_t type : {CORE_UNSIGNED_8, CORE_SIGNED_16, CORE_ONE_BIT})
        for (const int dx : {-2, 0, 3})
            for (const int dy : {-1, 0, 2}) {
                // The parent leaves room for each shift: the destination starts at columns 2 to 7
                // and rows 3 to 6, so its 70 x 20 pixels end by column 77 of 80 and row 26 of 30.
                const Image image(type, 80, 30), other(type, 70, 20);
                image.putNoise(1);
                other.putNoise(2);
                const Image source(image, 4, 4, 70, 20), destination(image, 4 + dx, 4 + dy, 70, 20);
                // Both sources are copied out before the call. Afterwards the source view can't
                // serve as a reference, because the destination has written over part of it, or
                // over all of it when dx and dy are 0.
                const Picture before = source.get(), second = other.get();
                PimArith(source, other, destination, PIM_XOR);
                Picture expected = before;
                for (std::size_t index = 0; index < expected.pixels.size(); ++index)
                    expected.pixels[index] = test::wrapTo(type, static_cast<std::int64_t>(before.pixels[index]) ^
                                                                    static_cast<std::int64_t>(second.pixels[index]));
                EXPECT_EQ(destination.get().pixels, expected.pixels) << test::nameOf(type) << " " << dx << " " << dy;
            }
}

TEST(Pieces, OfAViewAreReadBeforeItsNeighbourIsWritten)
{
    // Smoothing reads the pixels around a view; there must be some on all sides, or others are made in a copy.
    const Image image(CORE_UNSIGNED_8, 22, 11), left(image, 1, 1, 10, 9), right(image, 11, 1, 10, 9);
    // A buffer of its own, so this first smoothing disturbs no pixel of the shared image and can
    // serve as the reference for the second.
    const Image expected(CORE_UNSIGNED_8, 10, 9);
    image.putNoise(1);
    PimConvolve(left, expected, PIM_SMOOTH);
    // left covers columns 1 to 10 and right covers 11 to 20. The pixels beside left's last column
    // are therefore right's first column, which this same call overwrites; they must be read with
    // their old values.
    PimConvolve(left, right, PIM_SMOOTH);
    EXPECT_EQ(right.pixels(), expected.pixels());
}

TEST(Pieces, InStripsGiveTheSameResult)
{
    const Image a(CORE_UNSIGNED_8, 50, 23), b(CORE_SIGNED_16, 50, 23), result(CORE_SIGNED_32, 50, 23);
    a.putNoise(1);
    b.putNoise(2);
    // The cutting holds for every operation until it is set back to 0, so it surrounds the one
    // call under test, and the reading of the results happens without it.
    pelx::test::cutIntoStrips(5);
    PimArith(a, b, result, PIM_ADD);
    pelx::test::cutIntoStrips(0);
    EXPECT_EQ(result.pixels(), sumOf(a.get(), b.get(), result.type).pixels);
}

TEST(Pieces, OfSeveralBandsMeetBandByBand)
{
    // One buffer of three bands is both sources and the destination. The six values are all
    // different, so a band added to another one would show: 1 + 1 gives 2, while 1 + 3 would give
    // 4.
    const CoreIdentifier colour = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 2, 1, CORE_UNSIGNED_8, CORE_IMAGE);
    const std::uint8_t pixels[6] = {1, 2, 3, 4, 5, 6};
    std::uint8_t sums[6];
    CoreBufPut2d(colour, pixels);
    PimArith(colour, colour, colour, PIM_ADD);
    CoreBufGet2d(colour, sums);
    for (int index = 0; index < 6; ++index)
        EXPECT_EQ(sums[index], 2 * pixels[index]);
    // This buffer was allocated directly and not through an Image, so nothing else frees it.
    CoreBufFree(colour);
}

TEST(Pieces, ThatCantBeMadeLeaveTheDestination)
{
    const Image a(CORE_FLOAT_32, 50, 40), b(CORE_UNSIGNED_8, 50, 40);
    b.putNoise(1);
    const Picture before = b.get();
    // Each round makes a different allocation fail, the first and then the second. As b is also
    // the destination, a piece written before the failure would change the pixels that are
    // compared, and the next round would start from spoilt ones.
    for (int first = 0; first < 2; ++first) {
        pelx::test::failAllocations(first, 1);
        PimArith(a, b, b, PIM_MUL);
        test::expectError(8, 3);
        EXPECT_EQ(b.pixels(), before.pixels);
    }
    pelx::test::failAllocations(0, 0);
}

// A system in this process that is not the host: it gets its work as records.
struct SecondSystem {
    // Static, so the callback needs no pointer to this object. The count carries over from one
    // test to the next, so a test sets it to 0 before it counts.
    static inline int received = 0;
    pelx::SystemObject &system = pelx::addSystem(1001, [](const CallObject &record) {
        ++received;
        pelx::pim::ServeKernelRecord(record);
    });
    // Members are initialized in the order of their declaration, so this one must stay below
    // system, whose identifier it takes.
    test::OnSystem place{system.identifier};
};

TEST(AnotherSystem, RunsOperationsOnImagesOfBoth)
{
    const SecondSystem second;
    const Image here(CORE_UNSIGNED_8, 30, 10), there(second.place, CORE_UNSIGNED_8, 30, 10);
    here.putNoise(1);
    there.putNoise(2);
    const Image resultThere(second.place, CORE_SIGNED_16, 30, 10), resultHere(CORE_SIGNED_16, 30, 10);

    SecondSystem::received = 0;
    PimArith(here, there, resultHere, PIM_ADD);
    EXPECT_EQ(SecondSystem::received, 0) << "the destination's system does the work";
    EXPECT_EQ(resultHere.pixels(), sumOf(here.get(), there.get(), CORE_SIGNED_16).pixels);

    for (const std::uint32_t word :
         {PIM_SUB, PIM_MUL | PIM_SATURATE, PIM_ABS_DIFF, PIM_DIV_SHIFTED, PIM_MIN, PIM_XOR, PIM_NOR}) {
        // Reset for each word, because the two calls below should add exactly one record: the one
        // into resultThere.
        SecondSystem::received = 0;
        PimArith(here, there, resultThere, word);
        PimArith(here, there, resultHere, word);
        EXPECT_EQ(SecondSystem::received, 1);
        EXPECT_EQ(resultThere.pixels(), resultHere.pixels()) << word;
    }
    // The same comparison with a constant as second operand. 200 is large enough for many sums
    // with 8-bit pixels to pass 255, which the signed 16-bit destinations can hold.
    for (const std::uint32_t word : {PIM_ADD_CONST, PIM_SUB_CONST, PIM_SUB_CONST | PIM_SATURATE, PIM_MAX_CONST,
                                     PIM_DIV_CONST_SHIFTED, PIM_OR_CONST}) {
        PimArith(here, 200, resultThere, word);
        PimArith(here, 200, resultHere, word);
        EXPECT_EQ(resultThere.pixels(), resultHere.pixels()) << word;
    }
    // Runs an operation into both destinations and compares them. As they were equal after the
    // step before, pixels that an operation leaves alone, such as a border, still agree. After one
    // mismatch, later comparisons may fail as well.
    const auto bothWays = [&](auto run) {
        run(resultThere);
        run(resultHere);
        EXPECT_EQ(resultThere.pixels(), resultHere.pixels());
    };
    // The calls to PimArithMultiple put images and constants in different positions, so each kind
    // of operand has to reach the other system in its right place.
    bothWays(
        [&](CoreIdentifier to) { PimArithMultiple(here, there, there, 2, 0, to, PIM_DIFFERENCE_TIMES, PIM_DEFAULT); });
    bothWays([&](CoreIdentifier to) { PimArithMultiple(here, 4, there, 0, 0, to, PIM_BLEND, PIM_DEFAULT); });
    bothWays([&](CoreIdentifier to) { PimArithMultiple(here, 3, 7, 2, 0, to, PIM_SCALE_OFFSET, PIM_DEFAULT); });
    bothWays([&](CoreIdentifier to) { PimArithMultiple(here, 3, there, 5, 8, to, PIM_WEIGHTED_SUM, PIM_DEFAULT); });
    for (const std::uint32_t word : {PIM_CONST_SUB, PIM_CONST_DIV})
        bothWays([&](CoreIdentifier to) { PimArith(200, there, to, word); });
    bothWays([&](CoreIdentifier to) { PimLabel(here, to, PIM_FOUR_NEIGHBOURS); });
    // PimEdgeDetect has two places for a destination. This call fills the first and passes 0 for
    // the second; the next call does the reverse.
    bothWays([&](CoreIdentifier to) { PimEdgeDetect(here, to, 0, PIM_SOBEL, PIM_EXACT_MAGNITUDE, 0); });
    bothWays([&](CoreIdentifier to) { PimEdgeDetect(there, 0, to, PIM_SOBEL | PIM_INSIDE, PIM_DEFAULT, 50); });
    // The matrix lies on the host even when the destination doesn't. Its identifier is combined
    // with PIM_MATRIX into one word, so it must remain recognizable when that word is taken apart.
    const Image matrix(CORE_FLOAT_32, 4, 1, {0.5, 1, 2, -3}, CORE_MATRIX);
    bothWays([&](CoreIdentifier to) { PimConvert(here, to, PIM_MATRIX | matrix); });
    for (const std::uint32_t mode : {PIM_GREY, PIM_BINARY}) {
        bothWays([&](CoreIdentifier to) { PimThin(here, to, 2, mode); });
        bothWays([&](CoreIdentifier to) { PimMorphic(here, to, PIM_CROSS_3, PIM_MORPHIC_AREA_CLOSE, 5, mode); });
    }
}

TEST(AnotherSystem, MeasuresImagesOfBoth)
{
    const SecondSystem second;
    const Image here(CORE_UNSIGNED_8, 30, 10), there(second.place, CORE_SIGNED_16, 30, 10);
    const Image mask(CORE_ONE_BIT, 30, 10), positions(CORE_UNSIGNED_16, 30, 1);
    const Image positionsThere(second.place, CORE_UNSIGNED_16, 30, 1);
    here.putNoise(1);
    there.putNoise(2);
    mask.putNoise(3);
    // The measurements capture the images by reference and differ in what they need: one image,
    // two images of different systems, or a mask whose identifier stands in the place of a limit.
    const struct {
        std::uint32_t kind, what;
        std::function<void(CoreIdentifier)> measure;
    } cases[] = {
        {PIM_HISTOGRAM_RESULT, PIM_ENTRIES, [&](CoreIdentifier result) { PimHistogram(here, result); }},
        {PIM_DIFFERENCE_RESULT, PIM_ENTRIES, [&](CoreIdentifier result) { PimCountDifference(here, there, result); }},
        {PIM_PROJECTION_RESULT, PIM_ENTRIES, [&](CoreIdentifier result) { PimProject(here, result, PIM_ROWS); }},
        {PIM_EVENT_RESULT, PIM_EVENT_X, [&](CoreIdentifier result) { PimLocateEvent(there, result, PIM_LESS, 0, 0); }},
        {PIM_STAT_RESULT, PIM_STAT_MEAN,
         [&](CoreIdentifier result) { PimStat(there, result, PIM_STAT_ALL, PIM_GREATER, 0, 0); }},
        {PIM_STAT_RESULT, PIM_STAT_SUM_OF_SQUARES,
         [&](CoreIdentifier result) { PimStat(here, result, PIM_STAT_ALL, PIM_UNDER_MASK, mask, 0); }},
    };
    for (const auto &measurement : cases) {
        // Indexed by remote: values[0] comes from the host's result, values[1] from the one on the
        // second system.
        std::vector<double> values[2];
        for (const bool remote : {false, true}) {
            const CoreIdentifier result =
                PimAllocResult(remote ? second.place.identifier : CORE_HOST_SYSTEM, 256, measurement.kind, nullptr);
            SecondSystem::received = 0;
            measurement.measure(result);
            EXPECT_EQ(SecondSystem::received, remote) << "the result's system does the work";
            // All 256 values start at 0. Kinds of result that yield fewer leave the rest at 0 in
            // both vectors, so the comparison stays valid.
            values[remote].resize(256);
            PimGetResult(result, measurement.what | PIM_AS_DOUBLE, values[remote].data());
            PimFree(result);
        }
        EXPECT_EQ(values[0], values[1]) << std::hex << measurement.kind;
        // Two results that were never filled would be equal too; this makes sure that something
        // was measured.
        EXPECT_NE(values[0], std::vector<double>(256)) << std::hex << measurement.kind;
    }
    // Here the destination is an image and not a result, with 30 entries for the 30 columns of the
    // source.
    PimLocatePeak1d(here, positions, 0, 0, 3, 0, PIM_SCAN_COLUMNS, PIM_DEFAULT);
    PimLocatePeak1d(here, positionsThere, 0, 0, 3, 0, PIM_SCAN_COLUMNS, PIM_DEFAULT);
    EXPECT_EQ(positions.pixels(), positionsThere.pixels());
}

TEST(AnotherSystem, MayTakeImageMinusConstantAsThePublicCall)
{
    const SecondSystem second;
    // With this flag the system gets the subtraction of a constant as the public call and not as a
    // kernel record.
    second.system.publicCallFlag = true;
    const Image image(CORE_UNSIGNED_8, 2, 1, {5, 100});
    const Image result(second.place, CORE_UNSIGNED_8, 2, 1);
    PimArith(image, 10, result, PIM_SUB_CONST | PIM_SATURATE);
    // 5 - 10 is -5, which wraps to 251 in 8 bits, where saturation would have given 0. 100 - 10 is
    // 90 either way.
    EXPECT_EQ(result.pixels(), (std::vector<test::Value>{251, 90})) << "that call knows no saturation";
}

// Run under ThreadSanitizer, too.
TEST(Threads, WorkSideBySideOnImagesOfTheirOwn)
{
    std::vector<std::thread> threads;
    // The threads count their failures here, and the test checks the sum once, after all of them
    // have ended.
    std::atomic<int> wrong{0};
    for (unsigned seed = 0; seed < 4; ++seed)
        threads.emplace_back([&wrong, seed] {
            for (int round = 0; round < 50; ++round) {
                const Image a(CORE_UNSIGNED_8, 20, 20), b(CORE_SIGNED_16, 20, 20), result(CORE_FLOAT_32, 20, 20);
                // The seeds 0 to 3 and 9 to 12 never meet, so each thread works on pixels of its
                // own, and a result that strayed from another thread would not match.
                a.putNoise(seed);
                b.putNoise(seed + 9);
                PimArith(a, b, result, PIM_ADD);
                wrong += CoreGetError(nullptr) != 0 || result.pixels() != sumOf(a.get(), b.get(), result.type).pixels;
                PimArith(0, b, result, PIM_ADD); // an error of this thread alone
                // The next round expects 0 again after its good call. So the error must neither
                // linger in this thread nor turn up in another one that is checking its own at
                // that moment.
                wrong += CoreGetError(nullptr) != CORE_ERROR_IDENTIFIER;
            }
        });
    // Joining comes before the check and before the end of the test: the threads still use wrong,
    // and destroying a std::thread that can be joined ends the program.
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST(Threads, MayReadOneResultAtOnce)
{
    const Image image(CORE_UNSIGNED_8, 2, 1, {3, 200});
    const CoreIdentifier histogram = PimAllocResult(CORE_HOST_SYSTEM, 256, PIM_HISTOGRAM_RESULT, nullptr);
    // The histogram is complete before the first reader starts, so the threads do nothing but
    // read. With the pixels 3 and 200, entries 3 and 200 hold 1 and the others 0.
    PimHistogram(image, histogram);
    std::vector<std::thread> threads;
    std::atomic<int> wrong{0};
    for (int reader = 0; reader < 4; ++reader)
        threads.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                // Cleared in each round, so the counts of an earlier round can't pass for those of
                // a read that failed.
                std::uint32_t counts[256] = {};
                PimGetResult(histogram, PIM_ENTRIES, counts);
                wrong += CoreGetError(nullptr) != 0 || counts[3] != 1 || counts[200] != 1 || counts[0] != 0;
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
    // The readers use the result until they are joined, so it can't be freed earlier.
    PimFree(histogram);
}

} // namespace
