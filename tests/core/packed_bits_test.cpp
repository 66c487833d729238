// Packed 1-bit pixels, of which several threads may write some at once.
#include "support/image.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

using test::Image;

// Not under ThreadSanitizer: who reads pixels takes whole words, with bits that the other thread writes meanwhile.
TEST(PackedBits, MayBeWrittenByAThreadForEachPart)
{
    constexpr std::int32_t height = 3000;
    const Image image(CORE_ONE_BIT, 50, height);
    std::atomic<int> wrong{0};
    const auto write = [&](std::int32_t x, std::int32_t width) {
        const Image part(image, x, 0, width, height);
        std::vector<std::uint8_t> pixels(static_cast<std::size_t>(width * height));
        for (int round = 0; round < 300; ++round) {
            CoreBufClear(part, round % 2);
            CoreBufGet2d(part, pixels.data());
            wrong += pixels != std::vector<std::uint8_t>(pixels.size(), round % 2);
        }
    };
    std::thread other(write, 0, 13); // the other part starts in the same words
    write(13, 37);
    other.join();
    EXPECT_EQ(wrong, 0);
}

} // namespace
