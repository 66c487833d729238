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
        if (isNarrow(type))
            visitPixelType(type, [&]<class T> {
                low = static_cast<double>(narrowConstant<T>(low));
                high = static_cast<double>(narrowConstant<T>(high));
            });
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

void BinarizeWorker(Identifier source, Identifier destination, Limits limits, std::int32_t *threshold,
                    ThreadContext &context)
{
    BufferObject *const from = CoreBufferFromId(context, source);
    BufferObject *const to = destination != 0 ? CoreBufferFromId(context, destination) : nullptr;
    if (from == nullptr || (destination != 0 && to == nullptr))
        return;
    if (limits.condition == PIM_DEFAULT)
        limits.condition = PIM_GREATER_OR_EQUAL;
    double used = 0;
    reportingFailures(context, NoAnalysisMemory, [&] {
        // Each colour has a threshold of its own. All are found before the first pixel is written.
        const bool apart = limits.automatic() && to != nullptr && from->bands() == 3 && to->bands() == 3;
        std::vector<Limits> settled;
        for (std::int32_t band = 0; band < (apart ? 3 : 1); ++band) {
            BufferObject plane(*from, band);
            settled.push_back(limits.settledFor(plane));
        }
        used = settled.back().low;
        if (to == nullptr)
            return;
        if (!apart)
            return settled.front().apply(*to, *from);
        const MemoryKeeper keeper; // what the first band needs is there for the others
        for (std::int32_t band = 0; band < 3; ++band) {
            BufferObject toBand(*to, band), fromBand(*from, band);
            settled[static_cast<std::size_t>(band)].apply(toBand, fromBand);
        }
        to->markModified();
    });
    if (threshold != nullptr)
        *threshold = static_cast<std::int32_t>(TruncateToInt(isFloat(from->type()) ? std::round(used) : used));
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
    const Limits limits{served.integer(2), served.number(3), served.number(4)};
    if (served.checking()) {
        if (limits.condition != PIM_DEFAULT && !isCondition(limits.condition))
            return served.refuse(NoCondition);
        if (needsRange(limits.condition) && !limits.automatic() && limits.low > limits.high)
            return served.refuse(InvertedRange);
    }
    BinarizeWorker(served.identifier(0), served.identifier(1), limits, served.memory<std::int32_t>(5),
                   served.context());
}
