// Morphology with structuring elements.
#include "morphology/element_operations.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "morphology/order.h"
#include "morphology/window.h"
#include "pelx/pelx.h"

namespace pelx::pim {

namespace {

// --- Grey dilation and erosion: the highest sum, the lowest difference ---

template <class Entry>
void foldRows(const HostBuffer &destination, const HostBuffer &corner, const Window<Entry> &window)
{
    forEachRun(destination, corner, [&](std::int32_t x, std::int32_t y, std::int32_t length, const RunSource &source) {
        window.fold(rowsOf<typename Entry::Pixel>(destination).row(y) + x, length, source);
    });
}

// Joins lines that cover `length` pixels each, five by five, into longer ones, which reach as much further as their
// piece is smaller. Not inlined: the loop needs all of the processor's registers.
template <class Extreme, class T>
[[gnu::noinline]] void joinLines(const HostBuffer &joined, const HostBuffer &lines, std::int32_t length)
{
    const std::int32_t right = lines.sizeX - joined.sizeX, down = lines.sizeY - joined.sizeY;
    const auto line = [&](std::int32_t k) {
        return rowsOf<T>(
            lines.part(std::min(k * length, right), std::min(k * length, down), joined.sizeX, joined.sizeY));
    };
    const auto join = [](T a, T b, T c) { return Extreme::of(Extreme::of(a, b), c); };
    if (2 * length >= std::max(right, down)) // further lines would be the third one again
        return forEachPixel<T>(joined, join, line(0), line(1), line(2));
    const auto joinFive = [=](T a, T b, T c, T d, T e) { return join(join(a, b, c), d, e); };
    forEachPixel<T>(joined, joinFive, line(0), line(1), line(2), line(3), line(4));
}

// Calls visitor(results, pixels) for blocks of a destination, with the pixels that lie under the element there.
template <class Visitor>
void forEachBlock(const HostBuffer &destination, const HostBuffer &corner, const KernelView &element,
                  std::int32_t height, Visitor visitor)
{
    for (std::int32_t y = 0; y < destination.sizeY; y += height)
        for (std::int32_t x = 0; x < destination.sizeX; x += RunLength) {
            const HostBuffer results = destination.part(x, y, std::min(RunLength, destination.sizeX - x),
                                                        std::min(height, destination.sizeY - y));
            visitor(results, corner.part(x, y, results.sizeX + element.sizeX - 1, results.sizeY + element.sizeY - 1));
        }
}

// A rectangle of several entries: lines grow down its columns, then across its rows, to and fro between two blocks that
// stay in the cache.
template <class Extreme, class T>
void foldRectangle(const HostBuffer &destination, const HostBuffer &corner, const KernelView &element)
{
    // Low blocks fit into the fastest cache. But with more than five rows neighbouring blocks compute some lines twice,
    // high ones fewer of them.
    const std::int32_t height = element.sizeY <= 5 ? 4 : std::max(64, element.sizeY);
    const auto makeBlock = [&] {
        return makeWorkPiece(*destination.system, std::min(RunLength, destination.sizeX) + element.sizeX - 1,
                             std::min(height, destination.sizeY) + element.sizeY - 1, corner.type, Contents::Anything);
    };
    const WorkPiece blocks[] = {makeBlock(), makeBlock()};
    std::size_t block = 0;
    forEachBlock(destination, corner, element, height, [&](const HostBuffer &results, HostBuffer lines) {
        for (const bool down : {true, false}) {
            const std::int32_t longest = down ? element.sizeY : element.sizeX;
            for (std::int32_t length = 1; length < longest; length *= 5) {
                const std::int32_t growth = std::min(4 * length, longest - length);
                const std::int32_t sizeX = lines.sizeX - (down ? 0 : growth), sizeY = lines.sizeY - (down ? growth : 0);
                const bool last = sizeX == results.sizeX && sizeY == results.sizeY;
                const HostBuffer joined = last ? results : blocks[block].piece.part(0, 0, sizeX, sizeY);
                joinLines<Extreme, T>(joined, lines, length);
                lines = joined;
                block = 1 - block;
            }
        }
    });
}

// Covers an element with runs of 1, 2, 4, ... pixels: one for each gapless part of its rows, or two that overlap. The
// pixels under such a tap are the best ones of its run: `rows` of them for runs of one pixel, below them those for two.
std::vector<Tap> coverWithRuns(std::span<const Tap> entries, std::int32_t rows)
{
    std::vector<Tap> runs;
    for (std::size_t first = 0, next = 0; first < entries.size(); first = next) {
        const auto &[column, row, weight] = entries[first];
        std::int32_t length = 0;
        for (; next < entries.size() && entries[next].row == row && entries[next].column == column + length; ++next)
            ++length;
        const std::int32_t level = std::bit_width(static_cast<std::uint32_t>(length)) - 1, rest = length - (1 << level);
        runs.push_back({column, level * rows + row, 0});
        if (rest > 0)
            runs.push_back({column + rest, level * rows + row, 0});
    }
    return runs;
}

// Any other element. Returns false where runs don't pay, for it has few entries or many gaps.
template <class Extreme, class T>
bool foldRuns(const HostBuffer &destination, const HostBuffer &corner, const KernelView &element)
{
    const std::int32_t height = std::min(std::max(64, element.sizeY), destination.sizeY);
    const std::int32_t rows = height + element.sizeY - 1;
    const std::int32_t levels = std::bit_width(static_cast<std::uint32_t>(element.sizeX));
    const std::vector<Tap> runs = coverWithRuns(element.taps, rows);
    if (runs.size() + 5 * static_cast<std::size_t>(levels) >= element.taps.size()) // a level takes as long as 5 entries
        return false;
    const Window<PixelEntry<Extreme, T>> window(runs);
    const WorkPiece work =
        makeWorkPiece(*destination.system, std::min(RunLength, destination.sizeX) + element.sizeX - 1, levels * rows,
                      corner.type, Contents::Anything);
    forEachBlock(destination, corner, element, height, [&](const HostBuffer &results, const HostBuffer &pixels) {
        HostBuffer best = work.piece.part(0, 0, pixels.sizeX, pixels.sizeY);
        copyPixels(best, pixels);
        for (std::int32_t level = 1; level < levels; ++level) {
            const std::int32_t half = 1 << (level - 1);
            const HostBuffer joined = work.piece.part(0, level * rows, best.sizeX - half, best.sizeY);
            forEachPixel<T>(
                joined, [](T left, T right) { return Extreme::of(left, right); }, rowsOf<T>(best),
                rowsOf<T>(best.part(half, 0, joined.sizeX, joined.sizeY)));
            best = joined;
        }
        foldRows(results, work.piece, window);
    });
    return true;
}

// The best pixel under an element, whatever its entries hold.
template <class Extreme>
void foldPixels(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    const HostBuffer corner = cornerOf(source, element);
    const std::size_t entries = element.taps.size();
    visitOrder<Extreme>(corner, [&]<class Order, class T> {
        try {
            if (element.isComplete() && entries > 1)
                return foldRectangle<Order, T>(destination, corner, element);
            if (entries > 16 && foldRuns<Order, T>(destination, corner, element))
                return;
        } catch (const std::bad_alloc &) { // entry by entry, then: of several iterations no later one may fail
        }
        foldRows(destination, corner, Window<PixelEntry<Order, T>>(element.taps));
    });
}

template <class Extreme>
void foldSums(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    if (std::ranges::all_of(element.taps, [](const Tap &tap) { return tap.weight == 0; }))
        return foldPixels<Extreme>(destination, source, element);
    const HostBuffer corner = cornerOf(source, element);
    visitOrder<Extreme>(
        corner, [&]<class Order, class T> { foldRows(destination, corner, Window<SumEntry<Order, T>>(element.taps)); });
}

// --- Counts ---

// Calls use(x, y, length, counts) for every run, with the number of pixels that equal their entries. They are as wide
// as the pixels, or 32 bits where that is too little: then they are added up from groups.
template <class T, class Use>
void countAgreeing(const HostBuffer &destination, const HostBuffer &corner, std::span<const Tap> taps, Use use)
{
    using Count = typename CountEntry<T>::Result;
    constexpr std::size_t most = std::numeric_limits<Count>::max() - 1; // so that one more can be asked for
    std::vector<Window<CountEntry<T>>> groups;
    for (std::size_t k = 0; k == 0 || k < taps.size(); k += most)
        groups.emplace_back(taps.subspan(k, std::min(most, taps.size() - k)));
    forEachRun(destination, corner, [&](std::int32_t x, std::int32_t y, std::int32_t length, const RunSource &source) {
        alignas(64) Count counts[RunLength];
        groups[0].fold(counts, length, source);
        if (groups.size() == 1)
            return use(x, y, length, counts);
        alignas(64) std::uint32_t sums[RunLength];
        std::copy_n(counts, length, sums);
        for (std::size_t k = 1; k < groups.size(); ++k) {
            groups[k].fold(counts, length, source);
            for (std::int32_t at = 0; at < length; ++at)
                sums[at] += counts[at];
        }
        use(x, y, length, sums);
    });
}

// What a count decides: from a limit on a pixel becomes all ones or 0, else it stays or becomes 0.
struct Decision {
    std::size_t limit;
    bool result = true;
    bool stays = false;
};

template <class T, class Count>
void decideRun(T *results, std::int32_t length, const Count *counts, const T *pixels, Count limit,
               const Decision &decision)
{
    const T met = decision.result ? AllOnes<T> : T{0};
    if (decision.stays) {
        VECTORISE
        for (std::int32_t x = 0; x < length; ++x) {
            const T pixel = pixels[x];
            results[x] = counts[x] >= limit ? met : pixel;
        }
    } else {
        VECTORISE
        for (std::int32_t x = 0; x < length; ++x)
            results[x] = counts[x] >= limit ? met : T{0};
    }
}

void decide(const HostBuffer &destination, const HostBuffer &source, const KernelView &element,
            const Decision &decision)
{
    const std::size_t limit = std::min(decision.limit, element.taps.size() + 1);
    visitPixelBits(source.type, [&]<class T> {
        countAgreeing<T>(destination, cornerOf(source, element), element.taps,
                         [&]<class Count>(std::int32_t x, std::int32_t y, std::int32_t length, const Count *counts) {
                             decideRun(rowsOf<T>(destination).row(y) + x, length, counts, rowsOf<T>(source).row(y) + x,
                                       static_cast<Count>(limit), decision);
                         });
    });
}

// --- Binary mode: entries are 0 or 255, as the pixels are ---

KernelView binaryElement(const HostBuffer &element, bool inverted = false)
{
    KernelView result(element, CORE_DONT_CARE);
    for (Tap &tap : result.taps)
        tap.weight = (tap.weight != 0) != inverted ? 255 : 0;
    return result;
}

// Where all entries are alike, and one pixel or all must equal them, the lowest or the highest pixel tells.
void decideMask(const HostBuffer &destination, const HostBuffer &source, const KernelView &element,
                const Decision &decision)
{
    const std::vector<Tap> &taps = element.taps;
    const bool one = decision.limit == 1;
    if (taps.empty() || !(one || decision.limit == taps.size()) ||
        std::ranges::any_of(taps, [&](const Tap &tap) { return tap.weight != taps[0].weight; }))
        return decide(destination, source, element, decision);
    const auto entry = static_cast<std::uint8_t>(taps[0].weight);
    ((entry != 0) == one ? foldPixels<Highest> : foldPixels<Lowest>)(destination, source, element);
    const std::uint8_t met = decision.result ? 255 : 0, kept = decision.stays ? 255 : 0;
    const auto result = [=](std::uint8_t best, std::uint8_t pixel) { return best == entry ? met : pixel & kept; };
    forEachPixel<std::uint8_t>(destination, result, rowsOf<std::uint8_t>(destination), rowsOf<std::uint8_t>(source));
}

// --- Thickening and thinning ---

// Floats always take the order of numbers: to look for missing pixels before each mask would take longer.
template <class Extreme, class T>
using OrderFor = std::conditional_t<std::is_floating_point_v<T>, OfNumbers<Extreme>, Extreme>;

// Where only missing pixels lie under one kind of entries, its extreme is a NaN. The comparisons are written so that it
// hinders no change, as if there were no such entries.
struct Thickening {
    template <class T>
    static constexpr bool changes(T pixel, T high, T low)
    {
        return !(high > pixel) && pixel < low;
    }
    template <class T>
    static constexpr T result(T, T low)
    {
        return low;
    }
};
struct Thinning {
    template <class T>
    static constexpr bool changes(T pixel, T high, T low)
    {
        return high < pixel && !(pixel > low);
    }
    template <class T>
    static constexpr T result(T high, T)
    {
        return high;
    }
};

// The pixels under one kind of entries for a mask: up to four, filled up with the last one, so that one loop serves
// all.
template <class T>
std::array<const T *, 4> pixelsUnder(const RunSource &source, std::span<const Tap> taps)
{
    std::array<const T *, 4> pixels;
    for (std::size_t k = 0; k < 4; ++k)
        pixels[k] = source.under<T>(taps[taps.size() - 1 - std::min(k, taps.size() - 1)]);
    return pixels;
}

template <class Extreme, class T>
T extremeOf(const std::array<const T *, 4> &pixels, std::int32_t x)
{
    T best = Extreme::template start<T>;
    best = Extreme::of(best, pixels[0][x]);
    best = Extreme::of(best, pixels[1][x]);
    best = Extreme::of(best, pixels[2][x]);
    return Extreme::of(best, pixels[3][x]);
}

// Writes a run of results from functions that tell the extremes of pixel x. Returns whether any differs from its pixel.
template <class Rule, class T, class High, class Low>
bool changeRun(T *results, const T *pixels, std::int32_t length, High highest, Low lowest)
{
    // As wide as the pixels: then the compiler vectorises it.
    Unsigned<sizeof(T)> changed = 0;
    VECTORISE
    for (std::int32_t x = 0; x < length; ++x) {
        const T pixel = pixels[x], high = highest(x), low = lowest(x);
        const bool changes = Rule::changes(pixel, high, low);
        changed |= changes;
        results[x] = changes ? Rule::result(high, low) : pixel;
    }
    return changed != 0;
}

template <class Rule>
bool change(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    std::vector<Tap> background, foreground;
    for (const Tap &tap : element.taps)
        (tap.weight == 0 ? background : foreground).push_back(tap);
    const auto isFew = [](const std::vector<Tap> &taps) { return !taps.empty() && taps.size() <= 4; };
    bool changed = false;
    visitPixelType(source.type, [&]<class T> {
        using High = OrderFor<Highest, T>;
        using Low = OrderFor<Lowest, T>;
        const Window<PixelEntry<High, T>> highest(background);
        const Window<PixelEntry<Low, T>> lowest(foreground);
        forEachRun(destination, cornerOf(source, element),
                   [&](std::int32_t x, std::int32_t y, std::int32_t length, const RunSource &run) {
                       T *const results = rowsOf<T>(destination).row(y) + x;
                       const T *const pixels = rowsOf<T>(source).row(y) + x;
                       if (isFew(background) && isFew(foreground)) {
                           changed |= changeRun<Rule>(
                               results, pixels, length,
                               [under = pixelsUnder<T>(run, background)](std::int32_t at) {
                                   return extremeOf<High>(under, at);
                               },
                               [under = pixelsUnder<T>(run, foreground)](std::int32_t at) {
                                   return extremeOf<Low>(under, at);
                               });
                           return;
                       }
                       alignas(64) T high[RunLength], low[RunLength];
                       highest.fold(high, length, run);
                       lowest.fold(low, length, run);
                       changed |= changeRun<Rule>(
                           results, pixels, length, [&high](std::int32_t at) { return high[at]; },
                           [&low](std::int32_t at) { return low[at]; });
                   });
    });
    return changed;
}

} // namespace

void DispatchDilateStructElem(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                              std::int32_t mode)
{
    if ((mode & BinaryMode) != 0)
        return decideMask(destination, source, binaryElement(element), {.limit = 1, .result = true, .stays = true});
    foldSums<Highest>(destination, source, KernelView(element, CORE_DONT_CARE));
}

void DispatchErodeStructElem(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                             std::int32_t mode)
{
    if ((mode & BinaryMode) != 0) // inverted entries count the pixels that fail
        return decideMask(destination, source, binaryElement(element, true),
                          {.limit = 1, .result = false, .stays = true});
    KernelView heights(element, CORE_DONT_CARE);
    for (Tap &tap : heights.taps)
        tap.weight = -tap.weight;
    foldSums<Lowest>(destination, source, heights);
}

void DispatchStructElemMatch(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                             std::int32_t flags, std::int32_t threshold)
{
    const bool binary = (flags & BinaryMode) != 0;
    const KernelView view = binary ? binaryElement(element) : KernelView(element, CORE_DONT_CARE);
    const auto decideBy = binary ? decideMask : decide;
    if ((flags & MatchesAll) != 0)
        return decideBy(destination, source, view, {.limit = view.taps.size()});
    if ((flags & MatchesEnough) != 0)
        return decideBy(destination, source, view, {.limit = static_cast<std::size_t>(std::max(threshold, 0))});
    visitPixelBits(source.type, [&]<class T> {
        countAgreeing<T>(destination, cornerOf(source, view), view.taps,
                         [&]<class Count>(std::int32_t x, std::int32_t y, std::int32_t length, Count *counts) {
                             copyPixels(destination.part(x, y, length, 1), pieceOver(counts, length));
                         });
    });
}

void DispatchThick(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element,
                   std::int32_t mode)
{
    if ((mode & BinaryMode) == 0) {
        thicken(destination, source, KernelView(element, CORE_DONT_CARE));
        return;
    }
    const KernelView pattern = binaryElement(element);
    decideMask(destination, source, pattern, {.limit = pattern.taps.size(), .result = true, .stays = true});
}

void DispatchThin(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &element, std::int32_t mode)
{
    if ((mode & BinaryMode) == 0) {
        thin(destination, source, KernelView(element, CORE_DONT_CARE));
        return;
    }
    const KernelView pattern = binaryElement(element);
    decideMask(destination, source, pattern, {.limit = pattern.taps.size(), .result = false, .stays = true});
}

void lowestUnder(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    foldPixels<Lowest>(destination, source, element);
}
void highestUnder(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    foldPixels<Highest>(destination, source, element);
}

bool thicken(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    return change<Thickening>(destination, source, element);
}
bool thin(const HostBuffer &destination, const HostBuffer &source, const KernelView &element)
{
    return change<Thinning>(destination, source, element);
}

} // namespace pelx::pim
