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
constexpr std::ptrdiff_t StripBytes = 128 * 1024;

} // namespace

PieceIterator::PieceIterator(const WalkRule &rule, std::span<BufferObject *const> buffers) : count_(buffers.size())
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
    const auto shown = shownTypes(rule, {types.data(), count_});

    // A source that shares memory with the destination in any way but pixel for pixel is read from a copy: the
    // destination's first rows would spoil its last ones.
    BufferObject &destination = *buffers[0];
    const auto spoilt = [&](const BufferObject &source) {
        for (std::int32_t written = 0; written < bands_; ++written)
            for (std::int32_t read = 0; read < bands_; ++read) {
                const HostBuffer to = destination.band(written).part(0, 0, sizeX_, sizeY_);
                const HostBuffer from = source.band(read).part(0, 0, sizeX_, sizeY_);
                if (!(written == read && samePixels(to, from)) && overlap(to, from))
                    return true;
            }
        return false;
    };

    SystemObject &system = destination.system();
    std::ptrdiff_t convertedRow = 0;
    const auto mustConvert = [&](std::size_t k) {
        return !isFixed(operands_[k]) && (shown[k] != types[k] || &operands_[k].buffer->system() != &system);
    };
    for (std::size_t k = 0; k < count_; ++k) {
        Operand &operand = operands_[k];
        if (k > 0 && !isFixed(operand) && !isFixed(operands_[0]) && spoilt(*operand.buffer)) {
            operand.copy = std::make_shared<BufferObject>(system, bands_, sizeX_, sizeY_, types[k]);
            for (std::int32_t band = 0; band < bands_; ++band)
                copyPixels(operand.copy->band(band), operand.buffer->band(band));
            operand.buffer = operand.copy.get();
        }
        if (mustConvert(k))
            convertedRow += std::ptrdiff_t{sizeX_} * std::max(depthOf(shown[k]), 8) / 8;
    }

    rows_ = sizeY_;
    if (!rule.whole) {
        if (convertedRow > 0)
            rows_ = static_cast<std::int32_t>(std::clamp<std::ptrdiff_t>(StripBytes / convertedRow, 1, sizeY_));
        if (test::stripRows() > 0)
            rows_ = std::min(rows_, test::stripRows());
    }
    for (std::size_t k = 0; k < count_; ++k)
        if (mustConvert(k)) {
            operands_[k].converted = makeWorkPiece(system, sizeX_, rows_, shown[k]);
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
        operand.pixels = operand.buffer->band(band_).part(0, row_, sizeX_, height);
        if (operand.converted.memory == nullptr) {
            operand.piece = operand.pixels;
            continue;
        }
        operand.piece = operand.converted.piece.part(0, 0, sizeX_, height);
        if (k > 0)
            copyPixels(operand.piece, operand.pixels,
                       operand.shown == Shown::AlikeMask ? Conversion::Mask : Conversion::Wrap);
    }
    return true;
}

void PieceIterator::store(bool clamp)
{
    const Operand &destination = operands_[0];
    if (destination.converted.memory != nullptr)
        copyPixels(destination.pixels, destination.piece, clamp ? Conversion::Clamp : Conversion::Wrap);
}

} // namespace pelx
