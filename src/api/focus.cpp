// PdigFocus. Its rules hold for every call: the search relies on them.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "api/focus_search.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

// Moves a lens through the caller's function until the image is sharpest, and tells the position
// found. The client half puts function and user data into one record and sends its address with
// the images and numbers. The server half turns the message into a FocusRequest, where defaults
// are replaced by real values, has brokenRule judge it, and gives it to SearchFocus. The defaults
// must be filled in first, since the rules compare the final numbers.
constexpr Failure OneBitImage{44, 7, "a 1-bit image has no sharpness"};
constexpr Failure DeepImage{46, 1, "the image has 8 or 16 bits"};
constexpr Failure SignedColours{45, 6, "an image with three bands must be unsigned"};
constexpr Failure TwoBands{37, 4, "the image has one band, or three"};
constexpr Failure ForeignImage{36, 3, "the image that is looked at is the grabbed one or a view of it"};
constexpr Failure BadMode{46, 6, "the mode names one way to search, and a number of drops only where it ends a scan"};
constexpr Failure BadPositions{46, 5, "positions go up from 0, the start lies among them, and a step is at least 1"};
constexpr Failure NoFunction{14, 2, "there must be a function that moves the lens"};

// What the application gave to be called; it travels as one address.
struct Application {
    // The record is a local variable of PdigFocus, so its address is good only until that call
    // ends.
    PimFocusFunction function;
    void *userData;
};

constexpr std::uint32_t EndedByDrops = PIM_FOCUS_COARSE_TO_FINE | PIM_FOCUS_BISECT | PIM_FOCUS_STEP_BY_STEP;

// The search that a call asks for.
FocusRequest requestOf(const ServedCall &served)
{
    const auto orUsual = [&](std::int32_t index, std::int32_t usual) {
        return served.word(index) == PIM_DEFAULT ? usual : served.integer(index);
    };
    const auto &application = *served.memory<const Application>(3);
    BufferObject &grabImage = served.buffer(1);
    const std::int32_t lowest = orUsual(4, 0), highest = orUsual(6, 255);
    const std::uint32_t mode = served.word(8) == PIM_DEFAULT ? PIM_FOCUS_COARSE_TO_FINE : served.word(8);
    auto drops = static_cast<std::int32_t>(mode & 0xFF);
    // The low byte of the mode is the number of drops, and 0 means 2 in the modes that drops can
    // end. Between two neighbouring positions, such as 0 and 1, it means 1, as brokenRule allows
    // no more drops than the range has steps. The difference is taken in 64 bits because the
    // positions haven't been tested yet.
    if (drops == 0 && (mode & EndedByDrops) != 0)
        drops = std::int64_t{highest} - lowest == 1 ? 1 : 2;
    // The usual step is a sixteenth of the highest position: 15 for 255. For 10 the division gives
    // 0, which is raised to 1. Without a digitizer the pointer is null, and the search then grabs
    // nothing.
    return {.digitizer = served.identifier(0) != 0 ? &served.object<const Digitizer>(0, NoDigitizer) : nullptr,
            .grabImage = &grabImage,
            .focusImage = served.identifier(2) == PIM_DEFAULT ? &grabImage : &served.buffer(2),
            .function = application.function,
            .userData = application.userData,
            .lowest = lowest,
            .start = orUsual(5, lowest),
            .highest = highest,
            .step = orUsual(7, std::max(highest / 16, 1)),
            .mode = mode & ~0xFFu,
            .dropLimit = drops};
}

// The first rule that a call breaks, or null.
const Failure *brokenRule(const FocusRequest &request)
{
    const BufferObject &image = *request.focusImage;
    if (isBinary(image.type()))
        return &OneBitImage;
    if (depthOf(image.type()) == 32)
        return &DeepImage;
    if (isSigned(image.type()) && image.bands() == 3)
        return &SignedColours;
    if (image.bands() == 2)
        return &TwoBands;
    // A view is recognised by its parent, which must be the grabbed image itself; a view of a view
    // is refused.
    if (&image != request.grabImage && image.parent() != request.grabImage->identifier)
        return &ForeignImage;

    const std::int64_t range = std::int64_t{request.highest} - request.lowest;
    // The two modifiers are taken out, so exactly one way to search must remain. Two ways together
    // match no case and end in BadMode.
    switch (request.mode & ~(PIM_FOCUS_FULL_SIZE | PIM_FOCUS_UNSMOOTHED)) {
    case PIM_FOCUS_COARSE_TO_FINE:
    case PIM_FOCUS_STEP_BY_STEP:
        if (request.dropLimit > range)
            return &BadMode;
        break;
    case PIM_FOCUS_BISECT: break;
    case PIM_FOCUS_EVERY_POSITION:
    case PIM_FOCUS_SCORE_ONLY:
        if (request.dropLimit != 0)
            return &BadMode;
        break;
    default: return &BadMode;
    }
    // Scoring alone moves no lens, so it needs neither valid positions nor a function.
    if ((request.mode & PIM_FOCUS_SCORE_ONLY) != 0)
        return nullptr;
    // The comparisons would let lowest, start and highest be all the same; the range test refuses
    // that.
    if (request.step < 1 || request.lowest < 0 || request.start < request.lowest || request.highest < request.start ||
        range < 1)
        return &BadPositions;
    return request.function == nullptr ? &NoFunction : nullptr;
}

} // namespace

void PdigFocus(CoreIdentifier digitizer, CoreIdentifier grabImage, CoreIdentifier focusImage, PimFocusFunction function,
               void *userData, int32_t lowest, int32_t start, int32_t highest, int32_t step, uint32_t mode,
               int32_t *result)
{
    Application application{function, userData};
    CallMessage message("PdigFocus", result != nullptr ? 0x8060D : 0x60D, PdigFocusUnpack);
    // No digitizer and PIM_DEFAULT as the focus image name no object, so they go as plain values
    // that requestOf recognises.
    digitizer != 0 ? message.object(DigitizerKind, digitizer) : message.value(0);
    message.image(grabImage);
    focusImage != PIM_DEFAULT ? message.image(focusImage) : message.value(focusImage);
    message.memory(&application).value(lowest).value(start).value(highest).value(step).value(mode).memory(result).run();
}

void PdigFocusUnpack(CallObject *call)
{
    const ServedCall served(call);
    const FocusRequest request = requestOf(served);
    throwIf(brokenRule(request));
    const std::int32_t answer = SearchFocus(served.context(), request);
    // The caller may pass null for the result when the calls to its function tell it enough.
    if (auto *const result = served.memory<std::int32_t>(9))
        *result = answer;
}
