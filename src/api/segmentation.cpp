// PimDistance, PimWatershed, PimZoneOfInfluence and PimThreshold.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "api/processing_context.h"
#include "core/binarize.h"
#include "core/buffer_operations.h"
#include "layers/segmentation_layers.h"
#include "layers/temporary.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

// Measures distances, floods watersheds, finds zones of influence and applies local thresholds.
// Each client half packs its arguments into a message, and the server half fetches them by their
// position in it, so the two must agree on the order. The server half checks the arguments, fills
// in defaults and hands the images to a function that works over pieces, destination first. Some
// rules hold for every call, others are tested only while argument checking is on. One kind of
// zones is built from the distance map and the watershed.
constexpr Failure NoFloodMemory{12, 1, "there isn't enough memory for the work buffers"};

// --- Distance maps ---

constexpr Failure BadMetric{41, 3, "there is no such metric"};

// --- Watersheds ---

constexpr Failure OneBitImage{44, 7, "a watershed takes no 1-bit images"};
constexpr Failure DeepImage{46, 1, "a watershed takes images of 8 and 16 bits only"};
constexpr Failure BadVariation{46, 2, "the variation is negative, or larger than the source's grey levels allow"};
constexpr Failure BadControl{41, 5, "the control word is 0, or holds a bit that means nothing"};
constexpr Failure Contradiction{46, 3, "two words that were joined exclude each other"};
constexpr Failure NoStart{46, 4, "without a marker image, basins need a variation above 0 and can't take its labels"};

// One word of each pair always holds: the first, unless the other one is given. Only those of the first pair can be
// joined.
constexpr std::uint32_t WatershedPairs[][2] = {
    {PIM_WATERSHED_LINES, PIM_WATERSHED_LABELS},           {PIM_WATERSHED_MINIMA, PIM_WATERSHED_MAXIMA},
    {PIM_WATERSHED_REGULAR, PIM_WATERSHED_STRAIGHT},       {PIM_WATERSHED_LINES_4, PIM_WATERSHED_LINES_8},
    {PIM_WATERSHED_BY_LEVELS, PIM_WATERSHED_BY_IMMERSION}, {PIM_WATERSHED_FLOOD_8, PIM_WATERSHED_FLOOD_4}};

// Turns a control word into one that decides every pair. PIM_DEFAULT alone becomes the first word
// of all six pairs; PIM_WATERSHED_LABELS alone keeps the labels and gains the first words of the
// other five.
std::uint32_t completedControl(std::uint32_t control)
{
    control &= ~PIM_DEFAULT;
    // A pair is filled in only when neither word is there, so lines and labels that were joined
    // both stay.
    for (const auto &[usual, other] : WatershedPairs)
        if ((control & (usual | other)) == 0)
            control |= usual;
    // Straight lines bring the skipping of the last step with them, whether the caller asked for
    // it or not.
    return (control & PIM_WATERSHED_STRAIGHT) != 0 ? control | PIM_WATERSHED_SKIP_LAST : control;
}

// The floods serve no other images, whether arguments are checked or not.
const Failure *brokenDepthRule(std::initializer_list<const BufferObject *> images)
{
    // An optional image comes as null and is passed over.
    for (const BufferObject *const image : images)
        if (image != nullptr && !isNarrow(image->type()))
            return isBinary(image->type()) ? &OneBitImage : &DeepImage;
    return nullptr;
}

// The first other rule that a call breaks, or null.
const Failure *brokenWatershedRule(PixelType source, bool hasMarker, std::uint32_t variation, std::uint32_t control)
{
    constexpr std::uint32_t options = PIM_WATERSHED_SKIP_LAST | PIM_WATERSHED_FILL_SOURCE | PIM_WATERSHED_MARKER_LABELS,
                            notByImmersion = PIM_WATERSHED_FILL_SOURCE | PIM_WATERSHED_MARKER_LABELS |
                                             PIM_WATERSHED_FLOOD_4 | PIM_WATERSHED_FLOOD_8;
    // Collects every word with a meaning; the loop adds those of the pairs. A bit outside this set
    // makes the control word invalid.
    std::uint32_t known = PIM_DEFAULT | options;
    // PIM_DEFAULT has to stand alone: joined with any other word it counts as a contradiction.
    bool contradiction = (control & PIM_DEFAULT) != 0 && control != PIM_DEFAULT;
    for (const auto &[a, b] : WatershedPairs) {
        known |= a | b;
        // The pair of lines and labels is left out here because joining them is allowed.
        contradiction |= a != PIM_WATERSHED_LINES && (control & a) != 0 && (control & b) != 0;
    }
    // Flooding by immersion excludes more than its partner: filling the source, marker labels and
    // an explicit choice of either flood neighbourhood.
    contradiction |= (control & PIM_WATERSHED_BY_IMMERSION) != 0 && (control & notByImmersion) != 0;

    // An 8-bit source allows up to 256 - 2 = 254. The variation comes as an unsigned word, so a
    // negative one turns into a huge number and fails the same comparison. The depth rule must run
    // before this, since a shift by 32 or more would be undefined.
    if (variation != PIM_DEFAULT && variation > (1u << depthOf(source)) - 2)
        return &BadVariation;
    // A control word of 0 is refused here although completedControl would fill it in; a caller who
    // wants the usual words passes PIM_DEFAULT.
    if (control == 0 || (control & ~known) != 0)
        return &BadControl;
    if (contradiction)
        return &Contradiction;
    // A default variation passes without a marker, because the server half turns it into 1.
    return !hasMarker && ((control & PIM_WATERSHED_MARKER_LABELS) != 0 || variation == 0) ? &NoStart : nullptr;
}

// --- Zones of influence ---

constexpr Failure BadMethod{45, 8, "there is no such method"};
constexpr std::int32_t SecondName = 0x2000; // of PIM_CHESSBOARD

// From a distance map: its basins are the zones. All objects must be 0 in the image that is mapped, and nothing else.
void zonesByChamfer(BufferObject &destination, BufferObject &source)
{
    const CommonArea area{&destination, &source};
    const auto map = makeTemporary(hostSystem(), area.bands, area.sizeX, area.sizeY, PixelType::U16);
    // Pixels of value 0 pass the condition and the objects don't: a row 0 7 0 gives set, 0, set.
    // The objects thus become the zeros from which the distances grow.
    binarizeBuffer(*map, source, Condition::Equal, 0);
    // The map is both source and destination, so the mask is replaced by its distances.
    DistanceOverPieces(*map, *map, PIM_CHAMFER);
    // The flood takes images of 8 and 16 bits only. For any other destination the labels are
    // written over the map and copied from there with a conversion.
    const bool direct = isNarrow(destination.type());
    // Asking for labels keeps the usual word for lines from being filled in. The variation is 1,
    // as in a watershed call that leaves it at the default.
    WatershedOverPieces(direct ? destination : *map, *map, nullptr, 1, completedControl(PIM_WATERSHED_LABELS));
    if (!direct)
        copyBuffer(destination, *map);
}

// --- Local thresholds ---

constexpr Failure BadControlWord{6, 1, "the control word must be 0"};
constexpr Failure BadReserved{86, 9, "the last argument must be PIM_DEFAULT"};
constexpr Failure NoThresholdContext{6, 4, "an identifier names no threshold context"};
constexpr Failure NoSecondMode{6, 1, "there is no method for the second mode"};
constexpr Failure NotUnsigned8{45, 6, "a local threshold takes an unsigned 8-bit source"};

} // namespace

void PimDistance(CoreIdentifier source, CoreIdentifier destination, int32_t metric)
{
    // The default is replaced before the message is built, since the server half doesn't accept
    // PIM_DEFAULT as a metric.
    if (metric == PIM_DEFAULT)
        metric = PIM_CHAMFER;
    CallMessage("PimDistance", 0x80100E, PimDistanceUnpack).image(source).image(destination).value(metric).run();
}

void PimDistanceUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::int32_t metric = served.integer(2);
    // Tested even when argument checking is off, so the layer below gets one of these three
    // metrics.
    if (metric != PIM_CHAMFER && metric != PIM_CITY_BLOCK && metric != PIM_CHESSBOARD)
        throw BadMetric;
    DistanceOverPieces(served.buffer(1), served.buffer(0), metric);
}

void PimWatershed(CoreIdentifier source, CoreIdentifier marker, CoreIdentifier destination, int32_t variation,
                  uint32_t control)
{
    CallMessage("PimWatershed", 0x80100F, PimWatershedUnpack)
        .image(source)
        .optionalImage(marker)
        .image(destination)
        .value(variation)
        .value(control)
        .run();
}

void PimWatershedUnpack(CallObject *call)
{
    const ServedCall served(call);
    BufferObject &source = served.buffer(0), *const marker = served.optionalBuffer(1), &destination = served.buffer(2);
    const std::int32_t variation = served.integer(3);
    const std::uint32_t control = served.word(4);
    throwIf(brokenDepthRule({&source, &destination, marker}));
    // The variation goes in as an unsigned word here, which is what the range rule counts on; the
    // flood below gets the signed one.
    if (served.checking())
        throwIf(brokenWatershedRule(source.type(), marker != nullptr, served.word(3), control));
    reportingFailures(served.context(), NoFloodMemory, [&] {
        WatershedOverPieces(destination, source, marker, variation == PIM_DEFAULT ? 1 : variation,
                            completedControl(control));
    });
}

void PimZoneOfInfluence(CoreIdentifier source, CoreIdentifier destination, int32_t method)
{
    CallMessage("PimZoneOfInfluence", 0x801010, PimZoneOfInfluenceUnpack)
        .image(source)
        .image(destination)
        .value(method)
        .run();
}

void PimZoneOfInfluenceUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::int32_t method = served.integer(2);
    // Both names and the default lead to the chessboard method. With checking off, any other
    // number ends up with the chamfer method.
    const bool chessboard = method == PIM_CHESSBOARD || method == SecondName || method == PIM_DEFAULT;
    if (served.checking() && method != PIM_CHAMFER && !chessboard)
        throw BadMethod;
    BufferObject &source = served.buffer(0), &destination = served.buffer(1);
    reportingFailures(served.context(), NoFloodMemory, [&] {
        // The second name is translated to the first, while PIM_DEFAULT is handed on as it is.
        if (chessboard)
            ZoneOfInfluenceOverPieces(destination, source, method == SecondName ? PIM_CHESSBOARD : method);
        else
            zonesByChamfer(destination, source);
    });
}

void PimThreshold(CoreIdentifier settings, CoreIdentifier source, CoreIdentifier destination, uint32_t control,
                  uint32_t reserved)
{
    CallMessage("PimThreshold", 0x801014, PimThresholdUnpack)
        .object(PIM_THRESHOLD_CONTEXT, settings)
        .image(source)
        .image(destination)
        .value(control)
        .value(reserved)
        .run();
}

void PimThresholdUnpack(CallObject *call)
{
    const ServedCall served(call);
    if (served.checking() && served.word(3) != 0)
        throw BadControlWord;
    if (served.checking() && served.word(4) != PIM_DEFAULT)
        throw BadReserved;
    const auto &settings = served.object<const ThresholdSettings>(0, NoThresholdContext);
    BufferObject &source = served.buffer(1);
    // An unset mode reads as 1 and passes. A context switched to the second mode is refused here,
    // whether arguments are checked or not.
    if (settings.value(PIM_THRESHOLD_MODE) != 1)
        throw NoSecondMode;
    if (source.type() != PixelType::U8)
        throw NotUnsigned8;
    // Reading through value() replaces unset entries by their standard ones: an untouched context
    // gives a contrast of 20, sizes from 1 to 7 and 33 percent. The structure is local and goes
    // down by address, so it must outlive the call.
    const LocalThreshold threshold{.mode = settings.value(PIM_THRESHOLD_MODE),
                                   .minContrast = settings.value(PIM_THRESHOLD_MIN_CONTRAST),
                                   .startHalfSize = settings.value(PIM_THRESHOLD_START_SIZE),
                                   .maxHalfSize = settings.value(PIM_THRESHOLD_MAX_SIZE),
                                   .percent = settings.value(PIM_THRESHOLD_PERCENT),
                                   .secondMode = settings.value(PIM_THRESHOLD_SECOND_MODE),
                                   .steps = settings.value(PIM_THRESHOLD_STEPS)};
    ThresholdOverPieces(served.buffer(2), source, &threshold);
}
