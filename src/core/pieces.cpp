// The walk over the pieces of the buffers of one operation.
#include "core/pieces.h"

#include "core/pixel_copy.h"
#include "core/test_controls.h"

#include <algorithm>

namespace pelx {

std::array<PixelType, 4> shownTypes(const WalkRule &rule, std::span<const PixelType> types)
{
    // The kind that the buffers of this walk share.
    bool anyFloat = false, any32 = false;
    int deepest = 8;
    const auto alike = [&](std::size_t k) {
        return rule.shown[k] == Shown::Alike || rule.shown[k] == Shown::AlikeMask || rule.shown[k] == Shown::Uniform;
    };
    for (std::size_t k = 0; k < types.size(); ++k)
        if (alike(k)) {
            anyFloat |= isFloat(types[k]);
            any32 |= isInteger32(types[k]);
            deepest = std::max(deepest, depthOf(types[k]));
        }

    const auto typeOf = [&](std::size_t k) {
        switch (rule.shown[k]) {
        case Shown::Packed: return PixelType::Binary;
        case Shown::Truth: return PixelType::U8;
        case Shown::Unpacked: return unpackedOf(types[k]);
        default: break;
        }
        if (!alike(k))
            return types[k];
        if (anyFloat)
            return PixelType::F32;
        if (rule.shown[k] == Shown::Uniform)
            return *pixelTypeFromWord(static_cast<std::uint32_t>(deepest) | typeFlagsOf(types[k == 0 ? 0 : 1]));
        if (any32)
            return isInteger32(types[k]) ? types[k] : PixelType::S32;
        if (isBinary(types[k]))
            return deepest == 16 ? PixelType::U16 : PixelType::U8;
        return types[k];
    };
    std::array<PixelType, 4> shown{};
    for (std::size_t k = types.size(); k-- > 0;) // the sources before the destinations, which may follow the first one
        shown[k] =
            rule.shown[k] == Shown::AsSource && rule.destinations < types.size() ? shown[rule.destinations] : typeOf(k);
    return shown;
}

namespace {

// Converted pieces come in strips that stay in the processor's cache, from one conversion to the next.
constexpr std::ptrdiff_t StripBytes = 256 * 1024;

// Where the pixels of a work piece start when others lie around them: at a multiple of 64 bytes, like whole images.
std::int32_t startOf(const Margins &around) { return (around.left + 63) / 64 * 64; }

Margins smallerOf(const Margins &a, const Margins &b)
{
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

} // namespace

PieceIterator::PieceIterator(const WalkRule &rule, std::span<BufferObject *const> buffers)
    : count_(buffers.size()), destinations_(std::min<std::size_t>(rule.destinations, count_)),
      surroundings_(rule.surroundings), partly_(rule.partly)
{
    std::array<PixelType, 4> types{};
    SystemObject *system = nullptr; // that of the first image does the work
    std::array<const BufferObject *, 4> walked{};
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        operand.buffer = buffers[k];
        operand.shown = rule.shown[k];
        if (buffers[k] == nullptr)
            continue;
        types[k] = buffers[k]->type();
        if (system == nullptr)
            system = &buffers[k]->system();
        if (operand.walked())
            walked[k] = buffers[k];
    }
    const CommonArea area(walked);
    sizeX_ = wholeSizeX_ = area.sizeX;
    sizeY_ = area.sizeY;
    bands_ = area.bands;
    const Margins &reach = surroundings_.reach;
    if (surroundings_.border == Surroundings::Border::Skipped) {
        surroundings_.alone = false;
        left_ = reach.left;
        top_ = reach.top;
        sizeX_ -= reach.across();
        sizeY_ -= reach.down();
    }
    if (system == nullptr || sizeX_ <= 0 || sizeY_ <= 0) {
        bands_ = 0;
        return;
    }

    for (Operand &source : sources())
        if (source.walked())
            readFromCopyIfSpoilt(source);
    const auto shown = shownTypes(rule, {types.data(), count_});
    std::array<bool, 4> converted{};
    std::ptrdiff_t convertedRow = 0;
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        if (!operand.walked())
            continue;
        const bool isSource = k >= destinations_;
        converted[k] = shown[k] != types[k] || &operand.buffer->system() != system ||
                       (isSource && (operand.shown == Shown::Truth || surroundingsMustBeMade(operand)));
        if (converted[k])
            convertedRow += std::ptrdiff_t{sizeX_} * std::max(depthOf(shown[k]), 8) / 8;
    }

    rows_ = sizeY_;
    if (!rule.whole) {
        // A strip begins with the last rows of the one before: it holds more than those.
        const std::int32_t fewest = std::min(std::max(reach.down(), 1), sizeY_);
        if (convertedRow > 0)
            rows_ = static_cast<std::int32_t>(std::clamp<std::ptrdiff_t>(StripBytes / convertedRow, fewest, sizeY_));
        if (test::stripRows() > 0)
            rows_ = std::clamp(test::stripRows(), fewest, rows_);
    }
    for (std::size_t k = 0; k < count_; ++k)
        if (converted[k]) {
            const Margins around = k >= destinations_ ? reach : Margins{};
            operands_[k].converted =
                makeWorkPiece(*system, startOf(around) + sizeX_ + around.right, rows_ + around.down(), shown[k]);
            operands_[k].converted.piece.wholeDepth = static_cast<std::uint8_t>(depthOf(types[k]));
            operands_[k].converted.piece.range = operands_[k].buffer->valueRange();
        }
    row_ = -rows_;
    if (bands_ > 1 || rows_ < sizeY_)
        keeper_.emplace();
}

// How far there are pixels around a part of a source that starts at that row of the area.
Margins PieceIterator::aroundOf(const HostBuffer &pixels, std::int32_t row) const
{
    return surroundings_.alone ? Margins{0, row, 0, sizeY_ - row - pixels.sizeY} : pixels.around;
}

// What the walk reads of a band: its part of the common area, and what there is around that.
HostBuffer PieceIterator::readArea(const HostBuffer &band) const
{
    const HostBuffer area = band.part(left_, top_, sizeX_, sizeY_);
    return area.grown(smallerOf(surroundings_.reach, aroundOf(area, 0)));
}

// A source that shares memory with a destination in any way but pixel for pixel is read from a copy: the destination's
// first rows would spoil its last ones.
void PieceIterator::readFromCopyIfSpoilt(Operand &source)
{
    SystemObject *system = nullptr;
    for (const Operand &destination : destinations())
        for (std::int32_t written = 0; destination.walked() && written < bands_; ++written)
            for (std::int32_t read = 0; read < bands_; ++read) {
                const HostBuffer &to = destination.buffer->band(written), &from = source.buffer->band(read);
                // Mostly not even the whole images share memory: then their parts needn't be made.
                if (!(written == read && samePixels(to, from)) && overlap(to, from.grown(from.around)) &&
                    overlap(to.part(left_, top_, sizeX_, sizeY_), readArea(from)))
                    system = &destination.buffer->system();
            }
    if (system == nullptr)
        return;
    const HostBuffer area = readArea(source.buffer->band(0));
    BufferObject copy(*system, bands_, area.sizeX, area.sizeY, area.type);
    copy.setValueRange(area.range);
    for (std::int32_t band = 0; band < bands_; ++band)
        copyPixels(copy.band(band), readArea(source.buffer->band(band)));
    // The same pixels have the same places in it.
    const Margins &before = source.buffer->band(0).around;
    source.copy = std::make_shared<BufferObject>(copy, before.left - area.around.left, before.top - area.around.top,
                                                 left_ + sizeX_, top_ + sizeY_);
    source.buffer = source.copy.get();
}

// Whether pieces of a source need memory of their own because of what lies around them: where pixels are missing, and
// where a destination is the source, so that its last rows would lie beside results.
bool PieceIterator::surroundingsMustBeMade(const Operand &source)
{
    const Margins &reach = surroundings_.reach;
    const HostBuffer &band = source.buffer->band(0);
    const Margins there = aroundOf(band.part(left_, top_, sizeX_, sizeY_), 0);
    const bool missing =
        there.left < reach.left || there.top < reach.top || there.right < reach.right || there.bottom < reach.bottom;
    return (missing && surroundings_.border != Surroundings::Border::Missing) ||
           (reach.across() + reach.down() > 0 && std::ranges::any_of(destinations(), [&](const Operand &destination) {
                return destination.walked() && samePixels(band, destination.buffer->band(0));
            }));
}

bool PieceIterator::next()
{
    row_ += rows_;
    if (row_ >= sizeY_) {
        row_ = 0;
        ++band_;
    }
    if (band_ >= bands_) {
        for (const Operand &destination : destinations())
            if (destination.buffer != nullptr)
                destination.buffer->markModified();
        return false;
    }

    const Margins &reach = surroundings_.reach;
    const std::int32_t height = std::min(rows_, sizeY_ - row_);
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        if (operand.buffer == nullptr)
            continue;
        if (!operand.walked()) {
            operand.piece = operand.buffer->band(std::min(band_, operand.buffer->bands() - 1));
            continue;
        }
        // Straight to its place: the processor waits when it has to copy what was just written in parts.
        const bool converted = operand.converted.memory != nullptr;
        HostBuffer &pixels = converted ? operand.pixels : operand.piece;
        pixels = operand.buffer->band(band_).part(left_, top_ + row_, sizeX_, height);
        pixels.around = aroundOf(pixels, row_);
        if (converted && k < destinations_) {
            operand.piece = operand.converted.piece.part(0, 0, sizeX_, height);
            if (partly_)
                copyPixels(operand.piece, operand.pixels);
        } else if (converted) {
            operand.piece = operand.converted.piece.part(startOf(reach), reach.top, sizeX_, height);
            load(operand);
            const bool madeUp = surroundings_.border != Surroundings::Border::Missing;
            operand.piece.around = madeUp ? reach : smallerOf(reach, operand.pixels.around);
        }
        operand.piece.wholeSizeX = wholeSizeX_;
    }
    return true;
}

// Brings the pixels of a source into its work piece, and those around it.
void PieceIterator::load(const Operand &source) const
{
    const Margins &reach = surroundings_.reach;
    const HostBuffer piece = source.piece.grown(reach);

    // The first rows are the last ones of the strip before. They can't be read again where a destination is the source:
    // there they are overwritten.
    const std::int32_t kept = row_ > 0 ? reach.down() : 0;
    if (kept > 0)
        copyPixels(piece.part(0, 0, piece.sizeX, kept), piece.part(0, rows_, piece.sizeX, kept));

    // What there is of the rest.
    const Margins there = smallerOf(reach, source.pixels.around);
    const std::int32_t first = std::max(kept, reach.top - there.top);
    const std::int32_t last = std::max(first, piece.sizeY - (reach.bottom - there.bottom));
    const HostBuffer rows = piece.part(0, first, piece.sizeX, last - first);
    const std::int32_t left = reach.left - there.left, right = piece.sizeX - (reach.right - there.right);
    copyPixels(rows.part(left, 0, right - left, rows.sizeY),
               source.pixels.part(-there.left, first - reach.top, right - left, rows.sizeY),
               source.shown == Shown::Truth       ? Conversion::Truth
               : source.shown == Shown::AlikeMask ? Conversion::Mask
                                                  : Conversion::Wrap);
    if (surroundings_.border == Surroundings::Border::Missing)
        return;

    // Beyond the image: column by column, then row by row.
    const PixelType own = source.pixels.type;
    double beyond = surroundings_.value;
    if (source.shown != Shown::Truth)
        beyond = narrowConstant(own, beyond);
    if (source.shown == Shown::AlikeMask && isBinary(own) && !isFloat(piece.type))
        beyond = -beyond; // all ones
    const auto makeUp = [&, constant = surroundings_.border == Surroundings::Border::Constant](
                            const HostBuffer &line, const HostBuffer &nearest) {
        constant ? fillPixels(line, beyond) : copyPixels(line, nearest);
    };
    const auto column = [&](std::int32_t x) { return rows.part(x, 0, 1, rows.sizeY); };
    const auto row = [&](std::int32_t y) { return piece.part(0, y, piece.sizeX, 1); };
    for (std::int32_t x = left - 1; x >= 0; --x)
        makeUp(column(x), column(x + 1));
    for (std::int32_t x = right; x < piece.sizeX; ++x)
        makeUp(column(x), column(x - 1));
    for (std::int32_t y = first - 1; y >= kept; --y)
        makeUp(row(y), row(y + 1));
    for (std::int32_t y = last; y < piece.sizeY; ++y)
        makeUp(row(y), row(y - 1));
    if (surroundings_.endsAcross) {
        fillPixels(piece.part(0, 0, reach.left, piece.sizeY), 1);
        fillPixels(piece.part(reach.left + sizeX_, 0, reach.right, piece.sizeY), 1);
    }
}

void PieceIterator::store(Conversion conversion)
{
    for (const Operand &destination : destinations())
        if (destination.walked() && destination.converted.memory != nullptr)
            copyPixels(destination.pixels, destination.piece, conversion);
}

} // namespace pelx
