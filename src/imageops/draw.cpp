// Drawing of graphs.
#include "imageops/draw.h"

#include "core/buffer_object.h"
#include "core/pixel_copy.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <optional>

namespace pelx::pim {

namespace {

// One row of an image as 16-bit numbers of its own.
class Row {
public:
    Row(const HostBuffer &image, std::int32_t y) : copy_(makeWorkPiece(*image.system, image.sizeX, 1, PixelType::U16))
    {
        copyPixels(copy_.piece, image.part(0, y, image.sizeX, 1));
    }

    std::int32_t size() const { return copy_.piece.sizeX; }
    std::int32_t operator[](std::int32_t x) const
    {
        return reinterpret_cast<const std::uint16_t *>(copy_.piece.address)[x];
    }

private:
    WorkPiece copy_;
};

// The numbers from `first` on. In 64 bits, since marks may be larger than any image.
struct Range {
    std::int64_t first, size;

    Range cutTo(std::int32_t limit) const
    {
        const std::int64_t start = std::clamp<std::int64_t>(first, 0, limit);
        return {start, std::clamp<std::int64_t>(first + size, start, limit) - start};
    }
};

// Fills a rectangle, given along the axis of the indices and along that of the positions.
void mark(const HostBuffer &destination, bool alongX, const Range &indices, const Range &positions, double colour)
{
    const Range columns = (alongX ? indices : positions).cutTo(destination.sizeX);
    const Range rows = (alongX ? positions : indices).cutTo(destination.sizeY);
    const auto pixels = [](std::int64_t count) { return static_cast<std::int32_t>(count); };
    fillPixels(destination.part(pixels(columns.first), pixels(rows.first), pixels(columns.size), pixels(rows.size)),
               colour);
}

} // namespace

void DispatchDraw(const HostBuffer &destination, const HostBuffer &positions, const HostBuffer *colours,
                  std::int32_t operation, double colour, std::int32_t size, std::int32_t row, std::int32_t format)
{
    const bool alongX = (operation & PIM_DRAW_ALONG_X) != 0, dots = (operation & PIM_DRAW_DOTS) != 0;
    const auto missing = static_cast<std::int32_t>(highestValue(positions.type)); // stands for an index without a point
    const Row values(positions, row);
    std::optional<Row> ownColours;
    std::int32_t count = std::min(values.size(), alongX ? destination.sizeX : destination.sizeY);
    if (colours != nullptr) {
        ownColours.emplace(*colours, row);
        count = std::min(count, ownColours->size());
    }
    const std::int32_t before = size / 2; // so far a mark begins before its point

    struct Point {
        std::int32_t index, position;
    };
    std::optional<Point> last;
    for (std::int32_t index = 0; index < count; ++index) {
        if (values[index] == missing)
            continue;
        const Point point{index, values[index] >> (format & 7)};
        if (ownColours && (dots || !last))
            colour = (*ownColours)[index];
        if (dots) {
            mark(destination, alongX, {index - std::int64_t{before}, size},
                 {point.position - std::int64_t{before}, size}, colour);
            continue;
        }
        if (last) {
            if (ownColours)
                colour = ((*ownColours)[last->index] + (*ownColours)[index]) / 2.0;
            const double slope = static_cast<double>(point.position - last->position) / (index - last->index);
            for (std::int32_t x = last->index; x < index; ++x)
                mark(destination, alongX, {x, 1},
                     {TruncateToInt((x - last->index) * slope + (last->position - before)), size}, colour);
        }
        last = point;
    }
    if (last) // with the colour of the segment that ends there
        mark(destination, alongX, {last->index, 1}, {last->position - std::int64_t{before}, size}, colour);
}

} // namespace pelx::pim
