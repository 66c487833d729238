// Conditions on pixel values, as clipping, binarization, statistics and event location take them.
#pragma once

#include "core/pixel_type.h"

#include <algorithm>
#include <utility>

namespace pelx {

enum class Condition : std::int32_t {
    InRange = 1,    // low <= v <= high
    OutOfRange = 2, // v < low or v > high
    Equal = 3,      // the others look at low alone
    NotEqual = 4,
    Greater = 5,
    Less = 6,
    GreaterOrEqual = 7,
    LessOrEqual = 8
};

// Whether a word of a call is one of them, and whether that one looks at both limits.
constexpr bool isCondition(std::int32_t word) { return word >= 1 && word <= 8; }
constexpr bool needsRange(std::int32_t word) { return word == 1 || word == 2; }

// A limit as operations take it that cut limits down to a pixel type: 300 acts as 44 among unsigned 8-bit pixels.
// Infinity and what is no number have nothing to cut down.
inline double narrowLimit(PixelType type, double limit)
{
    return std::isfinite(limit) ? narrowConstant(type, limit) : limit;
}

// The lowest and the highest pixel between two limits. When there is none, the first is above the second.
template <class T>
std::pair<T, T> pixelsBetween(double low, double high)
{
    if constexpr (std::is_floating_point_v<T>) {
        return {static_cast<T>(low), static_cast<T>(high)};
    } else {
        constexpr double lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
        low = std::max(std::ceil(low), lowest);
        high = std::min(std::floor(high), highest);
        return low <= high ? std::pair{static_cast<T>(low), static_cast<T>(high)} : std::pair<T, T>{1, 0};
    }
}

// Calls visitor(admits), where admits(T pixel) tells whether a pixel meets the condition, so that a loop over pixels
// takes no decision but that one. The limits act by their true values: every 8-bit pixel is less than 300, none equals
// 2.5. (See narrowLimit.) An unknown condition admits no pixel; a pixel that is not a number meets NotEqual only.
template <class T, class Visitor>
void visitCondition(Condition condition, double low, double high, Visitor &&visitor)
{
    // Every condition is a range of values, or all values beside it.
    constexpr double infinity = std::numeric_limits<double>::infinity();
    double from = low, to = low;
    bool beside = false;
    switch (condition) {
    case Condition::OutOfRange: beside = true; [[fallthrough]];
    case Condition::InRange: to = high; break;
    case Condition::NotEqual: beside = true; break;
    case Condition::Equal: break;
    case Condition::Greater: beside = true; [[fallthrough]];
    case Condition::LessOrEqual: from = -infinity; break;
    case Condition::Less: beside = true; [[fallthrough]];
    case Condition::GreaterOrEqual: to = infinity; break;
    default: from = infinity, to = -infinity;
    }

    if (beside && condition != Condition::NotEqual) { // nothing lies beyond a limit that is no number
        from = std::isnan(from) ? -infinity : from;
        to = std::isnan(to) ? infinity : to;
    }

    const auto [lowest, highest] = pixelsBetween<T>(from, to);
    if constexpr (std::is_floating_point_v<T>)
        if (condition == Condition::NotEqual)
            return visitor([limit = lowest](T pixel) { return pixel != limit; });
    if (beside)
        visitor([lowest = lowest, highest = highest](T pixel) { return pixel < lowest || highest < pixel; });
    else
        visitor([lowest = lowest, highest = highest](T pixel) { return lowest <= pixel && pixel <= highest; });
}

} // namespace pelx
