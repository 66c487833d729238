// Rotations and warps by a matrix, which leads from each pixel of the destination to its position in the source.
#include "geometry/affine_steps.h"
#include "geometry/geometry.h"
#include "geometry/nearly_whole.h"
#include "geometry/polygon.h"
#include "geometry/right_angle_rotation.h"

#include "core/pixel_copy.h"
#include "core/thread_context.h"
#include "pelxim/pelxim.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

namespace pelx::pim {

namespace {

constexpr Failure NoInverse{45, 9, "the matrix has no inverse, or its horizon cuts both images"};

// Added to positions before they are rounded, so that the outline of the first pixels belongs to them.
constexpr double OutlineBias = 0x1p-53;

// Interpolated pixels keep that far away from the middle of the outermost ones, and nearest ones from their outlines:
// more than positions in steps are off.
constexpr double StepMargin = 0.00390625, Margin = StepMargin + 0.00006103515625;

bool isAffine(const Matrix &matrix) { return matrix[2][0] == 0 && matrix[2][1] == 0 && matrix[2][2] == 1; }

bool isUsable(const Matrix &matrix)
{
    for (const auto &row : matrix)
        if (!std::ranges::all_of(row, [](double entry) { return std::isfinite(entry); }))
            return false;
    if (matrix[0][0] * matrix[1][1] == matrix[0][1] * matrix[1][0])
        return false;
    if (isAffine(matrix))
        return true;
    // A determinant of 0 may be a little more or less, since its products are rounded.
    double determinant = 0, largest = 0;
    for (std::size_t i = 0; i < 3; ++i) {
        const std::size_t j = (i + 1) % 3, k = (i + 2) % 3;
        const double down = matrix[0][i] * matrix[1][j] * matrix[2][k], up = matrix[0][k] * matrix[1][j] * matrix[2][i];
        determinant += down - up;
        largest = std::max({largest, std::fabs(down), std::fabs(up)});
    }
    return std::fabs(determinant) > largest * 0x1p-50;
}

// The quarter turns that an affine matrix makes, if it does nothing else but move.
std::optional<int> quartersOf(const Matrix &matrix)
{
    constexpr double turns[4][4] = {{1, 0, 0, 1}, {0, -1, 1, 0}, {-1, 0, 0, -1}, {0, 1, -1, 0}};
    for (int quarters = 0; quarters < 4; ++quarters) {
        const auto &turn = turns[quarters];
        if (matrix[0][0] == turn[0] && matrix[0][1] == turn[1] && matrix[1][0] == turn[2] && matrix[1][1] == turn[3])
            return quarters;
    }
    return std::nullopt;
}

// The inverse, up to a factor, which makes no difference to positions.
Matrix adjugateOf(const Matrix &m)
{
    return {{{m[2][2] * m[1][1] - m[2][1] * m[1][2], m[2][1] * m[0][2] - m[0][1] * m[2][2],
              m[1][2] * m[0][1] - m[1][1] * m[0][2]},
             {m[2][0] * m[1][2] - m[1][0] * m[2][2], m[0][0] * m[2][2] - m[2][0] * m[0][2],
              m[1][0] * m[0][2] - m[1][2] * m[0][0]},
             {m[1][0] * m[2][1] - m[2][0] * m[1][1], m[2][0] * m[0][1] - m[2][1] * m[0][0],
              m[0][0] * m[1][1] - m[1][0] * m[0][1]}}};
}

double depthAt(const Matrix &m, const Point &point) { return m[2][0] * point.x + m[2][1] * point.y + m[2][2]; }

void project(const Matrix &m, Polygon &polygon)
{
    for (Point &point : polygon) {
        const double scale = 1 / depthAt(m, point);
        point = {(m[0][0] * point.x + m[0][1] * point.y + m[0][2]) * scale,
                 (m[1][0] * point.x + m[1][1] * point.y + m[1][2]) * scale};
    }
}

// Whether a rectangle lies on one side of the horizon, so that it has an image.
bool hasImage(const Matrix &m, Polygon corners)
{
    const double side = depthAt(m, *corners.begin());
    return std::ranges::all_of(corners, [&](const Point &corner) { return depthAt(m, corner) * side > 0; });
}

// Whether all corners lie that near to the origin; none that isn't a number does.
bool liesWithin(Polygon corners, double limit)
{
    return std::ranges::all_of(
        corners, [=](const Point &corner) { return std::fabs(corner.x) <= limit && std::fabs(corner.y) <= limit; });
}

// The part of the destination that comes from the source. None when the horizon cuts both images.
std::optional<Polygon> coveredPart(const Matrix &matrix, const HostBuffer &destination, const HostBuffer &source)
{
    const Rectangle to = Rectangle::outlineOf(destination), from = Rectangle::outlineOf(source);
    const Matrix inverse = adjugateOf(matrix);
    Polygon result(from);
    if (isAffine(matrix)) {
        project(inverse, result);
        // Of corners that far away no digits are left for the pixels between them. The source may cover them all then:
        // the ends of each row are tested anyway.
        if (!liesWithin(result, 0x1p40))
            return Polygon(to);
        for (Point &corner : result)
            corner = {snapToWhole(corner.x, 2), snapToWhole(corner.y, 2)};
    } else if (hasImage(matrix, Polygon(to))) {
        result = Polygon(to);
        project(matrix, result);
        result.clipTo(from);
        project(inverse, result);
    } else if (hasImage(inverse, Polygon(from))) {
        project(inverse, result);
    } else {
        return std::nullopt;
    }
    result.clipTo(to);
    return result;
}

// Leaves out columns at both ends, up to those that may be the first and the last.
template <class MayBeFirst, class MayBeLast>
Range inner(Range columns, MayBeFirst mayBeFirst, MayBeLast mayBeLast)
{
    while (!columns.empty() && !mayBeFirst(columns.first))
        ++columns.first;
    while (columns.last > columns.first && !mayBeLast(columns.last))
        --columns.last;
    return columns;
}

// Calls work(first, count) for stretches that the samplers take.
template <class Work>
void inRuns(const Range &columns, Work work)
{
    for (std::int32_t first = columns.first; first <= columns.last; first += SamplesAtOnce)
        work(first, std::min(columns.last - first + 1, SamplesAtOnce));
}

// Computes every position by itself, in double precision.
template <bool affine>
void warpExactly(const HostBuffer &destination, const HostBuffer &source, const Matrix &m, const Polygon &covered,
                 Interpolation interpolation, double bias)
{
    const Sampler sampler(source);
    const double low = interpolation == Interpolation::Bicubic ? 1 : Margin;
    const double right = interpolation == Interpolation::Bicubic ? source.sizeX - 2 : source.sizeX - 1 - Margin;
    const double bottom = interpolation == Interpolation::Bicubic ? source.sizeY - 2 : source.sizeY - 1 - Margin;
    const double perX = m[0][0], perY = m[1][0], perDepth = m[2][0];
    const Range rows = covered.rows();
    for (std::int32_t row = rows.first; row <= rows.last; ++row) {
        const double startX = row * m[0][1] + m[0][2], startY = row * m[1][1] + m[1][2];
        const double startDepth = row * m[2][1] + m[2][2];
        const auto positionAt = [=](std::int32_t column) -> Point {
            const double scale = affine ? 1 : 1 / (column * perDepth + startDepth);
            return {(column * perX + startX) * scale, (column * perY + startY) * scale};
        };
        const auto write = [&](const Range &columns, auto sample) {
            inRuns(columns, [&](std::int32_t first, std::int32_t count) {
                std::array<double, SamplesAtOnce> x, y;
                for (std::int32_t i = 0; i < count; ++i) {
                    const Point position = positionAt(first + i);
                    x[static_cast<std::size_t>(i)] = position.x;
                    y[static_cast<std::size_t>(i)] = position.y;
                }
                (sampler.*sample)(destination.part(first, row, count, 1), RealPositions{x.data(), y.data(), bias});
            });
        };

        const Range columns = covered.columns(row, destination.sizeX - 1);
        const auto nearest = &Sampler::nearest<RealPositions>;
        if (interpolation == Interpolation::Nearest) {
            write(columns, nearest);
            continue;
        }
        const auto isInside = [&](std::int32_t column) {
            const auto [x, y] = positionAt(column);
            return interpolation == Interpolation::Bicubic ? x > low && x <= right && y > low && y <= bottom
                                                           : x >= low && x < right && y >= low && y < bottom;
        };
        const Range inside = inner(columns, isInside, isInside);
        write({columns.first, inside.first - 1}, nearest);
        write(inside,
              interpolation == Interpolation::Bicubic ? &Sampler::bicubicInside : &Sampler::bilinear<RealPositions>);
        write({inside.last + 1, columns.last}, nearest);
    }
}

// How many pixels the processor's tier computes at a time: that shows in the last bits of the positions.
int lanesOf(const HostBuffer &destination, const HostBuffer &source, Interpolation interpolation,
            std::int32_t lastColumn)
{
    const bool fast = destination.system->capabilities.sse && destination.depth() == source.depth() &&
                      lastColumn < 32768 && source.sizeY < 32768 && source.pitchBytes * 8 / source.depth() < 32768;
    if (!fast)
        return 1;
    return interpolation == Interpolation::Nearest ? 2 : source.depth() < 32 ? 4 : 1;
}

// Computes positions at both ends of each row, and the others from these in steps. The ends of all rows come first:
// then the pixels between them follow in blocks of columns, whose sources stay in the cache.
void warpInSteps(const HostBuffer &destination, const HostBuffer &source, const AffineSteps &steps,
                 const Polygon &covered, Interpolation interpolation)
{
    struct Span {
        std::int32_t row;
        Range columns;
        AffineSteps::Run run;
    };
    std::vector<Span> spans;
    const Sampler sampler(source);
    const int weightBits = std::min(steps.bits, 14);
    const bool nearest = interpolation == Interpolation::Nearest;

    // Whether a position, moved by `shift` pixels, lies within limits. They are cut to its fraction bits.
    const double scale = std::ldexp(1.0, steps.bits);
    const auto isWithin = [=, &source](const AffineSteps::Position &position, double shift, double margin) {
        const auto fits = [=](std::int32_t value, std::int32_t last) {
            const double moved = value + shift * scale;
            return moved >= std::trunc(margin * scale) && moved < std::trunc((last - margin + 2 * shift) * scale);
        };
        return fits(position.x, source.sizeX - 1) && fits(position.y, source.sizeY - 1);
    };

    const Range rows = covered.rows();
    spans.reserve(static_cast<std::size_t>(std::max(0, rows.last - rows.first + 1)));
    for (std::int32_t row = rows.first; row <= rows.last; ++row) {
        const Range columns = covered.columns(row, destination.sizeX - 1);
        // Of nearest pixels the first that has a source, and the last that surely has, are ends themselves.
        const auto isInside = [&](std::int32_t column, double margin) {
            return isWithin(steps.at(column, row), nearest ? 0.5 : 0, margin);
        };
        Range between = inner(
            columns, [&](std::int32_t column) { return isInside(column, nearest ? 0 : Margin); },
            [&](std::int32_t column) { return isInside(column, nearest ? StepMargin : Margin); });
        if (nearest && !between.empty())
            between = {between.first + 1, between.last - 1};

        const auto writeEnd = [&](const Range &end) {
            inRuns(end, [&](std::int32_t first, std::int32_t count) {
                std::array<std::int32_t, SamplesAtOnce> x, y;
                for (std::int32_t i = 0; i < count; ++i) {
                    const AffineSteps::Position position = steps.at(first + i, row);
                    x[static_cast<std::size_t>(i)] = position.x;
                    y[static_cast<std::size_t>(i)] = position.y;
                }
                sampler.nearest(destination.part(first, row, count, 1), FixedPositions{x.data(), y.data(), steps.bits});
            });
        };
        if (between.empty()) {
            writeEnd(columns);
            continue;
        }
        writeEnd({columns.first, between.first - 1});
        writeEnd({between.last + 1, columns.last});

        AffineSteps::Position start = steps.at(between.first - nearest, row);
        if (nearest)
            start = {start.x + steps.perColumn().x, start.y + steps.perColumn().y};
        spans.push_back({row,
                         between,
                         {start, between.last - between.first + 1,
                          lanesOf(destination, source, interpolation, between.last + nearest)}});
    }

    AffineSteps::Positions positions;
    const FixedPositions at{positions.x.data() + 4, positions.y.data() + 4, steps.bits, weightBits};
    for (std::int32_t block = 0; block < destination.sizeX; block += SamplesAtOnce)
        for (const Span &span : spans) {
            const std::int32_t first = std::max(span.columns.first, block);
            const std::int32_t count = std::min(span.columns.last + 1, block + SamplesAtOnce) - first;
            if (count <= 0)
                continue;
            steps.follow(positions, span.run, first - span.columns.first, count);
            sampler.sample(interpolation, destination.part(first, span.row, count, 1), at);
        }
}

void warpAffinely(const HostBuffer &destination, const HostBuffer &source, Matrix matrix, Polygon covered,
                  Interpolation interpolation)
{
    // Positions count from the first column and row that are written, and from the first that may be read: smaller
    // numbers leave more bits for fractions.
    const Rectangle bounds = covered.bounds();
    const auto left = static_cast<std::int32_t>(bounds.left), top = static_cast<std::int32_t>(bounds.top);
    const HostBuffer written = destination.part(left, top, destination.sizeX - left, destination.sizeY - top);
    const std::int32_t lastX = destination.sizeX - 1, lastY = destination.sizeY - 1;
    const auto reached = [&](const std::array<double, 3> &m, std::int32_t size) -> Range {
        const auto [low, high] =
            std::minmax({m[2], m[0] * lastX + m[2], m[1] * lastY + m[2], m[0] * lastX + m[1] * lastY + m[2]});
        return {static_cast<std::int32_t>(std::clamp<double>(std::floor(low) - 2, 0, size)),
                static_cast<std::int32_t>(std::clamp<double>(std::ceil(high) + 2, -1, size - 1))};
    };
    const Range columns = reached(matrix[0], source.sizeX), rows = reached(matrix[1], source.sizeY);
    if (columns.empty() || rows.empty())
        return;
    HostBuffer read =
        source.part(columns.first, rows.first, columns.last - columns.first + 1, rows.last - rows.first + 1);
    read.around = {};
    matrix[0][2] += matrix[0][0] * left + matrix[0][1] * top - columns.first;
    matrix[1][2] += matrix[1][0] * left + matrix[1][1] * top - rows.first;
    for (Point &corner : covered)
        corner = {corner.x - left, corner.y - top};

    if (interpolation != Interpolation::Bicubic && !isFloat(source.type)) {
        const AffineSteps steps(matrix, covered.rows().first, bounds.top - top, bounds.right - left,
                                bounds.bottom - top, written.sizeX, read.sizeX - 1, read.sizeY - 1);
        if (steps.suffice())
            return warpInSteps(written, read, steps, covered, interpolation);
    }
    warpExactly<true>(written, read, matrix, covered, interpolation, OutlineBias);
}

void warp(const HostBuffer &destination, const HostBuffer &source, Matrix matrix, std::int32_t interpolationMode)
{
    if (!isUsable(matrix))
        throw NoInverse;

    // What lies around the source belongs to it from now on.
    const HostBuffer whole = source.grown(source.around);
    for (std::size_t column = 0; column < 3; ++column) {
        matrix[0][column] += source.around.left * matrix[2][column];
        matrix[1][column] += source.around.top * matrix[2][column];
    }
    const bool affine = isAffine(matrix);
    if (const std::optional<int> quarters = quartersOf(matrix); affine && quarters)
        return rotateByQuarters(destination, whole, *quarters, matrix[0][2], matrix[1][2], interpolationMode);

    if ((interpolationMode & PIM_CLEAR_OUTSIDE) != 0)
        fillPixels(destination, 0);
    const std::optional<Polygon> covered = coveredPart(matrix, destination, whole);
    if (!covered) // reported, not thrown: further bands are cleared, too
        return currentThread().report(NoInverse);
    const Interpolation interpolation = interpolationOf(interpolationMode);
    if (interpolation == Interpolation::None || covered->rows().empty())
        return;
    if (affine)
        return warpAffinely(destination, whole, matrix, *covered, interpolation);
    // Wide integer images leave out a position exactly on the outline of the first pixels.
    const bool wide = destination.sizeX - static_cast<std::int32_t>(covered->bounds().left) >= 8;
    warpExactly<false>(destination, whole, matrix, *covered, interpolation,
                       interpolation == Interpolation::Nearest && wide && !isFloat(source.type) ? 0 : OutlineBias);
}

HostBuffer readBy(const Matrix &matrix, const HostBuffer &destination, const HostBuffer &source)
{
    Polygon outline(Rectangle::outlineOf(destination));
    if (hasImage(matrix, outline)) {
        project(matrix, outline);
        // Where a corner lies farther away, rounding may move other positions by pixels.
        if (liesWithin(outline, 0x1p20))
            return partAround(source, outline.bounds());
    }
    return source.grown(source.around);
}

// One that is too small has no inverse.
Matrix matrixIn(const HostBuffer &buffer)
{
    Matrix values{{{}, {}, {0, 0, 1}}};
    if (buffer.sizeX >= 3 && buffer.sizeY >= 2)
        for (std::int32_t row = 0; row < (buffer.sizeY == 3 ? 3 : 2); ++row)
            std::copy_n(reinterpret_cast<const float *>(buffer.address + row * buffer.pitchBytes), 3,
                        values[static_cast<std::size_t>(row)].begin());
    return values;
}

Matrix rotationBy(double angle, double sourceX, double sourceY, double destinationX, double destinationY)
{
    // Quarter turns are exact.
    const double radians = angle * (std::numbers::pi / 180);
    const double cosine = angle == 90 || angle == 270 ? 0 : angle == 180 ? -1 : std::cos(radians);
    const double sine = angle == 180 ? 0 : angle == 90 ? 1 : angle == 270 ? -1 : std::sin(radians);
    const auto single = [](double value) -> double { return static_cast<float>(value); };
    // Single precision has no halves from 2^23 on, and soon no odd numbers.
    const auto offset = [=](double value) { return std::fabs(value) < 0x1p23 ? single(value) : value; };
    return {{{single(cosine), single(-sine), offset(sine * destinationY - cosine * destinationX + sourceX)},
             {single(sine), single(cosine), offset(sourceY - (sine * destinationX + cosine * destinationY))},
             {0, 0, 1}}};
}

} // namespace

void DispatchMatrixWarp(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix,
                        std::int32_t interpolationMode)
{
    warp(destination, source, matrixIn(matrix), interpolationMode);
}

void RotateDriver(const HostBuffer &destination, const HostBuffer &source, double angle, double sourceX, double sourceY,
                  double destinationX, double destinationY, std::int32_t interpolationMode)
{
    warp(destination, source, rotationBy(angle, sourceX, sourceY, destinationX, destinationY), interpolationMode);
}

HostBuffer readByMatrixWarp(const HostBuffer &destination, const HostBuffer &source, const HostBuffer &matrix)
{
    return readBy(matrixIn(matrix), destination, source);
}

HostBuffer readByRotation(const HostBuffer &destination, const HostBuffer &source, double angle, double sourceX,
                          double sourceY, double destinationX, double destinationY)
{
    return readBy(rotationBy(angle, sourceX, sourceY, destinationX, destinationY), destination, source);
}

} // namespace pelx::pim
