// Morphology on whole buffers.
#include "layers/morphology_layers.h"

#include "core/processor_tier.h"
#include "morphology/connectivity_map.h"
#include "morphology/erosion.h"
#include "morphology/rank_filter.h"
#include "pelxim/pelxim.h"

#include <algorithm>

namespace pelx::pim {

namespace {

// --- Tiers: they change no result. The layers note them, since pieces don't tell the images' types. ---

constexpr bool isNarrow(PixelType type) { return depthOf(type) == 8 || depthOf(type) == 16; }

// From so many columns on.
void noteTier(const BufferObject &destination, const BufferObject &source, const TierSupport &support,
              std::int32_t width)
{
    const HostBuffer area = destination.band(0).part(0, 0, std::min(destination.sizeX(), source.sizeX()),
                                                     std::min(destination.sizeY(), source.sizeY()));
    const HostBuffer *const sources[] = {&source.band(0)};
    recordTier(chooseTier(area, sources, support, {.extended = width, .mmx = width}));
}

// --- Erosion and dilation ---

using IteratedLayer = PieceLayer<BufferObject &, BufferObject &, std::int32_t, std::int32_t>;
constexpr WalkRule ChosenPixels{.shown = {Shown::AsSource, Shown::Own}};
constexpr IteratedLayer erode3x3{0x801002, ChosenPixels, Conversion::Wrap, DispatchErode3x3, {1, 0, 2, 3}};
constexpr IteratedLayer dilate3x3{0x801001, ChosenPixels, Conversion::Wrap, DispatchDilate3x3, {1, 0, 2, 3}};

void iterate(IteratedLayer layer, BufferObject &destination, BufferObject &source, std::int32_t iterations,
             std::int32_t mode)
{
    const std::int32_t sizeX = std::min(destination.sizeX(), source.sizeX());
    const std::int32_t sizeY = std::min(destination.sizeY(), source.sizeY());
    const std::int32_t reach = std::clamp(iterations, 0, sizeY - 1);
    layer.rule.surroundings = {{0, reach, 0, reach}, Surroundings::Border::Missing, 0, true};
    if ((mode & BinaryMode) != 0) {
        layer.rule.shown = {Shown::Packed, Shown::Packed};
        layer.storing = Conversion::Truth;
        return layer(destination, source, iterations, mode);
    }
    layer(destination, source, iterations, mode);
    if (isNarrow(destination.type()) && isNarrow(source.type()) && iterations <= std::min(sizeX, sizeY) / 2)
        noteTier(destination, source, {.mmxExt = true}, 9);
}

// --- Rank filter ---

using RankLayer = PieceLayer<BufferObject &, BufferObject &, BufferObject *, std::int32_t, std::int32_t>;
constexpr RankLayer rankFilter{0x2800E09,
                               {.shown = {Shown::AsSource, Shown::Unpacked, Shown::Fixed}},
                               Conversion::Wrap,
                               DispatchRank,
                               {1, 0, 2, 3, 4}};

// --- Connectivity map ---

// The last operand stands in the place of a flag that only other systems know.
constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, std::int32_t> connectMap{
    0x80100B,
    {.shown = {Shown::Own, Shown::Packed, Shown::Fixed},
     .surroundings = {{1, 1, 1, 1}, Surroundings::Border::Constant, 0, true}},
    Conversion::Wrap,
    [](const HostBuffer &destination, const HostBuffer &source, const HostBuffer &table, std::int32_t) {
        DispatchConnectMap(destination, source, table);
    },
    {1, 0, 2, 3}};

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
    const auto flags = static_cast<std::uint32_t>(word) & (PIM_INSIDE | PIM_ANY_BORDER);
    const KernelView view = element != nullptr ? KernelView(element->band(0), CORE_DONT_CARE) : PredefinedElement(word);
    if (view.taps.empty())
        return;
    KernelAttributes attributes{.centreX = view.centreX, .centreY = view.centreY};
    if (element != nullptr)
        attributes = element->kernelAttributes();
    else if (flags != 0)
        attributes.overscan = CORE_OVERSCAN_NONE;
    WalkRule rule = rankFilter.rule;
    rule.surroundings = Surroundings::of(view.sizeX, view.sizeY, attributes);
    rankFilter(rule, destination, source, element, rank, word);

    const PixelType to = destination.type(), from = source.type();
    if (depthOf(to) == depthOf(from) && !isFloat(to) && !isFloat(from) && !isBinary(to))
        noteTier(destination, source,
                 {.mmxExt = isNarrow(to) && (static_cast<std::uint32_t>(word) ^ flags) == PIM_SQUARE_3, .mmx = true},
                 9);
}

void ConnectMapOverPieces(BufferObject &destination, BufferObject &source, BufferObject &table)
{
    connectMap(destination, source, table, 0);
}

bool serveMorphologyRecord(const CallObject &record)
{
    return serveOneOf(record, erode3x3, dilate3x3, rankFilter, connectMap);
}

} // namespace pelx::pim
