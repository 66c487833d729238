// Distance maps in two passes over the rows, down and up. A row takes the shortest ways that come from the finished row
// beside it, and then those that come along the row, from the left on the way down and from the right on the way up.
#include "segmentation/distance.h"

#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "core/processor_tier.h"
#include "pelxim/pelxim.h"

#include <vector>

namespace pelx::pim {

namespace {

struct Metric {
    int straight, diagonal; // lengths of the steps to the neighbours
    int unit;               // by which the map is divided in the end
};

constexpr Metric metricOf(std::int32_t code)
{
    return code == PIM_CITY_BLOCK ? Metric{1, 2, 1} : code == PIM_CHESSBOARD ? Metric{1, 1, 1} : Metric{3, 4, 3};
}

// The largest distance that a pixel of type D takes, also where there is no way. Wide types leave room for a step more.
template <class D>
constexpr std::uint32_t Largest = [] {
    if (std::is_floating_point_v<D>)
        return (1u << 24) - 5;
    const auto highest = static_cast<std::uint32_t>(std::numeric_limits<D>::max());
    return sizeof(D) == 4 ? highest - 4 : std::min(highest, 32767u);
}();

// What distances are computed in: all sums are cut to the largest one before they are made.
template <class D>
using Length =
    std::conditional_t<sizeof(D) == 1, std::uint8_t, std::conditional_t<sizeof(D) == 2, std::int16_t, std::uint32_t>>;

// The row that is being made, the finished one beside it, and one for intermediate results. Beyond both ends they hold
// the largest distance.
template <class D>
class DistanceRows {
    using L = Length<D>;
    static constexpr std::int32_t Block = 64;
    static constexpr L largest = static_cast<L>(Largest<D>);

public:
    DistanceRows(std::int32_t sizeX, const Metric &metric)
        : sizeX_(sizeX), metric_(metric), memory_(3 * (static_cast<std::size_t>(sizeX) + 2 * Block), largest)
    {
        for (std::size_t row = 0; row < 3; ++row)
            rows_[row] = memory_.data() + row * (memory_.size() / 3) + Block;
    }

    L *row() { return rows_[0]; }

    // The next pass starts at the other end of the image, where no row is finished.
    void turn() { std::fill_n(rows_[1], sizeX_, largest); }

    // From what each pixel of the row knows by itself to its distance. Side is where ways along the row come from, -1
    // or 1. They look serial and needn't be: the pixels 1, 2, 4, ... 32 to the side, one after the other, bring all
    // ways of up to 63 steps, and then whole blocks follow each other. The result is valid until the next one.
    template <std::int32_t Side>
    const L *finish()
    {
        takeFromBeside(rows_[2], rows_[0], rows_[1], sizeX_, metric_);
        for (std::int32_t steps = 1; steps < Block; steps *= 2) {
            std::swap(rows_[0], rows_[2]);
            takeAlong(rows_[2], rows_[0], rows_[0] + Side * steps, sizeX_, steps * metric_.straight);
        }
        L *const row = rows_[2];
        for (std::int32_t done = Block; done < sizeX_; done += Block) {
            const std::int32_t count = std::min(Block, sizeX_ - done), first = Side < 0 ? done : sizeX_ - done - count;
            takeAlong(row + first, row + first, row + first + Side * Block, count, Block * metric_.straight);
        }
        std::swap(rows_[1], rows_[2]);
        return row;
    }

private:
    static L further(L length, int step)
    {
        const L way = std::min(static_cast<L>(step), largest);
        return static_cast<L>(std::min(length, static_cast<L>(largest - way)) + way);
    }

    static void takeFromBeside(L *to, const L *own, const L *beside, std::int32_t count, const Metric &metric)
    {
        const int straight = metric.straight, diagonal = metric.diagonal;
        VECTORISE
        for (std::int32_t x = 0; x < count; ++x)
            to[x] = std::min(own[x], std::min(further(beside[x], straight),
                                              further(std::min(beside[x - 1], beside[x + 1]), diagonal)));
    }

    static void takeAlong(L *to, const L *own, const L *from, std::int32_t count, int step)
    {
        VECTORISE
        for (std::int32_t x = 0; x < count; ++x)
            to[x] = std::min(own[x], further(from[x], step));
    }

    std::int32_t sizeX_;
    Metric metric_;
    std::vector<L> memory_;
    std::array<L *, 3> rows_;
};

template <class D>
void measure(const HostBuffer &destination, const HostBuffer &source, const Metric &metric)
{
    using L = Length<D>;
    const std::int32_t sizeX = destination.sizeX, sizeY = destination.sizeY;
    DistanceRows<D> rows(sizeX, metric);
    // Distances in float images go through signed integers, which processors can convert.
    using Number = std::conditional_t<std::is_floating_point_v<D>, std::int32_t, L>;

    for (std::int32_t y = 0; y < sizeY; ++y) {
        copyPixels(pieceOver(rows.row(), sizeX), source.part(0, y, sizeX, 1), Conversion::Truth);
        L *const own = rows.row();
        for (std::int32_t x = 0; x < sizeX; ++x)
            own[x] &= static_cast<L>(Largest<D>);
        const L *const lengths = rows.template finish<-1>();
        D *const to = rowsOf<D>(destination).row(y);
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x)
            to[x] = static_cast<D>(static_cast<Number>(lengths[x]));
    }

    rows.turn();
    for (std::int32_t y = sizeY - 1; y >= 0; --y) {
        D *const to = rowsOf<D>(destination).row(y);
        L *const own = rows.row();
        VECTORISE
        for (std::int32_t x = 0; x < sizeX; ++x)
            own[x] = static_cast<L>(static_cast<Number>(to[x]));
        const L *const lengths = rows.template finish<1>();
        const auto store = [=](auto unit) {
            VECTORISE
            for (std::int32_t x = 0; x < sizeX; ++x)
                to[x] = static_cast<D>(static_cast<D>(static_cast<Number>(lengths[x])) / unit());
        };
        // The compiler must know the number to make a multiplication of the division.
        if (metric.unit == 3)
            store([] { return D{3}; });
        else
            store([] { return D{1}; });
    }
}

} // namespace

void DispatchDistance(const HostBuffer &destination, const HostBuffer &source, std::int32_t metric)
{
    visitPixelType(destination.type, [&]<class D> { measure<D>(destination, source, metricOf(metric)); });

    const HostBuffer *const operands[] = {&destination};
    const bool chamfer = metric == PIM_CHAMFER, chessboard = metric == PIM_CHESSBOARD;
    recordTier(chooseTier(destination, operands,
                          {.mmx = (chamfer && destination.depth() <= 16) || (chessboard && destination.depth() == 8)},
                          {.mmx = chamfer ? 8 : 17}));
}

} // namespace pelx::pim
