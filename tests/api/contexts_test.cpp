// Processing contexts and their settings.
#include "support/error.h"
#include "support/result.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

namespace {

using test::Context;

// One attempt to change a setting, with the outcome it must have.
struct Step {
    std::uint32_t setting;
    double value;
    int subNumber; // of error 6; 0 when the value is taken
};

// Applies the steps in order to one context, so a step may depend on those before it. A refused
// value must leave the setting as it was, which is why it is read beforehand.
void run(const Context &context, std::initializer_list<Step> steps)
{
    for (const Step &step : steps) {
        const std::int64_t before = PimInquire(context, step.setting, nullptr);
        PimControl(context, step.setting, step.value);
        SCOPED_TRACE(testing::Message() << step.setting << " = " << step.value);
        test::expectError(step.subNumber == 0 ? 0 : 6, step.subNumber);
        // Sub-number 4 stands for a setting of another kind of context, which has no value here to
        // compare.
        if (step.subNumber != 4) {
            // The value goes through 64 bits because 2147483650 doesn't fit a signed 32-bit number
            // and converting it directly would be undefined. Cut to 32 bits it is -2147483646.
            EXPECT_EQ(PimInquire(context, step.setting, nullptr),
                      step.subNumber == 0 ? static_cast<std::int32_t>(static_cast<std::int64_t>(step.value)) : before);
        }
    }
}

TEST(Contexts, TakeTheirSettingsOnly)
{
    const Context deinterlace(PIM_DEINTERLACE_CONTEXT);
    run(deinterlace, {{PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_SPLIT_MOTION, 0},
                      {PIM_DEINTERLACE_METHOD, 0x26, 5},
                      {PIM_DEINTERLACE_METHOD, PIM_DEFAULT, 0},
                      {PIM_DEINTERLACE_KEPT_FIELD, 0, 5},
                      {PIM_DEINTERLACE_MOTION_FRAMES, 0, 5},
                      {PIM_DEINTERLACE_MOTION_THRESHOLD, 0, 0},
                      {PIM_DEINTERLACE_REFERENCE, PIM_LAST_FRAME, 0},
                      {PIM_DEINTERLACE_REFERENCE, 2147483650.0, 0}, // the middle frame as an unsigned number
                      {PIM_DEINTERLACE_REFERENCE, -1, 5},
                      {PIM_DEINTERLACE_OUTPUT, PIM_OUTPUT_MOTION, 0},
                      {PIM_DEINTERLACE_OUTPUT, 1, 5},
                      {PIM_DEINTERLACE_FIRST_SOURCE, 1e12, 5},
                      {PIM_THRESHOLD_MIN_CONTRAST, 1, 4}});

    const Context threshold(PIM_THRESHOLD_CONTEXT);
    // The order matters. A start size of 9 is refused while the maximum is 7 and taken once that
    // is 10, and second mode 3 is refused until the mode has been set to 2.
    run(threshold, {{PIM_THRESHOLD_MAX_SIZE, 10, 5}, // the start size first
                    {PIM_THRESHOLD_START_SIZE, 1, 0},
                    {PIM_THRESHOLD_MAX_SIZE, 7, 0},
                    {PIM_THRESHOLD_START_SIZE, 9, 5},
                    {PIM_THRESHOLD_MAX_SIZE, 10, 0},
                    {PIM_THRESHOLD_START_SIZE, 9, 0},
                    {PIM_THRESHOLD_PERCENT, 101, 5},
                    {PIM_THRESHOLD_SECOND_MODE, 3, 5},
                    {PIM_THRESHOLD_MODE, 2, 0},
                    {PIM_THRESHOLD_MIN_CONTRAST, 30, 5},
                    {PIM_THRESHOLD_SECOND_MODE, 3, 0},
                    {PIM_THRESHOLD_STEPS, 2, 0},
                    {PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_BLEND, 4}});
}

TEST(Contexts, TellWhatIsSetAndWhatIsUsual)
{
    const Context context(PIM_THRESHOLD_CONTEXT);
    std::int32_t number = 0;
    double real = 0;
    // A setting nobody has changed answers PIM_DEFAULT, not the value it stands for.
    EXPECT_EQ(PimInquire(context, PIM_THRESHOLD_MIN_CONTRAST, &number), PIM_DEFAULT);
    EXPECT_EQ(number, 0x10000000);
    // Adding PIM_DEFAULT to the setting asks for the usual value itself, and PIM_AS_DOUBLE has it
    // stored as a double, so the address must be that of one.
    EXPECT_EQ(PimInquire(context, (PIM_THRESHOLD_MIN_CONTRAST | PIM_DEFAULT) | PIM_AS_DOUBLE, &real), 20);
    EXPECT_EQ(real, 20);
}

TEST(Contexts, AreMadeOrRefused)
{
    // Starts at a value other than 0 to show that a refused allocation writes 0.
    CoreIdentifier context = 7;
    EXPECT_EQ(PimAlloc(CORE_HOST_SYSTEM, 5, PIM_DEFAULT, &context), 0u);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    EXPECT_EQ(context, 0u);
    EXPECT_EQ(PimAlloc(CORE_HOST_SYSTEM, PIM_THRESHOLD_CONTEXT, 0, nullptr), 0u);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    PimFree(0);
    EXPECT_EQ(CoreGetError(nullptr), 0) << "a call starts with the error cleared";
    // EXPECT_EQ takes its arguments by reference, so the right side is the identifier that the
    // call has just stored.
    EXPECT_EQ(PimAlloc(CORE_HOST_SYSTEM, PIM_DEINTERLACE_CONTEXT, PIM_DEFAULT, &context), context);
    PimFree(context);
    EXPECT_EQ(CoreGetError(nullptr), 0);
    // A freed identifier must no longer be accepted.
    PimControl(context, PIM_DEINTERLACE_METHOD, PIM_DEFAULT);
    EXPECT_EQ(CoreGetError(nullptr), CORE_ERROR_IDENTIFIER);
}

TEST(Results, TellAboutThemselves)
{
    const CoreIdentifier events = PimAllocResult(CORE_HOST_SYSTEM, 9, PIM_EVENT_RESULT_FLOAT, nullptr);
    EXPECT_EQ(PimInquire(events, PIM_RESULT_ENTRIES, nullptr), 9);
    // The kind leaves out the number format that the result was allocated with; PIM_RESULT_TYPE
    // tells it separately.
    EXPECT_EQ(PimInquire(events, PIM_RESULT_KIND, nullptr), PIM_EVENT_RESULT);
    EXPECT_EQ(PimInquire(events, PIM_RESULT_SYSTEM, nullptr), CORE_HOST_SYSTEM);
    EXPECT_EQ(PimInquire(events, PIM_RESULT_SYSTEM_TYPE, nullptr), 1000);
    EXPECT_EQ(PimInquire(events, PIM_RESULT_TYPE, nullptr), CORE_FLOAT_32);
    const float *entries = nullptr;
    PimInquire(events, PIM_RESULT_ADDRESS, &entries);
    ASSERT_NE(entries, nullptr);
    // Index 27 is far beyond nine floats: an event takes more than one number, and they start at
    // 0.
    EXPECT_EQ(entries[27], 0);
    // The 77 guards the second half. An answer written as a double takes eight bytes and would
    // overwrite it, so these mixed forms must all be answered in 32 bits.
    std::int32_t answer[2] = {0, 77};
    for (const std::uint32_t form : {PIM_AS_INT32 | PIM_AS_DOUBLE, 0x400000u, 0x400000u | PIM_AS_DOUBLE}) {
        PimInquire(events, PIM_RESULT_ENTRIES | form, answer);
        EXPECT_EQ(answer[0], 9) << std::hex << form;
        EXPECT_EQ(answer[1], 77) << "writes beside its answer: " << std::hex << form;
    }
    PimInquire(events, 4, nullptr);
    EXPECT_EQ(CoreGetError(nullptr), 6);
    PimFree(events);
}

} // namespace
