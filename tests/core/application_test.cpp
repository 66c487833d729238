// The functions of the core that an application calls: buffers, views, pixels in and out, errors.
#include "core/registry.h"
#include "core/test_controls.h"
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>

namespace {

using test::Image;
using Pixels = std::vector<test::Value>;

TEST(Buffers, RefuseWhatCantBe)
{
    const Image image(CORE_UNSIGNED_8, 10, 5);
    // The call under test is evaluated as the argument, so its error is already there when the
    // body looks for it. A refused call must also return 0 as the identifier.
    const auto fails = [](CoreIdentifier made, int number, int subNumber) {
        EXPECT_EQ(made, 0u);
        test::expectError(number, subNumber);
    };
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, 0, 5, CORE_UNSIGNED_8, CORE_IMAGE), CORE_ERROR_ARGUMENT, 1);
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, -1, CORE_UNSIGNED_8, CORE_IMAGE), CORE_ERROR_ARGUMENT, 1);
    fails(CoreBufAllocColor(CORE_HOST_SYSTEM, 0, 5, 5, CORE_UNSIGNED_8, CORE_IMAGE), CORE_ERROR_ARGUMENT, 1);
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, 5, 7, CORE_IMAGE), CORE_ERROR_ARGUMENT, 2);
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, 5, CORE_UNSIGNED_8, 0), CORE_ERROR_ARGUMENT, 3);
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, 5, CORE_UNSIGNED_8, CORE_IMAGE | pelx::GraphicsKind), 6, 3);
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, 5, CORE_UNSIGNED_8, CORE_IMAGE | CORE_KERNEL), CORE_ERROR_ARGUMENT, 3);
    fails(CoreBufAlloc2d(12, 5, 5, CORE_UNSIGNED_8, CORE_IMAGE), CORE_ERROR_IDENTIFIER, 1);
    // One more than the largest size let through: the next case passes 1 << 29 twice and gets as
    // far as the memory error.
    fails(CoreBufAlloc2d(CORE_HOST_SYSTEM, (1 << 29) + 1, 1, CORE_ONE_BIT, CORE_IMAGE), CORE_ERROR_ARGUMENT, 1);
    // More bytes than there are addresses.
    fails(CoreBufAllocColor(CORE_HOST_SYSTEM, 8, 1 << 29, 1 << 29, CORE_FLOAT_32, CORE_IMAGE), CORE_ERROR_MEMORY, 1);
    // Columns 5 to 10 are asked for, and the last one is 9.
    fails(CoreBufChild2d(image, 5, 0, 6, 5), CORE_ERROR_ARGUMENT, 4);
    // The start plus the width would overflow 32 bits, and a sum that wrapped to a negative number
    // would seem to fit.
    fails(CoreBufChild2d(image, INT32_MAX, 0, 1, 1), CORE_ERROR_ARGUMENT, 4);
    fails(CoreBufChildColor2d(image, 1, 0, 0, 1, 1), CORE_ERROR_ARGUMENT, 5);
}

TEST(Buffers, KeepTheirPixelsWhileAViewLives)
{
    const CoreIdentifier parent = CoreBufAllocColor(CORE_HOST_SYSTEM, 3, 4, 2, CORE_UNSIGNED_16, CORE_IMAGE);
    std::uint16_t pixels[24];
    for (std::uint16_t index = 0; index < 24; ++index)
        pixels[index] = index;
    CoreBufPut2d(parent, pixels);
    // The bands lie one after another in the array, so the pixel at column 1, row 1 of band 2 has
    // the number 2 * 8 + 1 * 4 + 1 = 21, and its neighbour 22.
    const CoreIdentifier view = CoreBufChildColor2d(parent, 2, 1, 1, 2, 1);
    EXPECT_EQ(CoreBufInquire(view, CORE_PARENT), parent);
    EXPECT_EQ(CoreBufInquire(parent, CORE_BANDS), 3);
    CoreBufFree(parent);
    std::uint16_t seen[2] = {};
    CoreBufGet2d(view, seen);
    EXPECT_EQ(seen[0], 21);
    EXPECT_EQ(seen[1], 22);
    CoreBufFree(view);
}

TEST(Buffers, AreAllThatTheirFunctionFrees)
{
    const CoreIdentifier digitizer = CoreDigitizerAlloc([](CoreIdentifier, void *) {}, nullptr);
    // The digitizer must survive this refusal, because its own function frees it without an error
    // afterwards.
    CoreBufFree(digitizer);
    test::expectError(CORE_ERROR_IDENTIFIER, 0);
    CoreDigitizerFree(digitizer);
    test::expectError(0, 0);
}

TEST(Buffers, GiveFreedIdentifiersOutAgainAsLateAsPossible)
{
    CoreIdentifier last = 0;
    {
        const Image first(CORE_ONE_BIT, 1, 1);
        // The number is copied out, as the image is freed at the end of this block.
        last = first;
    }
    const CoreIdentifier freed = last;
    // This makes one round fewer than there are identifiers. Each round takes one and gives it
    // back, so the freed one need not come up before all the others have been used.
    for (CoreIdentifier round = pelx::FirstIdentifier; round < pelx::LastIdentifier; ++round) {
        const CoreIdentifier next = pelx::registerObject(std::make_unique<pelx::Object>());
        ASSERT_NE(next, freed);
        ASSERT_TRUE(next >= pelx::FirstIdentifier && next <= pelx::LastIdentifier);
        pelx::unregisterObject(next);
    }
}

TEST(Buffers, CopyBetweenAllTypes)
{
    // The values cover rounding and clamping. Ties go to the even neighbour, so -1.5 becomes -2
    // and 2.5 becomes 2. 3e9 is beyond a signed 32-bit number but fits an unsigned one. A mask
    // takes 1 for whatever isn't 0, so 0.25 counts too, though it rounds to 0 elsewhere.
    const Image numbers(CORE_FLOAT_32, 6, 1, {-1.5, 0.25, 2.5, 254.6, 300, 3e9L});
    const struct {
        std::uint32_t type;
        Pixels expected;
    } cases[] = {
        {CORE_UNSIGNED_8, {0, 0, 2, 255, 255, 255}},
        {CORE_SIGNED_8, {-2, 0, 2, 127, 127, 127}},
        {CORE_SIGNED_16, {-2, 0, 2, 255, 300, 32767}},
        {CORE_SIGNED_32, {-2, 0, 2, 255, 300, 2147483647}},
        {CORE_UNSIGNED_32, {0, 0, 2, 255, 300, 3e9L}},
        {CORE_ONE_BIT, {1, 1, 1, 1, 1, 1}},
        {CORE_FLOAT_32, {-1.5, 0.25, 2.5, static_cast<float>(254.6), 300, 3e9L}},
    };
    for (const auto &[type, expected] : cases) {
        const Image copy(type, 6, 1);
        CoreBufCopy(numbers, copy);
        EXPECT_EQ(copy.pixels(), expected) << test::nameOf(type);
    }
}

TEST(Buffers, TakeInfinityForTheLimitAndNoNumberFor0)
{
    const Image numbers(CORE_FLOAT_32, 3, 1, {-HUGE_VALL, std::nanl(""), HUGE_VALL});
    for (const std::uint32_t type :
         {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_SIGNED_16, CORE_UNSIGNED_32, CORE_SIGNED_32}) {
        const Image copy(type, 3, 1);
        CoreBufCopy(numbers, copy);
        // Clamping numbers far outside each type gives its two limits, which is what the
        // infinities must become.
        EXPECT_EQ(copy.pixels(), (Pixels{test::clampTo(type, -1e30L), 0, test::clampTo(type, 1e30L)}))
            << test::nameOf(type);
    }
}

TEST(Buffers, TellWhenPixelsCantBeHad)
{
    pelx::test::failAllocations(0, 1);
    EXPECT_EQ(CoreBufAlloc2d(CORE_HOST_SYSTEM, 5, 5, CORE_UNSIGNED_8, CORE_IMAGE), 0u);
    test::expectError(CORE_ERROR_MEMORY, 1);
    // The text names the function without the 2d of the call and ends with the error's two
    // numbers.
    EXPECT_EQ(test::errorText(), "CoreBufAlloc: there isn't enough memory for the pixels of a buffer (222, 1)");
}

TEST(Buffers, ReachPixelsBeyondFourGigabytes)
{
    // Fresh pages cost nothing until they are touched.
    const CoreIdentifier image = CoreBufAlloc2d(CORE_HOST_SYSTEM, 60000, 80000, CORE_UNSIGNED_8, CORE_IMAGE);
    if (image == 0)
        GTEST_SKIP() << "no address space for an image of 4.8 gigabytes";
    // The last pixel lies at least 79999 * 60000 + 59999 = 4799999999 bytes from the first. An
    // offset cut to 32 bits would land at 505032703 instead.
    const CoreIdentifier corner = CoreBufChild2d(image, 59999, 79999, 1, 1);
    CoreBufClear(corner, 7);
    std::uint8_t pixel = 0;
    CoreBufGet2d(corner, &pixel);
    EXPECT_EQ(pixel, 7);
    CoreBufFree(corner);
    CoreBufFree(image);
}

TEST(Settings, AreSwitchedByTheirOwnWordsOnly)
{
    for (const std::uint32_t setting : {CORE_CHECK_ARGUMENTS, CORE_PRINT_ERRORS}) {
        CoreControl(setting, CORE_OFF); // that is for kernels
        test::expectError(CORE_ERROR_ARGUMENT, 14);
    }
    CoreControl(3, 0);
    test::expectError(CORE_ERROR_ARGUMENT, 7);
    // Printing is switched on first and off last, so the tests that follow run without it.
    for (const std::int32_t printing : {1, 0}) {
        CoreControl(CORE_PRINT_ERRORS, printing);
        testing::internal::CaptureStderr();
        // Identifier 0 names no buffer, so this fails and gives the error that is or isn't
        // printed.
        CoreBufFree(0);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), printing != 0 ? test::errorText() + "\n" : "");
    }
}

// An image that a global or thread-local object of the application holds.
struct Held {
    CoreIdentifier image = 0;

    // Runs while a thread or the process is ending, when the library must still accept calls. A
    // failure leaves through _Exit, because std::exit must not be called again while it is already
    // running destructors.
    ~Held()
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(20)); // other threads go on meanwhile
        CoreBufFree(image);
        if (CoreGetError(nullptr) != 0)
            std::_Exit(2);
    }
};

void endWhileOthersWork()
{
    const auto makeImage = [] { return CoreBufAlloc2d(CORE_HOST_SYSTEM, 40, 40, CORE_UNSIGNED_8, CORE_IMAGE); };
    // Constructed before the first image is made here, so a static object first constructed inside
    // that call is destroyed before this one.
    static Held global;
    global.image = makeImage();

    std::thread([&] {
        // Destroyed as its thread ends, before join returns and while the rest of the process is
        // still in use.
        thread_local Held own;
        own.image = makeImage();
    }).join();

    // Static, so the detached thread can count without a capture and the counter outlasts this
    // function's stack.
    static std::atomic<int> rounds;
    std::thread([image = makeImage()] {
        for (;; ++rounds) {
            // Thinning works in place, so the image is filled again to give each round the same
            // work.
            CoreBufClear(image, 255);
            PimThin(image, image, PIM_UNTIL_STABLE, PIM_GREY);
            if (CoreGetError(nullptr) != 0)
                std::_Exit(3);
        }
    }).detach();
    // The count rises only after a full round without an error, so the thread is surely at work
    // when the process starts to end.
    while (rounds == 0)
        std::this_thread::yield();
    // Destroys the global object while the detached thread, whose loop has no end, goes on calling
    // the library.
    std::exit(0);
}

TEST(ProcessDeathTest, ServesCallsUntilTheVeryEnd)
{
    // The function runs in a process of its own. Code 0 means that neither the destructors, with
    // 2, nor the working thread, with 3, met an error.
    EXPECT_EXIT(endWhileOthersWork(), testing::ExitedWithCode(0), "");
}

} // namespace
