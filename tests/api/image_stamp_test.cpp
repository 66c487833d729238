/*
 * Checks that an image stamp belongs to the exact pixels it was written over, and that a build
 * word turns into readable text. The stamp tests write a text into noise, read it back through
 * stampOf, then change size or pixels and expect the text to be gone. A last test calls
 * DescribeBuildFlags with buffers too short, just long enough and absent.
 */
#include "api/image_stamp.h"

#include "support/image.h"

#include <gtest/gtest.h>

namespace {

using namespace pelx::pim;
using test::Image;
using test::Picture;

std::string stampOf(CoreIdentifier image, std::size_t maximumLength = 40)
{
    // One more character than the limit leaves room for the terminating zero, on which the return
    // below relies.
    std::vector<char> text(maximumLength + 1, '?');
    ReadImageStamp(image, text.data(), maximumLength);
    return text.data();
}

TEST(ImageStamp, IsBoundToItsImage)
{
    EXPECT_EQ(StampChecksum("123456789", 9), 0x2189);
    // A step of 2 over 17 characters reads the nine digits and skips the hyphens.
    EXPECT_EQ(StampChecksum("1-2-3-4-5-6-7-8-9", 17, 2), 0x2189);

    const std::string text = "Line 4, camera A (Köln)";
    for (const std::int32_t width : {40, 41, 42, 43, 44, 45, 46}) {
        const Image image(CORE_UNSIGNED_8, width, 20);
        std::mt19937 random(1);
        image.putNoise(random);
        const Picture picture = image.get();
        EXPECT_EQ(stampOf(image), "No stamp found");

        WriteImageStamp(image, text.c_str());
        EXPECT_EQ(stampOf(image), text);
        EXPECT_EQ(stampOf(image, text.size()), text);
        EXPECT_EQ(stampOf(image, text.size() - 1), "No stamp found");
        EXPECT_EQ(stampOf(image, 3), "No ");
        EXPECT_EQ(stampOf(Image(image, 0, 0, width, 19)), "No stamp found");

        Picture stamped = image.get();
        // Eight pixels carry one byte, and three bytes join the text: "1" takes 8 * 4 = 32 pixels,
        // the width that just fits below.
        const std::size_t stampedPixels = 8 * (text.size() + 3);
        for (std::size_t index = 0; index < stamped.pixels.size(); ++index)
            EXPECT_LE(std::fabs(stamped.pixels[index] - picture.pixels[index]), index < stampedPixels ? 1 : 0);
        // 255 is odd, so this changes any value.
        stamped.pixels.back() = 255 - stamped.pixels.back();
        image.put(stamped);
        EXPECT_EQ(stampOf(image), "No stamp found");
    }
}

TEST(ImageStamp, NeedsRoomInAnImageOfBytes)
{
    const Image fits(CORE_UNSIGNED_8, 32, 1), small(CORE_UNSIGNED_8, 31, 1), deep(CORE_UNSIGNED_16, 32, 10);
    WriteImageStamp(fits, "1");
    EXPECT_EQ(CoreGetError(nullptr), 0);
    EXPECT_EQ(stampOf(fits), "1");
    for (const CoreIdentifier image : {CoreIdentifier{small}, CoreIdentifier{deep}}) {
        WriteImageStamp(image, "1");
        EXPECT_EQ(CoreGetError(nullptr), 6);
        EXPECT_EQ(stampOf(image), "No stamp found");
    }
}

TEST(BuildWord, IsDescribedAsText)
{
    const std::u16string expected = u"BWCOMP=3 DEBUG=1 RELEASE=0 UNICODE_PELX=0 UNICODE_API=0 WIN_CE=0 WINDOWS=0 "
                                    u"64_BIT=0 NVNDMA=0 MEM_MGR=0 PELX_LITE=0 PELX_DLL=0 ";
    const auto length = static_cast<std::int32_t>(expected.size());
    std::u16string text(expected.size(), u'?');
    char16_t *const buffer = text.data();
    // The result is the length plus one, even when nothing is written.
    EXPECT_EQ(DescribeBuildFlags(0x1003, &buffer, length - 1), length + 1);
    EXPECT_EQ(text[0], u'?') << "it doesn't fit";
    EXPECT_EQ(DescribeBuildFlags(0x1003, &buffer, length), length + 1);
    EXPECT_EQ(text, expected);
    EXPECT_EQ(DescribeBuildFlags(0x1003, nullptr, 0), length + 1);
}

} // namespace
