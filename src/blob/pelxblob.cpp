// The blob-analysis module, built from operations of the imaging module.
#include "blob/pelxblob.h"

#include "core/buffer_object.h"
#include "core/graphics_context.h"
#include "core/pixel_loop.h"
#include "pelxim/pelxim.h"

#include <utility>

using namespace pelx;

namespace {

// Covers every argument that is neither an object's identifier nor a free number: settings,
// conditions, flags, the system.
constexpr Failure UnknownWord{6, 1, "the blob-analysis module doesn't know one of the words that it was given"};
constexpr Failure NoBlobObject{3, 0, "an identifier names no object of the blob-analysis module"};

// A buffer of the module's own, for operations that take identifiers.
class OwnBuffer {
public:
    OwnBuffer() = default;
    OwnBuffer(std::int32_t sizeX, std::int32_t sizeY, PixelType type, std::uint64_t kind = ImageKind)
        : identifier_(registerObject(std::make_unique<BufferObject>(hostSystem(), 1, sizeX, sizeY, type, kind)))
    {
    }
    // Runs with 0 as well, when no buffer was ever made.
    ~OwnBuffer() { unregisterObject(identifier_); }
    // The swap hands the old buffer to the temporary on the right, whose destructor then
    // unregisters it. Declaring this operator also removes the implicit copies, so no identifier
    // gets two owners.
    OwnBuffer &operator=(OwnBuffer &&other) noexcept
    {
        std::swap(identifier_, other.identifier_);
        return *this;
    }
    operator Identifier() const { return identifier_; }

private:
    Identifier identifier_ = 0;
};

// Holds nothing: PblobCalculate counts areas whatever the list says and ignores its identifier.
struct FeatureList : Object {};

// The functions fill this in order: PblobControl sets the first two fields, PblobCalculate makes
// the labels and areas from them, PblobSelect turns those into `selected`, and PblobDraw reads
// only that. A setting changed later has no effect until the next PblobCalculate.
struct BlobResult : Object {
    std::uint32_t connectivity = PIM_EIGHT_NEIGHBOURS;
    bool ofZeros = false;
    OwnBuffer labels;                 // the number of each pixel's region, from 1
    std::vector<std::uint32_t> areas; // of each region, and of the rest at 0
    OwnBuffer selected;               // 1-bit: the pixels of the selected regions
};

// The frame of every function: a lack of memory becomes an error, and nothing runs after one.
template <class Work>
void serve(Work &&work)
{
    ThreadContext &context = currentThread();
    if (!context.failed())
        reportingFailures(context, NoTemporaryMemory, work);
}

template <class T>
CoreIdentifier makeObject(CoreIdentifier system, std::int32_t flags)
{
    // Stays 0 if the thread had already failed or the work throws, which is how callers learn that
    // there is no object.
    CoreIdentifier identifier = 0;
    serve([&] {
        if (system != CORE_HOST_SYSTEM || flags != 0)
            throw UnknownWord;
        identifier = registerObject(std::make_unique<T>());
    });
    return identifier;
}

// Calls work(object) with what an identifier names, if all words are known.
template <class T, class Work>
void withObject(CoreIdentifier identifier, bool wordsKnown, Work &&work)
{
    serve([&] {
        // The identifier is looked up before the words are judged, and the work starts only when
        // both are right, so a refused call leaves the object unchanged.
        T &object = findObject<T>(currentThread(), identifier, NoBlobObject);
        if (!wordsKnown)
            throw UnknownWord;
        work(object);
    });
}

// How many pixels have each label. Neighbours mostly share one.
std::vector<std::uint32_t> countLabels(const HostBuffer &labels)
{
    // Starts with one entry, so index 0 is the background even if no pixel has label 0.
    std::vector<std::uint32_t> counts(1);
    for (std::int32_t y = 0; y < labels.sizeY; ++y) {
        const std::uint32_t *const row = rowsOf<const std::uint32_t>(labels).row(y);
        // Each turn takes one run of equal labels and adds its length once. The row 0 0 5 5 5 adds
        // 2 to entry 0, then grows the list to six entries and adds 3 to entry 5.
        for (std::int32_t x = 0, first = 0; x < labels.sizeX; first = x) {
            const std::uint32_t label = row[x];
            while (x < labels.sizeX && row[x] == label)
                ++x;
            // Added as std::size_t, because in 32 bits the highest label plus 1 would wrap to 0.
            if (label >= counts.size())
                counts.resize(label + std::size_t{1});
            counts[label] += static_cast<std::uint32_t>(x - first);
        }
    }
    return counts;
}

} // namespace

CoreIdentifier PblobAllocFeatureList(CoreIdentifier system, std::int32_t flags)
{
    return makeObject<FeatureList>(system, flags);
}

CoreIdentifier PblobAllocResult(CoreIdentifier system, std::int32_t flags)
{
    return makeObject<BlobResult>(system, flags);
}

void PblobControl(CoreIdentifier result, std::int32_t setting, double value)
{
    // The comparisons are exact, so the later cast of the value loses nothing.
    const bool connectivity =
        setting == PBLOB_CONNECTIVITY && (value == PIM_FOUR_NEIGHBOURS || value == PIM_EIGHT_NEIGHBOURS);
    // Regions of ones are only the initial state; no word returns to them.
    const bool ofZeros = setting == PBLOB_REGIONS && value == PBLOB_OF_ZEROS;
    withObject<BlobResult>(result, connectivity || ofZeros, [=](BlobResult &blobs) {
        if (connectivity)
            blobs.connectivity = static_cast<std::uint32_t>(value);
        else
            blobs.ofZeros = true;
    });
}

// Only checks that the list exists and the feature is known.
void PblobSelectFeature(CoreIdentifier features, std::int32_t feature)
{
    // The area is the only one, and always measured.
    withObject<FeatureList>(features, feature == PBLOB_AREA, [](FeatureList &) {});
}

void PblobCalculate(CoreIdentifier source, CoreIdentifier grey, CoreIdentifier, CoreIdentifier result)
{
    withObject<BlobResult>(result, grey == 0, [=](BlobResult &blobs) {
        const BufferObject &image = CoreBufferFromId(currentThread(), source);
        // Both buffers are made anew, as the source may have another size than last time.
        blobs.selected = OwnBuffer(image.sizeX(), image.sizeY(), PixelType::Binary);
        blobs.labels = OwnBuffer(image.sizeX(), image.sizeY(), PixelType::U32);
        // Here `selected` is only scratch space for the inverted source, in which the zeros to be
        // labelled are ones. PblobSelect overwrites it.
        if (blobs.ofZeros)
            PimArith(source, 0, blobs.selected, PIM_NOT);
        PimLabel(blobs.ofZeros ? blobs.selected : source, blobs.labels, blobs.connectivity | PIM_LABEL_NONZERO);
        blobs.areas = countLabels(CoreBufferFromId(currentThread(), blobs.labels).band(0));
    });
}

void PblobSelect(CoreIdentifier result, std::int32_t selection, std::int32_t feature, std::int32_t condition,
                 double low, double)
{
    const bool known = selection == PBLOB_KEEP_ONLY && feature == PBLOB_AREA && condition == PBLOB_AT_LEAST;
    withObject<BlobResult>(result, known, [=](BlobResult &blobs) {
        std::vector<std::uint8_t> kept;
        // Builds a table from label to 0 or 1. With areas 50, 3, 12 and a `low` of 10 it is 0, 0,
        // 1: the background is dropped despite its size.
        for (const std::uint32_t area : blobs.areas)
            kept.push_back(!kept.empty() && area >= low); // the first one is the background
        // One entry for each label up to the highest, so PblobCalculate must have run before.
        const OwnBuffer table(static_cast<std::int32_t>(kept.size()), 1, PixelType::U8, LookUpTableKind);
        CoreBufPut2d(table, kept.data());
        PimLutMap(blobs.labels, blobs.selected, table);
    });
}

void PblobDraw(CoreIdentifier graphics, CoreIdentifier result, CoreIdentifier destination, std::uint32_t what,
               std::uint32_t which, std::uint32_t control)
{
    const bool known = what == PBLOB_DRAW_PIXELS && which == PBLOB_SELECTED && control == PBLOB_DEFAULT;
    withObject<BlobResult>(result, known, [=](const BlobResult &blobs) {
        // In a 1-bit image any drawing value but 0 means setting pixels, which is a plain OR.
        if (findObject<GraphicsContext>(currentThread(), graphics, NoGraphicsContext).drawingValue != 0)
            return PimArith(destination, blobs.selected, destination, PIM_OR);
        // Clears the selected pixels in two steps: NOT (NOT d OR s) is d AND NOT s. A pixel of 1
        // becomes 0, then 1 again where s is 0, but 0 where s is 1. In between, the destination is
        // inverted.
        PimArith(destination, 0, destination, PIM_NOT);
        PimArith(destination, blobs.selected, destination, PIM_NOR);
    });
}

// Not run through serve(), so objects can be freed after an error too.
void PblobFree(CoreIdentifier object) { unregisterObject(object); }
