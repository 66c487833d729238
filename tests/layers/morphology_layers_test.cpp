// Morphology on other systems, and the notes that it leaves about processor tiers.
#include "support/image.h"

#include "core/system.h"
#include "core/test_controls.h"
#include "core/thread_context.h"
#include "layers/record_server.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <functional>

namespace {

using test::Image;
using test::Value;

// One call of each layer.
struct Operations {
    // The cells mix 0, 1 and 2 around a CORE_DONT_CARE centre, in a pattern without symmetry, so
    // an element that was turned or mirrored on its way would no longer be the same.
    const Image element{CORE_SIGNED_32, 3, 3, {1, 0, 2, 0, CORE_DONT_CARE, 0, 1, 1, 0}, CORE_STRUCTURING_ELEMENT};
    const Image table{CORE_UNSIGNED_8, 512, 1, std::vector<Value>(512, 9), CORE_LOOK_UP_TABLE};

    using Call = std::function<void(CoreIdentifier source, CoreIdentifier destination)>;
    Call morphic(std::int32_t operation, std::uint32_t mode = PIM_GREY) const
    {
        // The returned call reads element through this, so the Operations object must outlive it.
        // Operation and mode are copied.
        return [=, this](CoreIdentifier from, CoreIdentifier to) { PimMorphic(from, to, element, operation, 1, mode); };
    }
    Call rank(std::uint32_t word, std::int32_t rank, std::uint32_t mode = PIM_GREY) const
    {
        // Even when a caller passes an Image as word, what is captured is its identifier as a
        // plain number, so that buffer must still exist when the call runs.
        return [=](CoreIdentifier from, CoreIdentifier to) { PimRank(from, to, word, rank, mode); };
    }
};

TEST(MorphologyLayers, RunOnAnotherSystem)
{
    int received = 0;
    const pelx::SystemObject &system = pelx::addSystem(1001, [&](const CallObject &record) {
        ++received;
        pelx::pim::ServeKernelRecord(record);
    });
    // The fixed seed gives the same 600 pixels in each run. They stay within 0 to 3, so equal
    // neighbours are common.
    std::mt19937 random(9);
    std::vector<Value> pixels;
    for (int k = 0; k < 30 * 20; ++k)
        pixels.push_back(random() % 4);
    const Image source(CORE_UNSIGNED_8, 30, 20, pixels), here(CORE_SIGNED_16, 30, 20);
    const Image there(test::OnSystem{system.identifier}, CORE_SIGNED_16, 30, 20);
    const Operations on;
    const Operations::Call calls[] = {
        [](CoreIdentifier from, CoreIdentifier to) { PimErode(from, to, 3, PIM_GREY); },
        [](CoreIdentifier from, CoreIdentifier to) { PimDilate(from, to, 2, PIM_BINARY); },
        [&](CoreIdentifier from, CoreIdentifier to) { PimConnectMap(from, to, on.table); },
        on.rank(PIM_SQUARE_5 | PIM_INSIDE, PIM_MEDIAN),
        on.rank(on.element, 3),
        on.rank(on.element, 3, PIM_BINARY),
        on.morphic(PIM_MORPHIC_ERODE),
        on.morphic(PIM_MORPHIC_DILATE, PIM_BINARY),
        on.morphic(PIM_MORPHIC_THIN),
        on.morphic(PIM_MORPHIC_THICK, PIM_BINARY),
        on.morphic(PIM_HIT_OR_MISS),
        on.morphic(PIM_MATCH),
    };
    for (const auto &call : calls) {
        // The host's own result is the reference: the two calls differ in nothing but the system
        // of the destination. On a mismatch the count of records helps to find the entry, as it
        // should grow by one with each.
        call(source, here);
        call(source, there);
        EXPECT_EQ(there.pixels(), here.pixels()) << received;
    }
    // Twelve entries must make twelve records: one for each call into the other system's image,
    // none for those into the host's.
    EXPECT_EQ(received, std::ssize(calls));
}

// Whichever allocation fails: none comes after the first piece, nor after the first of several iterations.
TEST(MorphologyLayers, LackMemoryBeforeTheyWrite)
{
    const Image element(CORE_ONE_BIT, 3, 3, {1, 0, 1, 0, 1, 1, 0, 1, 0}, CORE_STRUCTURING_ELEMENT);
    const Operations on;
    std::vector<Operations::Call> calls{
        [](CoreIdentifier from, CoreIdentifier to) { PimErode(from, to, 3, PIM_GREY); },
        [](CoreIdentifier from, CoreIdentifier to) { PimThin(from, to, 2, PIM_GREY); },
        [&](CoreIdentifier from, CoreIdentifier to) { PimConnectMap(from, to, on.table); },
        on.rank(element, 2),
    };
    // Three operations with two counts add six calls to the four above. Operation and count are
    // copied because they end with their pass of the loop; element outlives the calls and is held
    // by reference.
    for (const std::int32_t operation : {PIM_MORPHIC_ERODE, PIM_MORPHIC_THICK, PIM_MATCH})
        for (const std::int32_t count : {3, 40})
            calls.push_back([=, &element](CoreIdentifier from, CoreIdentifier to) {
                PimMorphic(from, to, element, operation, count, PIM_GREY);
            });
    const Image source(test::Bands{2}, CORE_UNSIGNED_8, 20, 40), result(test::Bands{2}, CORE_FLOAT_32, 20, 40);
    CoreBufClear(source, 1);
    // Moves the failing allocation one further each round until the call gets through. A call with
    // three allocations would report errors for first = 0, 1 and 2, then succeed with 3. One that
    // never succeeds within 100 rounds counts as failed.
    const auto leavesItsDestination = [&](const Operations::Call &call) {
        for (int first = 0; first < 100; ++first) {
            CoreBufClear(result, 7);
            pelx::test::failAllocations(first, 1);
            call(source, result);
            pelx::test::failAllocations(0, 0);
            // Success in the very first round means that no allocation was hit and nothing was
            // tested, so it counts as a failure.
            if (CoreGetError(nullptr) == 0)
                return first > 0;
            // Two bands of 20 x 40 pixels make 1600 values, all of them still 7 if nothing was
            // written.
            if (result.pixels() != std::vector<Value>(1600, 7))
                return false;
        }
        return false;
    };
    pelx::test::cutIntoStrips(7);
    for (std::size_t k = 0; k < calls.size(); ++k)
        EXPECT_TRUE(leavesItsDestination(calls[k])) << k;
    // EXPECT_TRUE doesn't leave the test when it fails, so this reset is reached and later tests
    // run uncut.
    pelx::test::cutIntoStrips(0);
}

TEST(MorphologyLayers, NoteTheTier)
{
    constexpr std::int32_t nothing = 0, mmx = 0x17, extended = 0x18;
    const Operations on;
    const auto erode = [](std::int32_t iterations, std::uint32_t mode = PIM_GREY) {
        return [=](CoreIdentifier from, CoreIdentifier to) { PimErode(from, to, iterations, mode); };
    };
    // Rows that differ in one thing show where a limit lies: four erosions of 16-bit pixels leave
    // a note at width 9 but not at width 8, and five erosions leave none at width 9.
    const struct {
        Operations::Call call;
        std::uint32_t type;
        std::int32_t width, tier;
    } cases[] = {
        {erode(4), CORE_UNSIGNED_16, 9, extended},
        {erode(4), CORE_UNSIGNED_16, 8, nothing},
        {erode(5), CORE_UNSIGNED_16, 9, nothing},
        {erode(1, PIM_BINARY), CORE_UNSIGNED_8, 20, nothing},
        {erode(1), CORE_SIGNED_32, 20, nothing},
        {on.rank(PIM_SQUARE_3, PIM_MEDIAN), CORE_UNSIGNED_8, 9, extended},
        {on.rank(PIM_CROSS_3, PIM_MEDIAN), CORE_UNSIGNED_8, 9, mmx},
        {on.rank(on.element, 2), CORE_FLOAT_32, 20, nothing},
        {on.morphic(PIM_MORPHIC_DILATE), CORE_UNSIGNED_8, 11, extended},
        {on.morphic(PIM_MORPHIC_DILATE), CORE_UNSIGNED_8, 10, nothing},
        {on.morphic(PIM_MORPHIC_DILATE), CORE_UNSIGNED_32, 11, mmx},
        {on.morphic(PIM_MORPHIC_ERODE), CORE_UNSIGNED_32, 11, nothing},
        {on.morphic(PIM_MATCH, PIM_BINARY), CORE_UNSIGNED_8, 20, nothing},
    };
    for (const auto &[call, type, width, tier] : cases) {
        const Image source(type, width, 20), result(type, width, 20);
        // The note outlives a call, so without this reset a case that expects nothing could see
        // the tier of the case before it.
        pelx::currentThread().LastSimdPath = nothing;
        call(source, result);
        EXPECT_EQ(pelx::currentThread().LastSimdPath, tier) << "case " << &call - &cases[0].call;
    }
    pelx::currentThread().LastSimdPath = nothing;
}

} // namespace
