// A text hidden in the lowest bits of an 8-bit image, with a checksum that binds it to the image; and build words as
// text.
#pragma once

#include "core/system.h"

#include <cstddef>

namespace pelx::pim {

// CRC-16/KERMIT of data[0], data[stride], data[2 x stride], ... below `length`, going on from an earlier checksum.
std::uint16_t StampChecksum(const void *data, std::size_t length, std::size_t stride = 1, std::uint16_t checksum = 0);

// Writes the text into an 8-bit image with one band, 8 pixels for each of its bytes and 24 more.
void WriteImageStamp(Identifier image, const char *text);

// Fills the buffer, which has room for `maximumLength` characters and a terminating 0, with the stamped text, or with
// "No stamp found" when there is none, when it is longer, or when the image has changed since.
void ReadImageStamp(Identifier image, char *text, std::size_t maximumLength);

// Describes a build word: its number and flags. Copies the characters, without a terminating 0, into *buffer when
// there is one and its capacity suffices. Returns their count plus one.
std::int32_t DescribeBuildFlags(std::uint32_t buildWord, char16_t *const *buffer, std::int32_t capacity);

} // namespace pelx::pim
