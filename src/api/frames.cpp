// PimFlip, PimDeinterlace and PimDraw. Their rules hold for every call: the work relies on them.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "api/processing_context.h"
#include "core/graphics_context.h"
#include "layers/frame_layers.h"

#include <algorithm>

using namespace pelx;
using namespace pelx::pim;

namespace {

// --- Flips ---

constexpr Failure BadFlip{6, 1,
                          "a flip is PIM_FLIP_TOP_BOTTOM or PIM_FLIP_LEFT_RIGHT, and the last argument PIM_DEFAULT"};

// --- Deinterlacing ---

constexpr Failure NoContext{6, 4, "the first argument must name a deinterlacing context"};
constexpr Failure TooFewSources{97, 5, "there are too few sources for so many destinations"};
constexpr Failure TooFewCompared{97, 5, "there are fewer sources than frames to compare"};
constexpr Failure BadDestinationCount{97, 6, "there must be destinations, two for each source that is split"};
constexpr Failure SourcesEndEarly{97, 6, "from the first source on there are too few for so many destinations"};
constexpr Failure BadFirstSource{94, 9, "there is no such first source"};
constexpr Failure BadReference{97, 7, "the reference isn't one of the frames that are compared"};
constexpr Failure BadDeinterlaceControl{47, 2, "the last argument must be PIM_DEFAULT"};
constexpr Failure DifferentSizes{94, 3, "all frames must have one size"};
constexpr Failure DifferentSourceTypes{48, 1, "all sources must have one pixel type"};
constexpr Failure DifferentDestinationTypes{48, 2, "all destinations must have one pixel type"};
constexpr Failure SourcesApart{94, 6, "all sources must lie on one system"};
constexpr Failure DestinationsApart{94, 7, "all destinations must lie on one system"};
constexpr Failure OneRow{94, 8, "a frame has at least two rows"};
constexpr Failure BadSourceType{97, 1, "the sources have 8 or 16 bits"};
constexpr Failure BadDestinationType{97, 2, "the destinations have 8 or 16 bits"};

using Frames = std::vector<BufferObject *>;

// Turns the context's stored values into plain settings. The three named references become an
// index into the compared frames: with 5 motion frames the first is 0, the middle 2 and the last
// 4; with 4 frames the middle is 2 as well. Any other value passes through as an index, and
// brokenRule checks its range later.
DeinterlaceSettings settingsOf(const ProcessingContext &context)
{
    const std::int32_t frames = context.value(PIM_DEINTERLACE_MOTION_FRAMES);
    const std::int32_t reference = context.value(PIM_DEINTERLACE_REFERENCE);
    return {.method = context.value(PIM_DEINTERLACE_METHOD),
            .keptField = context.value(PIM_DEINTERLACE_KEPT_FIELD),
            .splitOrder = context.value(PIM_DEINTERLACE_SPLIT_ORDER),
            .firstSource = context.value(PIM_DEINTERLACE_FIRST_SOURCE),
            .motionFrames = frames,
            .motionThreshold = context.value(PIM_DEINTERLACE_MOTION_THRESHOLD),
            .reference = reference == PIM_FIRST_FRAME    ? 0
                         : reference == PIM_MIDDLE_FRAME ? frames / 2
                         : reference == PIM_LAST_FRAME   ? frames - 1
                                                         : reference,
            .showMotion = context.value(PIM_DEINTERLACE_OUTPUT) == PIM_OUTPUT_MOTION};
}

// The first rule that a call breaks, or null.
const Failure *brokenRule(const DeinterlaceSettings &settings, const Frames &sources, const Frames &destinations,
                          std::uint32_t control)
{
    // Counts are held in 64 signed bits, so that adding the first source to the needed sources
    // can't overflow, and comparing with a negative setting works as expected.
    const auto sourceCount = static_cast<std::int64_t>(sources.size());
    const auto destinationCount = static_cast<std::int64_t>(destinations.size());
    // Where one source yields two frames, 6 destinations need 3 sources. With 7 the division
    // rounds down to 3 as well, which is why the remainder is tested separately below.
    const std::int64_t needed = destinationCount / settings.framesFromOne();
    if (sources.empty())
        return &TooFewSources;
    // Both lists must be known to hold something before front() is called on them further down, so
    // the two tests for emptiness have to stay ahead of the comparisons between frames.
    if (destinations.empty() || destinationCount % settings.framesFromOne() != 0)
        return &BadDestinationCount;
    // This looks at the list as a whole. That there are enough sources but the first one lies too
    // far back is a failure of its own, found two rules later.
    if (sourceCount < needed)
        return &TooFewSources;
    if (settings.firstSource < 0)
        return &BadFirstSource;
    // With 4 sources, 3 of them needed and a first source of 2, the work would reach up to index
    // 4, but the last index is 3: 2 + 3 is more than 4, and the call is refused.
    if (settings.firstSource + needed > sourceCount)
        return &SourcesEndEarly;
    // For a plain method, this rule and the next don't apply, so its motion frames and reference
    // may hold values that would be refused otherwise.
    if (!settings.isPlain() && sourceCount < settings.motionFrames)
        return &TooFewCompared;
    // This also catches a motion frame count of zero or less: no index can be at least 0 and below
    // such a count, and the last frame of 0 frames resolves to -1.
    if (!settings.isPlain() && (settings.reference < 0 || settings.reference >= settings.motionFrames))
        return &BadReference;
    if (control != PIM_DEFAULT)
        return &BadDeinterlaceControl;

    // The first frame of each list is the measure for the others. The size comes from the first
    // source for both lists, while type and system are compared within each list, so sources and
    // destinations may differ in these.
    const BufferObject &source = *sources.front(), &destination = *destinations.front();
    const auto every = [](const Frames &frames, auto holds) {
        return std::ranges::all_of(frames, [&](const BufferObject *frame) { return holds(*frame); });
    };
    const auto sameSize = [&](const BufferObject &frame) {
        return frame.sizeX() == source.sizeX() && frame.sizeY() == source.sizeY();
    };
    // Returns a test that keeps a copy of the first frame's type, so that one helper serves both
    // lists.
    const auto sameType = [](const BufferObject &first) {
        return [type = first.type()](const BufferObject &frame) { return frame.type() == type; };
    };
    // Systems are compared by address: two frames lie on one system if they refer to the same
    // object, not if their systems are merely alike.
    const auto sameSystem = [](const BufferObject &first) {
        return [&system = first.system()](const BufferObject &frame) { return &frame.system() == &system; };
    };
    if (!every(sources, sameSize) || !every(destinations, sameSize))
        return &DifferentSizes;
    if (!every(sources, sameType(source)))
        return &DifferentSourceTypes;
    if (!every(destinations, sameType(destination)))
        return &DifferentDestinationTypes;
    if (!every(sources, sameSystem(source)))
        return &SourcesApart;
    if (!every(destinations, sameSystem(destination)))
        return &DestinationsApart;
    // Deinterlacing parts the even rows from the odd ones, and with a single row one of the two
    // fields would be empty.
    if (source.sizeY() < 2)
        return &OneRow;
    // Looking at the first source is enough here, since all sources were found to share its type.
    // The same goes for the destinations in the line that follows.
    if (!isNarrow(source.type()))
        return &BadSourceType;
    return isNarrow(destination.type()) ? nullptr : &BadDestinationType;
}

// --- Drawing ---

constexpr Failure BadDrawing{87, 4, "the operation is PIM_DRAW_GRAPH with one direction and one kind of marks"};
constexpr Failure SeveralBands{45, 1, "a graph is drawn from and into images with one band"};
constexpr Failure NotUnsigned{45, 6, "positions and colours are unsigned integers"};
constexpr Failure BadDepth{45, 4, "positions and colours have 8 or 16 bits, and the destination holds all colours"};
constexpr Failure TwoColours{6, 1, "the colours come from an image or from a graphics context, not from both"};
constexpr Failure BadRow{6, 2, "the positions or the colours have no such row"};
constexpr Failure BadSize{46, 5, "a mark is at least one pixel large, and not larger than the destination"};
constexpr Failure BadFormat{86, 9, "the format is PIM_FRACTION_BITS(n) with at most 7 bits, or PIM_DEFAULT"};

// The arguments of one PimDraw call, with the default format already replaced. The images are
// borrowed from the served call and must outlive this.
struct Drawing {
    BufferObject &positions, *colours, &destination; // the second may be missing
    bool byContext;                                  // whether a graphics context other than the usual one is given
    std::uint32_t operation;
    double row, size;
    std::uint32_t format;
};

// Returns the first rule that a drawing breaks, or null. PimDrawUnpack relies on it before it
// narrows the row to 32 bits.
const Failure *brokenRule(const Drawing &call)
{
    const BufferObject &destination = call.destination, *const colours = call.colours;
    // Tests the positions and, if there is one, the image of colours. A missing image of colours
    // breaks no rule.
    const auto everySource = [&](auto holds) {
        return holds(call.positions) && (colours == nullptr || holds(*colours));
    };
    const auto hasOneBand = [](const BufferObject &image) { return image.bands() == 1; };
    if ((call.operation & PIM_DRAW_GRAPH) == 0)
        return &BadDrawing;
    if (!hasOneBand(destination) || !everySource(hasOneBand))
        return &SeveralBands;
    if (!everySource([](const BufferObject &image) { return typeFlagsOf(image.type()) == 0; }))
        return &NotUnsigned;
    // Colours of 16 bits reach 65535 and don't fit a destination of unsigned 8 bits, which ends at
    // 255; 8-bit colours in a 16-bit destination are fine. Without an image of colours, the
    // destination's type isn't tested here.
    if (!everySource([](const BufferObject &image) { return isNarrow(image.type()); }) ||
        (colours != nullptr && highestValue(destination.type()) < highestValue(colours->type())))
        return &BadDepth;
    constexpr std::uint32_t choices = PIM_DRAW_ALONG_X | PIM_DRAW_ALONG_Y | PIM_DRAW_DOTS | PIM_DRAW_LINES;
    // The second half clears the graph bit and the four choices from the operation. Whatever is
    // left is a bit that has no meaning here, and one of them is enough to refuse the call.
    if ((call.operation & choices) == choices || (call.operation & ~(PIM_DRAW_GRAPH | choices)) != 0)
        return &BadDrawing;
    if (call.byContext && colours != nullptr)
        return &TwoColours;
    // The fraction of the row is dropped, as the cast in PimDrawUnpack does again later, so the
    // row that is tested is the row that is drawn. It must exist in both images: with 4 rows in
    // one and 10 in the other, 3 is the highest.
    const std::int64_t row = TruncateToInt(call.row);
    if (row < 0 || !everySource([row](const BufferObject &image) { return row < image.sizeY(); }))
        return &BadRow;
    // The comparison is negated so that a size that isn't a number is refused too. Along X a mark
    // is limited by the height, along Y by the width: in a destination of 640 by 480, a size of
    // 500 fails along X but passes along Y.
    if (!(call.size >= 1) || ((call.operation & PIM_DRAW_ALONG_X) != 0 && call.size > destination.sizeY()) ||
        ((call.operation & PIM_DRAW_ALONG_Y) != 0 && call.size > destination.sizeX()))
        return &BadSize;
    // The word must carry what PIM_FRACTION_BITS(0) sets, and nothing beyond what
    // PIM_FRACTION_BITS(7) sets, so a bare number of bits is refused. PIM_DEFAULT doesn't arrive
    // here, as PimDrawUnpack has replaced it.
    const bool knownFormat = (call.format & ~PIM_FRACTION_BITS(7)) == 0 && (call.format & PIM_FRACTION_BITS(0)) != 0;
    return knownFormat ? nullptr : &BadFormat;
}

} // namespace

void PimFlip(CoreIdentifier source, CoreIdentifier destination, uint32_t operation, uint32_t control)
{
    // The order in which arguments are added gives them the index by which PimFlipUnpack reads
    // them: source 0, destination 1, operation 2, control 3. Changing one side means changing the
    // other.
    CallMessage("PimFlip", 0x800C06, PimFlipUnpack)
        .image(source)
        .image(destination)
        .value(operation)
        .value(control)
        .run();
}

void PimFlipUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t operation = served.word(2);
    if (served.word(3) != PIM_DEFAULT || (operation != PIM_FLIP_TOP_BOTTOM && operation != PIM_FLIP_LEFT_RIGHT))
        throw BadFlip;
    // The destination goes first here, unlike in the public call.
    FlipOverPieces(served.buffer(1), served.buffer(0), served.integer(2));
}

void PimDeinterlace(CoreIdentifier context, const CoreIdentifier *sources, const CoreIdentifier *destinations,
                    int32_t sourceCount, int32_t destinationCount, uint32_t control)
{
    // The two arrays travel as bare pointers and their lengths as separate values, so argument 1
    // belongs with argument 3, and 2 with 4. The casts drop const because of the message's
    // interface; PimDeinterlaceUnpack reads the arrays through pointers to const.
    CallMessage("PimDeinterlace", 0x800E10, PimDeinterlaceUnpack)
        .object(PIM_DEINTERLACE_CONTEXT, context)
        .memory(const_cast<CoreIdentifier *>(sources))
        .memory(const_cast<CoreIdentifier *>(destinations))
        .value(sourceCount)
        .value(destinationCount)
        .value(control)
        .run();
}

void PimDeinterlaceUnpack(CallObject *call)
{
    const ServedCall served(call);
    // Collects the images of one array, given the index of the array's argument and that of its
    // length. A null pointer, or a length of zero or less, gives an empty list, which brokenRule
    // then reports.
    const auto frames = [&](std::int32_t identifiers, std::int32_t count) {
        Frames result;
        if (const auto *const first = served.memory<const Identifier>(identifiers))
            for (std::int32_t k = 0; k < served.integer(count); ++k)
                result.push_back(findArgument(served.context(), first[k], ImageKind, identifiers).asBuffer());
        return result;
    };
    const DeinterlaceSettings settings = settingsOf(served.object<const DeinterlaceContext>(0, NoContext));
    const Frames sources = frames(1, 3), destinations = frames(2, 4);
    throwIf(brokenRule(settings, sources, destinations, served.word(5)));
    // Destinations come before sources here, but after them in brokenRule. Both lists have the
    // same type, so the compiler wouldn't notice a swap.
    DeinterlaceOverPieces(settings, destinations, sources);
}

void PimDraw(CoreIdentifier graphics, CoreIdentifier positions, CoreIdentifier colours, CoreIdentifier destination,
             uint32_t operation, double row, double size, uint32_t format)
{
    // Resolved before the message is built, because PimDrawUnpack compares the identifier with
    // CORE_DEFAULT_GRAPHICS to learn whether the caller chose a context.
    if (graphics == PIM_DEFAULT)
        graphics = CORE_DEFAULT_GRAPHICS;
    CallMessage("PimDraw", 0x803201, PimDrawUnpack)
        .object(GraphicsKind, graphics)
        .image(positions)
        .optionalImage(colours)
        .image(destination)
        .value(operation)
        .value(row)
        .value(size)
        .value(format)
        .run();
}

void PimDrawUnpack(CallObject *call)
{
    const ServedCall served(call);
    const auto &graphics = served.object<const GraphicsContext>(0, NoGraphicsContext);
    const std::uint32_t format = served.word(7);
    // The default format is turned into zero fraction bits before the rules are tested. A chosen
    // context together with an image of colours is refused, since both would supply the colours.
    const Drawing drawing{.positions = served.buffer(1),
                          .colours = served.optionalBuffer(2),
                          .destination = served.buffer(3),
                          .byContext = served.identifier(0) != CORE_DEFAULT_GRAPHICS,
                          .operation = served.word(4),
                          .row = served.number(5),
                          .size = served.number(6),
                          .format = format == PIM_DEFAULT ? PIM_FRACTION_BITS(0) : format};
    throwIf(brokenRule(drawing));
    // Without a direction in the operation nothing else limits the size.
    const auto size = static_cast<std::int32_t>(std::min<double>(drawing.size, INT32_MAX));
    // Both casts drop a fraction, so a size of 3.7 draws as 3. The row fits 32 bits because
    // brokenRule found it below the height of the positions.
    DrawOverPieces(drawing.destination, drawing.positions, drawing.colours, served.integer(4), graphics.drawingValue,
                   size, static_cast<std::int32_t>(drawing.row), static_cast<std::int32_t>(drawing.format));
}
