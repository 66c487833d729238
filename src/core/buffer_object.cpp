// Buffers: their memory, their bands and views.
#include "core/buffer_object.h"

#include "core/test_controls.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include <sys/mman.h>

namespace pelx {

namespace {

// Where memory covers whole pages of 2 MB, they spare the processor much looking up of addresses: floods, which jump
// about, take half the time. The memory isn't aligned to them: rows of several images would then compete for the same
// places in the cache.
void useLargePages(void *memory, std::size_t bytes)
{
    constexpr std::size_t page = 2 << 20;
    if (std::align(page, page, memory, bytes) != nullptr)
        madvise(memory, bytes / page * page, MADV_HUGEPAGE);
}

// Stands before the pixels.
struct Block {
    std::size_t bytes; // behind it
    Block *next;       // while it is kept
};

thread_local int keepers = 0;
thread_local Block *kept = nullptr;

void giveBack(Block *block)
{
    if (keepers == 0)
        return std::free(block);
    block->next = kept;
    kept = block;
}

// The smallest kept block that is large enough: that leaves the larger ones for the requests that need them.
Block *takeKept(std::size_t bytes, Contents contents)
{
    Block **best = nullptr;
    for (Block **link = &kept; *link != nullptr; link = &(*link)->next)
        if ((*link)->bytes >= bytes && (best == nullptr || (*link)->bytes < (*best)->bytes))
            best = link;
    if (best == nullptr)
        return nullptr;
    Block *const block = *best;
    *best = block->next;
    if (contents == Contents::Zeros)
        std::memset(block + 1, 0, bytes);
    return block;
}

// calloc gives large blocks as fresh pages, which are zero without being touched.
Block *takeNew(std::size_t bytes, Contents contents)
{
    if (test::allocationMustFail() || bytes > PTRDIFF_MAX - sizeof(Block))
        throw std::bad_alloc();
    const std::size_t all = sizeof(Block) + bytes;
    auto *const block = static_cast<Block *>(contents == Contents::Zeros ? std::calloc(1, all) : std::malloc(all));
    if (block == nullptr)
        throw std::bad_alloc();
    block->bytes = bytes;
    return block;
}

} // namespace

MemoryKeeper::MemoryKeeper() { ++keepers; }
MemoryKeeper::~MemoryKeeper()
{
    if (--keepers == 0)
        while (kept != nullptr)
            std::free(std::exchange(kept, kept->next));
}

std::shared_ptr<std::byte> allocatePixels(std::size_t bytes, Contents contents)
{
    constexpr std::size_t alignment = 64;
    if (bytes > PTRDIFF_MAX - alignment)
        throw std::bad_alloc();
    Block *block = takeKept(bytes + alignment, contents);
    if (block == nullptr)
        block = takeNew(bytes + alignment, contents);
    std::shared_ptr<Block> memory(block, giveBack);
    auto *const first = reinterpret_cast<std::byte *>(block + 1);
    const auto misalignment = reinterpret_cast<std::uintptr_t>(first) % alignment;
    std::byte *const aligned = first + (misalignment == 0 ? 0 : alignment - misalignment);
    useLargePages(aligned, bytes);
    return {std::move(memory), aligned};
}

namespace {

// A piece without memory: sizes, type and a pitch that starts every row at a multiple of 64 bytes.
HostBuffer layOut(SystemObject &system, std::int32_t sizeX, std::int32_t sizeY, PixelType type)
{
    HostBuffer piece;
    piece.system = &system;
    piece.sizeX = sizeX;
    piece.sizeY = sizeY;
    piece.type = type;
    piece.wholeDepth = static_cast<std::uint8_t>(depthOf(type));
    piece.range = limitsOf(type);
    piece.wholeSizeX = sizeX;
    piece.pitchBytes = (std::ptrdiff_t{sizeX} * depthOf(type) + 511) / 512 * 64;
    return piece;
}

std::size_t bytesOf(const HostBuffer &piece)
{
    return static_cast<std::size_t>(piece.pitchBytes) * static_cast<std::size_t>(piece.sizeY);
}

} // namespace

WorkPiece makeWorkPiece(SystemObject &system, std::int32_t sizeX, std::int32_t sizeY, PixelType type, Contents contents)
{
    WorkPiece result{layOut(system, sizeX, sizeY, type), nullptr};
    result.memory = allocatePixels(bytesOf(result.piece), contents);
    result.piece.address = result.memory.get();
    return result;
}

BufferObject::BufferObject(SystemObject &system, std::int32_t bands, std::int32_t sizeX, std::int32_t sizeY,
                           PixelType type, std::uint64_t kind, Contents contents)
    : Object(kind)
{
    HostBuffer piece = layOut(system, sizeX, sizeY, type);
    std::size_t bytes = 0;
    if (std::max(sizeX, sizeY) > LargestSide ||
        __builtin_mul_overflow(bytesOf(piece), static_cast<std::size_t>(bands), &bytes))
        throw std::bad_alloc();
    memory_ = allocatePixels(bytes, contents);
    piece.address = memory_.get();
    piece.kind = static_cast<std::uint32_t>(kind);
    for (std::int32_t band = 0; band < bands; ++band, piece.address += bytesOf(piece))
        bands_.push_back(piece);
    initKernelAttributes();
}

BufferObject::BufferObject(const BufferObject &parent, std::int32_t offsetX, std::int32_t offsetY, std::int32_t sizeX,
                           std::int32_t sizeY)
    : Object(parent.kind), memory_(parent.memory_), parent_(parent.identifier)
{
    for (const HostBuffer &band : parent.bands_)
        bands_.push_back(band.part(offsetX, offsetY, sizeX, sizeY));
    initKernelAttributes();
}

BufferObject::BufferObject(const BufferObject &parent, std::int32_t band, std::int32_t offsetX, std::int32_t offsetY,
                           std::int32_t sizeX, std::int32_t sizeY)
    : Object(parent.kind), bands_{parent.band(band).part(offsetX, offsetY, sizeX, sizeY)}, memory_(parent.memory_),
      parent_(parent.identifier)
{
    initKernelAttributes();
}

BufferObject::BufferObject(const HostBuffer &piece) : Object(ImageKind)
{
    for (std::int32_t index = 0; index < piece.bands; ++index)
        bands_.push_back(piece.band(index));
    initKernelAttributes();
    if (piece.kernelAttributes != nullptr)
        kernelAttributes_ = *piece.kernelAttributes;
}

HostBuffer BufferObject::allBands() const
{
    HostBuffer result = band(0);
    result.bands = bands();
    if (bands() > 1)
        result.bandBytes = band(1).address - band(0).address;
    return result;
}

void BufferObject::initKernelAttributes()
{
    kernelAttributes_.centreX = middleOf(sizeX());
    kernelAttributes_.centreY = middleOf(sizeY());
    for (HostBuffer &band : bands_)
        band.kernelAttributes = &kernelAttributes_;
}

CommonArea::CommonArea(std::span<const BufferObject *const> images)
{
    for (const BufferObject *const image : images)
        if (image != nullptr) {
            sizeX = std::min(sizeX, image->sizeX());
            sizeY = std::min(sizeY, image->sizeY());
            bands = std::min(bands, image->bands());
        }
}

BufferObject &CoreBufferFromId(ThreadContext &context, Identifier identifier)
{
    Object *const object = findObject(context, identifier);
    BufferObject *const buffer = object != nullptr ? object->asBuffer() : nullptr;
    if (buffer == nullptr)
        throw Failure{3, 0, "an identifier names no buffer"};
    return *buffer;
}

bool overlap(const HostBuffer &a, const HostBuffer &b)
{
    // Everything in bits, so that packed pixels need no rule of their own.
    const auto startOf = [](const HostBuffer &piece) {
        return static_cast<std::int64_t>(reinterpret_cast<std::uintptr_t>(piece.address)) * 8 + piece.bitOffset;
    };
    const auto widthOf = [](const HostBuffer &piece) { return std::int64_t{piece.sizeX} * piece.depth(); };
    const auto endOf = [&](const HostBuffer &piece) {
        return startOf(piece) + (piece.sizeY - 1) * std::int64_t{piece.pitchBytes} * 8 + widthOf(piece);
    };
    if (startOf(a) >= endOf(b) || startOf(b) >= endOf(a))
        return false;
    if (a.pitchBytes != b.pitchBytes || a.pitchBytes <= 0)
        return true;

    // Two views of one image: they may lie side by side. b starts `rows` rows and `bits` bits after a; counted from
    // the next row it starts that much before it.
    const std::int64_t pitch = std::int64_t{a.pitchBytes} * 8, distance = startOf(b) - startOf(a);
    std::int64_t rows = distance / pitch, bits = distance % pitch;
    if (bits < 0) {
        bits += pitch;
        --rows;
    }
    const auto meet = [&](std::int64_t x, std::int64_t y) {
        return x < widthOf(a) && x + widthOf(b) > 0 && y < a.sizeY && y + b.sizeY > 0;
    };
    return meet(bits, rows) || meet(bits - pitch, rows + 1);
}

} // namespace pelx
