// PimArith: every operation word on every combination of pixel types, its errors, and its road through the system.
#include "support/operation_check.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using test::Value;

bool isSigned(std::uint32_t type) { return type >> 30 == 2; }
bool isFloat(std::uint32_t type) { return type == CORE_FLOAT_32; }
bool isWide(std::uint32_t type) { return (type & 0xFF) == 32; }
bool isBit(std::uint32_t type) { return type == CORE_ONE_BIT; }

using Types = std::vector<std::uint32_t>; // the destination first

// A 1-bit destination takes a 1 for every result but 0. The result is computed in the type that the images have in
// common: this is where it can wrap around or be clamped to 0.
std::uint32_t workingType(const Types &types)
{
    if (std::ranges::any_of(types, isFloat))
        return CORE_FLOAT_32;
    if (!isBit(types[0]))
        return types[0];
    if (std::ranges::any_of(types, isWide))
        return CORE_SIGNED_32;
    return std::ranges::any_of(types, [](auto type) { return (type & 0xFF) == 16; }) ? CORE_UNSIGNED_16
                                                                                     : CORE_UNSIGNED_8;
}

// With a float image among them, everything is computed in single precision.
Value store(const Types &types, Value result, bool saturate)
{
    const std::uint32_t working = workingType(types);
    result = saturate ? test::clampTo(working, result) : test::wrapTo(working, result);
    return saturate ? test::clampTo(types[0], result) : test::wrapTo(types[0], result);
}

struct Word {
    const char *name;
    std::uint32_t word;
    int images; // among the operands
    Value (*formula)(Value a, Value b);
    bool saturates;
};

constexpr Word arithmetic[] = {
    {"add", PIM_ADD, 2, [](Value a, Value b) { return a + b; }, true},
    {"subtract", PIM_SUB, 2, [](Value a, Value b) { return a - b; }, true},
    {"multiply", PIM_MUL, 2, [](Value a, Value b) { return a * b; }, true},
};

// Arithmetic between 1-bit images is logic as long as it doesn't saturate and no wider image than 16 bits takes part.
Value expected(const Types &types, std::uint32_t word, Value (*formula)(Value, Value), Value a, Value b, bool saturate)
{
    const bool anyWide = std::ranges::any_of(types, isWide);
    const auto bits = std::ranges::count_if(types, isBit);
    if (isBit(types[0]) && word == PIM_ADD && !saturate && !isWide(types[1]) && !isWide(types[2]))
        return isSigned(types[1]) || isSigned(types[2]) ? a + b != 0 : a != 0 || b != 0;
    if (isBit(types[0]) && word == PIM_SUB) {
        if (!saturate && bits == 3)
            return a != b;
        saturate |= !isFloat(types[1]) && !isFloat(types[2]) && isSigned(types[1]) != isSigned(types[2]);
    }
    if (isBit(types[0]) && word == PIM_MUL && !saturate && !anyWide)
        return a != 0 && b != 0;
    if (std::ranges::any_of(types, isFloat)) {
        a = static_cast<float>(a);
        b = static_cast<float>(b);
    }
    return store(types, formula(a, b), saturate);
}

class ArithmeticOfImages : public testing::TestWithParam<Word> {};

TEST_P(ArithmeticOfImages, IsExactForAllTypes)
{
    const Word word = GetParam();
    for (const std::uint32_t d : test::AllTypes)
        for (const std::uint32_t a : test::AllTypes)
            for (const std::uint32_t b : test::AllTypes)
                for (const bool saturate : {false, true}) {
                    const Types types{d, a, b};
                    test::check({word.name,
                                 {a, b},
                                 d,
                                 [&](const auto &sources, CoreIdentifier destination) {
                                     PimArith(sources[0], sources[1], destination,
                                              word.word | (saturate ? PIM_SATURATE : 0));
                                 },
                                 [&](const auto &sources, int x, int y) {
                                     return expected(types, word.word, word.formula, sources[0].at(x, y),
                                                     sources[1].at(x, y), saturate);
                                 }});
                    if (HasFatalFailure())
                        return;
                }
}

INSTANTIATE_TEST_SUITE_P(Words, ArithmeticOfImages, testing::ValuesIn(arithmetic),
                         [](const auto &info) { return std::string(info.param.name); });

} // namespace
