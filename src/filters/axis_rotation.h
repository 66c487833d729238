// Lengths and angles of integer vectors without roots and arctangents: each vector is turned into the axis in eight
// steps, by angles whose tangents are powers of two. There it shows its length, 1.6467 times as large, and what it was
// turned by adds up to its angle.
#pragma once

#include "core/vectorise.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace pelx::pim {

constexpr std::int16_t StepAngles[] = {4096, 2418, 1277, 648, 325, 162, 81, 40}; // atan(2^-k), 32768 are a turn
constexpr std::int32_t SumOfSteps = 9047, QuarterTurn = 8192;
constexpr std::int32_t LengthOfOne = 39797; // 65536 / 1.6467

// v, or -v where the mask is all ones.
constexpr std::int16_t turned(std::int16_t v, std::int16_t mask)
{
    return static_cast<std::int16_t>((v ^ mask) - mask);
}

// All in 16 bits, for vectors up to 2047 long, which it sees 8 times as large.
template <bool roundShifts, bool withAngles>
void turnIntoAxis(std::int16_t *lengths, std::int16_t *angles, const std::int16_t *dx, const std::int16_t *dy,
                  std::int32_t count)
{
    using Word = std::int16_t;
    VECTORISE
    for (std::int32_t i = 0; i < count; ++i) {
        const Word back = static_cast<Word>(~(static_cast<Word>(-dy[i]) >> 15)); // where y isn't above 0
        Word along = turned(static_cast<Word>(dy[i] * 8), back), across = turned(static_cast<Word>(dx[i] * 8), back);
        Word angle = static_cast<Word>(SumOfSteps - QuarterTurn + (2 * QuarterTurn & back));
        for (int k = 0; k < 8; ++k) {
            const Word below = static_cast<Word>(across >> 15), rounding = roundShifts ? (1 << k) / 2 : 0;
            const Word a = static_cast<Word>(std::abs(across) + rounding);
            const Word b = static_cast<Word>(turned(along, below) + rounding);
            along = static_cast<Word>(along + (a >> k));
            across = static_cast<Word>(across - (b >> k));
            angle = static_cast<Word>(angle - (2 * StepAngles[k] & below));
        }
        lengths[i] = along;
        if constexpr (withAngles)
            angles[i] = angle;
    }
}

// Such an angle with 256 units a turn; its low bits are the pixel. Short vectors may be turned too far: they end beside
// half a turn.
constexpr std::int16_t inBytes(std::int16_t angle)
{
    using Word = std::int16_t;
    const Word units = std::max(static_cast<Word>(static_cast<Word>(angle + 64) >> 7), Word{-128});
    return units > 128 ? Word{127} : units;
}

} // namespace pelx::pim
