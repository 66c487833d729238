// Helpers that operations may call: block copies and fills, the cache-bypass test, powers of two.
#include "api/block_copy.h"
#include "api/cache_bypass.h"
#include "api/power_of_two.h"
#include "core/processor_facts.h"
#include "core/test_controls.h"

#include <gtest/gtest.h>

#include <limits>
#include <numeric>
#include <vector>

namespace {

using namespace pelx;
using namespace pelx::pim;

// Copies and fills a rectangle inside a larger block, once through the cache and once past it.
template <class T>
void checkBlocks()
{
    // The last field is the cache in kilobytes: 1, so even the smallest block, 110 * 20 = 2200
    // bytes, is larger.
    ProcessorFacts small{"", 0, 0, 1};
    for (const bool stream : {false, true})
        for (const int width : {1, 5, 17, 100}) {
            // The widest rectangle ends at 3 + 100 = 103 of 110 and the last row stays out, so a
            // stray write beside or below it shows.
            constexpr int pitch = 110, rows = 20, start = 3;
            std::vector<T> from(pitch * rows), to(pitch * rows, T(1)), expected = to;
            std::iota(from.begin(), from.end(), T(2));
            for (int row = 0; row < rows - 1; ++row)
                for (int x = 0; x < width; ++x)
                    expected[row * pitch + start + x] = from[row * pitch + x];
            test::pretendProcessor(&small);
            CopyRows(to.data() + start, pitch, from.data(), pitch, width, rows - 1, stream);
            EXPECT_EQ(to, expected);

            for (int row = 0; row < rows - 1; ++row)
                std::fill_n(expected.begin() + row * pitch + start, width, T(77));
            // Fills what was just copied; the elements around must still be 1.
            FillRows(to.data() + start, pitch, width, rows - 1, T(77), stream);
            test::pretendProcessor(nullptr);
            EXPECT_EQ(to, expected);
        }
}

TEST(Blocks, CopyAndFillNothingButTheirRectangle)
{
    checkBlocks<std::uint8_t>();
    checkBlocks<std::uint16_t>();
    checkBlocks<float>();
    checkBlocks<double>();
}

TEST(Blocks, FillAndCopyBits)
{
    std::uint32_t words[6] = {};
    // A row is 64 bits, two words. Bits 30 to 34 from the lowest are set: two in the first word,
    // three in the second.
    FillBitRect(words, 64, 30, 5, 3, true);
    for (const int row : {0, 1, 2}) {
        EXPECT_EQ(words[2 * row], 0xC0000000u);
        EXPECT_EQ(words[2 * row + 1], 7u);
    }
    // Ones show where zeros were copied and that the third row is left alone.
    std::uint32_t copy[6] = {~0u, ~0u, ~0u, ~0u, ~0u, ~0u};
    CopyBitRows(copy, 64, 3, words, 64, 29, 7, 2);
    EXPECT_EQ(copy[0], ~0u ^ (1u << 3 | 1u << 9)); // 0111110 from bit 3 on
    EXPECT_EQ(copy[2], copy[0]);
    EXPECT_EQ(copy[4], ~0u);
}

TEST(CacheBypass, PaysForLargeAreasThatDontCollide)
{
    // With 1024 bytes a row, the rows count kilobytes. The addresses are invented, so the decision
    // must not read the memory.
    const auto at = [](std::intptr_t address, int kilobytes) {
        return MemoryArea{reinterpret_cast<const void *>(address), 1024, kilobytes, 8};
    };
    constexpr std::intptr_t source = 1 << 24;
    // Two areas must exceed three quarters of the cache: 2 * 384 = 768 of 1024 isn't enough, 770
    // is. Areas of that size can still collide: for GenuineIntel 15, model 2, up to 576 bytes past
    // a multiple of 65536, for model 3 just past 4194304.
    const struct {
        ProcessorFacts processor;
        std::intptr_t distance;
        int kilobytes; // of each of two areas; the cache has 1024
        bool expected;
    } cases[] = {
        {{"AuthenticAMD", 15, 0, 1024}, 1 << 23, 384, false}, // exactly three quarters
        {{"AuthenticAMD", 15, 0, 1024}, 1 << 23, 385, true},
        {{"AuthenticAMD", 15, 0, 1024}, 0, 1000, false},
        {{"GenuineIntel", 6, 0, 1024}, 65536 + 1, 1000, true},
        {{"GenuineIntel", 15, 0, 1024}, 1 << 23, 1000, false},
        {{"GenuineIntel", 15, 2, 1024}, 65536 + 576, 1000, false},
        {{"GenuineIntel", 15, 2, 1024}, 65536 + 577, 1000, true},
        {{"GenuineIntel", 15, 2, 1024}, -100, 1000, true},
        {{"GenuineIntel", 15, 3, 1024}, 65536 + 1, 1000, true},
        {{"GenuineIntel", 15, 3, 1024}, 4194304 + 1, 1000, false},
    };
    for (const auto &test : cases) {
        pelx::test::pretendProcessor(&test.processor);
        const MemoryArea sources[] = {at(source, test.kilobytes)};
        EXPECT_EQ(PreferCacheBypass(at(source + test.distance, test.kilobytes), sources), test.expected)
            << test.processor.vendor << " " << test.processor.model << ", distance " << test.distance;
    }
    // Ends the pretence for the tests that follow.
    pelx::test::pretendProcessor(nullptr);
}

TEST(PowersOfTwo, AreToldWithTheirExponent)
{
    // The answer is 1 for whole powers, -1 for fractions and 0 for the rest, where the exponent
    // keeps its 9. 0x1p-1030 is a power of two, but below the smallest normal double, 0x1p-1022,
    // and counts as none.
    const struct {
        double value;
        int answer, exponent;
    } cases[] = {{1, 1, 0},
                 {8, 1, 3},
                 {0.5, -1, -1},
                 {0x1p-1022, -1, -1022},
                 {0x1p-1030, 0, 9},
                 {0, 0, 9},
                 {-2, 0, 9},
                 {3, 0, 9},
                 {std::numeric_limits<double>::infinity(), 0, 9}};
    for (const auto &test : cases) {
        std::int32_t exponent = 9;
        EXPECT_EQ(ExponentOfPowerOfTwo(test.value, exponent), test.answer) << test.value;
        EXPECT_EQ(exponent, test.exponent) << test.value;
        // Gives the same three answers, not just yes or no.
        EXPECT_EQ(IsPowerOfTwo(test.value), test.answer);
    }
}

} // namespace
