// The loops of operations with structuring elements: the pixels that lie under an element, folded into one result for
// each pixel of a run.
#pragma once

#include "core/kernel_view.h"
#include "morphology/order.h"

#include <array>
#include <span>

namespace pelx::pim {

// The source from the pixel on that lies under the top left corner of an element when that is applied to the first
// result, as far as the element reaches.
inline HostBuffer cornerOf(const HostBuffer &source, const KernelView &element)
{
    return source.part(-element.centreX, -element.centreY, source.sizeX + element.sizeX - 1,
                       source.sizeY + element.sizeY - 1);
}

// --- What becomes of a result when the next pixel joins; an entry of the element may have its part in it ---

template <class Extreme, class T>
struct PixelEntry {
    using Pixel = T;
    using Result = T;
    static constexpr T start = Extreme::template start<T>;
    static constexpr bool mayRepeat = true; // without an effect

    explicit PixelEntry(double) {}
    T join(T best, T pixel) const { return Extreme::of(best, pixel); }
};

// The same of the pixels plus the values of their entries. Sums of 8 and 16 bits are clamped: the pixel is, to limits
// that belong to the entry, so that the sum needs no wider numbers. Those of 32 bits wrap around.
template <class Extreme, class T>
class SumEntry {
public:
    using Pixel = T;
    using Result = T;
    static constexpr T start = Extreme::template start<T>;
    static constexpr bool mayRepeat = true;

    explicit SumEntry(double value)
    {
        if constexpr (sizeof(T) == 4) {
            value_ = narrowConstant<T>(value);
        } else {
            constexpr std::int32_t min = std::numeric_limits<T>::min(), max = std::numeric_limits<T>::max();
            const auto cut = static_cast<std::int32_t>(TruncateToInt(std::clamp<double>(value, min - max, max - min)));
            lowest_ = static_cast<T>(std::max(min, min - cut));
            highest_ = static_cast<T>(std::min(max, max - cut));
            value_ = static_cast<T>(cut);
        }
    }
    T join(T best, T pixel) const
    {
        if constexpr (std::is_floating_point_v<T>)
            return Extreme::of(best, pixel + value_);
        else if constexpr (sizeof(T) == 4)
            return Extreme::of(best,
                               static_cast<T>(static_cast<std::uint32_t>(pixel) + static_cast<std::uint32_t>(value_)));
        else
            return Extreme::of(best, static_cast<T>(std::min(std::max(pixel, lowest_), highest_) + value_));
    }

private:
    T value_, lowest_{}, highest_{};
};

// How many pixels equal their entries. `T` is unsigned or float.
template <class T>
class CountEntry {
public:
    using Pixel = T;
    using Result = std::conditional_t<std::is_floating_point_v<T>, std::uint32_t, T>;
    static constexpr Result start = 0;
    static constexpr bool mayRepeat = false;

    explicit CountEntry(double value) : value_(narrowConstant<T>(value)) {}
    Result join(Result count, T pixel) const { return static_cast<Result>(count + (pixel == value_)); }

private:
    T value_;
};

// --- The loop ---

template <class Entry>
class Window {
public:
    using Pixel = typename Entry::Pixel;
    using Result = typename Entry::Result;

    // The pixels join from the last tap to the first.
    explicit Window(std::span<const Tap> taps) : taps_(taps.rbegin(), taps.rend())
    {
        while (Entry::mayRepeat && taps_.size() % AtOnce != 0 && !taps_.empty())
            taps_.push_back(taps_.back());
        for (const Tap &tap : taps_)
            entries_.emplace_back(tap.weight);
    }

    void fold(Result *results, std::int32_t length, const RunSource &source) const
    {
        if (taps_.empty())
            std::fill_n(results, length, Entry::start);
        for (std::size_t k = 0; k < taps_.size(); k += AtOnce) {
            const std::size_t count = std::min(AtOnce, taps_.size() - k);
            (k == 0 ? joins<true> : joins<false>)[count - 1](results, length, source, &taps_[k], &entries_[k]);
        }
    }

private:
    static constexpr std::size_t AtOnce = 5;

    using Join = void (*)(Result *results, std::int32_t length, const RunSource &source, const Tap *taps,
                          const Entry *entries);

    template <bool First, std::size_t... k>
    static void join(Result *results, std::int32_t length, const RunSource &source, const Tap *taps,
                     const Entry *entries)
    {
        const Entry entry[] = {entries[k]...};
        const Pixel *const pixels[] = {source.under<Pixel>(taps[k])...};
        VECTORISE
        for (std::int32_t x = 0; x < length; ++x) {
            Result result = First ? Entry::start : results[x];
            ((result = entry[k].join(result, pixels[k][x])), ...);
            results[x] = result;
        }
    }

    // The loops for 1 to 5 entries at once. Where they may repeat there are always five.
    template <bool First>
    static constexpr std::array<Join, AtOnce> joins = [] {
        if constexpr (Entry::mayRepeat)
            return std::array<Join, AtOnce>{nullptr, nullptr, nullptr, nullptr, join<First, 0, 1, 2, 3, 4>};
        else
            return std::array<Join, AtOnce>{join<First, 0>, join<First, 0, 1>, join<First, 0, 1, 2>,
                                            join<First, 0, 1, 2, 3>, join<First, 0, 1, 2, 3, 4>};
    }();

    std::vector<Tap> taps_;
    std::vector<Entry> entries_;
};

} // namespace pelx::pim
