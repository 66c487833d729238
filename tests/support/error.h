// What the last call has left as its error.
#pragma once

#include <pelx/pelx.h>

#include <gtest/gtest.h>

#include <source_location>
#include <string>

namespace test {

// Its text; empty when there is none.
inline std::string errorText()
{
    CoreError error;
    CoreGetError(&error);
    return error.text;
}

// Fails at the caller's line unless it is that one; 0 and 0 for none.
inline void expectError(std::int32_t number, std::int32_t subNumber,
                        const std::source_location &caller = std::source_location::current())
{
    CoreError error;
    CoreGetError(&error);
    if (error.number != number || error.subNumber != subNumber)
        ADD_FAILURE_AT(caller.file_name(), static_cast<int>(caller.line()))
            << "\"" << error.text << "\" instead of (" << number << ", " << subNumber << ")";
}

} // namespace test
