// Image stamps and build words.
#include "api/image_stamp.h"

#include "core/growable_array.h"
#include "core/thread_context.h"
#include "pelx/pelx.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

namespace pelx::pim {

namespace {

constexpr Failure NoPlaceForStamp{6, 1, "a stamp needs an 8-bit image with one band and 8 pixels for each character"};

// The checksum follows the 0 that ends the text, high byte first. A text of 5 characters thus
// takes 5 + 1 + 2 = 8 bytes, or 64 pixels.
constexpr std::size_t ChecksumBytes = 2;

// An image as a stamp sees it: its pixels in one row, the lowest bits of 8 of them being one byte of the message.
struct StampedImage {
    explicit StampedImage(Identifier image)
        : identifier(image), sizeX(inquire(CORE_SIZE_X)), sizeY(inquire(CORE_SIZE_Y)), type(inquire(CORE_PIXEL_TYPE))
    {
        // For any other kind of image the pixels stay empty and the capacity is 0, so writing
        // reports a failure and reading finds no stamp.
        if ((type == CORE_UNSIGNED_8 || type == CORE_SIGNED_8) && inquire(CORE_BANDS) == 1) {
            pixels.resize(std::size_t{sizeX} * sizeY);
            CoreBufGet2d(identifier, pixels.data());
        }
    }

    std::uint32_t inquire(std::uint32_t what) const
    {
        return static_cast<std::uint32_t>(CoreBufInquire(identifier, what));
    }

    // Messages are masked with a control character: no text holds one, so that no masked character is the 0 that ends
    // the text.
    std::uint8_t mask() const { return static_cast<std::uint8_t>(1 + (sizeX + sizeY) % 7); }

    // Up to 7 pixels at the end may be left over. They hold no message, but the checksum covers
    // them.
    std::size_t capacity() const { return pixels.size() / 8; }

    // The first of the 8 pixels holds the highest bit.
    std::uint8_t messageByte(std::size_t index) const
    {
        std::uint8_t byte = 0;
        for (std::size_t bit = 0; bit < 8; ++bit)
            byte = static_cast<std::uint8_t>(byte << 1 | (pixels[8 * index + bit] & 1));
        return byte;
    }

    // The inverse of messageByte. A pixel changes by at most 1: for the byte 0x41, the second and
    // the eighth pixel become odd and the other six even.
    void setMessageByte(std::size_t index, std::uint8_t byte)
    {
        for (std::size_t bit = 0; bit < 8; ++bit) {
            std::uint8_t &pixel = pixels[8 * index + bit];
            pixel = static_cast<std::uint8_t>((pixel & ~1) | (byte >> (7 - bit) & 1));
        }
    }

    // Of everything that a message of that length leaves as it is.
    std::uint16_t checksumBehind(std::size_t messageLength) const
    {
        const std::uint32_t shape[] = {sizeX, sizeY, type};
        // The message must fit the capacity, or the subtraction below would wrap around. Both
        // callers test that first.
        const std::size_t stamped = 8 * messageLength;
        // The checksum of the pixels is the starting value for that of the shape, so the same
        // pixels in an image of another size or type don't match.
        return StampChecksum(shape, sizeof shape, 1, StampChecksum(pixels.data() + stamped, pixels.size() - stamped));
    }

    // Members are initialised in the order of their declaration, and inquire() uses the
    // identifier, so it must stay first.
    const Identifier identifier;
    const std::uint32_t sizeX, sizeY, type;
    std::vector<std::uint8_t> pixels;
};

} // namespace

// A bitwise CRC of 16 bits, lowest bit first, over every stride-th byte. The stride must not be 0,
// or the loop wouldn't advance. A length of 0 returns the starting value, and passing an earlier
// result continues it.
std::uint16_t StampChecksum(const void *data, std::size_t length, std::size_t stride, std::uint16_t checksum)
{
    const auto *const bytes = static_cast<const std::uint8_t *>(data);
    for (std::size_t index = 0; index < length; index += stride)
        for (int bit = 0; bit < 8; ++bit) {
            const bool differs = ((bytes[index] >> bit ^ checksum) & 1) != 0;
            checksum = static_cast<std::uint16_t>(checksum >> 1 ^ (differs ? 0x8408 : 0));
        }
    return checksum;
}

void WriteImageStamp(Identifier image, const char *text)
{
    StampedImage stamped(image);
    const std::size_t length = std::strlen(text), messageLength = length + 1 + ChecksumBytes;
    // Refused before anything is written, so the image stays as it was.
    if (stamped.capacity() < messageLength)
        return currentThread().report(NoPlaceForStamp);
    const std::uint16_t checksum = stamped.checksumBehind(messageLength);
    const auto put = [&](std::size_t index, int byte) {
        stamped.setMessageByte(index, static_cast<std::uint8_t>(byte ^ stamped.mask()));
    };
    for (std::size_t index = 0; index < length; ++index)
        put(index, text[index]);
    // The end mark is stored without the mask, as ReadImageStamp looks for a raw 0. The checksum
    // may contain zeros, since it is found by its place behind the mark.
    stamped.setMessageByte(length, 0);
    put(length + 1, checksum >> 8);
    put(length + 2, checksum & 0xFF);
    CoreBufPut2d(image, stamped.pixels.data());
}

// The text needs room for maximumLength characters and the closing 0.
void ReadImageStamp(Identifier image, char *text, std::size_t maximumLength)
{
    const StampedImage stamped(image);
    std::string message;
    const auto get = [&](std::size_t index) { return stamped.messageByte(index) ^ stamped.mask(); };
    std::size_t length = 0;
    // Bounds the search by the image and by the longest message the caller accepts. A longer text
    // isn't cut but counts as no stamp.
    const std::size_t end = std::min(stamped.capacity(), maximumLength + 1 + ChecksumBytes);
    while (length < end && stamped.messageByte(length) != 0)
        message += static_cast<char>(get(length++));
    // The first test makes sure that the end mark and both checksum bytes lie before the end: a
    // text of 5 needs an end of at least 8. It must come first, as the rest reads those bytes.
    const bool found = length + ChecksumBytes < end &&
                       (get(length + 1) << 8 | get(length + 2)) == stamped.checksumBehind(length + 1 + ChecksumBytes);
    if (!found)
        message = "No stamp found";
    // copy() returns how many characters it wrote, at most maximumLength, so the 0 lands right
    // behind them.
    text[message.copy(text, maximumLength)] = '\0';
}

std::int32_t DescribeBuildFlags(std::uint32_t buildWord, char16_t *const *buffer, std::int32_t capacity)
{
    struct Flag {
        int bit;
        const char16_t *name;
    };
    constexpr Flag flags[] = {{12, u"DEBUG"},   {13, u"RELEASE"},   {14, u"UNICODE_PELX"}, {15, u"UNICODE_API"},
                              {16, u"WIN_CE"},  {18, u"WINDOWS"},   {20, u"64_BIT"},       {21, u"NVNDMA"},
                              {22, u"MEM_MGR"}, {23, u"PELX_LITE"}, {24, u"PELX_DLL"}};
    WideString text;
    text.Assign(u"BWCOMP=");
    // The lowest 12 bits are a number; the flags lie above them.
    const std::string number = std::to_string(buildWord & 0xFFF);
    text.Append(std::u16string(number.begin(), number.end()));
    // Each flag is written out whether set or not: with bit 12 set and bit 13 clear, the text goes
    // on with " DEBUG=1 RELEASE=0".
    for (const Flag &flag : flags)
        text.Append(u" ").Append(flag.name).Append((buildWord >> flag.bit & 1) != 0 ? u"=1" : u"=0");
    text.Append(u" ");
    const std::int32_t length = text.count() - 1;
    // If the text is longer than the capacity, nothing is copied, but the returned count still
    // tells how large it is.
    if (buffer != nullptr && *buffer != nullptr && length <= capacity)
        std::copy_n(text.begin(), length, *buffer);
    return text.count();
}

} // namespace pelx::pim
