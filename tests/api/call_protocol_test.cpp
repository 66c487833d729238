// Operations that are called inside another one: their arguments come unchecked, and nothing waits for a later call.
#include "core/thread_context.h"
#include "support/image.h"
#include "support/result.h"

#include <gtest/gtest.h>

namespace {

using test::Image;

// While it lives, this thread is inside a served call.
struct InsideACall {
    pelx::ThreadContext &context = pelx::currentThread();
    InsideACall()
    {
        // An error left over on this thread would otherwise look like one of the nested call.
        context.clearError();
        context.NestingLevel = 1;
    }
    // Sets the level to 0 rather than to its former value, so two of these must not overlap on one
    // thread.
    ~InsideACall() { context.NestingLevel = 0; }
};

TEST(NestedCalls, TellWhatTheyFound)
{
    const Image image(CORE_UNSIGNED_8, 4, 1, {40, 200, 200, 40}), result(CORE_UNSIGNED_8, 4, 1);
    // With a destination, an outer call returns just PIM_DEFAULT; the same call inside another
    // returns the threshold, halfway between 40 and 200.
    EXPECT_EQ(PimBinarize(image, result, PIM_DEFAULT, PIM_DEFAULT, 0), static_cast<std::int32_t>(PIM_DEFAULT));
    const InsideACall nested;
    EXPECT_EQ(PimBinarize(image, result, PIM_DEFAULT, PIM_DEFAULT, 0), 120);
    EXPECT_EQ(nested.context.NestingLevel, 1);
    EXPECT_EQ(nested.context.DirectCallDepth, 0);
}

TEST(NestedCalls, ReadResultsAtOnceWhateverIsPending)
{
    const test::Result histogram(PIM_HISTOGRAM_RESULT, 2);
    PimHistogram(Image(CORE_UNSIGNED_8, 3, 1, {0, 1, 1}), histogram);
    std::uint32_t counts[2] = {};
    {
        const InsideACall nested;
        // An error that is already pending must neither stop the two reads below nor be replaced
        // by them.
        nested.context.report({1, 1, "the outer call has failed"});
        PimGetResult(histogram, PIM_ENTRIES, nullptr); // isn't put off
        PimGetResult(histogram, PIM_ENTRIES, counts);
        EXPECT_EQ(nested.context.pending.number, 1);
    }
    EXPECT_EQ(counts[0], 1u);
    EXPECT_EQ(counts[1], 2u);
}

TEST(NestedCalls, GoUncheckedButNotUnnoticed)
{
    const Image a(CORE_UNSIGNED_8, 2, 1, {1, 2}), b(CORE_SIGNED_8, 2, 1, {3, 4}), result(CORE_SIGNED_16, 2, 1);
    const InsideACall nested;
    // Weights and divisor are 1, so the sums are 1 + 3 and 2 + 4.
    PimArithMultiple(a, 1, b, 1, 1, result, PIM_WEIGHTED_SUM, PIM_DEFAULT); // of different signs
    EXPECT_EQ(nested.context.pending.number, 0);
    EXPECT_EQ(result.pixels(), (std::vector<test::Value>{4, 6}));
    PimArithMultiple(a, 1, b, 1, 1, result, 0x99, PIM_DEFAULT);
    EXPECT_EQ(nested.context.pending.number, 6);
    // The next error has the same number, so without clearing, the check would pass even if
    // PimTransform reported nothing.
    nested.context.clearError();
    PimTransform(a, 0, 0, 0, PIM_FFT, PIM_FORWARD);
    EXPECT_EQ(nested.context.pending.number, 6);
}

TEST(NestedCalls, ReportTheFirstOfSeveralWrongIdentifiers)
{
    const InsideACall nested;
    // The numbers 1, 2 and 3 stand for identifiers that belong to no object. Lambdas without
    // captures turn into plain function pointers, which lets them share one array.
    void (*const measurements[])() = {
        [] { PimHistogram(1, 2); },
        [] { PimFindExtreme(1, 2, PIM_FIND_MINIMUM); },
        [] { PimStat(1, 2, PIM_STAT_SUM, PIM_ALL_PIXELS, 0, 0); },
        [] { PimProject(1, 2, PIM_ROWS); },
        [] { PimCountDifference(1, 2, 3); },
        [] { PimLocateEvent(1, 2, PIM_LESS, 0, 0); },
    };
    for (const auto measure : measurements) {
        measure();
        EXPECT_EQ(nested.context.pending.number, CORE_ERROR_IDENTIFIER) << nested.context.errorText().data();
        // Cleared so that the next function has to report an error of its own.
        nested.context.clearError();
    }
}

} // namespace
