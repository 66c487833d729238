// Measures operations as multiples of copying one image with memcpy in the same run, since machines are shared and
// differ. Run one with: build/bench/pelxim_bench --benchmark_filter=NAME
#pragma once

#include <benchmark/benchmark.h>
#include <pelxim/pelxim.h>

#include <bit>
#include <chrono>
#include <cstring>
#include <random>
#include <utility>
#include <vector>

namespace bench {

constexpr std::int32_t Size = 2048;

// An image of that size with random pixels; floats are whole numbers from 0 to 255.
inline CoreIdentifier randomImage(std::uint32_t type = CORE_UNSIGNED_8, std::int32_t size = Size)
{
    const CoreIdentifier image = CoreBufAlloc2d(CORE_HOST_SYSTEM, size, size, type, CORE_IMAGE);
    std::vector<std::uint32_t> noise(static_cast<std::size_t>(size) * static_cast<std::size_t>(size));
    std::mt19937 random(7);
    for (std::uint32_t &pixel : noise)
        pixel = type == CORE_FLOAT_32 ? std::bit_cast<std::uint32_t>(static_cast<float>(random() % 256)) : random();
    CoreBufPut2d(image, noise.data());
    return image;
}

// A square buffer with the pixel pixelAt(x, y) at each place; `Pixel` is how its type takes them.
template <class Pixel = std::uint8_t, class Formula>
CoreIdentifier image(Formula pixelAt, std::uint32_t type = CORE_UNSIGNED_8, std::uint64_t kind = CORE_IMAGE,
                     std::int32_t size = Size)
{
    const CoreIdentifier result = CoreBufAlloc2d(CORE_HOST_SYSTEM, size, size, type, kind);
    std::vector<Pixel> pixels;
    for (std::int32_t y = 0; y < size; ++y)
        for (std::int32_t x = 0; x < size; ++x)
            pixels.push_back(static_cast<Pixel>(pixelAt(x, y)));
    CoreBufPut2d(result, pixels.data());
    return result;
}

// The shortest of repeated runs, in seconds; never of the first one alone, for which memory is new.
template <class Work>
double shortest(Work work)
{
    using Clock = std::chrono::steady_clock;
    double best = 1e9;
    int runs = 0;
    for (const auto end = Clock::now() + std::chrono::milliseconds(200); runs < 3 || Clock::now() < end; ++runs) {
        const auto start = Clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(Clock::now() - start).count());
    }
    return best;
}

// Registers a benchmark that tells how many times as long one thing takes as another, and how many it may: measure()
// returns the seconds of both.
template <class Measure>
bool inMultiples(const char *name, double limit, Measure measure)
{
    benchmark::RegisterBenchmark(name,
                                 [=](benchmark::State &state) {
                                     for ([[maybe_unused]] auto _ : state) {
                                         const auto [time, reference] = measure();
                                         state.counters["times"] = time / reference;
                                         state.SetIterationTime(time);
                                     }
                                     state.counters["limit"] = limit;
                                 })
        ->UseManualTime()
        ->Iterations(1)
        ->Unit(benchmark::kMicrosecond);
    return true;
}

// The same for work, in copies of one 2048 x 2048 8-bit image.
template <class Work>
bool inCopies(const char *name, double limit, Work work)
{
    return inMultiples(name, limit, [=] {
        const std::vector<char> from(Size * Size, 1);
        std::vector<char> to(from.size());
        const auto copy = [&] { benchmark::DoNotOptimize(std::memcpy(to.data(), from.data(), to.size())); };
        // The copy is measured before and after, so that a busy machine slows both.
        const double before = shortest(copy), time = shortest(work), after = shortest(copy);
        return std::pair{time, std::min(before, after)};
    });
}

} // namespace bench
