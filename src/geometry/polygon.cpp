// Convex polygons: clipping and rows.
#include "geometry/polygon.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace pelx::pim {

namespace {

// Cuts off what lies beyond a line x = limit or y = limit; `side` is 1 when the larger coordinates go, else -1.
void clipAt(std::vector<Point> &corners, double Point::*axis, double Point::*other, double limit, double side)
{
    const auto isInside = [=](const Point &point) { return side * point.*axis <= side * limit; };
    std::vector<Point> kept;
    kept.reserve(corners.size() + 2);
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const Point &from = corners[i == 0 ? corners.size() - 1 : i - 1], &to = corners[i];
        if (isInside(from) != isInside(to)) {
            Point crossing;
            crossing.*axis = limit;
            crossing.*other = (limit - from.*axis) * (to.*other - from.*other) / (to.*axis - from.*axis) + from.*other;
            kept.push_back(crossing);
        }
        if (isInside(to))
            kept.push_back(to);
    }
    corners = std::move(kept);
}

} // namespace

void Polygon::clipTo(const Rectangle &rectangle)
{
    clipAt(corners_, &Point::y, &Point::x, rectangle.top, -1);
    clipAt(corners_, &Point::x, &Point::y, rectangle.right, 1);
    clipAt(corners_, &Point::y, &Point::x, rectangle.bottom, 1);
    clipAt(corners_, &Point::x, &Point::y, rectangle.left, -1);
    // Corners beyond all numbers have no place.
    if (std::ranges::any_of(corners_, [](const Point &point) { return !std::isfinite(point.x + point.y); }))
        corners_.clear();
    // A crossing loses its digits when the next corner lies far away.
    for (Point &corner : corners_)
        corner = {std::clamp(corner.x, rectangle.left, rectangle.right),
                  std::clamp(corner.y, rectangle.top, rectangle.bottom)};
}

Rectangle Polygon::bounds() const
{
    if (corners_.empty())
        return {};
    const auto [left, right] = std::ranges::minmax(corners_, {}, &Point::x);
    const auto [top, bottom] = std::ranges::minmax(corners_, {}, &Point::y);
    return {left.x, top.y, right.x, bottom.y};
}

Range Polygon::rows() const
{
    const Rectangle around = bounds();
    return {static_cast<std::int32_t>(std::ceil(around.top)), static_cast<std::int32_t>(std::ceil(around.bottom - 1))};
}

Range Polygon::columns(std::int32_t row, std::int32_t lastColumn) const
{
    double left = std::numeric_limits<double>::infinity(), right = -left;
    for (std::size_t i = 0; i < corners_.size(); ++i) {
        const Point *upper = &corners_[i == 0 ? corners_.size() - 1 : i - 1], *lower = &corners_[i];
        if (upper->y > lower->y)
            std::swap(upper, lower);
        if (row < upper->y || row >= lower->y)
            continue;
        const double x = (row - upper->y) * ((lower->x - upper->x) / (lower->y - upper->y)) + upper->x;
        left = std::min(left, x);
        right = std::max(right, x);
    }
    if (left > right)
        return {};
    // An edge of hardly any height may tell a crossing far away.
    const auto column = [=](double x) { return static_cast<std::int32_t>(std::clamp(x + 0.5, 0.0, lastColumn + 1.0)); };
    return {column(left), std::min(column(right), lastColumn)};
}

} // namespace pelx::pim
