// The walk over the pieces of the buffers of one operation: band by band, and in strips of rows where pieces must be
// converted, since a kernel serves only operands of one kind.
#pragma once

#include "core/buffer_object.h"
#include "core/pixel_copy.h"

#include <optional>
#include <span>

namespace pelx {

// How a walk shows one of its buffers to the kernel.
enum class Shown : std::uint8_t {
    // In the one kind that all such buffers of the walk share. Any float image makes all of them float; else any
    // 32-bit image makes the narrower ones signed 32-bit; else 8- and 16-bit images keep their types. A 1-bit image
    // comes as 0 and 1, as deep as the deepest of the others.
    Alike,
    AlikeMask, // the same, but a 1-bit image comes as 0 and all ones, for bitwise operations
    Uniform,   // as Alike, but all equally deep, and the sources in one type: signed when the first of them is
    Packed,    // as packed 1-bit pixels; of other images every pixel but 0 is a 1
    Own,       // in its own type
    Unpacked,  // in its own type, but 1-bit pixels as signed 32-bit integers, 0 and 1
    AsSource,  // of a destination: in the type in which the first source is shown. Stored with Wrap, what comes home
               // keeps its low bits in a narrower image and is extended by the source's sign in a wider one
    Truth,     // as bytes: 0 for 0, 255 for everything else; 8-bit images, too
    Fixed      // as it is, at its own size, beside every piece of the others: tables, kernels, results
};

struct WalkRule {
    std::array<Shown, 4> shown{};
    bool whole = false;            // the kernel needs a band in one piece
    Surroundings surroundings{};   // of every piece of a source: a kernel reads them like the piece itself
    std::uint8_t destinations = 1; // so many of the first buffers are written
    bool partly = false;           // the kernel reads their pixels, or leaves some as they were: show them as Own or
                                   // Unpacked, since other types lose what is left

    static constexpr WalkRule all(Shown shown) { return {{shown, shown, shown, shown}}; }
};

// The type in which each buffer is shown; `types` are those of the buffers, the destinations first. A missing buffer
// counts as U8, which changes no other's type.
std::array<PixelType, 4> shownTypes(const WalkRule &rule, std::span<const PixelType> types);

// Usage: for (PieceIterator pieces(rule, buffers); pieces.next(); pieces.store(conversion)) use(pieces[0], pieces[1]);
class PieceIterator {
public:
    // The buffers, the destinations first. Null stands for a missing one, so that the others keep their places. All but
    // the fixed ones are cut to their common size. Makes all temporary memory, so that a failure (std::bad_alloc)
    // leaves every pixel as it was.
    PieceIterator(const WalkRule &rule, std::span<BufferObject *const> buffers);

    // Goes to the next piece and brings the sources' pixels into it. After the last one the destinations count as
    // changed.
    bool next();

    HostBuffer &operator[](std::size_t buffer) { return operands_[buffer].piece; }

    // Where the current piece lies in the images.
    std::int32_t band() const { return band_; }
    std::int32_t row() const { return row_; }

    // Brings the pixels of the pieces home into all destinations, in their order.
    void store(Conversion conversion);

private:
    struct Operand {
        BufferObject *buffer = nullptr; // null: missing
        HostBuffer piece;               // what the kernel sees
        HostBuffer pixels;              // where that is converted: the same rectangle of the buffer
        WorkPiece converted;            // memory for the piece, unless it is the buffer's own
        Shown shown = Shown::Own;
        std::shared_ptr<BufferObject> copy; // of a source that a destination overlaps

        // Whether the walk brings it piece by piece.
        bool walked() const { return buffer != nullptr && shown != Shown::Fixed; }
    };

    std::span<Operand> destinations() { return std::span(operands_).first(destinations_); }
    std::span<Operand> sources() { return std::span(operands_).subspan(destinations_, count_ - destinations_); }
    Margins aroundOf(const HostBuffer &pixels, std::int32_t row) const;
    HostBuffer readArea(const HostBuffer &band) const;
    void readFromCopyIfSpoilt(Operand &source);
    bool surroundingsMustBeMade(const Operand &source);
    void load(const Operand &source) const;

    std::size_t count_, destinations_;
    std::array<Operand, 4> operands_{};
    Surroundings surroundings_;
    bool partly_;
    std::int32_t wholeSizeX_ = 0;
    std::int32_t left_ = 0, top_ = 0, sizeX_ = 0, sizeY_ = 0; // the area that is walked
    std::int32_t bands_ = 0, rows_ = 0;
    std::int32_t band_ = 0, row_ = 0;
    std::optional<MemoryKeeper> keeper_; // what a kernel needed for the first piece is there for the others
};

} // namespace pelx
