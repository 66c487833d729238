// PimWarp.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "layers/geometry_layers.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure NoSuchWarp{45, 8, "there is no such way to warp"};
constexpr Failure BadMode{37, 6, "there is no such interpolation mode"};
constexpr Failure WrongWidth{45, 2, "the tables must be as wide as the destination"};
constexpr Failure WrongHeight{45, 3, "the tables must be as high as the destination"};
constexpr Failure WrongTableType{45, 6, "the tables must both have signed 16-bit entries, or both signed 32-bit ones"};

constexpr std::uint32_t UsualMode = 0x8000 | PIM_NEAREST;

// One way to interpolate, and at most one of the words that may be added.
bool isMode(std::uint32_t mode)
{
    constexpr std::uint32_t interpolations[] = {PIM_NEAREST, PIM_BILINEAR, PIM_BICUBIC};
    constexpr std::uint32_t additions[] = {0, 0x8000, PIM_INSIDE, PIM_CLEAR_OUTSIDE, PIM_ANY_BORDER};
    return std::ranges::any_of(interpolations, [=](std::uint32_t interpolation) {
        return std::ranges::any_of(additions, [=](std::uint32_t added) { return mode == (interpolation | added); });
    });
}

void WarpWorker(Identifier source, Identifier destination, Identifier tableX, Identifier tableY, std::uint32_t warp,
                std::uint32_t mode, ThreadContext &context)
{
    BufferObject *const y = CoreBufferFromId(context, tableY);
    BufferObject *const x = CoreBufferFromId(context, tableX);
    BufferObject *const from = CoreBufferFromId(context, source);
    BufferObject *const to = CoreBufferFromId(context, destination);
    if (x != nullptr && y != nullptr && from != nullptr && to != nullptr)
        WarpOverPieces(*to, *from, *x, y, static_cast<std::int32_t>(warp), static_cast<std::int32_t>(mode));
}

} // namespace

void PimWarp(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier tableX, CoreIdentifier tableY,
             uint32_t warp, uint32_t mode)
{
    if (mode == PIM_DEFAULT)
        mode = UsualMode;
    if (runDirectly(
            [&](ThreadContext &context) { WarpWorker(source, destination, tableX, tableY, warp, mode, context); }))
        return;
    CallMessage("PimWarp", 0x2801404, PimWarpUnpack)
        .image(source)
        .image(destination)
        .object(LookUpTableKind, tableX)
        .object(LookUpTableKind, tableY)
        .value(warp)
        .value(mode)
        .run();
}

void PimWarpUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t warp = served.word(4), mode = served.word(5);
    if (served.checking()) {
        if (warp != PIM_TABLES && (warp & ~63u) != PIM_FIXED_TABLES(0))
            return served.refuse(NoSuchWarp);
        if (!isMode(mode))
            return served.refuse(BadMode);
        const BufferObject &to = served.buffer(1), &x = served.buffer(2), &y = served.buffer(3);
        if (x.sizeX() != to.sizeX() || y.sizeX() != to.sizeX())
            return served.refuse(WrongWidth);
        if (x.sizeY() != to.sizeY() || y.sizeY() != to.sizeY())
            return served.refuse(WrongHeight);
        if (x.type() != y.type() || (x.type() != PixelType::S16 && x.type() != PixelType::S32))
            return served.refuse(WrongTableType);
    }
    WarpWorker(served.identifier(0), served.identifier(1), served.identifier(2), served.identifier(3), warp, mode,
               served.context());
}
