// PimClip, PimLutMap, PimResize and PimShift. The core performs them; here their arguments are checked.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "core/buffer_operations.h"
#include "core/clip.h"
#include "core/look_up.h"
#include "core/resize.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

// --- Clipping ---

constexpr Failure NoCondition{6, 1, "there is no such condition"};
constexpr Failure InvertedRange{6, 1, "the range of the condition ends below its beginning"};
constexpr Failure OneBitCondition{6, 1, "the pixels of a 1-bit source can be compared with 0 and 1 only"};
constexpr Failure OneBitResult{6, 1, "only 0 and 1 can be written into a 1-bit destination"};

// The first rule that a call breaks, or null.
const Failure *brokenClipRule(const ServedCall &served)
{
    const auto isOneBit = [&](std::int32_t argument) { return isBinary(served.buffer(argument).type()); };
    const auto areBits = [&](std::int32_t argument) {
        const double a = served.number(argument), b = served.number(argument + 1);
        return (a == 0 || a == 1) && (b == 0 || b == 1);
    };
    const std::int32_t condition = served.integer(2);
    if (!isCondition(condition))
        return &NoCondition;
    if (isOneBit(0) && !areBits(3))
        return &OneBitCondition;
    if (isOneBit(1) && !areBits(5))
        return &OneBitResult;
    return needsRange(condition) && served.number(3) > served.number(4) ? &InvertedRange : nullptr;
}

// --- Scaling ---

constexpr Failure NoInterpolation{37, 6, "the mode must name one kind of interpolation"};
constexpr Failure BadScale{6, 9, "a scale lies between 0.0001 and 10000, is at most 1 for averages, or is PIM_FIT"};

constexpr std::uint32_t Interpolations = PIM_BEST | PIM_BILINEAR | PIM_BICUBIC | PIM_AVERAGE | PIM_NEAREST;
constexpr std::uint32_t Ignored = 0x4006B000; // bits of other geometric operations; here they say nothing

const Failure *brokenResizeRule(double scaleX, double scaleY, std::uint32_t mode)
{
    switch (mode & ~(Ignored | PIM_CLEAR_OUTSIDE)) {
    case PIM_DEFAULT:
    case PIM_BEST:
    case PIM_BILINEAR:
    case PIM_BICUBIC:
    case PIM_AVERAGE:
    case PIM_NEAREST: break;
    default: return &NoInterpolation;
    }
    const auto fits = [&](double scale) {
        const bool inRange = scale > 0.0001 && scale < 10000 && ((mode & PIM_AVERAGE) == 0 || scale <= 1);
        return scale == PIM_FIT || inRange;
    };
    return fits(scaleX) && fits(scaleY) ? nullptr : &BadScale;
}

} // namespace

void PimClip(CoreIdentifier source, CoreIdentifier destination, int32_t condition, double conditionLow,
             double conditionHigh, double writeLow, double writeHigh)
{
    CallMessage("PimClip", 0x800C04, PimClipUnpack)
        .image(source)
        .image(destination)
        .value(condition)
        .value(conditionLow)
        .value(conditionHigh)
        .value(writeLow)
        .value(writeHigh)
        .run();
}

void PimClipUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking())
        throwIf(brokenClipRule(served));
    clipBuffer(served.buffer(1), served.buffer(0), static_cast<Condition>(served.integer(2)), served.number(3),
               served.number(4), served.number(5), served.number(6));
}

void PimLutMap(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier table)
{
    CallMessage("PimLutMap", 0x800C01, PimLutMapUnpack)
        .image(source)
        .image(destination)
        .object(LookUpTableKind, table)
        .run();
}

void PimLutMapUnpack(CallObject *call)
{
    const ServedCall served(call);
    mapThroughTable(served.buffer(1), served.buffer(0), served.buffer(2));
}

void PimResize(CoreIdentifier source, CoreIdentifier destination, double scaleX, double scaleY, uint32_t mode)
{
    CallMessage("PimResize", 0x2801401, PimResizeUnpack)
        .image(source)
        .image(destination)
        .value(scaleX)
        .value(scaleY)
        .value(mode)
        .run();
}

void PimResizeUnpack(CallObject *call)
{
    const ServedCall served(call);
    double scaleX = served.number(2), scaleY = served.number(3);
    std::uint32_t mode = served.word(4);
    if (served.checking())
        throwIf(brokenResizeRule(scaleX, scaleY, mode));
    if ((mode & PIM_DEFAULT) != 0)
        mode = PIM_NEAREST;
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    if (scaleX == PIM_FIT)
        scaleX = static_cast<double>(destination.sizeX()) / source.sizeX();
    if (scaleY == PIM_FIT)
        scaleY = static_cast<double>(destination.sizeY()) / source.sizeY();
    resizeBuffer(destination, source, scaleX, scaleY, static_cast<Resampling>(mode & Interpolations),
                 (mode & PIM_CLEAR_OUTSIDE) != 0);
}

void PimShift(CoreIdentifier source, CoreIdentifier destination, int32_t count)
{
    CallMessage("PimShift", 0x800C02, PimShiftUnpack).image(source).image(destination).value(count).run();
}

void PimShiftUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    const std::int32_t count = served.integer(2);
    const bool oneBit = isBinary(destination.type()) && isBinary(source.type());
    if (count == 0)
        copyBuffer(destination, source);
    else if (count < 0)
        shiftRight(destination, source, count < -31 ? 31 : -count);
    else
        shiftLeft(destination, source, oneBit ? 32 : count); // the only bit leaves its pixel
}
