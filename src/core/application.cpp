// The functions that an application calls: identifiers in, errors out.
#include "pelx/pelx.h"

#include "core/buffer_operations.h"
#include "core/digitizer.h"
#include "core/graphics_context.h"

#include <bit>
#include <cstring>

using namespace pelx;

namespace {

// Runs the calls of an application, CoreGetError aside, inside serve, or inside serveNew where
// they make an object. Identifiers are looked up and arguments tested before the work goes on to
// buffers, graphics contexts or digitizers. A test that fails throws one of the constants below,
// and reportingFailures turns it into the error that is pending for the thread. CoreGetError then
// hands that error out, so a call and the question about it belong on the same thread.
constexpr Failure BadSize{CORE_ERROR_ARGUMENT, 1,
                          "a buffer has at least one band, and from 1 to 536870912 pixels in each direction"};
// The second number tells failures with the same first number apart. The lines aren't sorted by
// it, so look through all of them before giving a number to a new one.
constexpr Failure BadPixelType{CORE_ERROR_ARGUMENT, 2, "there is no such pixel type"};
constexpr Failure BadKind{CORE_ERROR_ARGUMENT, 3, "there is no such kind of buffer"};
constexpr Failure BadRectangle{CORE_ERROR_ARGUMENT, 4, "the rectangle of a view lies inside its parent"};
constexpr Failure BadBand{CORE_ERROR_ARGUMENT, 5, "the parent has no such band"};
constexpr Failure BadInquiry{CORE_ERROR_ARGUMENT, 6, "there is nothing to tell under that number"};
constexpr Failure BadSetting{CORE_ERROR_ARGUMENT, 7, "there is no such setting"};
constexpr Failure BadSwitch{CORE_ERROR_ARGUMENT, 14, "that setting is 0 or 1"};
constexpr Failure NoKernel{CORE_ERROR_KIND, 1, "only a kernel or a structuring element has such settings"};
constexpr Failure BadKernelWord{CORE_ERROR_ARGUMENT, 13, "that setting of kernels doesn't take such a value"};
constexpr Failure BadFlags{CORE_ERROR_ARGUMENT, 9, "there are no such flags"};
constexpr Failure NoGrabFunction{CORE_ERROR_ARGUMENT, 12, "a digitizer needs a function that brings its images"};
constexpr Failure BadSystem{CORE_ERROR_IDENTIFIER, 1, "an identifier names no system"};
constexpr Failure BadLimit{CORE_ERROR_ARGUMENT, 10, "the pixels of the buffer can't hold that limit of their range"};
constexpr Failure InvertedRange{CORE_ERROR_ARGUMENT, 11, "the lowest value of a range lies above the highest"};
constexpr Failure NoPointer{CORE_ERROR_ARGUMENT, 8, "there is no memory for the pixels to come from or go to"};
constexpr Failure NoPixelMemory{CORE_ERROR_MEMORY, 1, "there isn't enough memory for the pixels of a buffer"};

// The frame of every function below: one call, whose failed allocations become an error.
template <class Work>
void serve(const char *operation, Work &&work)
{
    ThreadContext &context = currentThread();
    reportingFailures(context, NoPixelMemory, [&] {
        // The scope lives inside the reported work, so it has ended by the time a thrown failure
        // leaves this lambda.
        const CallScope scope(context, operation);
        work(context);
    });
}

// The same for functions that make an object, which `make` returns.
template <class Make>
CoreIdentifier serveNew(const char *operation, Make &&make)
{
    // Stays 0 if making or registering the object throws, so 0 is what the application gets from a
    // failed call.
    CoreIdentifier identifier = 0;
    serve(operation, [&](ThreadContext &context) { identifier = registerObject(make(context)); });
    return identifier;
}

// Compares sizes with the room that is left instead of adding them to the offsets: a sum of two
// large numbers could overflow, while a size minus an offset that is known not to be negative
// can't. In a parent 640 wide, offset 600 leaves room for 40; offset 640 leaves 0, which no
// positive size fits.
bool rectangleFits(const BufferObject &parent, std::int32_t offsetX, std::int32_t offsetY, std::int32_t sizeX,
                   std::int32_t sizeY)
{
    return offsetX >= 0 && offsetY >= 0 && sizeX > 0 && sizeY > 0 && sizeX <= parent.sizeX() - offsetX &&
           sizeY <= parent.sizeY() - offsetY;
}

// A band as an application exchanges it: rows without gaps, and of a 1-bit image one byte for each pixel.
HostBuffer packedRows(const HostBuffer &band, std::byte *pixels)
{
    HostBuffer result = band;
    result.address = pixels;
    result.bitOffset = 0;
    result.type = isBinary(band.type) ? PixelType::U8 : band.type;
    // Widened before the product, because the bits of a row can exceed 32-bit integers: 536870912
    // pixels of 8 bits are 2^32 bits. A 1-bit band 10 pixels wide has 10 bytes a row here, as its
    // type is U8 by now.
    result.pitchBytes = std::ptrdiff_t{band.sizeX} * result.depth() / 8;
    return result;
}

// Whether a setting of kernels takes that value: some know a few words only.
bool takesValue(std::uint32_t setting, std::int32_t value)
{
    const auto isOneOf = [value](auto... words) { return ((value == words) || ...); };
    switch (setting) {
    case CORE_KERNEL_ABSOLUTE:
    case CORE_KERNEL_SATURATION: return isOneOf(CORE_ON, CORE_OFF);
    case CORE_KERNEL_OVERSCAN:
        return isOneOf(CORE_OVERSCAN_NEAREST, CORE_OVERSCAN_CONSTANT, CORE_OVERSCAN_NONE, CORE_OVERSCAN_ANY,
                       std::int32_t{DefaultMarker});
    case CORE_KERNEL_APPROXIMATION: return isOneOf(CORE_SAMPLED, CORE_OFF);
    case CORE_KERNEL_KIND: return isOneOf(CORE_COEFFICIENTS, CORE_FIRST_ORDER, CORE_SECOND_ORDER);
    // Settings without a list of words end up here, and so do unknown ones:
    // CoreBufControlNeighborhood rejects those later, in its own switch.
    default: return true;
    }
}

// Copies in either direction between a buffer and the application's memory, where the bands follow
// one another. `put` says that the buffer is the destination. That memory must hold all bands in
// the layout of packedRows; its size isn't known here.
void exchangePixels(const char *operation, CoreIdentifier identifier, std::byte *pixels, bool put)
{
    serve(operation, [&](ThreadContext &context) {
        BufferObject &buffer = CoreBufferFromId(context, identifier);
        if (pixels == nullptr)
            throw NoPointer;
        for (std::int32_t index = 0; index < buffer.bands(); ++index) {
            const HostBuffer &band = buffer.band(index);
            const HostBuffer outside = packedRows(band, pixels);
            put ? copyPixels(band, outside) : copyPixels(outside, band);
            // On to the next band: with 8-bit bands of 4 x 2 pixels they start at bytes 0, 8 and
            // 16.
            pixels += outside.pitchBytes * outside.sizeY;
        }
        // Only a put changes the buffer, and it counts as one modification however many bands
        // there are.
        if (put)
            buffer.markModified();
    });
}

} // namespace

extern "C" {

CoreIdentifier CoreBufAlloc2d(CoreIdentifier system, int32_t sizeX, int32_t sizeY, uint32_t pixelType, uint64_t kind)
{
    return CoreBufAllocColor(system, 1, sizeX, sizeY, pixelType, kind);
}

CoreIdentifier CoreBufAllocColor(CoreIdentifier system, int32_t bands, int32_t sizeX, int32_t sizeY, uint32_t pixelType,
                                 uint64_t kind)
{
    // CoreBufAlloc2d comes through here too, so failures of both functions go under this one name.
    return serveNew("CoreBufAlloc", [&](ThreadContext &) {
        SystemObject *const owner = systemFromId(system);
        if (owner == nullptr)
            throw BadSystem;
        // LargestSide is the 536870912 in the text of BadSize; change them together.
        if (bands < 1 || std::min(sizeX, sizeY) < 1 || std::max(sizeX, sizeY) > LargestSide)
            throw BadSize;
        const auto type = pixelTypeFromWord(pixelType);
        if (!type)
            throw BadPixelType;
        // Exactly one kind: the first test refuses unknown bits, the second refuses both 0 and
        // combinations of known kinds.
        if ((kind & ~BufferKinds) != 0 || !std::has_single_bit(kind))
            throw BadKind;
        // The pixels start as zeros, the constructor's default. If there is no memory for them it
        // throws std::bad_alloc, which serve reports as NoPixelMemory.
        return std::make_unique<BufferObject>(*owner, bands, sizeX, sizeY, *type, kind);
    });
}

CoreIdentifier CoreBufChild2d(CoreIdentifier parent, int32_t offsetX, int32_t offsetY, int32_t sizeX, int32_t sizeY)
{
    return serveNew("CoreBufChild2d", [&](ThreadContext &context) {
        const BufferObject &buffer = CoreBufferFromId(context, parent);
        if (!rectangleFits(buffer, offsetX, offsetY, sizeX, sizeY))
            throw BadRectangle;
        // The view shares the parent's pixel memory and keeps it alive, even once the parent is
        // gone. Settings of a kernel aren't taken over: the view starts with default ones and a
        // centre in the middle of its own size.
        return std::make_unique<BufferObject>(buffer, offsetX, offsetY, sizeX, sizeY);
    });
}

CoreIdentifier CoreBufChildColor2d(CoreIdentifier parent, int32_t band, int32_t offsetX, int32_t offsetY, int32_t sizeX,
                                   int32_t sizeY)
{
    return serveNew("CoreBufChildColor2d", [&](ThreadContext &context) {
        const BufferObject &buffer = CoreBufferFromId(context, parent);
        // Must come before the view is made, since its constructor uses the number as an index
        // without a test.
        if (band < 0 || band >= buffer.bands())
            throw BadBand;
        if (!rectangleFits(buffer, offsetX, offsetY, sizeX, sizeY))
            throw BadRectangle;
        return std::make_unique<BufferObject>(buffer, band, offsetX, offsetY, sizeX, sizeY);
    });
}

void CoreBufFree(CoreIdentifier buffer)
{
    serve("CoreBufFree", [&](ThreadContext &context) {
        CoreBufferFromId(context, buffer); // nothing else is freed here
        unregisterObject(buffer);
    });
}

void CoreBufClear(CoreIdentifier buffer, double value)
{
    serve("CoreBufClear", [&](ThreadContext &context) { fillBuffer(CoreBufferFromId(context, buffer), value); });
}

void CoreBufCopy(CoreIdentifier source, CoreIdentifier destination)
{
    serve("CoreBufCopy", [&](ThreadContext &context) {
        // Mind the order: copyBuffer takes the destination first, this function the source.
        copyBuffer(CoreBufferFromId(context, destination), CoreBufferFromId(context, source), Conversion::Nearest);
    });
}

void CoreBufPut2d(CoreIdentifier buffer, const void *pixels)
{
    // The const is cast away only because exchangePixels has one pointer for both directions; with
    // `true` it is the source of the copy.
    exchangePixels("CoreBufPut2d", buffer, static_cast<std::byte *>(const_cast<void *>(pixels)), true);
}

void CoreBufGet2d(CoreIdentifier buffer, void *pixels)
{
    exchangePixels("CoreBufGet2d", buffer, static_cast<std::byte *>(pixels), false);
}

int64_t CoreBufInquire(CoreIdentifier buffer, uint32_t what)
{
    // Also the answer when the call fails, so only CoreGetError tells a failure from a true 0.
    int64_t answer = 0;
    serve("CoreBufInquire", [&](ThreadContext &context) {
        const BufferObject &object = CoreBufferFromId(context, buffer);
        switch (what) {
        case CORE_OWNER_SYSTEM: answer = object.system().identifier; break;
        case CORE_SIZE_X: answer = object.sizeX(); break;
        case CORE_SIZE_Y: answer = object.sizeY(); break;
        case CORE_BANDS: answer = object.bands(); break;
        case CORE_DEPTH: answer = depthOf(object.type()); break;
        case CORE_PIXEL_TYPE: answer = typeWordOf(object.type()); break;
        // A buffer that is no view answers with its own identifier.
        case CORE_PARENT: answer = object.parent(); break;
        default: throw BadInquiry;
        }
    });
    return answer;
}

void CoreBufControl(CoreIdentifier buffer, uint32_t setting, double value)
{
    serve("CoreBufControl", [&](ThreadContext &context) {
        BufferObject &object = CoreBufferFromId(context, buffer);
        if (setting != CORE_LOWEST && setting != CORE_HIGHEST)
            throw BadSetting;
        const ValueRange limits = limitsOf(object.type());
        // Written as a negation so that NaN, for which both comparisons are false, is refused too.
        if (!(value >= limits.lowest && value <= limits.highest))
            throw BadLimit;
        // A copy, so that a refused value leaves the buffer as it was. Float images keep the value
        // rounded to a float, others cut off the fraction: 3.7 becomes 3 and -3.7 becomes -3.
        ValueRange range = object.valueRange();
        (setting == CORE_LOWEST ? range.lowest : range.highest) =
            isFloat(object.type()) ? static_cast<float>(value) : std::trunc(value);
        // Each call sets one end, so the order of calls matters: to move 0 to 100 up to 150 to
        // 200, the highest value must be set first, as 150 would lie above the old 100.
        if (range.lowest > range.highest)
            throw InvertedRange;
        // Reaches all bands of this object, but not views made earlier, which have ranges of their
        // own.
        object.setValueRange(range);
    });
}

void CoreBufControlNeighborhood(CoreIdentifier kernel, uint32_t setting, int32_t value)
{
    serve("CoreBufControlNeighborhood", [&](ThreadContext &context) {
        BufferObject &buffer = CoreBufferFromId(context, kernel);
        if ((buffer.kind & (KernelKind | StructuringElementKind)) == 0)
            throw NoKernel;
        if (!takesValue(setting, value))
            throw BadKernelWord;
        // The bands point to these attributes, so a change shows in all of them at once.
        KernelAttributes &attributes = buffer.kernelAttributes();
        // CORE_CENTRE brings back the middle that a new buffer starts with; other values are
        // stored as given.
        const auto centre = [value](std::int32_t size) { return value == CORE_CENTRE ? middleOf(size) : value; };
        switch (setting) {
        case CORE_KERNEL_ABSOLUTE: attributes.absolute = value; break;
        case CORE_KERNEL_SATURATION: attributes.saturation = value; break;
        case CORE_KERNEL_FACTOR: attributes.factor = value; break;
        case CORE_KERNEL_OVERSCAN: attributes.overscan = value; break;
        case CORE_KERNEL_OVERSCAN_VALUE: attributes.overscanValue = value; break;
        case CORE_KERNEL_CENTRE_X: attributes.centreX = centre(buffer.sizeX()); break;
        case CORE_KERNEL_CENTRE_Y: attributes.centreY = centre(buffer.sizeY()); break;
        case CORE_KERNEL_APPROXIMATION: attributes.approximation = value; break;
        case CORE_KERNEL_KIND: attributes.kind = value; break;
        case CORE_KERNEL_OPERATION: attributes.operation = value; break;
        case CORE_KERNEL_SMOOTHNESS: attributes.smoothness = value; break;
        default: throw BadSetting;
        }
    });
}

CoreIdentifier CoreGraphicsAlloc(CoreIdentifier system, uint32_t flags)
{
    return serveNew("CoreGraphicsAlloc", [&](ThreadContext &) {
        // The system is only checked: the new context keeps no link to it.
        if (systemFromId(system) == nullptr)
            throw BadSystem;
        if (flags != 0)
            throw BadFlags;
        return std::make_unique<GraphicsContext>();
    });
}

void CoreGraphicsControl(CoreIdentifier context, uint32_t setting, double value)
{
    serve("CoreGraphicsControl", [&](ThreadContext &thread) {
        auto &graphics = findObject<GraphicsContext>(thread, context, NoGraphicsContext);
        if (setting != CORE_DRAWING_VALUE)
            throw BadSetting;
        graphics.drawingValue = value;
    });
}

void CoreGraphicsFree(CoreIdentifier context)
{
    serve("CoreGraphicsFree", [&](ThreadContext &thread) {
        // Called just for its failure: the identifier of some other object must not get as far as
        // unregisterObject.
        findObject<GraphicsContext>(thread, context, NoGraphicsContext);
        unregisterObject(context);
    });
}

CoreIdentifier CoreDigitizerAlloc(CoreGrabFunction grab, void *userData)
{
    return serveNew("CoreDigitizerAlloc", [&](ThreadContext &) {
        if (grab == nullptr)
            throw NoGrabFunction;
        // A null userData is accepted, unlike a null function.
        return std::make_unique<Digitizer>(grab, userData);
    });
}

void CoreDigitizerFree(CoreIdentifier digitizer)
{
    serve("CoreDigitizerFree", [&](ThreadContext &context) {
        findObject<Digitizer>(context, digitizer, NoDigitizer);
        unregisterObject(digitizer);
    });
}

int32_t CoreGetError(CoreError *error)
{
    // Without serve, and through a const reference, so that asking leaves the pending error in
    // place. With a null pointer the caller still gets its number.
    const ThreadContext &context = currentThread();
    if (error != nullptr) {
        *error = {context.pending.number, context.pending.subNumber, {}};
        const auto text = context.errorText();
        // The copy below takes the whole array, so both sizes must agree; a change to one of them
        // alone stops the build.
        static_assert(sizeof error->text == text.size());
        std::memcpy(error->text, text.data(), text.size());
    }
    return context.pending.number;
}

void CoreControl(uint32_t setting, int32_t value)
{
    serve("CoreControl", [&](ThreadContext &context) {
        if (setting != CORE_CHECK_ARGUMENTS && setting != CORE_PRINT_ERRORS)
            throw BadSetting;
        if (value != 0 && value != 1) // CORE_OFF, for instance, isn't 0
            throw BadSwitch;
        // Checking is switched in the context of the calling thread, whereas printErrors is given
        // no context.
        if (setting == CORE_CHECK_ARGUMENTS)
            context.checking = value != 0;
        else
            printErrors(value != 0);
    });
}

} // extern "C"
