// Morphology on whole buffers.
#include "layers/morphology_layers.h"

#include "core/buffer_operations.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"
#include "layers/measurement_layers.h"
#include "layers/record_server.h"
#include "morphology/area_filter.h"
#include "morphology/blob_module.h"
#include "morphology/connectivity_map.h"
#include "morphology/element_operations.h"
#include "morphology/erosion.h"
#include "morphology/mask_iteration.h"
#include "morphology/rank_filter.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <bit>
#include <optional>

namespace pelx::pim {

namespace {

// An element with several bands has entries of its own for each band of the images; further bands take the last ones.
// What they need in memory differs: all results are there before the first one reaches the destination.
template <class Operation>
void forEachBand(BufferObject &destination, BufferObject &source, BufferObject *element, Operation operation)
{
    // Only the area that both images share is worked on, and its band count decides below whether
    // bands need separate entries.
    const CommonArea area{&destination, &source};
    // The short way also serves a single-band area with an element of several bands. The operation
    // then gets the element whole, and those here read its band 0.
    if (element == nullptr || element->bands() == 1 || area.bands == 1)
        return operation(destination, source, element);
    // Results gather in an image of the common size first. If the operation throws at a later
    // band, the destination still holds what it held before.
    BufferObject results(destination.system(), area.bands, area.sizeX, area.sizeY, destination.type(), ImageKind,
                         Contents::Anything);
    copyBuffer(results, destination); // an operation may leave some pixels
    for (std::int32_t band = 0; band < area.bands; ++band) {
        // Both are views of one band, so the operation sees images with a single band and writes
        // straight into `results`.
        BufferObject to(results, band), from(source, band);
        // With 3 image bands and 2 element bands, image bands 0, 1 and 2 take element bands 0, 1
        // and 1.
        BufferObject entries(element->band(std::min(band, element->bands() - 1)));
        operation(to, from, &entries);
    }
    // This must stay behind the loop: until here neither the destination nor a source that shares
    // its memory has changed, so each band reads unchanged pixels.
    copyBuffer(destination, results);
}

// --- Tiers: they change no result. The layers note them, since pieces don't tell the images' types. ---

// From so many columns on.
void noteTier(const BufferObject &destination, const BufferObject &source, const TierSupport &support,
              std::int32_t width)
{
    // Band 0 cut to the common area stands for the whole call. The strips of a walk would give the
    // choice other sizes and types to judge by.
    const HostBuffer area = CommonArea{&destination, &source}.of(destination.band(0));
    const HostBuffer *const sources[] = {&source.band(0)};
    // `width` is the least number of columns for both tiers; which of the two exist for this
    // operation comes in `support`.
    recordTier(chooseTier(area, sources, support, {.extended = width, .mmx = width}));
}

// --- Erosion and dilation ---

using IteratedLayer = PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t>;
// A starting point only: the functions that use these layers take them by value and change the
// rule of their copy for each call.
constexpr WalkRule ChosenPixels{.shown = {Shown::AsSource, Shown::Own}};
// The last list gives the order in a record: its first position holds operand 1, the source, its
// second operand 0, the destination, and then iterations and mode follow.
constexpr IteratedLayer erode3x3{0x801002, ChosenPixels, Conversion::Wrap, leading<DispatchErode3x3>, {1, 0, 2, 3}};
constexpr IteratedLayer dilate3x3{0x801001, ChosenPixels, Conversion::Wrap, leading<DispatchDilate3x3>, {1, 0, 2, 3}};

// Runs the iterations in one walk. Each piece comes with enough rows around it to compute them
// without seeing its neighbours' results. `layer` is a copy, so the constant table row keeps its
// own rule.
void iterate(IteratedLayer layer, BufferObject &destination, BufferObject &source, std::int32_t iterations,
             std::int32_t mode)
{
    const CommonArea area{&destination, &source};
    // One iteration of a 3x3 neighbourhood looks one row further, so n of them need n rows on
    // either side. On 100 rows, 5 iterations ask for 5 rows and 500 for 99, as there are no more
    // to see. The area needs at least one row, since std::clamp wants bounds in order.
    const std::int32_t reach = std::clamp(iterations, 0, area.sizeY - 1);
    layer.rule.surroundings = {{0, reach, 0, reach}, Surroundings::Border::Missing, 0, true};
    if ((mode & BinaryMode) != 0) {
        // In binary mode both images are shown as packed bits whatever their types, and the
        // results are stored as truth values. No tier is noted on this way.
        layer.rule.shown = {Shown::Packed, Shown::Packed};
        layer.storing = Conversion::Truth;
        return layer(destination, source, iterations, mode);
    }
    layer(destination, source, iterations, mode);
    // On 640 by 480 pixels this holds for up to 240 iterations. The 9 is the least width in
    // columns.
    if (isNarrow(destination.type()) && isNarrow(source.type()) && iterations <= std::min(area.sizeX, area.sizeY) / 2)
        noteTier(destination, source, {.mmxExt = true}, 9);
}

// --- Rank filter ---

using RankLayer = PieceLayer<BufferObject &, BufferObject &, BufferObject *, std::int32_t, std::int32_t>;
// `element` may be null. The layer then skips its buffer, and the dispatcher has to find the
// neighbourhood in the word.
constexpr RankLayer rankFilter{0x2800E09,
                               {.shown = {Shown::AsSource, Shown::Alike, Shown::Fixed}},
                               Conversion::Wrap,
                               DispatchRank,
                               {1, 0, 2, 3, 4}};

// Handles one band, or several that share the entries of the element's band 0; forEachBand does
// the splitting. The element, or without one the predefined shape in `word`, sets how far a piece
// must see around itself.
void rankPixels(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t rank,
                std::int32_t word)
{
    // The border bits are separated from the rest of the word, which names the predefined shape.
    const auto flags = static_cast<std::uint32_t>(word) & (PIM_INSIDE | PIM_ANY_BORDER);
    const KernelView view = element != nullptr ? KernelView(element->band(0), CORE_DONT_CARE) : PredefinedElement(word);
    // With no entry that counts there is nothing to rank, and the destination keeps its pixels.
    if (view.taps.empty())
        return;
    // The centre starts out as the view's. An element brings attributes of its own, which replace
    // these altogether, so the border flags in the word have an effect on the overscan only
    // without an element.
    KernelAttributes attributes{.centreX = view.centreX, .centreY = view.centreY};
    if (element != nullptr)
        attributes = element->kernelAttributes();
    else if (flags != 0)
        attributes.overscan = CORE_OVERSCAN_NONE;
    WalkRule rule = rankFilter.rule;
    // The rule is made anew for each call because its reach depends on the size and centre of this
    // neighbourhood.
    rule.surroundings = Surroundings::of(view.sizeX, view.sizeY, attributes);
    rankFilter(rule, destination, source, element, rank, word);

    const PixelType to = destination.type(), from = source.type();
    // `flags` holds only bits that are set in `word`, so the exclusive-or clears them and leaves
    // the shape to compare with PIM_SQUARE_3. Images of different depth, floats and 1-bit
    // destinations note no tier.
    if (depthOf(to) == depthOf(from) && !isFloat(to) && !isFloat(from) && !isBinary(to))
        noteTier(destination, source,
                 {.mmxExt = isNarrow(to) && (static_cast<std::uint32_t>(word) ^ flags) == PIM_SQUARE_3, .mmx = true},
                 9);
}

// --- With a structuring element ---

using ElementLayer = PieceLayer<BufferObject &, BufferObject &, BufferObject &, std::int32_t, std::int32_t>;
constexpr WalkRule ChosenByElement{.shown = {Shown::AsSource, Shown::Own, Shown::Fixed}};
// This row shares the type of the layers below, but its last two operands are flags and a
// threshold, not a mode and a count of iterations.
constexpr ElementLayer matchElement{
    0x80100A, ChosenByElement, Conversion::Wrap, DispatchStructElemMatch, {1, 0, 2, 3, 4}};

// One iteration is the work of a kernel on a piece. Several come as a record with whole images, on which another system
// does what the layer does on this one.
template <auto kernel, auto overPieces>
void applyElement(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element, std::int32_t mode,
                  std::int32_t iterations)
{
    // A walk calls this with a count of 1 for each piece. Note the order of the arguments: the
    // kernel takes the mode last, as does `overPieces`, which has the iterations before it.
    if (iterations == 1)
        return kernel(destination, source, element, mode);
    // Without onHost these images would still name the other system, and iterateElement would send
    // the same record again instead of doing the work. As images of the host they take its loop,
    // where the count is 1 and the branch above ends the recursion.
    BufferObject to(onHost(destination)), from(onHost(source)), entries(onHost(element));
    overPieces(to, from, entries, iterations, mode);
}
// In the record the iterations (operand 4) stand before the mode (operand 3), unlike in the call.
constexpr ElementLayer erodeElement{0x801007,
                                    ChosenByElement,
                                    Conversion::Wrap,
                                    applyElement<DispatchErodeStructElem, ErodeStructElemOverPieces>,
                                    {1, 0, 2, 4, 3}};
constexpr ElementLayer dilateElement{0x801006,
                                     ChosenByElement,
                                     Conversion::Wrap,
                                     applyElement<DispatchDilateStructElem, DilateStructElemOverPieces>,
                                     {1, 0, 2, 4, 3}};
// The constant 0 fills the fourth position of the record. When the record is served, constants are
// passed over, so it reaches no operand.
constexpr ElementLayer thinElement{0x801008,
                                   ChosenByElement,
                                   Conversion::Wrap,
                                   applyElement<DispatchThin, ThinStructElemOverPieces>,
                                   {1, 0, 2, always(0), 4, 3}};
constexpr ElementLayer thickElement{0x801009,
                                    ChosenByElement,
                                    Conversion::Wrap,
                                    applyElement<DispatchThick, ThickStructElemOverPieces>,
                                    {1, 0, 2, always(0), 4, 3}};

// The pixels of a 1-bit source are 0 or not, whatever the mode.
std::int32_t modeFor(const BufferObject &source, std::int32_t mode)
{
    // Adds the bit and never takes it away: binary mode that the caller asked for stays on for
    // sources of other types.
    return isBinary(source.type()) ? mode | BinaryMode : mode;
}
bool isBinaryFor(std::int32_t mode, const BufferObject &source) { return (modeFor(source, mode) & BinaryMode) != 0; }

// Tells what a piece sees beyond the edges of the image. For binary work the border must be put in
// the same terms as the pixels, which are shown as 0 or 255.
Surroundings surroundingsOf(const BufferObject &source, BufferObject &element, bool binary)
{
    Surroundings result = Surroundings::of(element.sizeX(), element.sizeY(), element.kernelAttributes());
    // A border of pixels to skip becomes a constant one here, so that the kernel can run over it
    // like over others.
    if (binary && result.border == Surroundings::Border::Skipped)
        result = {result.reach, Surroundings::Border::Constant, 1, true}; // neither 0 nor 255: it takes no part
    else if (binary)
        result.value = narrowConstant(source.type(), result.value) != 0 ? 255 : 0;
    result.endsAcross = binary;
    return result;
}

// The layer for one iteration.
ElementLayer withElement(ElementLayer layer, const BufferObject &source, BufferObject &element, bool alone,
                         std::int32_t mode)
{
    // Whether to work in binary is judged by the image that this walk reads. For later iterations
    // that is the destination, so the two layers of one call can differ.
    const bool binary = isBinaryFor(mode, source);
    if (binary) {
        layer.rule.shown = {Shown::Truth, Shown::Truth, Shown::Fixed};
        // Replaces the clamping that sumByElement may have chosen: truth values have no sums to
        // clamp.
        layer.storing = Conversion::Truth;
    }
    layer.rule.surroundings = surroundingsOf(source, element, binary);
    // Only ever switches this on. Later iterations need it, because pixels of the destination's
    // buffer outside the changed area hold no result of the iteration before.
    layer.rule.surroundings.alone |= alone;
    return layer;
}

// False, too, when there is no memory to find out.
bool samePixelValues(const BufferObject &a, const BufferObject &b)
try {
    HostBuffer left = a.band(0), right = b.band(0);
    // As floats a NaN would differ from itself, and an image with one would never count as
    // settled. By bits, 0 and -0 differ, which costs further iterations at most. Both images must
    // have the same type, as only the left one is asked.
    if (isFloat(left.type)) // by their bits, so that a NaN is the same, too
        left.type = right.type = PixelType::U32;
    BufferObject first(left), second(right), count(hostSystem(), 1, 1, 1, PixelType::U32);
    // The count replaces what the new buffer held, so it needs no clearing before.
    CountDifferenceOverPieces(count, first, second);
    return *rowsOf<std::uint32_t>(count.band(0)).row(0) == 0;
} catch (const std::bad_alloc &) {
    // "Not the same" is the answer that does no harm: the caller goes on iterating and gets the
    // same result later.
    return false;
}

// One iteration is one walk. From the second one on the destination is changed itself; what lies around it is no
// result.
void iterateElement(const ElementLayer &layer, BufferObject &destination, BufferObject &source, BufferObject &element,
                    std::int32_t iterations, std::int32_t mode)
{
    // A record describes images of one system only, and the far side would have to iterate in the
    // destination's type; otherwise the loop below brings the pieces together.
    const bool together = &destination.system() == &source.system() && destination.type() == source.type();
    if (iterations > 1 && together && !destination.system().isHost()) {
        // One message for the whole job instead of one for each piece and iteration. It carries
        // the mode as given, and the receiver, which runs applyElement with this count, works out
        // the binary bit by itself.
        layer.onPiece(destination.allBands(), source.allBands(), element.allBands(), mode, iterations);
        // onPiece works on bare pieces and has no iterator that stores results, so the change has
        // to be noted here.
        return destination.markModified();
    }
    const CommonArea area{&destination, &source};
    mode = modeFor(source, mode); // a mask goes on as a mask
    // The first iteration reads the source, the others the destination. With a grey source and a
    // 1-bit destination the first runs in grey and the others in binary mode.
    const std::int32_t laterMode = modeFor(destination, mode);
    const MemoryKeeper keeper; // from one walk to the next
    for (std::int32_t band = 0; band < area.bands; ++band) {
        // `to` is cut to the common area, so later iterations can't change pixels outside it.
        BufferObject to(destination, band, 0, 0, area.sizeX, area.sizeY), from(source, band);
        // Chooses entries by band like forEachBand, so callers that come here directly with an
        // element of several bands are served, too.
        BufferObject entries(element.band(std::min(band, element.bands() - 1)));
        const ElementLayer later = withElement(layer, to, entries, true, mode);
        constexpr std::int32_t many = 32;
        std::unique_ptr<BufferObject> before;
        // The copy to compare with is needed only if the loop gets as far as its first look, after
        // 32 iterations.
        if (iterations > many)
            before = std::make_unique<BufferObject>(to.system(), 1, area.sizeX, area.sizeY, to.type());
        {
            // The memory for the later iterations is there before the first one writes a pixel.
            std::optional<PieceIterator> reserved;
            // This iterator is never advanced; building it is what claims the memory. The block
            // ends it before the later walks begin, and `keeper` lives on across them.
            if (iterations > 1)
                reserved.emplace(later.rule, std::array<BufferObject *, 3>{&to, &to, &entries});
            // The first iteration reads the source with its real surroundings, hence `false`. The
            // trailing 1 makes applyElement call the kernel directly.
            withElement(layer, from, entries, false, mode)(to, from, entries, mode, 1);
        }
        // `done` counts finished iterations and starts at 1 for the walk above. With one iteration
        // the loop doesn't run.
        for (std::int32_t done = 1; done < iterations; ++done) {
            // Now and then it is worth a look whether anything changes still: counts may be as large as they like.
            const bool looks = done >= many && std::has_single_bit(static_cast<std::uint32_t>(done));
            // Must come before the walk, which overwrites `to` in place.
            if (looks)
                copyPixels(before->band(0), to.band(0));
            later(to, to, entries, laterMode, 1);
            // An iteration that changed nothing would have the same input again next time, so the
            // others can be left out. Only this band is finished; the next one counts for itself.
            if (looks && samePixelValues(*before, to))
                break;
        }
    }
    // The walks wrote through views of single bands, so the buffer itself is told once at the end.
    destination.markModified();
}

// From 8 columns more than the element has; none in binary mode.
void noteElementTier(const BufferObject &destination, const BufferObject &source, const BufferObject &element,
                     std::int32_t mode)
{
    const bool narrow = isNarrow(destination.type()) && isNarrow(source.type());
    const bool wide = isInteger32(destination.type()) && isInteger32(source.type());
    // The kernel's own width counts: an element of 3 columns asks for 11, one of 7 for 15. Pairs
    // of 32-bit integers can use only the plain MMX tier.
    if (!isBinaryFor(mode, source))
        noteTier(destination, source, {.mmxExt = narrow, .mmx = narrow || wide}, element.sizeX() + 8);
}

// Thickening changes no pixel without an entry that isn't 0, thinning none without a 0: then a grey image is copied.
void changeByElement(const ElementLayer &layer, BufferObject &destination, BufferObject &source, BufferObject &element,
                     std::int32_t iterations, std::int32_t mode, bool zeros)
{
    // Without an iteration the destination stays as it is; the source isn't copied into it.
    if (iterations <= 0)
        return;
    forEachBand(destination, source, &element, [=](BufferObject &to, BufferObject &from, BufferObject *entries) {
        const KernelView view(entries->band(0), CORE_DONT_CARE);
        // `zeros` says which entries can change a pixel: those of 0 for thinning, the others for
        // thickening. An element of ones and don't-cares thus leaves thinning nothing to do.
        // Don't-care entries are no taps and don't count for either. In binary mode the walk runs
        // regardless, since its results are stored as truth values and a plain copy would keep
        // grey ones.
        if ((mode & BinaryMode) == 0 &&
            std::ranges::none_of(view.taps, [=](const Tap &tap) { return (tap.weight == 0) == zeros; }))
            return copyBuffer(to, from);
        iterateElement(layer, to, from, *entries, iterations, mode);
        noteElementTier(to, from, *entries, mode);
    });
}

// Sums that a destination can't hold are clamped where the element asks for it.
void sumByElement(ElementLayer layer, BufferObject &destination, BufferObject &source, BufferObject &element,
                  std::int32_t iterations, std::int32_t mode)
{
    if (iterations <= 0)
        return;
    // Set on the copy of the layer before iterateElement derives its layers from it, so the first
    // and the later iterations clamp alike.
    if (element.kernelAttributes().saturation == CORE_ON)
        layer.storing = Conversion::Clamp;
    // There is no forEachBand here: iterateElement picks the entries for each band and writes
    // straight into the destination.
    iterateElement(layer, destination, source, element, iterations, mode);
}

// --- Thickening and thinning of figures ---

constexpr WalkRule WholeNumbers{.shown = {Shown::AsSource, Shown::Alike}, .whole = true};
// The rule asks for whole images because the driver runs its iterations itself, and what happens
// to a figure can depend on pixels far away.
constexpr IteratedLayer thickFigures{0x80100D, WholeNumbers, Conversion::Wrap, leading<ThickDriver>, {1, 0, 2, 3}};
constexpr IteratedLayer thinFigures{0x80100C, WholeNumbers, Conversion::Wrap, leading<ThinDriver>, {1, 0, 2, 3}};

void changeFigures(IteratedLayer layer, BufferObject &destination, BufferObject &source, std::int32_t iterations,
                   std::int32_t mode)
{
    const PixelType to = destination.type(), from = source.type();
    const auto hasTier = [](PixelType type) { return isNarrow(type) || isInteger32(type); };
    // The sense is the reverse of BinaryMode: here binary work is the default, and PIM_GREY
    // switches it off.
    if ((static_cast<std::uint32_t>(mode) & PIM_GREY) == 0) {
        layer.rule.shown = {Shown::Packed, Shown::Packed};
        layer.storing = Conversion::Truth;
        layer(destination, source, iterations, mode);
    } else {
        layer(destination, source, iterations, mode);
        const CommonArea area{&destination, &source};
        // The smallest image for this tier has 17 columns and 4 rows. Running until nothing
        // changes rules it out, however large the image is.
        const bool extended =
            to == from && isNarrow(to) && iterations != PIM_UNTIL_STABLE && area.sizeX > 16 && area.sizeY > 3;
        // A width of 0 sets no lower limit on columns; the limits for the extended tier are
        // already in `extended`.
        if (hasTier(to) && hasTier(from))
            noteTier(destination, source, {.mmxExt = extended, .mmx = true}, 0);
    }
}

// --- Area filters ---

using AreaLayer = PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t, BufferObject *, std::int32_t>;
constexpr WalkRule WholeBands{.shown = {Shown::AsSource, Shown::Own, Shown::Fixed}, .whole = true};
// The operands are destination, source, area, word, element, mode. In the record they stand as
// source, destination, element, area, mode, word, so a change to either order must be made in this
// list, too.
constexpr AreaLayer areaOpen{0x801012, WholeBands, Conversion::Wrap, leading<DispatchAreaOpen>, {1, 0, 4, 2, 5, 3}};
constexpr AreaLayer areaClose{0x801013, WholeBands, Conversion::Wrap, leading<DispatchAreaClose>, {1, 0, 4, 2, 5, 3}};

constexpr Failure NoBlobModule{74, 2, "the blob-analysis module libpelxblob isn't there, or isn't complete"};

// Opening and closing differ only in the layer that is passed in. The binary way depends on the
// blob-analysis module, the grey one doesn't ask for it.
void filterAreas(AreaLayer layer, BufferObject &destination, BufferObject &source, BufferObject *element,
                 std::int32_t area, std::int32_t mode, std::int32_t word)
{
    if (isBinaryFor(mode, source)) {
        // Asked before the walk starts, so that a missing module is reported while the destination
        // is still untouched.
        if (!LoadBlobModule())
            throw NoBlobModule;
        layer.rule.shown = {Shown::Packed, Shown::Packed, Shown::Fixed};
        layer.storing = Conversion::Truth;
    }
    // The operands follow the layer's order, not that of this function's parameters: the word
    // comes before the element and the mode last.
    layer(destination, source, area, word, element, mode);
}

// --- Connectivity map ---

constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &> connectMap{
    0x80100B,
    {.shown = {Shown::Own, Shown::Packed, Shown::Fixed},
     .surroundings = {{1, 1, 1, 1}, Surroundings::Border::Constant, 0, true}},
    Conversion::Wrap,
    DispatchConnectMap,
    {1, 0, 2, always(0)}};

} // namespace

void Erode3x3OverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode)
{
    iterate(erode3x3, destination, source, iterations, mode);
}
void Dilate3x3OverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode)
{
    iterate(dilate3x3, destination, source, iterations, mode);
}

void RankOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t rank,
                    std::int32_t word)
{
    // `entries` is null when there is no element; the operation then runs once for all bands.
    forEachBand(destination, source, element, [=](BufferObject &to, BufferObject &from, BufferObject *entries) {
        rankPixels(to, from, entries, rank, word);
    });
}

// Ranks truth values by counting instead of sorting: among n of them in ascending order, the one
// at place p is set exactly when at least n - p + 1 are set. So the work goes to
// StructElemMatchOverPieces with that number as threshold.
void BinaryRankOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t rank,
                          std::int32_t word)
{
    // Declared out here because `element` points to it until the end of the function.
    std::unique_ptr<BufferObject> predefined;
    if (element == nullptr) {
        const KernelView view = PredefinedElement(word);
        // The predefined shape is written out as a real element, since the matching below takes no
        // null.
        predefined = std::make_unique<BufferObject>(hostSystem(), 1, view.sizeX, view.sizeY, PixelType::S32);
        // Positions outside the shape must be don't-cares, or they would count as entries; the
        // taps then overwrite their own positions.
        fillPixels(predefined->band(0), CORE_DONT_CARE);
        for (const Tap &tap : view.taps)
            fillPixels(predefined->band(0).part(tap.column, tap.row, 1, 1), tap.weight);
        element = predefined.get();
    }
    forEachBand(destination, source, element, [=](BufferObject &to, BufferObject &from, BufferObject *entries) {
        // Counted for each band's entries, as the bands of an element can have different numbers
        // of them.
        const auto count = static_cast<std::int64_t>(KernelView(entries->band(0), CORE_DONT_CARE).taps.size());
        const std::int64_t place = rank == PIM_MEDIAN ? (count + 1) / 2 : rank;
        // With 9 entries the median is place 5 and needs 5 matches, rank 1 needs all 9, and rank 9
        // needs one. Rank 0 gives 10, more than there are entries, and ranks above 9 give 1. The
        // sum is done in 64 bits because an extreme rank would overflow 32.
        StructElemMatchOverPieces(to, from, *entries, BinaryMode | MatchesEnough,
                                  static_cast<std::int32_t>(std::clamp<std::int64_t>(count - place + 1, 1, count + 1)));
    });
}

void ErodeStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                               std::int32_t iterations, std::int32_t mode)
{
    sumByElement(erodeElement, destination, source, element, iterations, mode);
    if (source.type() != PixelType::U32) // for which there is no tier
        noteElementTier(destination, source, element, mode);
}
void DilateStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                                std::int32_t iterations, std::int32_t mode)
{
    sumByElement(dilateElement, destination, source, element, iterations, mode);
    noteElementTier(destination, source, element, mode);
}
void ThinStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                              std::int32_t iterations, std::int32_t mode)
{
    // `true`: only entries of 0 let thinning change a pixel.
    changeByElement(thinElement, destination, source, element, iterations, mode, true);
}
void ThickStructElemOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                               std::int32_t iterations, std::int32_t mode)
{
    changeByElement(thickElement, destination, source, element, iterations, mode, false);
}

void StructElemMatchOverPieces(BufferObject &destination, BufferObject &source, BufferObject &element,
                               std::int32_t flags, std::int32_t threshold)
{
    // With either flag the result is a yes or no for each pixel, without them it is the number of
    // matches. This choice runs through the way the destination is shown and stored.
    const bool binary = isBinaryFor(flags, source), decides = (flags & (MatchesAll | MatchesEnough)) != 0;
    if (binary)
        flags |= BinaryMode;
    ElementLayer layer = matchElement;
    layer.rule.shown = {decides ? binary ? Shown::Truth : Shown::AsSource : Shown::Unpacked, // a count is no pixel
                        binary ? Shown::Truth : Shown::Own, Shown::Fixed};
    layer.rule.surroundings = surroundingsOf(source, element, binary);
    // Keeps what surroundingsOf chose only where every entry has to match; counts and thresholds
    // switch it off.
    layer.rule.surroundings.endsAcross &= (flags & MatchesAll) != 0;
    // A count that is too large for the destination's type wraps around, while decisions become
    // truth values.
    layer.storing = decides ? Conversion::Truth : Conversion::Wrap;
    layer(destination, source, element, flags, threshold);
    noteElementTier(destination, source, element, flags);
}

void ThickOverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode)
{
    changeFigures(thickFigures, destination, source, iterations, mode);
}
void ThinOverPieces(BufferObject &destination, BufferObject &source, std::int32_t iterations, std::int32_t mode)
{
    changeFigures(thinFigures, destination, source, iterations, mode);
}

void AreaOpenOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t area,
                        std::int32_t mode, std::int32_t word)
{
    filterAreas(areaOpen, destination, source, element, area, mode, word);
}
void AreaCloseOverPieces(BufferObject &destination, BufferObject &source, BufferObject *element, std::int32_t area,
                         std::int32_t mode, std::int32_t word)
{
    filterAreas(areaClose, destination, source, element, area, mode, word);
}

void ConnectMapOverPieces(BufferObject &destination, BufferObject &source, BufferObject &table)
{
    // The layer surrounds the source with one pixel of zeros, so pixels at the edge of the image
    // have eight neighbours to look up like the others.
    connectMap(destination, source, table);
}

bool serveMorphologyRecord(const CallObject &record)
{
    // Serving uses only a layer's code, record order and dispatcher, so the unchanged table rows
    // will do, whatever rule the sender's copy had. A new layer must be added here, or its records
    // are answered with false.
    return serveOneOf(record, erode3x3, dilate3x3, rankFilter, erodeElement, dilateElement, thinElement, thickElement,
                      matchElement, thickFigures, thinFigures, areaOpen, areaClose, connectMap);
}

} // namespace pelx::pim
