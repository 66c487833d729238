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

    std::array<PixelType, 4> shown{};
    for (std::size_t k = 0; k < types.size(); ++k) {
        if (rule.shown[k] == Shown::Packed)
            shown[k] = PixelType::Binary;
        else if (rule.shown[k] == Shown::Unpacked)
            shown[k] = unpackedOf(types[k]);
        else if (!alike(k))
            shown[k] = types[k];
        else if (anyFloat)
            shown[k] = PixelType::F32;
        else if (rule.shown[k] == Shown::Uniform)
            shown[k] = *pixelTypeFromWord(static_cast<std::uint32_t>(deepest) | typeFlagsOf(types[k == 0 ? 0 : 1]));
        else if (any32)
            shown[k] = isInteger32(types[k]) ? types[k] : PixelType::S32;
        else if (isBinary(types[k]))
            shown[k] = deepest == 16 ? PixelType::U16 : PixelType::U8;
        else
            shown[k] = types[k];
    }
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
    : count_(buffers.size()), surroundings_(rule.surroundings)
{
    std::array<PixelType, 4> types{};
    sizeX_ = sizeY_ = bands_ = std::numeric_limits<std::int32_t>::max();
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        operand.buffer = buffers[k];
        operand.shown = rule.shown[k];
        types[k] = buffers[k]->type();
        if (isFixed(operand))
            continue;
        sizeX_ = std::min(sizeX_, buffers[k]->sizeX());
        sizeY_ = std::min(sizeY_, buffers[k]->sizeY());
        bands_ = std::min(bands_, buffers[k]->bands());
    }
    const Margins &reach = surroundings_.reach;
    if (surroundings_.border == Surroundings::Border::Skipped) {
        left_ = reach.left;
        top_ = reach.top;
        sizeX_ -= reach.across();
        sizeY_ -= reach.down();
    }
    if (sizeX_ <= 0 || sizeY_ <= 0) {
        bands_ = 0;
        return;
    }

    SystemObject &system = buffers[0]->system();
    const auto shown = shownTypes(rule, {types.data(), count_});
    std::array<bool, 4> converted{};
    std::ptrdiff_t convertedRow = 0;
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        if (isFixed(operand))
            continue;
        if (k > 0 && !isFixed(operands_[0]))
            readFromCopyIfSpoilt(operand);
        converted[k] =
            shown[k] != types[k] || &operand.buffer->system() != &system || (k > 0 && surroundingsMustBeMade(operand));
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
            const Margins around = k > 0 ? reach : Margins{};
            operands_[k].converted =
                makeWorkPiece(system, startOf(around) + sizeX_ + around.right, rows_ + around.down(), shown[k]);
            operands_[k].converted.piece.wholeDepth = static_cast<std::uint8_t>(depthOf(types[k]));
        }
    row_ = -rows_;
}

// What the walk reads of a band: its part of the common area, and what there is around that.
HostBuffer PieceIterator::readArea(const HostBuffer &band) const
{
    const HostBuffer area = band.part(left_, top_, sizeX_, sizeY_);
    return area.grown(smallerOf(surroundings_.reach, area.around));
}

// A source that shares memory with the destination in any way but pixel for pixel is read from a copy: the
// destination's first rows would spoil its last ones.
void PieceIterator::readFromCopyIfSpoilt(Operand &source)
{
    const BufferObject &destination = *operands_[0].buffer;
    bool spoilt = false;
    for (std::int32_t written = 0; written < bands_; ++written)
        for (std::int32_t read = 0; read < bands_; ++read) {
            const HostBuffer &to = destination.band(written), &from = source.buffer->band(read);
            spoilt |= !(written == read && samePixels(to, from)) &&
                      overlap(to.part(left_, top_, sizeX_, sizeY_), readArea(from));
        }
    if (!spoilt)
        return;
    const HostBuffer area = readArea(source.buffer->band(0));
    const BufferObject copy(destination.system(), bands_, area.sizeX, area.sizeY, area.type);
    for (std::int32_t band = 0; band < bands_; ++band)
        copyPixels(copy.band(band), readArea(source.buffer->band(band)));
    // The same pixels have the same places in it.
    const Margins &before = source.buffer->band(0).around;
    source.copy = std::make_shared<BufferObject>(copy, before.left - area.around.left, before.top - area.around.top,
                                                 left_ + sizeX_, top_ + sizeY_);
    source.buffer = source.copy.get();
}

// Whether pieces of a source need memory of their own because of what lies around them: where pixels are missing, and
// where the destination is the source, so that its last rows would lie beside results.
bool PieceIterator::surroundingsMustBeMade(const Operand &source) const
{
    const Margins &reach = surroundings_.reach;
    const HostBuffer &band = source.buffer->band(0);
    const Margins there = band.part(left_, top_, sizeX_, sizeY_).around;
    return there.left < reach.left || there.top < reach.top || there.right < reach.right ||
           there.bottom < reach.bottom ||
           (reach.across() + reach.down() > 0 && samePixels(band, operands_[0].buffer->band(0)));
}

bool PieceIterator::next()
{
    row_ += rows_;
    if (row_ >= sizeY_) {
        row_ = 0;
        ++band_;
    }
    if (band_ >= bands_)
        return false;

    const std::int32_t height = std::min(rows_, sizeY_ - row_);
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        if (isFixed(operand)) {
            operand.piece = operand.buffer->band(std::min(band_, operand.buffer->bands() - 1));
            continue;
        }
        operand.pixels = operand.buffer->band(band_).part(left_, top_ + row_, sizeX_, height);
        if (operand.converted.memory == nullptr) {
            operand.piece = operand.pixels;
        } else if (k == 0) {
            operand.piece = operand.converted.piece.part(0, 0, sizeX_, height);
        } else {
            const Margins &reach = surroundings_.reach;
            operand.piece = operand.converted.piece.part(startOf(reach), reach.top, sizeX_, height);
            load(operand);
        }
    }
    return true;
}

// Brings the pixels of a source into its work piece, and those around it.
void PieceIterator::load(const Operand &source) const
{
    const auto &[reach, border, value] = surroundings_;
    const HostBuffer piece = source.piece.grown(reach);

    // The first rows are the last ones of the strip before. They can't be read again where the destination is the
    // source: there they are overwritten.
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
               source.shown == Shown::AlikeMask ? Conversion::Mask : Conversion::Wrap);

    // Beyond the image: column by column, then row by row.
    const auto makeUp = [&, constant = border == Surroundings::Border::Constant,
                         beyond = value](const HostBuffer &line, const HostBuffer &nearest) {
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
}

void PieceIterator::store(bool clamp)
{
    const Operand &destination = operands_[0];
    if (destination.converted.memory != nullptr)
        copyPixels(destination.pixels, destination.piece, clamp ? Conversion::Clamp : Conversion::Wrap);
}

} // namespace pelx
