// PimBinarize: images of two values, by a given or an automatic threshold.
#include "pelxim/pelxim.h"

#include "api/auto_threshold.h"
#include "api/call_protocol.h"
#include "core/binarize.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure NoCondition{6, 1, "there is no such condition"};
constexpr Failure InvertedRange{6, 1, "the range of the condition ends below its beginning"};
constexpr Failure NoAnalysisMemory{12, 1, "there isn't enough memory to look for a threshold"};

struct Limits {
    std::int32_t condition;
    double low, high;

    bool automatic() const { return low == PIM_DEFAULT || (needsRange(condition) && high == PIM_DEFAULT); }

    // Puts the threshold in place of the limits that are left open. A range doesn't end below its beginning: then the
    // given limit holds for both.
    void fillIn(double threshold)
    {
        const bool openLow = low == PIM_DEFAULT;
        if (openLow)
            low = threshold;
        if (high == PIM_DEFAULT)
            high = threshold;
        if (needsRange(condition) && low > high) {
            if (openLow)
                low = high;
            else
                high = low;
        }
    }

    // Cuts the limits down to 8- or 16-bit pixels.
    void narrowTo(PixelType type)
    {
        if (isNarrow(type)) {
            low = narrowLimit(type, low);
            high = narrowLimit(type, high);
        }
    }

    // What they are for an image with one band.
    Limits settledFor(BufferObject &plane) const
    {
        Limits result = *this;
        if (automatic())
            result.fillIn(AutoThreshold(plane));
        result.narrowTo(plane.type());
        return result;
    }

    void apply(BufferObject &destination, BufferObject &source) const
    {
        binarizeBuffer(destination, source, static_cast<Condition>(condition), low, high);
    }
};

// Without a destination only the limits are settled. Returns the low one.
double binarize(BufferObject *destination, BufferObject &source, const Limits &limits)
{
    // Each colour has a threshold of its own. All are found before the first pixel is written.
    const bool apart = limits.automatic() && destination != nullptr && source.bands() == 3 && destination->bands() == 3;
    std::vector<Limits> settled;
    for (std::int32_t band = 0; band < (apart ? 3 : 1); ++band) {
        BufferObject plane(source, band);
        settled.push_back(limits.settledFor(plane));
    }
    if (apart) {
        const MemoryKeeper keeper; // what the first band needs is there for the others
        for (std::int32_t band = 0; band < 3; ++band) {
            BufferObject toBand(*destination, band), fromBand(source, band);
            settled[static_cast<std::size_t>(band)].apply(toBand, fromBand);
        }
        destination->markModified();
    } else if (destination != nullptr) {
        settled.front().apply(*destination, source);
    }
    return settled.back().low;
}

} // namespace

int32_t PimBinarize(CoreIdentifier source, CoreIdentifier destination, int32_t condition, double low, double high)
{
    // With a destination only other operations learn which limit was used.
    const bool tellsLimit = destination == 0 || currentThread().callsDirectly();
    std::int32_t used = 0;
    CallMessage("PimBinarize", destination != 0 ? 0x800C03 : 0x880C03, PimBinarizeUnpack)
        .image(source)
        .optionalImage(destination)
        .value(condition)
        .value(low)
        .value(high)
        .memory(tellsLimit ? &used : nullptr)
        .run();
    return tellsLimit ? used : static_cast<std::int32_t>(TruncateToInt(low));
}

void PimBinarizeUnpack(CallObject *call)
{
    const ServedCall served(call);
    Limits limits{served.integer(2), served.number(3), served.number(4)};
    if (served.checking()) {
        if (limits.condition != PIM_DEFAULT && !isCondition(limits.condition))
            throw NoCondition;
        if (needsRange(limits.condition) && !limits.automatic() && limits.low > limits.high)
            throw InvertedRange;
    }
    if (limits.condition == PIM_DEFAULT)
        limits.condition = PIM_GREATER_OR_EQUAL;
    BufferObject &source = served.buffer(0), *const destination = served.optionalBuffer(1);
    reportingFailures(served.context(), NoAnalysisMemory, [&] {
        const double low = binarize(destination, source, limits);
        if (auto *const threshold = served.memory<std::int32_t>(5))
            *threshold = static_cast<std::int32_t>(TruncateToInt(isFloat(source.type()) ? std::round(low) : low));
    });
}
