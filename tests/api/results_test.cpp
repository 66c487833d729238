// Result objects: how they are made and read, at once and later.
#include "core/system.h"
#include "core/test_controls.h"
#include "core/thread_context.h"
#include "support/error.h"
#include "support/image.h"
#include "support/result.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using test::Image;
using test::Result;

// One pair of extremes goes into a result of floats and one of integers; entry 0 is the minimum,
// entry 1 the maximum.
TEST(Results, AreReadInEveryForm)
{
    const Image small(CORE_FLOAT_32, 2, 1, {-2.75, 3e9});
    const Result floats(PIM_EXTREME_RESULT_FLOAT, 2), integers(PIM_EXTREME_RESULT, 2);
    PimFindExtreme(small, floats, PIM_FIND_BOTH);
    PimFindExtreme(small, integers, PIM_FIND_BOTH);

    std::int32_t wholes[2];
    std::uint32_t bits[2];
    float singles[2];
    double doubles[2];
    PimGetResult(floats, PIM_ENTRIES | PIM_AS_INT32, wholes);
    PimGetResult(floats, PIM_ENTRIES, singles);
    PimGetResult(floats, PIM_ENTRIES | PIM_AS_DOUBLE, doubles);
    // The fraction is cut off: -2.75 gives -2, not -3.
    EXPECT_EQ(wholes[0], -2);
    // 3e9 is more than an int32 holds, so its 32 bits are compared as unsigned.
    EXPECT_EQ(static_cast<std::uint32_t>(wholes[1]), 3000000000u);
    EXPECT_EQ(singles[0], -2.75f);
    EXPECT_EQ(doubles[1], 3e9);

    PimGetResult(integers, PIM_ENTRIES, bits);
    PimGetResult(integers, PIM_ENTRIES | PIM_AS_FLOAT, singles);
    PimGetResult(integers, PIM_ENTRIES | PIM_AS_DOUBLE, doubles);
    // -2.75 was stored as -2, and 4294967296 - 2 = 4294967294.
    EXPECT_EQ(bits[0], 4294967294u);
    EXPECT_EQ(singles[1], 3e9f);
    EXPECT_EQ(doubles[0], 4294967294.0) << "integers are read as unsigned";
}

TEST(Results, AreReadLaterInTheOrderOfTheReads)
{
    const Image image(CORE_UNSIGNED_8, 6, 1, {0, 1, 1, 2, 2, 2});
    const Result histogram(PIM_HISTOGRAM_RESULT, 3);
    PimHistogram(image, histogram);

    // A null destination puts the read off until a later call of the same function has a
    // destination. PimGetResult and PimGetResult1d wait separately.
    PimGetResult(histogram, PIM_ENTRIES, nullptr);
    PimGetResult1d(histogram, 1, 2, PIM_ENTRIES, nullptr);
    PimGetResult(histogram, PIM_ENTRIES | PIM_AS_DOUBLE, nullptr);
    EXPECT_EQ(CoreGetError(nullptr), 0);

    // The reads lie one after another: integers at 0, doubles at 12, floats at 36. A double at 12
    // may be misaligned, hence memcmp.
    std::byte values[3 * 4 + 3 * 8 + 3 * 4];
    PimGetResult(histogram, PIM_ENTRIES | PIM_AS_FLOAT, values);
    const std::uint32_t first[] = {1, 2, 3};
    const double second[] = {1, 2, 3};
    const float last[] = {1, 2, 3};
    EXPECT_EQ(std::memcmp(values, first, sizeof first), 0);
    EXPECT_EQ(std::memcmp(values + 12, second, sizeof second), 0);
    EXPECT_EQ(std::memcmp(values + 36, last, sizeof last), 0);

    // The read of a range is still waiting; the others are done.
    std::uint32_t again[3] = {7, 7, 7};
    // The waiting range comes first with entries 1 and 2, which are 2 and 3; then this call adds
    // entry 0, which is 1.
    PimGetResult1d(histogram, 0, 1, PIM_ENTRIES, again);
    EXPECT_EQ((std::vector<std::uint32_t>{again, again + 3}), (std::vector<std::uint32_t>{2, 3, 1}));
    PimGetResult1d(histogram, 0, 1, PIM_ENTRIES, again);
    EXPECT_EQ(again[0], 1u);
}

TEST(Results, StayReadableWhereAReadFindsNoMemory)
{
    const Image image(CORE_UNSIGNED_8, 3, 1, {0, 1, 1});
    const Result histogram(PIM_HISTOGRAM_RESULT, 2);
    PimHistogram(image, histogram);
    std::uint32_t values[2] = {7, 7};
    for (void *const destination : {static_cast<void *>(values), static_cast<void *>(nullptr)})
        for (const bool all : {true, false}) {
            // The next allocation fails, once. All four ways meet it: whole or range, at once or
            // put off.
            pelx::test::failAllocations(0, 1);
            all ? PimGetResult(histogram, PIM_ENTRIES, destination)
                : PimGetResult1d(histogram, 0, 1, PIM_ENTRIES, destination);
            test::expectError(8, 3);
            EXPECT_EQ(values[0], 7u);
        }
    // The result is intact. A failed read that still waited would be written here too, past the
    // two values.
    PimGetResult(histogram, PIM_ENTRIES, values);
    EXPECT_EQ(values[0], 1u);
    EXPECT_EQ(values[1], 2u);
}

TEST(Results, RefuseWhatTheyDoNotHold)
{
    // Serves as an object that exists but is no result: 4, 1. Identifier 0 gives 3, 1.
    const Image image(CORE_UNSIGNED_8, 2, 2);
    const Result histogram(PIM_HISTOGRAM_RESULT, 10), statistics(PIM_STAT_RESULT), events(PIM_EVENT_RESULT, 5);
    // Of the errors with number 6, sub-number 1 means a wrong kind of value and 2 a wrong range: 8
    // + 3 passes the 10 entries, and 2147483647 twice overflows a 32-bit sum.
    const struct {
        CoreIdentifier result;
        std::int32_t first, count; // a count of 0 for everything
        std::uint32_t what;
        int number, subNumber;
    } cases[] = {
        {histogram, 0, 0, PIM_EVENT_COUNT, 6, 1}, {histogram, 0, 0, PIM_AS_INT32 | PIM_AS_FLOAT, 6, 1},
        {statistics, 0, 0, PIM_ENTRIES, 6, 1},    {statistics, 0, 0, PIM_STAT_MINIMUM | PIM_STAT_MAXIMUM, 6, 1},
        {statistics, 0, 2, PIM_STAT_MEAN, 6, 2},  {events, 0, 0, 3, 6, 1},
        {events, 0, 6, PIM_EVENT_X, 6, 2},        {events, 1, 1, PIM_EVENT_COUNT, 6, 2},
        {histogram, 8, 3, PIM_ENTRIES, 6, 2},     {histogram, -1, 1, PIM_ENTRIES, 6, 2},
        {histogram, 5, -2, PIM_ENTRIES, 6, 2},    {histogram, 2147483647, 2147483647, PIM_ENTRIES, 6, 2},
        {image, 0, 0, PIM_ENTRIES, 4, 1},         {0, 0, 0, PIM_ENTRIES, 3, 1},
    };
    for (const auto &wrong : cases) {
        double values[4] = {7, 7, 7, 7};
        if (wrong.count != 0)
            PimGetResult1d(wrong.result, wrong.first, wrong.count, wrong.what, values);
        else
            PimGetResult(wrong.result, wrong.what, values);
        SCOPED_TRACE(&wrong - cases);
        test::expectError(wrong.number, wrong.subNumber);
        EXPECT_EQ(values[0], 7);
    }

    // A read that fails ends the call: nothing is written at a place that depends on it.
    std::uint32_t values[2] = {7, 7};
    // The bad read is put off as well, and its error also stops the next range read. Both words
    // stay 7, so the sum is 14.
    PimGetResult1d(histogram, 0, -1, PIM_ENTRIES, nullptr);
    PimGetResult1d(histogram, 0, 1, PIM_ENTRIES, values + 1);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    EXPECT_EQ(values[0] + values[1], 14u);
}

TEST(Results, AreMadeOrRefused)
{
    // A refusal returns 0 and leaves an error. Refused are no entries, an unknown kind, too many
    // entries and 17, which is no system.
    EXPECT_EQ(PimAllocResult(CORE_HOST_SYSTEM, 0, PIM_HISTOGRAM_RESULT, nullptr), 0u);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    EXPECT_EQ(PimAllocResult(CORE_HOST_SYSTEM, 4, 0x40000, nullptr), 0u);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    EXPECT_EQ(PimAllocResult(CORE_HOST_SYSTEM, 2000000000, PIM_EVENT_RESULT, nullptr), 0u);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    EXPECT_EQ(PimAllocResult(17, 4, PIM_HISTOGRAM_RESULT, nullptr), 0u);
    EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_IDENTIFIER);

    CoreIdentifier result = 0;
    // One failure is made good by the second try; the two below use up both tries.
    pelx::test::failAllocations(0, 1);
    EXPECT_NE(PimAllocResult(CORE_HOST_SYSTEM, 4, PIM_EVENT_RESULT, &result), 0u) << "a second try on the host";
    EXPECT_EQ(CoreBufInquire(result, CORE_SIZE_X), 13);
    PimFree(result);
    pelx::test::failAllocations(0, 2);
    EXPECT_EQ(PimAllocResult(CORE_HOST_SYSTEM, 4, PIM_EVENT_RESULT, &result), 0u);
    pelx::test::failAllocations(0, 0);
    EXPECT_EQ(CoreGetError(nullptr), 8);
    // The variable still held the freed identifier, so a failed call writes 0 to it.
    EXPECT_EQ(result, 0u);

    const Image image(CORE_UNSIGNED_8, 2, 2);
    PimFree(image);
    EXPECT_EQ(CoreGetError(nullptr), 4) << "an image is no result";
}

} // namespace
