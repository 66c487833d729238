// Morphology with 3 x 3 pixels: PimErode, PimDilate, PimOpen, PimClose, PimThick, PimThin and
// PimConnectMap.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "core/buffer_operations.h"
#include "layers/morphology_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure BadMode{6, 1, "the mode is neither PIM_GREY nor PIM_BINARY"};
constexpr Failure BadFigureMode{41, 4, "the mode is neither PIM_GREY nor PIM_BINARY"};
constexpr Failure BadFigureCount{6, 1, "the number of iterations is below 0, and not PIM_UNTIL_STABLE"};
constexpr Failure BadCount{6, 1, "the number of iterations is below 0"};
constexpr Failure TooSmall{67, 3, "the source or the destination has less than 3 x 3 pixels"};
constexpr Failure ShortTable{37, 1, "the table has less than 512 entries"};
constexpr Failure TooNarrow{45, 2, "the source or the destination is less than 3 pixels wide"};
constexpr Failure TooLow{45, 3, "the source or the destination is less than 3 pixels high"};

using Layer = void (*)(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode);

// What an operation consists of.
struct Steps {
    Layer first, second = nullptr;
};

// Both halves, with an image between them. Without memory for it the destination takes its place, if it can hold the
// same pixels.
void runBoth(const Steps &steps, BufferObject &destination, BufferObject &source, std::int32_t iterations,
             std::uint32_t mode)
{
    const CommonArea area{&destination, &source};
    const PixelType type = (mode & PIM_BINARY) != 0 ? PixelType::Binary : source.type();
    std::unique_ptr<BufferObject> between;
    try {
        between = std::make_unique<BufferObject>(destination.system(), area.bands, area.sizeX, area.sizeY, type);
    } catch (const std::bad_alloc &) {
        if (destination.type() != type || destination.bands() > source.bands())
            throw;
        between = std::make_unique<BufferObject>(destination, 0, 0, area.sizeX, area.sizeY);
    }
    steps.first(*between, source, iterations, static_cast<std::int32_t>(mode));
    steps.second(destination, *between, iterations, static_cast<std::int32_t>(mode));
}

constexpr Steps Erode{Erode3x3OverPieces}, Dilate{Dilate3x3OverPieces}, Open{Erode3x3OverPieces, Dilate3x3OverPieces},
    Close{Dilate3x3OverPieces, Erode3x3OverPieces};

void call(const char *operation, std::uint32_t functionCode, void (*server)(CallObject *), Identifier source,
          Identifier destination, std::int32_t iterations, std::uint32_t mode)
{
    CallMessage(operation, functionCode, server).image(source).image(destination).value(iterations).value(mode).run();
}

bool atLeast3x3(const BufferObject &image) { return image.sizeX() >= 3 && image.sizeY() >= 3; }

void serve(const CallObject *call, const Steps &steps)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    const std::int32_t iterations = served.integer(2);
    const std::uint32_t mode = served.word(3);
    if (served.checking()) {
        const std::uint32_t way = mode & ~(PIM_INSIDE | PIM_ANY_BORDER);
        if (way != PIM_GREY && way != PIM_BINARY)
            throw BadMode;
        if (iterations < 0)
            throw BadCount;
        if (steps.second == nullptr && !(atLeast3x3(source) && atLeast3x3(destination)))
            throw TooSmall;
    }
    if (iterations <= 0)
        copyBuffer(destination, source, (mode & PIM_BINARY) != 0 ? Conversion::Truth : Conversion::Nearest);
    else if (steps.second == nullptr)
        steps.first(destination, source, iterations, static_cast<std::int32_t>(mode));
    else
        runBoth(steps, destination, source, iterations, mode);
}

// Thickening or thinning.
void serveFigures(const CallObject *call, Layer change)
{
    const ServedCall served(call);
    const std::int32_t iterations = served.integer(2);
    const std::uint32_t mode = served.word(3);
    if ((mode & (PIM_GREY | PIM_BINARY)) == 0 || (served.checking() && mode != PIM_GREY && mode != PIM_BINARY))
        throw BadFigureMode;
    if (served.checking() && iterations < PIM_UNTIL_STABLE)
        throw BadFigureCount;
    if (iterations != 0)
        change(served.buffer(1), served.buffer(0), iterations, served.integer(3));
}

} // namespace

void PimErode(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode)
{
    call("PimErode", 0x801002, PimErodeUnpack, source, destination, iterations, mode);
}
void PimErodeUnpack(CallObject *call) { serve(call, Erode); }

void PimDilate(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode)
{
    call("PimDilate", 0x801001, PimDilateUnpack, source, destination, iterations, mode);
}
void PimDilateUnpack(CallObject *call) { serve(call, Dilate); }

void PimOpen(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode)
{
    call("PimOpen", 0x801004, PimOpenUnpack, source, destination, iterations, mode);
}
void PimOpenUnpack(CallObject *call) { serve(call, Open); }

void PimClose(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode)
{
    call("PimClose", 0x801003, PimCloseUnpack, source, destination, iterations, mode);
}
void PimCloseUnpack(CallObject *call) { serve(call, Close); }

void PimThick(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode)
{
    call("PimThick", 0x80100D, PimThickUnpack, source, destination, iterations, mode);
}
void PimThickUnpack(CallObject *call) { serveFigures(call, ThickOverPieces); }

void PimThin(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode)
{
    call("PimThin", 0x80100C, PimThinUnpack, source, destination, iterations, mode);
}
void PimThinUnpack(CallObject *call) { serveFigures(call, ThinOverPieces); }

void PimConnectMap(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier table)
{
    CallMessage("PimConnectMap", 0x80100B, PimConnectMapUnpack)
        .image(source)
        .image(destination)
        .object(LookUpTableKind, table)
        .run();
}

void PimConnectMapUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking()) {
        const CommonArea area{&served.buffer(0), &served.buffer(1)};
        if (served.buffer(2).sizeX() < 512)
            throw ShortTable;
        if (area.sizeX < 3)
            throw TooNarrow;
        if (area.sizeY < 3)
            throw TooLow;
    }
    ConnectMapOverPieces(served.buffer(1), served.buffer(0), served.buffer(2));
}
