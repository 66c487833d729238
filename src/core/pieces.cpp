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
    std::int32_t sizeX = std::numeric_limits<std::int32_t>::max(), sizeY = sizeX;
    bands_ = sizeX;
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        operand.buffer = buffers[k];
        operand.shown = rule.shown[k];
        types[k] = buffers[k]->type();
        if (isFixed(operand))
            continue;
        sizeX = std::min(sizeX, buffers[k]->sizeX());
        sizeY = std::min(sizeY, buffers[k]->sizeY());
        bands_ = std::min(bands_, buffers[k]->bands());
    }
    const auto shown = shownTypes(rule, {types.data(), count_});

    const Margins &reach = surroundings_.reach;
    const bool skipped = surroundings_.border == Surroundings::Border::Skipped;
    if (skipped) {
        left_ = reach.left;
        top_ = reach.top;
    }
    sizeX_ = sizeX - (skipped ? reach.across() : 0);
    sizeY_ = sizeY - (skipped ? reach.down() : 0);
    if (sizeX_ <= 0 || sizeY_ <= 0) {
        bands_ = 0;
        return;
    }

    // What is read of the pixels around the common area of a source.
    const auto readAround = [&](const HostBuffer &band) {
        return skipped ? Margins{} : smallerOf(reach, band.part(0, 0, sizeX, sizeY).around);
    };

    // A source that shares memory with the destination in any way but pixel for pixel is read from a copy: the
    // destination's first rows would spoil its last ones.
    BufferObject &destination = *buffers[0];
    const auto inPlace = [&](const BufferObject &source, std::int32_t band) {
        return samePixels(destination.band(band), source.band(band));
    };
    const auto spoilt = [&](const BufferObject &source) {
        for (std::int32_t written = 0; written < bands_; ++written)
            for (std::int32_t read = 0; read < bands_; ++read) {
                const HostBuffer &from = source.band(read);
                if (!(written == read && inPlace(source, read)) &&
                    overlap(destination.band(written).part(0, 0, sizeX, sizeY),
                            from.part(0, 0, sizeX, sizeY).grown(readAround(from))))
                    return true;
            }
        return false;
    };

    SystemObject &system = destination.system();
    std::ptrdiff_t convertedRow = 0;
    const auto mustConvert = [&](std::size_t k) {
        const Operand &operand = operands_[k];
        if (isFixed(operand))
            return false;
        if (shown[k] != types[k] || &operand.buffer->system() != &system)
            return true;
        if (k == 0 || (reach.across() == 0 && reach.down() == 0))
            return false;
        const Margins there = operand.buffer->band(0).part(left_, top_, sizeX_, sizeY_).around;
        return there.left < reach.left || there.top < reach.top || there.right < reach.right ||
               there.bottom < reach.bottom || inPlace(*operand.buffer, 0);
    };
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        if (k > 0 && !isFixed(operand) && !isFixed(operands_[0]) && spoilt(*operand.buffer)) {
            const Margins around = readAround(operand.buffer->band(0));
            const BufferObject copy(system, bands_, sizeX + around.across(), sizeY + around.down(), types[k]);
            for (std::int32_t band = 0; band < bands_; ++band)
                copyPixels(copy.band(band), operand.buffer->band(band).part(0, 0, sizeX, sizeY).grown(around));
            operand.copy = std::make_shared<BufferObject>(copy, around.left, around.top, sizeX, sizeY);
            operand.buffer = operand.copy.get();
        }
        if (mustConvert(k))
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
        if (mustConvert(k)) {
            const Margins around = k > 0 ? reach : Margins{};
            operands_[k].converted =
                makeWorkPiece(system, startOf(around) + sizeX_ + around.right, rows_ + around.down(), shown[k]);
            operands_[k].converted.piece.wholeDepth = static_cast<std::uint8_t>(depthOf(types[k]));
        }
    row_ = -rows_;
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
