// The search for the lens position at which a live image is sharpest.
#include "api/focus_search.h"

#include "core/buffer_operations.h"
#include "core/pixel_loop.h"
#include "core/resize.h"
#include "layers/colour_layer.h"
#include "layers/convolution_layers.h"

#include <map>
#include <optional>
#include <vector>

namespace pelx::pim {

namespace {

// How often the brightness changes by how much from pixel to pixel: half the difference to the right one and half that
// to the one below. Beyond the border nothing changes.
std::vector<std::int64_t> countChanges(const HostBuffer &image)
{
    std::vector<std::int64_t> counts(std::size_t{1} << image.depth());
    visitPixelType(image.type, [&]<class T> {
        const auto rows = rowsOf<const T>(image);
        for (std::int32_t y = 0; y < image.sizeY; ++y) {
            const T *const here = rows.row(y), *const below = rows.row(std::min(y + 1, image.sizeY - 1));
            for (std::int32_t x = 0; x < image.sizeX; ++x) {
                const std::int64_t pixel = here[x], right = here[std::min(x + 1, image.sizeX - 1)];
                ++counts[static_cast<std::size_t>(std::abs(pixel - right) / 2 + std::abs(pixel - below[x]) / 2)];
            }
        }
    });
    return counts;
}

// How sharp an image is, from 0 to 2147483647.
std::int32_t measureFocus(BufferObject &image, std::uint32_t mode)
{
    const bool smooth = (mode & PIM_FOCUS_UNSMOOTHED) == 0;
    const bool reduce = (mode & PIM_FOCUS_FULL_SIZE) == 0 && image.sizeX() >= 4 && image.sizeY() >= 4;
    const std::int32_t factor = reduce ? 4 : 1;
    std::optional<BufferObject> grey;
    if (image.bands() > 1)
        RgbToLuminance(grey.emplace(hostSystem(), 1, image.sizeX(), image.sizeY(), image.type()), image);
    BufferObject &source = grey ? *grey : image;
    BufferObject seen(hostSystem(), 1, image.sizeX() / factor, image.sizeY() / factor, image.type());
    if (reduce)
        resizeBuffer(seen, source, 0.25, 0.25, smooth ? Resampling::Average : Resampling::Nearest, false);
    else if (smooth)
        FilterOverPieces<SmoothFilter>(seen, source, 0, 0);
    else
        copyBuffer(seen, source);

    // The mean of the changes to the power of 1.5, as a share of the largest that there can be.
    const std::vector<std::int64_t> counts = countChanges(seen.band(0));
    double sum = 0;
    for (std::size_t change = 0; change < counts.size(); ++change)
        if (counts[change] != 0) {
            const auto size = static_cast<double>(change);
            sum += static_cast<double>(counts[change]) * size * std::sqrt(size);
        }
    const auto pixels = static_cast<double>(std::int64_t{image.sizeX()} * image.sizeY() / (factor * factor));
    const auto highest = static_cast<double>(counts.size() - 1);
    return static_cast<std::int32_t>(TruncateToInt(INT32_MAX * sum / (pixels * highest * std::sqrt(highest))));
}

class FocusSearch {
public:
    FocusSearch(ThreadContext &context, const FocusRequest &request)
        : context_(context), request_(request), position_(request.start), best_(request.start)
    {
    }

    std::int32_t run();

private:
    using Position = std::int64_t; // sums of positions can't overflow

    void tell(std::int32_t event, Position position) const
    {
        callApplication(context_,
                        [&] { request_.function(event, static_cast<std::int32_t>(position), request_.userData); });
    }
    void grab() const;
    std::int32_t scoreOf(Position position);
    void scan(Position lowest, Position highest, Position step, std::int32_t dropLimit);
    void bisect(Position low, Position high);

    ThreadContext &context_;
    const FocusRequest &request_;
    std::map<Position, std::int32_t> scores_; // of the positions that the lens has seen
    Position position_;                       // of the lens
    Position best_;
    std::int32_t bestScore_ = 0;
};

void FocusSearch::grab() const
{
    if (request_.digitizer != nullptr)
        request_.digitizer->grab(context_, request_.grabImage->identifier);
}

std::int32_t FocusSearch::scoreOf(Position position)
{
    if (const auto known = scores_.find(position); known != scores_.end())
        return known->second;
    tell(PIM_FOCUS_MOVE, position);
    position_ = position;
    grab();
    const std::int32_t score = measureFocus(*request_.focusImage, request_.mode);
    scores_.emplace(position, score);
    if (score > bestScore_) {
        bestScore_ = score;
        best_ = position;
    }
    return score;
}

// From where the lens is to the nearer end of the range, then from there to the other one. Each way ends early when the
// score has dropped so many times in a row.
void FocusSearch::scan(Position lowest, Position highest, Position step, std::int32_t dropLimit)
{
    const Position start = position_ = std::clamp(position_, lowest, highest);
    const auto go = [&](Position from, Position end, std::int32_t previous) {
        std::int32_t drops = 0;
        for (Position here = from;; here = end < from ? std::max(here - step, end) : std::min(here + step, end)) {
            const std::int32_t score = scoreOf(here);
            drops = score < previous ? drops + 1 : 0;
            previous = score;
            if (here == end || drops >= dropLimit)
                break;
        }
    };
    if (start - lowest < highest - start) {
        go(start, lowest, 0);
        go(std::min(start + step, highest), highest, scoreOf(start));
    } else {
        go(start, highest, 0);
        go(std::max(start - step, lowest), lowest, scoreOf(start));
    }
}

// Halves the range between the neighbours of the best position, always toward the sharper end.
void FocusSearch::bisect(Position low, Position high)
{
    std::int32_t lowScore = scoreOf(low), highScore = scoreOf(high);
    while (high - low > 1) {
        const Position middle = (low + high) / 2;
        if (lowScore > highScore) {
            high = middle;
            highScore = scoreOf(middle);
        } else {
            low = middle;
            lowScore = scoreOf(middle);
        }
    }
}

std::int32_t FocusSearch::run()
{
    if ((request_.mode & PIM_FOCUS_SCORE_ONLY) != 0) {
        grab();
        return measureFocus(*request_.focusImage, request_.mode);
    }
    const Position lowest = request_.lowest, highest = request_.highest, step = request_.step;
    const std::int32_t dropLimit = request_.dropLimit;
    const auto below = [&](Position distance) { return std::max(best_ - distance, lowest); };
    const auto above = [&](Position distance) { return std::min(best_ + distance, highest); };
    const bool coarse = (request_.mode & (PIM_FOCUS_COARSE_TO_FINE | PIM_FOCUS_BISECT)) != 0 && step > 1;
    if ((request_.mode & PIM_FOCUS_EVERY_POSITION) != 0) {
        scan(lowest, highest, 1, INT32_MAX);
    } else if (!coarse) {
        scan(lowest, highest, 1, dropLimit);
    } else {
        scan(lowest, highest, step, 1);
        if ((request_.mode & PIM_FOCUS_BISECT) != 0) {
            bisect(below(step), above(step));
        } else {
            const auto finer = static_cast<Position>(std::sqrt(step));
            scan(below(step), above(step), finer, dropLimit);
            if (finer > 1)
                scan(below(finer), above(finer), 1, dropLimit);
        }
    }
    tell(PIM_FOCUS_FOUND, best_);
    return static_cast<std::int32_t>(best_);
}

} // namespace

std::int32_t SearchFocus(ThreadContext &context, const FocusRequest &request)
{
    return FocusSearch(context, request).run();
}

} // namespace pelx::pim
