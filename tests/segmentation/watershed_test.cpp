// PimWatershed against slow floods of small images: every pixel waits in a real queue, and is really taken out of it.
#include "support/error.h"
#include "support/image.h"

#include <pelxim/pelxim.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <map>

namespace {

using test::Image;
using test::Picture;
using test::Value;

// Numbers of an image with a border of one.
struct Frame {
    // The member order matters: cells is sized with stride, which must be initialized before it.
    std::int32_t width, height, stride;
    // Row by row with the border, so a neighbour of a pixel can be read without asking for the
    // edge. Width 3 and height 2 make a stride of 5 and 20 cells, and the pixels are at 6 to 8 and
    // 11 to 13.
    std::vector<int> cells;

    Frame(std::int32_t width, std::int32_t height, int value)
        : width(width), height(height), stride(width + 2), cells(static_cast<std::size_t>(stride * (height + 2)), value)
    {
    }
    int &operator[](int position) { return cells[static_cast<std::size_t>(position)]; }
    std::vector<int> pixels() const
    {
        std::vector<int> result;
        for (int y = 1; y <= height; ++y)
            for (int x = 1; x <= width; ++x)
                result.push_back(y * stride + x);
        return result;
    }
    // Offsets to neighbours, in the order given, which the floods and traces depend on. With a
    // stride of 5, key 6 gives 1, key 2 gives -5 and key 9 gives 6.
    std::vector<int> steps(const std::string &order) const
    {
        std::vector<int> result;
        for (const char direction : order) // as on the keys of a telephone
            result.push_back((direction - '1') / 3 * stride - stride + (direction - '1') % 3 - 1);
        return result;
    }
};

struct Case {
    // Already inverted if maxima are flooded, so both floods can go upwards.
    Frame levels;
    bool hasMarker;
    Frame marker; // its pixels as unsigned numbers
    int variation;
    std::uint32_t control; // complete
    int allOnes;           // of a label: 255 or 65535

    // True if at least one of the given bits is set.
    bool has(std::uint32_t word) const { return (control & word) != 0; }
    // The levels that are flooded, the first one and the one after the last.
    std::pair<int, int> flooded()
    {
        std::vector<int> all;
        for (const int pixel : levels.pixels())
            all.push_back(levels[pixel]);
        const auto [first, last] = std::minmax_element(all.begin(), all.end());
        // Levels 3 to 7 give 3 and 8, or 3 and 7 if the last level is skipped. A flat image with
        // that bit gives an empty range, and no level is flooded.
        return {*first, *last + !has(PIM_WATERSHED_SKIP_LAST)};
    }
};

// Returns the labels; 0 where no basin is. Raises the levels to those at which pixels were flooded at once.
Frame floodByLevels(Case &request)
{
    Frame &levels = request.levels;
    const int wall = request.allOnes;
    // The border holds the wall value. As scan enters pixels labelled 0 and no others, the flood
    // can't leave the image.
    Frame labels(levels.width, levels.height, wall);
    const std::vector<int> pixels = levels.pixels();
    const std::vector<int> steps = levels.steps(request.has(PIM_WATERSHED_FLOOD_8) ? "64281379" : "6428");
    std::map<int, std::deque<int>> queues;
    std::deque<int> current;
    int basins = 0;
    // Labels run from 1 to all ones and then start again at 1, so a basin never gets the 0 of
    // unlabelled pixels.
    const auto nextLabel = [&] { return basins++ % wall + 1; };
    // A neighbour takes the label when it is seen, not when its turn comes, so no pixel is queued
    // twice and the first basin to see it wins. It goes on in the current flood if atOnce says so,
    // or else waits in the queue of its own level.
    const auto scan = [&](int pixel, const std::function<bool(int)> &atOnce) {
        for (const int step : steps)
            if (labels[pixel + step] == 0) {
                labels[pixel + step] = labels[pixel];
                (atOnce(pixel + step) ? current : queues[levels[pixel + step]]).push_back(pixel + step);
            }
    };
    // Overwrites current, so it may be called only when that queue has run empty.
    const auto startBasin = [&](int pixel, const std::function<bool(int)> &atOnce) {
        labels[pixel] = nextLabel();
        for (current = {pixel}; !current.empty(); current.pop_front())
            scan(current.front(), atOnce);
    };

    const bool markerLabels = request.hasMarker && request.has(PIM_WATERSHED_MARKER_LABELS);
    // A label is cut to the destination's bits: for 8 bits, 256 becomes 0 and so unlabelled, while
    // 65535 becomes the wall 255.
    for (const int pixel : pixels)
        labels[pixel] = markerLabels ? request.marker[pixel] & wall : 0;
    if (markerLabels) {
        // Collected before the first scan, so given labels aren't mixed with those that spread.
        // Walls are left out: they block the flood and never spread.
        for (const int pixel : pixels)
            if (labels[pixel] != 0 && labels[pixel] != wall)
                current.push_back(pixel);
        // Nothing is flooded yet; the neighbours of the given labels just start to wait at their
        // levels.
        for (; !current.empty(); current.pop_front())
            scan(current.front(), [](int) { return false; });
    } else if (request.hasMarker) {
        const auto isSeed = [&](int pixel) { return request.marker[pixel] == 0; };
        // Touching zeros of the marker form one basin, as the first of them labels the others. The
        // rest of its neighbours wait at their levels.
        for (const int pixel : pixels)
            if (isSeed(pixel) && labels[pixel] == 0)
                startBasin(pixel, isSeed);
    }

    const Frame original = levels;
    const auto [first, end] = request.flooded();
    for (int level = first; level < end; ++level) {
        const auto isFlooded = [&](int pixel) { return levels[pixel] <= level; };
        // The queue can't grow while it is read: pixels of this level or below go to current, and
        // the others wait at higher levels.
        for (const int pixel : queues[level])
            scan(pixel, isFlooded);
        std::vector<int> filled;
        for (; !current.empty(); current.pop_front()) {
            scan(current.front(), isFlooded);
            filled.push_back(current.front());
        }
        // Raises pixels that lay below the level when the water came over their rim. It must wait
        // until the flood of this level is done, since isFlooded reads the levels.
        for (const int pixel : filled)
            levels[pixel] = level;
        // A new basin starts late, so shallow hollows are swallowed by their neighbours first.
        // With a variation of 3, a pixel of level 5 gets its own basin at level 7, if it is still
        // unlabelled then. A variation of 0 leaves the basins to the marker.
        for (const int pixel : pixels)
            if (request.variation > 0 &&
                original.cells[static_cast<std::size_t>(pixel)] == level - request.variation + 1 && labels[pixel] == 0)
                startBasin(pixel, isFlooded);
    }
    return labels;
}

// Their order is used: up to LastLabel a cell holds a basin, and from Waiting on it is unlabelled.
// Dry pixels haven't been reached by their level, Waiting ones have but belong to no basin yet.
constexpr int LastLabel = 65532, Traced = 65533, Waiting = 65534, Dry = 65535;

Frame floodByImmersion(Case &request)
{
    Frame &levels = request.levels;
    // The border stays dry, so it is neither a basin nor waiting. A pixel with spreads 0 keeps its
    // label to itself.
    Frame labels(levels.width, levels.height, Dry), distance(levels.width, levels.height, 0),
        spreads(levels.width, levels.height, 1);
    // Diagonals come first because a later neighbour overwrites the label of an earlier one below.
    // A straight neighbour therefore wins over a diagonal one, and the right one over the rest.
    const std::vector<int> steps = levels.steps("73192846");
    std::vector<int> pixels = levels.pixels();
    std::deque<int> queue;
    int basins = 0;
    // Takes the whole connected group of waiting pixels, so these must be marked before the call.
    const auto startBasin = [&](int pixel) {
        labels[pixel] = ++basins;
        for (std::deque<int> fill{pixel}; !fill.empty(); fill.pop_front())
            for (const int step : steps)
                if (labels[fill.front() + step] == Waiting) {
                    labels[fill.front() + step] = basins;
                    fill.push_back(fill.front() + step);
                }
    };
    if (request.hasMarker) {
        for (const int pixel : pixels)
            if (request.marker[pixel] == 0)
                labels[pixel] = Waiting;
        for (const int pixel : pixels)
            if (labels[pixel] == Waiting)
                startBasin(pixel);
    }

    // From here on pixels are visited from the last to the first, which decides the order in the
    // queue and the numbers of new basins. Basins of the marker were numbered from the top.
    std::reverse(pixels.begin(), pixels.end());
    const auto [first, end] = request.flooded();
    for (int level = first; level < end; ++level) {
        // The pixels of the level begin to wait, and those beside a basin form the first layer.
        // Waiting isn't a label, so one pixel of the level can't put another into that layer.
        for (const int pixel : pixels)
            if (levels[pixel] == level && labels[pixel] == Dry) {
                labels[pixel] = Waiting;
                if (std::any_of(steps.begin(), steps.end(),
                                [&](int step) { return labels[pixel + step] <= LastLabel; })) {
                    distance[pixel] = 1;
                    queue.push_back(pixel);
                }
            }
        // One round handles the pixels at one distance from the basins. The size is taken
        // beforehand, as the next layer is appended to the same queue.
        for (int layer = 1; !queue.empty(); ++layer) {
            std::deque<int> stranded;
            for (std::size_t left = queue.size(); left > 0; --left) {
                const int pixel = queue.front();
                queue.pop_front();
                for (const int step : steps) {
                    const int next = pixel + step;
                    // The distance must be smaller than the layer, so labels given in this round
                    // don't count before the next one. Pixels of lower levels have distance 0 and
                    // always pass this test.
                    if (labels[next] <= LastLabel && distance[next] < layer && spreads[next]) {
                        // Two basins meet here. If the neighbours are 4 and then 2, the pixel ends
                        // as 2 but stops spreading, so neither basin grows through it.
                        if (labels[pixel] <= LastLabel && labels[pixel] != labels[next])
                            spreads[pixel] = 0;
                        labels[pixel] = labels[next];
                    } else if (labels[next] == Waiting && distance[next] == 0) {
                        distance[next] = layer + 1;
                        queue.push_back(next);
                    }
                }
                // The pixel was queued, yet none of its labelled neighbours spreads. It can't be
                // settled before the layer is complete.
                if (labels[pixel] == Waiting)
                    stranded.push_back(pixel);
            }
            // A stranded pixel gets another turn in the next layer if a pixel labelled in this one
            // can feed it. Otherwise its distance returns to 0, so that a basin can still reach it
            // from another side.
            for (const int pixel : stranded) {
                const auto isSource = [&](int other) {
                    return labels[other] <= LastLabel && spreads[other] && distance[other] == layer;
                };
                const auto touchesSource = [&](int other) {
                    return std::any_of(steps.begin(), steps.end(), [&](int step) { return isSource(other + step); });
                };
                distance[pixel] = 0;
                if (touchesSource(pixel)) {
                    distance[pixel] = layer + 1;
                    queue.push_back(pixel);
                }
                // Neighbours were queued on the word of the stranded pixel. Those that touch no
                // source of this layer are withdrawn, or they would be handled too early. A
                // distance of layer + 1 is set and cleared together with the place in the queue,
                // so find can't miss, and erase never gets the end.
                for (const int step : steps)
                    if (distance[pixel + step] == layer + 1 && !isSource(pixel + step) &&
                        !touchesSource(pixel + step)) {
                        distance[pixel + step] = 0;
                        queue.erase(std::find(queue.begin(), queue.end(), pixel + step));
                    }
            }
        }
        // On the next level, what is labelled by now counts as a basin at distance 0. What doesn't
        // spread stays that way.
        std::fill(distance.cells.begin(), distance.cells.end(), 0);
        // Waiting pixels that no basin reached start their own, again variation - 1 levels late.
        // The fill also takes connected waiting pixels of the levels in between.
        for (const int pixel : pixels)
            if (request.variation > 0 && levels[pixel] == level - request.variation + 1 && labels[pixel] == Waiting)
                startBasin(pixel);
    }
    return labels;
}

// Lines 1 pixel wide, on a frame where `isOpen` tells pixels that a trace may enter, and `counts` those and others that
// end it. `close` marks a traced pixel.
struct Tracer {
    // A reference, so traces mark the caller's frame and steps can be taken from it; it has to
    // stay the first of the two.
    Frame &frame;
    std::function<bool(int)> isOpen, counts;
    // Must be a value for which neither isOpen nor counts holds, or a trace would turn back into
    // its own path.
    int traced;
    std::function<void(int, int)> draw;
    // Pixels with branches left to trace. They are worked off in run, not by recursion.
    std::deque<int> junctions{};
    std::vector<int> steps = frame.steps("6482");

    // Returns how many neighbours count and the last open one in the order of steps, or -1. The
    // two can differ: a neighbour that counts without being open gives 1 and -1.
    std::pair<int, int> look(int pixel, const std::function<bool(int)> &counted) const
    {
        int count = 0, next = -1;
        for (const int step : steps) {
            count += counted(pixel + step);
            if (isOpen(pixel + step))
                next = pixel + step;
        }
        return {count, next};
    }

    // Follows the line while exactly one neighbour counts and returns its last pixel. The pixel
    // left behind is marked first, so it no longer counts. None left is an end, two or more are a
    // junction, which is noted if a branch is open.
    int trace(int pixel, int next)
    {
        int count = 1;
        while (next != -1) {
            frame[pixel] = traced;
            pixel = next;
            std::tie(count, next) = look(pixel, counts);
            if (count != 1)
                break;
        }
        frame[pixel] = traced;
        if (count >= 2 && next != -1)
            junctions.push_back(pixel);
        return pixel;
    }

    void run(const std::vector<int> &candidates)
    {
        for (const int pixel : candidates) {
            if (!isOpen(pixel))
                continue;
            const auto [count, next] = look(pixel, counts);
            if (next == -1) {
                draw(pixel, pixel);
            } else if (count == 2) {
                // The candidate lies inside a line, so it is followed both ways and drawn as one
                // line from end to end, without a bend at the place where the search happened to
                // hit it. In a ring the first trace may have used up the other side; then the
                // candidate itself is the second end.
                const int end = trace(pixel, next);
                int other = pixel;
                for (const int step : steps)
                    if (isOpen(pixel + step)) {
                        other = trace(pixel, pixel + step);
                        break;
                    }
                draw(end, other);
            } else {
                if (count > 2)
                    junctions.push_back(pixel);
                draw(pixel, trace(pixel, next));
            }
            // Looks again after each branch, because a trace can come back and take another branch
            // of the same junction. Each trace marks an open pixel, so this ends; new junctions
            // join at the back.
            for (; !junctions.empty(); junctions.pop_front())
                for (int branch = look(junctions.front(), isOpen).second; branch != -1;
                     branch = look(junctions.front(), isOpen).second) {
                    const int junction = junctions.front();
                    draw(junction, trace(junction, branch));
                }
        }
    }
};

// One point after the other; the smaller distance is covered whenever the error has grown to the larger one.
void drawLine(Picture &picture, int x, int y, int endX, int endY, bool corners)
{
    // From 0, 0 to 4, 2 the error grows by 2 and y follows at x 2 and 4: 1, 0, then 2, 1, then 3,
    // 1, then 4, 2. With corners, 2, 0 and 4, 1 are set as well, so successive points share an
    // edge.
    const int dx = std::abs(endX - x), dy = std::abs(endY - y), stepX = endX < x ? -1 : 1, stepY = endY < y ? -1 : 1;
    picture.at(x, y) = 0;
    for (int error = 0; x != endX || y != endY;) {
        const bool flat = dx >= dy;
        (flat ? x : y) += flat ? stepX : stepY;
        error += std::min(dx, dy);
        if (error >= std::max(dx, dy)) {
            if (corners)
                picture.at(x, y) = 0;
            (flat ? y : x) += flat ? stepY : stepX;
            error -= std::max(dx, dy);
        }
        picture.at(x, y) = 0;
    }
}

// What the operation must write.
Picture output(const Case &request, Frame labels)
{
    // The two names are opposites on purpose: comparing 4 neighbours gives thin lines that may be
    // joined by corners, which are lines of 8 neighbours.
    const bool immersion = request.has(PIM_WATERSHED_BY_IMMERSION), fourNeighbours = request.has(PIM_WATERSHED_LINES_8);
    const std::uint32_t kind = request.control & (PIM_WATERSHED_LINES | PIM_WATERSHED_LABELS);
    const std::vector<int> pixels = labels.pixels();
    // The wall value there is larger than most labels and would turn the pixels at the edge into
    // lines.
    if (!immersion) // the border counts as unlabelled
        for (int position = 0; position < static_cast<int>(labels.cells.size()); ++position)
            if (std::find(pixels.begin(), pixels.end(), position) == pixels.end())
                labels[position] = 0;
    const auto labelled = [&](int pixel) { return immersion ? labels[pixel] <= LastLabel : labels[pixel] != 0; };
    // Only one side of a boundary becomes the line. Between labels 1 and 2 it is the 2 after
    // immersion and the 1 otherwise. Unlabelled neighbours make no line: after immersion they are
    // larger than any label, and otherwise 0.
    const auto isLine = [&](int pixel, const char *neighbours) {
        const std::vector<int> steps = labels.steps(neighbours);
        return labelled(pixel) && std::any_of(steps.begin(), steps.end(), [&](int step) {
                   return immersion ? labels[pixel + step] < labels[pixel] : labels[pixel + step] > labels[pixel];
               });
    };

    Picture result{labels.width, labels.height, {}};
    // Lines are later set to 0 on this ground, which is all ones if no labels are wanted.
    for (const int pixel : pixels)
        result.pixels.push_back(kind == PIM_WATERSHED_LINES || (immersion && !labelled(pixel))
                                    ? request.allOnes
                                    : labels[pixel] & request.allOnes);
    if (kind == PIM_WATERSHED_LABELS)
        return result;
    // Takes the border off again: with a stride of 5, position 6 is pixel 0, 0.
    const auto x = [&](int pixel) { return pixel % labels.stride - 1; };
    const auto y = [&](int pixel) { return pixel / labels.stride - 1; };
    if (!request.has(PIM_WATERSHED_STRAIGHT)) {
        for (const int pixel : pixels)
            if (isLine(pixel, fourNeighbours ? "6482" : "64821379"))
                result.at(x(pixel), y(pixel)) = 0;
        return result;
    }

    // Replaces a traced path by the straight line between its ends.
    const auto draw = [&](int from, int to) { drawLine(result, x(from), y(from), x(to), y(to), !fourNeighbours); };
    std::vector<int> candidates;
    if (immersion) {
        // Marks in the labels themselves, so the order of the pixels matters. With 1, 2, 3 in a
        // row, 2 becomes Waiting, which is larger than 3, and so 3 is no line any more.
        for (const int pixel : pixels)
            if (isLine(pixel, "64821379")) {
                labels[pixel] = Waiting;
                candidates.push_back(pixel);
            }
        // Pixels that the flood left waiting are open too, though they are no candidates. Dry
        // ones, and with them the border, count without being open, so a line can end there.
        Tracer{labels, [&](int pixel) { return labels[pixel] == Waiting; },
               [&](int pixel) { return labels[pixel] >= Waiting; }, Traced, draw}
            .run(candidates);
    } else {
        // A frame of its own, so that marking one line pixel doesn't change the test of the next,
        // unlike above.
        Frame lines(labels.width, labels.height, 0);
        for (const int pixel : pixels)
            if (isLine(pixel, "64821379")) {
                lines[pixel] = 2;
                candidates.push_back(pixel);
            }
        const auto isOpen = [&](int pixel) { return lines[pixel] == 2; };
        Tracer{lines, isOpen, isOpen, 1, draw}.run(candidates);
    }
    return result;
}

// A pixel is its level plus lowest, so signed types use the same levels from 0.
struct Type {
    std::uint32_t word;
    int levels, lowest;
};
constexpr Type Types[] = {{CORE_UNSIGNED_8, 256, 0},
                          {CORE_SIGNED_8, 256, -128},
                          {CORE_UNSIGNED_16, 65536, 0},
                          {CORE_SIGNED_16, 65536, -32768}};

TEST(Watershed, FloodsLikeTheSlowOne)
{
    std::mt19937 random(1);
    // A word that is given twice is twice as likely.
    const auto oneOf = [&](auto... words) {
        const std::uint32_t all[] = {static_cast<std::uint32_t>(words)...};
        return all[random() % sizeof...(words)];
    };
    // Stops after the first failing run, as its number and settings are in the message.
    for (int run = 0; run < 1200 && !testing::Test::HasFailure(); ++run) {
        const Type &from = Types[random() % 4], &to = Types[random() % 4], &marked = Types[random() % 4];
        const std::int32_t width = 1 + random() % 12, height = 1 + random() % 10;
        const Image parent(from.word, width + 5, height + 2), source(parent, 3, 1, width, height);
        const Image marker(marked.word, width, height), destination(to.word, width, height);

        const bool immersion = random() % 2 != 0;
        const std::uint32_t control =
            oneOf(PIM_WATERSHED_LINES, PIM_WATERSHED_LABELS, PIM_WATERSHED_LINES | PIM_WATERSHED_LABELS) |
            oneOf(PIM_WATERSHED_MINIMA, PIM_WATERSHED_MAXIMA) | oneOf(PIM_WATERSHED_LINES_4, PIM_WATERSHED_LINES_8) |
            oneOf(PIM_WATERSHED_REGULAR, PIM_WATERSHED_STRAIGHT | PIM_WATERSHED_SKIP_LAST) |
            oneOf(0, 0, PIM_WATERSHED_SKIP_LAST) |
            (immersion ? PIM_WATERSHED_BY_IMMERSION
                       : oneOf(PIM_WATERSHED_FLOOD_4, PIM_WATERSHED_FLOOD_8) | oneOf(0, PIM_WATERSHED_FILL_SOURCE) |
                             oneOf(0, PIM_WATERSHED_MARKER_LABELS));
        Case request{Frame(width, height, 0),        random() % 2 != 0, Frame(width, height, 0),
                     static_cast<int>(random() % 4), control,           to.levels - 1};
        if (!request.hasMarker) {
            // Without a marker, a variation of 0 would start no basin at all.
            request.variation += request.variation == 0;
            request.control &= ~PIM_WATERSHED_MARKER_LABELS;
        }

        // Few levels, so that there are plateaus, anywhere in the range.
        const int few = 1 + random() % 6, first = random() % (from.levels - few + 1), share = 1 + random() % 8;
        Picture relief = source.get(), marks = marker.get();
        const std::vector<int> pixels = request.levels.pixels();
        for (std::size_t index = 0; index < pixels.size(); ++index) {
            const int level = first + random() % few;
            relief.pixels[index] = level + from.lowest;
            // Level 250 of 256 becomes 5, so maxima are flooded as minima.
            request.levels[pixels[index]] = request.has(PIM_WATERSHED_MAXIMA) ? from.levels - 1 - level : level;
            // The remainder keeps all ones intact: 65535 becomes 255 in a marker of 8 bits, while
            // 256 becomes 0 there.
            const int labels[] = {0, 1, 2, 7, 254, 255, 256, 65535, 65535, 65535}; // all ones are walls
            const int mark = request.has(PIM_WATERSHED_MARKER_LABELS)
                                 ? labels[random() % share != 0 ? 0 : random() % 10] % marked.levels
                                 : random() % share != 0;
            request.marker[pixels[index]] = mark;
            marks.pixels[index] = test::wrapTo(marked.word, mark);
        }
        source.put(relief);
        marker.put(marks);

        PimWatershed(source, request.hasMarker ? marker : 0, destination, request.variation, request.control);
        ASSERT_EQ(test::errorText(), "");
        // Has to come before the source is compared, since the flood by levels raises the levels
        // in the request.
        const Frame labels = immersion ? floodByImmersion(request) : floodByLevels(request);
        EXPECT_EQ(destination.pixels(),
                  [&] {
                      Picture expected = output(request, labels);
                      // The labels are unsigned here, so 255 has to become -1 for signed bytes.
                      for (Value &pixel : expected.pixels)
                          pixel = test::wrapTo(to.word, pixel);
                      return expected.pixels;
                  }())
            << "run " << run << ", control " << std::hex << request.control << ", variation " << request.variation
            << ", " << width << " x " << height << (request.hasMarker ? ", marker" : "");
        // Undoes the inversion: level 5 of signed bytes with maxima is 255 - 5 - 128 = 122.
        // Without this bit the source must be as it was.
        if (request.has(PIM_WATERSHED_FILL_SOURCE))
            for (std::size_t index = 0; index < pixels.size(); ++index) {
                const int level = request.levels[pixels[index]];
                relief.pixels[index] =
                    (request.has(PIM_WATERSHED_MAXIMA) ? from.levels - 1 - level : level) + from.lowest;
            }
        EXPECT_EQ(source.pixels(), relief.pixels) << "the source after run " << run;
    }
}

} // namespace
