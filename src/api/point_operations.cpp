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

// The two images of a call. It is false when an identifier names none; that is reported by then.
struct Images {
    BufferObject *source, *destination;

    Images(ThreadContext &context, Identifier source, Identifier destination)
        : source(CoreBufferFromId(context, source)), destination(CoreBufferFromId(context, destination))
    {
    }
    explicit operator bool() const { return source != nullptr && destination != nullptr; }
};

// --- Clipping ---

constexpr Failure NoCondition{6, 1, "there is no such condition"};
constexpr Failure InvertedRange{6, 1, "the range of the condition ends below its beginning"};
constexpr Failure OneBitCondition{6, 1, "the pixels of a 1-bit source can be compared with 0 and 1 only"};
constexpr Failure OneBitResult{6, 1, "only 0 and 1 can be written into a 1-bit destination"};

void ClipWorker(Identifier source, Identifier destination, std::int32_t condition, double conditionLow,
                double conditionHigh, double writeLow, double writeHigh, ThreadContext &context)
{
    if (const Images images{context, source, destination})
        clipBuffer(*images.destination, *images.source, static_cast<Condition>(condition), conditionLow, conditionHigh,
                   writeLow, writeHigh);
}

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

// --- Look-up mapping ---

void LutMapWorker(Identifier source, Identifier destination, Identifier table, ThreadContext &context)
{
    BufferObject *const entries = CoreBufferFromId(context, table);
    if (const Images images{context, source, destination}; images && entries != nullptr)
        mapThroughTable(*images.destination, *images.source, *entries);
}

// --- Scaling ---

constexpr Failure NoInterpolation{37, 6, "the mode must name one kind of interpolation"};
constexpr Failure BadScale{6, 9, "a scale lies between 0.0001 and 10000, is at most 1 for averages, or is PIM_FIT"};

constexpr std::uint32_t Interpolations = PIM_BEST | PIM_BILINEAR | PIM_BICUBIC | PIM_AVERAGE | PIM_NEAREST;
constexpr std::uint32_t Ignored = 0x4006B000; // bits of other geometric operations; here they say nothing

void ResizeWorker(Identifier source, Identifier destination, double scaleX, double scaleY, std::uint32_t mode,
                  ThreadContext &context)
{
    const Images images{context, source, destination};
    if (!images)
        return;
    BufferObject &to = *images.destination, &from = *images.source;
    if (scaleX == PIM_FIT)
        scaleX = static_cast<double>(to.sizeX()) / from.sizeX();
    if (scaleY == PIM_FIT)
        scaleY = static_cast<double>(to.sizeY()) / from.sizeY();
    if ((mode & PIM_DEFAULT) != 0)
        mode = PIM_NEAREST;
    resizeBuffer(to, from, scaleX, scaleY, static_cast<Interpolation>(mode & Interpolations),
                 (mode & PIM_CLEAR_OUTSIDE) != 0);
}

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

// --- Shifting ---

void ShiftWorker(Identifier source, Identifier destination, std::int32_t count, ThreadContext &context)
{
    const Images images{context, source, destination};
    if (!images)
        return;
    BufferObject &to = *images.destination, &from = *images.source;
    const bool oneBit = isBinary(to.type()) && isBinary(from.type());
    if (count == 0)
        copyBuffer(to, from);
    else if (count < 0)
        shiftRight(to, from, count < -31 ? 31 : -count);
    else
        shiftLeft(to, from, oneBit ? 32 : count); // the only bit leaves its pixel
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
        if (const Failure *const failure = brokenClipRule(served))
            return served.refuse(*failure);
    ClipWorker(served.identifier(0), served.identifier(1), served.integer(2), served.number(3), served.number(4),
               served.number(5), served.number(6), served.context());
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
    LutMapWorker(served.identifier(0), served.identifier(1), served.identifier(2), served.context());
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
    const double scaleX = served.number(2), scaleY = served.number(3);
    const auto mode = served.word(4);
    if (served.checking())
        if (const Failure *const failure = brokenResizeRule(scaleX, scaleY, mode))
            return served.refuse(*failure);
    ResizeWorker(served.identifier(0), served.identifier(1), scaleX, scaleY, mode, served.context());
}

void PimShift(CoreIdentifier source, CoreIdentifier destination, int32_t count)
{
    CallMessage("PimShift", 0x800C02, PimShiftUnpack).image(source).image(destination).value(count).run();
}

void PimShiftUnpack(CallObject *call)
{
    const ServedCall served(call);
    ShiftWorker(served.identifier(0), served.identifier(1), served.integer(2), served.context());
}
