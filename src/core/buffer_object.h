// A buffer as an application knows it: an object with one or several bands of pixels, or a view of another buffer.
#pragma once

#include "core/neighbourhood.h"
#include "core/registry.h"

#include <atomic>
#include <span>

namespace pelx {

// Of a buffer, in pixels: so an integer holds an image, a kernel as wide, and what lies around both.
constexpr std::int32_t LargestSide = 1 << 29;

// What new memory holds. To clear a large image takes longer than to compute a small part of it.
enum class Contents : std::uint8_t { Zeros, Anything };

// Memory of pixels, aligned to 64 bytes. Throws std::bad_alloc.
std::shared_ptr<std::byte> allocatePixels(std::size_t bytes, Contents contents = Contents::Zeros);

// A piece with pixels of its own, for work that needs one; `memory` keeps them alive. Throws std::bad_alloc.
struct WorkPiece {
    HostBuffer piece;
    std::shared_ptr<std::byte> memory;
};
WorkPiece makeWorkPiece(SystemObject &system, std::int32_t sizeX, std::int32_t sizeY, PixelType type,
                        Contents contents = Contents::Zeros);

// While it lives, memory of pixels that this thread gives back stays at hand for its next requests. So an operation
// that needs the same memory for each of its pieces can't run out of it after the first one.
class MemoryKeeper {
public:
    MemoryKeeper();
    ~MemoryKeeper(); // the outermost one frees the memory
    MemoryKeeper(const MemoryKeeper &) = delete;
    MemoryKeeper &operator=(const MemoryKeeper &) = delete;
};

class BufferObject : public Object {
public:
    // A new buffer with pixels of its own. Throws std::bad_alloc.
    BufferObject(SystemObject &system, std::int32_t bands, std::int32_t sizeX, std::int32_t sizeY, PixelType type,
                 std::uint64_t kind = ImageKind, Contents contents = Contents::Zeros);

    // A view of a rectangle of all bands or of one. It may reach as far as there are pixels around the parent.
    BufferObject(const BufferObject &parent, std::int32_t offsetX, std::int32_t offsetY, std::int32_t sizeX,
                 std::int32_t sizeY);
    BufferObject(const BufferObject &parent, std::int32_t band, std::int32_t offsetX, std::int32_t offsetY,
                 std::int32_t sizeX, std::int32_t sizeY);
    BufferObject(const BufferObject &parent, std::int32_t band)
        : BufferObject(parent, band, 0, 0, parent.sizeX(), parent.sizeY())
    {
    }

    // A buffer over the pixels of a piece, which somebody else keeps alive. A kernel has the settings of now: an
    // operation that goes by such a buffer all along can't be led astray by a thread that changes them meanwhile.
    explicit BufferObject(const HostBuffer &piece);

    BufferObject *asBuffer() override { return this; }

    const HostBuffer &band(std::int32_t index) const { return bands_[static_cast<std::size_t>(index)]; }
    HostBuffer allBands() const;
    std::int32_t bands() const { return static_cast<std::int32_t>(bands_.size()); }
    std::int32_t sizeX() const { return band(0).sizeX; }
    std::int32_t sizeY() const { return band(0).sizeY; }
    PixelType type() const { return band(0).type; }
    SystemObject &system() const { return *band(0).system; }
    Identifier parent() const { return parent_ != 0 ? parent_ : identifier; }

    KernelAttributes &kernelAttributes() { return kernelAttributes_; }

    // What the pixels lie in: at first the limits of their type, in a view those of its parent.
    const ValueRange &valueRange() const { return band(0).range; }
    void setValueRange(const ValueRange &range)
    {
        for (HostBuffer &band : bands_)
            band.range = range;
    }

    // Every operation marks its destination once.
    void markModified() { modifications_.fetch_add(1, std::memory_order_relaxed); }
    std::uint32_t modifications() const { return modifications_; }

private:
    void initKernelAttributes();

    std::vector<HostBuffer> bands_;
    KernelAttributes kernelAttributes_;
    std::shared_ptr<std::byte> memory_; // shared with all views
    Identifier parent_ = 0;
    std::atomic<std::uint32_t> modifications_{0};
};

// What some images have in common. Null stands for a missing one.
struct CommonArea {
    std::int32_t sizeX = std::numeric_limits<std::int32_t>::max(), sizeY = sizeX, bands = sizeX;

    explicit CommonArea(std::span<const BufferObject *const> images);
    CommonArea(std::initializer_list<const BufferObject *> images)
        : CommonArea(std::span(images.begin(), images.size()))
    {
    }

    HostBuffer of(const HostBuffer &piece) const { return piece.part(0, 0, sizeX, sizeY); }
};

// The buffer that an identifier names. For anything else it throws a failure.
BufferObject &CoreBufferFromId(ThreadContext &context, Identifier identifier);

} // namespace pelx
