// Recursive filters on whole buffers. Every pixel may depend on all others, and the filters look at all bands before
// they start: so the images come in one piece each.
#include "layers/recursive_filter_layers.h"

#include "core/readable_source.h"
#include "filters/recursive_filter.h"
#include "layers/layer.h"
#include "layers/record_server.h"

#include <optional>

namespace pelx::pim {

namespace {

using Layer = PieceLayer<BufferObject &, BufferObject &, BufferObject &, std::int32_t, std::int32_t, std::int32_t>;
constexpr Layer firstOrder{0x2800E0E, {}, Conversion::Wrap, leading<ShenFilterEntry>, {1, 0, 2, 3, 4, 5}};
constexpr Layer secondOrder{0x2800E0F, {}, Conversion::Wrap, leading<DericheFilterEntry>, {1, 0, 2, 3, 4, 5}};

void run(const Layer &layer, BufferObject &destination, BufferObject &source, BufferObject *kernel,
         std::int32_t operation, std::int32_t smoothness, std::int32_t flags)
{
    std::optional<BufferObject> standard; // a filter reads its settings in any case
    if (kernel == nullptr)
        kernel = &standard.emplace(destination.system(), 1, 3, 3, PixelType::U8, KernelKind);
    const ReadableSource readable(source, destination, source.type(), ReadableSource::Reach::SamePixel);
    const CommonArea area{&destination, &source};
    layer.onPiece(area.of(destination.allBands()), area.of(readable.allBands()), kernel->allBands(), operation,
                  smoothness, flags);
    destination.markModified();
}

} // namespace

void ShenFilterOverPieces(BufferObject &destination, BufferObject &source, BufferObject *kernel, std::int32_t operation,
                          std::int32_t smoothness, std::int32_t flags)
{
    run(firstOrder, destination, source, kernel, operation, smoothness, flags);
}

void DericheFilterOverPieces(BufferObject &destination, BufferObject &source, BufferObject *kernel,
                             std::int32_t operation, std::int32_t smoothness, std::int32_t flags)
{
    run(secondOrder, destination, source, kernel, operation, smoothness, flags);
}

bool serveRecursiveFilterRecord(const CallObject &record) { return serveOneOf(record, firstOrder, secondOrder); }

} // namespace pelx::pim
