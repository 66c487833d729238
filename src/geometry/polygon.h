// Where an image lands in another one: a convex polygon, cut to the destination, and which pixels of a row it covers.
#pragma once

#include "core/host_buffer.h"

#include <vector>

namespace pelx::pim {

struct Point {
    double x, y;
};

// A rectangle; of pixels the outline. Pixel (0, 0) reaches from -0.5 to 0.5.
struct Rectangle {
    double left, top, right, bottom;

    static Rectangle outlineOf(const HostBuffer &piece) { return {-0.5, -0.5, piece.sizeX - 0.5, piece.sizeY - 0.5}; }
};

// Columns or rows; none when the last comes before the first.
struct Range {
    std::int32_t first = 0, last = -1;

    bool empty() const { return first > last; }
};

// Throws std::bad_alloc.
class Polygon {
public:
    explicit Polygon(const Rectangle &rectangle)
        : corners_{{rectangle.left, rectangle.top},
                   {rectangle.right, rectangle.top},
                   {rectangle.right, rectangle.bottom},
                   {rectangle.left, rectangle.bottom}}
    {
    }

    auto begin() { return corners_.begin(); }
    auto end() { return corners_.end(); }

    void clipTo(const Rectangle &rectangle);

    // The smallest rectangle around it; of an empty one all 0.
    Rectangle bounds() const;

    // Of a polygon that was clipped to an image: the rows whose centre lines it crosses, and what it covers of one.
    Range rows() const;
    Range columns(std::int32_t row, std::int32_t lastColumn) const;

private:
    std::vector<Point> corners_;
};

} // namespace pelx::pim
