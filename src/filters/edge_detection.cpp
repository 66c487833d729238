// Edge detection: the choice of the tier, and the way through the runs.
#include "filters/edge_detection.h"

#include "convolve/predefined_filters.h"
#include "pelxim/pelxim.h"

namespace pelx::pim {

namespace {

// The types that hold the sums of integer pixels.
template <class S>
using SumOf =
    std::conditional_t<sizeof(S) == 1, std::int16_t, std::conditional_t<sizeof(S) == 2, std::int32_t, std::uint32_t>>;

} // namespace

// All choices are made here once, from the images' types and the control word. One of the two
// results must be there: without a magnitude the angle is dereferenced unchecked.
EdgeDetection::EdgeDetection(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source,
                             std::int32_t control, std::int32_t threshold)
    : fastMagnitude_((control & PIM_FAST_MAGNITUDE) != 0)
{
    HostBuffer first = magnitude != nullptr ? *magnitude : *angle;
    const PixelType type = angle != nullptr ? angle->type : first.type;
    const bool reserved = (control & PIM_MARK_NO_EDGE) != 0;
    const bool narrow = isNarrow(first.type) && isNarrow(type) && isNarrow(source.type);

    // The tier is chosen by the whole image's width, so that a narrow piece doesn't get another
    // one than its neighbours.
    first.sizeX = first.wholeSizeX;
    const HostBuffer *const sources[] = {&source};
    const Tier tier =
        chooseTier(first, sources, {.mmxExt = narrow && !reserved, .sse = false, .mmx = narrow && source.depth() == 8},
                   {.extended = 10, .mmx = 6});
    const bool real = isFloat(first.type) || isFloat(type) || isFloat(source.type);
    angles_ = {tier, type, (control & PIM_FAST_ANGLE) != 0, reserved, real};

    if (tier == Tier::Extended) {
        // A group is cleared where its strongest edge is at most the limit: threshold 5 gives 4,
        // so a group that reaches 4.2 keeps its angles. Thresholds up to 1 give no positive limit,
        // and storeAngles then clears no group.
        weak_ = {WeakEdges::Zero, threshold - 1.0, false};
        return;
    }
    // An exact magnitude counts as the integer that it is rounded to, where it would be written into an image of those.
    const double rounding = fastMagnitude_ || isFloat(first.type) ? 0 : 0.5;
    // With threshold 5 and exact magnitudes for an integer image the limit is 4.5: 4.6, which
    // would be stored as 5, is an edge.
    const bool marked = threshold > 0 && (tier == Tier::Portable || reserved);
    weak_ = {marked ? WeakEdges::Marked : WeakEdges::Stay, threshold - rounding, reserved};
}

std::optional<double> EdgeDetection::marker() const
{
    return weak_.angles == WeakEdges::Marked ? std::optional(highestValue(angles_.type)) : std::nullopt;
}

bool EdgeDetection::leavesPixels() const
{
    // In float images a magnitude that is no number leaves its pixel; elsewhere weak edges do,
    // unless they are marked or zeroed.
    return angles_.real || (weak_.angles == WeakEdges::Stay && weak_.limit > 0);
}

void EdgeDetection::operator()(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source) const
{
    // Without angles the threshold plays no part, so a plain gradient filter does. This way ends
    // before recordTier.
    if (angle == nullptr && fastMagnitude_ && isNarrow(magnitude->type) && isNarrow(source.type))
        return DispatchGradientFilter(*magnitude, source, 2);
    if (angles_.tier == Tier::Portable)
        detect<double>(magnitude, angle, source);
    else
        detect<float>(magnitude, angle, source);
    recordTier(angles_.tier);
}

template <class Real>
void EdgeDetection::detect(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source) const
{
    EdgeRun<Real> run;
    for (std::int32_t y = 0; y < source.sizeY; ++y)
        for (std::int32_t x = 0; x < source.sizeX; x += run.count) {
            const std::int32_t left = source.sizeX - x;
            // A row of 2050 pixels gives runs of 1024 and 1026, not a rest of 2, since
            // clearWeakGroups reads eight pixels at once. The longest run, 1031, fits the
            // capacity, and starts at multiples of 1024 keep the groups aligned.
            run.count = left < EdgeRunLength + EdgeGroup ? left : EdgeRunLength;
            visitPixelType(source.type, [&]<class S> {
                const auto row = [&](std::int32_t at) { return rowsOf<const S>(source).row(at) + x - 1; };
                if (std::is_floating_point_v<S> || angles_.real)
                    findGradients<float>(run, row(y - 1), row(y), row(y + 1));
                else
                    findGradients<SumOf<S>>(run, row(y - 1), row(y), row(y + 1));
            });
            // Needed even where no magnitude is wanted: storeAngles compares it with the limit.
            findMagnitudes(run, fastMagnitude_, angles_.real);
            if (magnitude != nullptr)
                visitPixelType(magnitude->type,
                               [&]<class M> { storeMagnitudes(rowsOf<M>(*magnitude).row(y) + x, run); });
            if (angle == nullptr)
                continue;
            angles_(run.angle, run.x, run.y, run.count);
            visitPixelType(angle->type, [&]<class A> { storeAngles(rowsOf<A>(*angle).row(y) + x, run, weak_); });
        }
}

void DispatchEdgeDetect(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source,
                        std::int32_t control, std::int32_t threshold)
{
    if (magnitude != nullptr || angle != nullptr)
        EdgeDetection(magnitude, angle, source, control, threshold)(magnitude, angle, source);
}

} // namespace pelx::pim
