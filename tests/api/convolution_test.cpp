// PimConvolve and PimTranslate: every pixel against a plain sum over the neighbourhood.
#include "support/neighbourhood_check.h"

#include "core/system.h"
#include "core/test_controls.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <cmath>

namespace {

using test::Image;
using test::Picture;
using test::Value;

bool isWide(std::uint32_t type) { return (type & 0xFF) == 32; }
Value single(Value value) { return static_cast<float>(value); }

// Without SIMD tiers, results wrap around whenever the kernel doesn't saturate.
struct PortableOnly {
    PortableOnly() { pelx::hostSystem().capabilities = {false, false, false, false}; }
    ~PortableOnly() { pelx::hostSystem().capabilities = {}; }
};

struct Kernel {
    std::uint32_t type;
    std::int32_t sizeX, sizeY;
    std::vector<Value> weights;
    std::int32_t centreX = (sizeX - 1) / 2, centreY = (sizeY - 1) / 2;
    std::int32_t factor = 1;
    bool absolute = false, saturate = false;
    std::int32_t overscan = CORE_OVERSCAN_NEAREST, overscanValue = 0;

    // What a pixel must hold.
    Value result(std::uint32_t source, std::uint32_t destination,
                 const std::function<Value(std::int32_t, std::int32_t)> &pixel) const
    {
        Value sum = 0;
        for (std::int32_t y = 0; y < sizeY; ++y)
            for (std::int32_t x = 0; x < sizeX; ++x)
                sum += weights[static_cast<std::size_t>(y * sizeX + x)] * pixel(x - centreX, y - centreY);
        const bool real = test::isFloat(source) || test::isFloat(destination) || test::isFloat(type);
        const bool wide = isWide(source) || isWide(destination) || isWide(type);
        Value quotient = factor == 0 ? 0 : sum / factor;
        if (real)
            quotient = single(quotient);
        else
            quotient = factor > 0 && (factor & (factor - 1)) == 0 && !wide ? std::floor(quotient) : std::trunc(quotient);
        if (absolute)
            quotient = std::fabs(quotient);
        return saturate ? test::clampTo(destination, quotient) : test::wrapTo(destination, quotient);
    }

    void check(std::uint32_t source, std::uint32_t destination, std::int32_t width, std::int32_t height) const
    {
        const Image buffer(type, sizeX, sizeY, weights, CORE_KERNEL);
        const std::int32_t settings[][2] = {{CORE_KERNEL_FACTOR, factor},
                                            {CORE_KERNEL_ABSOLUTE, absolute ? CORE_ON : CORE_OFF},
                                            {CORE_KERNEL_SATURATION, saturate ? CORE_ON : CORE_OFF},
                                            {CORE_KERNEL_OVERSCAN, overscan},
                                            {CORE_KERNEL_OVERSCAN_VALUE, overscanValue},
                                            {CORE_KERNEL_CENTRE_X, centreX},
                                            {CORE_KERNEL_CENTRE_Y, centreY}};
        for (const auto &[setting, value] : settings)
            CoreBufControlNeighborhood(buffer, static_cast<std::uint32_t>(setting), value);
        std::string name = std::to_string(sizeX) + " x " + std::to_string(sizeY) + " around " +
                           std::to_string(centreX) + ", " + std::to_string(centreY) + ", " + test::nameOf(type) +
                           ", / " + std::to_string(factor);
        name += saturate ? ", saturated" : "";
        name += absolute ? ", absolute" : "";
        test::check({name, source, destination, centreX, centreY, sizeX - 1 - centreX, sizeY - 1 - centreY, overscan,
                     overscanValue, [&](CoreIdentifier from, CoreIdentifier to) { PimConvolve(from, to, buffer); },
                     [&](const auto &pixel) { return result(source, destination, pixel); }},
                    width, height);
    }
};

std::vector<Value> randomWeights(std::int32_t count, std::int32_t lowest, std::int32_t highest, std::mt19937 &random)
{
    std::vector<Value> weights;
    while (static_cast<std::int32_t>(weights.size()) < count)
        weights.push_back(static_cast<std::int32_t>(random() % static_cast<unsigned>(highest - lowest + 1)) + lowest);
    return weights;
}

constexpr std::uint32_t narrowTypes[] = {CORE_UNSIGNED_8, CORE_SIGNED_8, CORE_UNSIGNED_16, CORE_SIGNED_16};

TEST(Convolution, IsExactForEverySizeAndCentre)
{
    const PortableOnly portable;
    std::mt19937 random(2);
    for (std::int32_t size = 1; size <= 40; size += size < 8 ? 1 : 4)
        for (const std::int32_t other : {size, size / 2 + 1}) {
            Kernel kernel{CORE_SIGNED_8, size, other, randomWeights(size * other, -5, 9, random)};
            kernel.centreX = static_cast<std::int32_t>(random() % static_cast<unsigned>(size));
            kernel.centreY = static_cast<std::int32_t>(random() % static_cast<unsigned>(other));
            kernel.factor = static_cast<std::int32_t>(1 + random() % 40);
            kernel.saturate = random() % 2 == 0;
            kernel.check(CORE_UNSIGNED_8, CORE_UNSIGNED_8, size + 20, other + 5);
            if (HasFatalFailure())
                return;
        }
}

} // namespace
