// Scaling of images.
#include "core/resize.h"

#include "core/readable_source.h"
#include "core/resize_axis.h"
#include "core/turned_pixels.h"
#include "core/work_array.h"

namespace pelx {

namespace {

// The result is made in blocks of so many rows. A row of sums takes so many bytes: two blocks stay in the cache.
constexpr std::int32_t BlockRows = 32, BlockRowBytes = 4096;

// Numbers in memory that holds others before and after.
template <class T>
HostBuffer blockIn(std::byte *memory, std::int32_t sizeX, std::int32_t sizeY)
{
    return pieceOver(reinterpret_cast<T *>(memory), sizeX, sizeY);
}

// Adds up rows of the source for a row of the result.
template <class Sum>
void addRows(Sum *sums, const HostBuffer &source, std::span<const Share> shares)
{
    visitPixelType(source.type, [&]<class S> {
        if constexpr (sizeof(S) < sizeof(Sum)) {
            const auto add = [=, rows = rowsOf<S>(source), width = source.sizeX](auto before, const Share &share) {
                const S *const row = rows.row(share.pixel);
                const auto weight = static_cast<Sum>(share.weight);
                VECTORISE
                for (std::int32_t x = 0; x < width; ++x)
                    sums[x] = static_cast<Sum>(before[x] + weight * static_cast<Sum>(row[x]));
            };
            add(Constant<Sum>{-Sum{}}.row(0), shares.front()); // the zero that changes no number, not even -0
            for (const Share &share : shares.subspan(1))
                add(sums, share);
        }
    });
}

// Adds up columns of those sums for a run of columns of the result, and divides by the weights of rows and columns.
// Both blocks are turned, so that the sums of a column lie side by side: its weight is a constant, whatever the scale.
template <class Sum>
void addColumns(PixelRows<Sum> results, PixelRows<Sum> sums, std::int32_t firstSum, const Axis &columns, PixelRun run,
                const std::array<double, BlockRows> &divisors)
{
    // As wide as the processor has them: with wider ones it takes up to three times as long, with arrays half as long
    // again.
    typedef Sum Vector __attribute__((vector_size(__BIGGEST_ALIGNMENT__)));
    constexpr std::size_t lanes = sizeof(Vector) / sizeof(Sum), vectors = BlockRows / lanes;
    const auto divides = [](double divisor) { return static_cast<Sum>(divisor) != 1; };
    const bool rowsDivide = std::ranges::any_of(divisors, divides);
    for (std::int32_t x = 0; x < run.size; ++x) {
        Vector total[vectors];
        std::ranges::fill(total, -Vector{});
        for (const Share &share : columns.shares(run.first + x)) {
            const Sum *const column = sums.row(share.pixel - firstSum);
            const auto weight = static_cast<Sum>(share.weight);
#pragma GCC unroll 16 // keeps the totals in registers
            for (std::size_t k = 0; k < vectors; ++k) {
                Vector next;
                std::memcpy(&next, column + k * lanes, sizeof(next));
                total[k] += weight * next;
            }
        }
        Sum *const result = results.row(x);
#pragma GCC unroll 16
        for (std::size_t k = 0; k < vectors; ++k)
            std::memcpy(result + k * lanes, &total[k], sizeof(Vector));
        // The division comes last, so that the average of whole numbers is exact.
        if (const double divisor = columns.divisor(run.first + x); rowsDivide || divides(divisor))
            for (std::size_t k = 0; k < BlockRows; ++k)
                result[k] /= static_cast<Sum>(divisor * divisors[k]);
    }
}

// A sum as a pixel.
template <class D, class Sum>
D rounded(Sum sum)
{
    if constexpr (std::is_same_v<Sum, double>) {
        return toPixel<Conversion::Nearest, D>(sum);
    } else if constexpr (std::is_same_v<Sum, float>) {
        // Beside this number no bits are left for fractions, and such sums lie far below it.
        constexpr float wholeNumbers = 3 << 22;
        return toPixel<Conversion::Clamp, D>(static_cast<std::int32_t>(sum + wholeNumbers - wholeNumbers));
    } else {
        // 8 bits are a fraction. A half goes to the even number, as in floats.
        return toPixel<Conversion::Clamp, D>(static_cast<Sum>(static_cast<Sum>(sum + 127 + (sum >> 8 & 1)) >> 8));
    }
}

// Rounds turned sums and copies them home. Their own memory takes the pixels that stand upright again: turned straight
// into a large image they would take longer, since few of its rows fit the cache at once.
template <class Sum>
void store(const HostBuffer &to, const HostBuffer &sums, std::byte *other)
{
    visitPixelType(unpackedOf(to.type), [&]<class D> {
        if constexpr (sizeof(D) < 4 || sizeof(Sum) == 8) {
            const HostBuffer turned = blockIn<D>(other, BlockRows, to.sizeX);
            forEachPixel<D>(turned, rounded<D, Sum>, rowsOf<Sum>(sums));
            const HostBuffer pixels = blockIn<D>(sums.address, to.sizeX, BlockRows);
            turn<D>(pixels, turned);
            copyPixels(to, pixels.part(0, 0, to.sizeX, to.sizeY));
        }
    });
}

// Makes each pixel of the result from two neighbours that no other one needs: half the width, which people want most.
// They lie side by side already, so that a row at a time takes half as long as blocks that are turned.
template <class Sum>
void mixPairs(const HostBuffer &to, const HostBuffer &from, const Axis &columns, const Axis &rows)
{
    constexpr std::int32_t most = BlockRowBytes / sizeof(Sum);
    const auto weight = static_cast<Sum>(columns.shares(0).front().weight); // 1 or 1/2: it may come after the sum
    alignas(64) std::array<Sum, 2 * most> sums;
    for (std::int32_t y = 0; y < rows.size(); ++y)
        for (std::int32_t x = 0; x < columns.size(); x += most) {
            const std::int32_t length = std::min(most, columns.size() - x);
            addRows(sums.data(), from.part(2 * x, 0, 2 * length, from.sizeY), rows.shares(y));
            visitPixelType(unpackedOf(to.type), [&]<class D> {
                if constexpr (sizeof(D) < 4 || sizeof(Sum) == 8) {
                    alignas(64) std::array<D, most> pixels;
                    for (std::size_t k = 0; k < static_cast<std::size_t>(length); ++k)
                        pixels[k] = rounded<D>(static_cast<Sum>(weight * (sums[2 * k] + sums[2 * k + 1])));
                    copyPixels(to.part(x, y, length, 1), pieceOver(pixels.data(), length));
                }
            });
        }
}

// Makes each pixel of the result from the four bytes that it covers: half the size of an 8-bit image.
void mixFours(const HostBuffer &to, const HostBuffer &from, const Axis &columns, const Axis &rows)
{
    // Neighbours are read as one number, whose halves vectors take apart: that takes half as long.
    const auto sumOfPair = [](const std::uint8_t *pair) {
        std::uint16_t both = 0;
        std::memcpy(&both, pair, sizeof both);
        return (both & 0xFF) + (both >> 8);
    };
    visitPixelType(to.type, [&, pairs = rowsOf<const std::uint8_t>(from)]<class D> {
        if constexpr (sizeof(D) < 4)
            for (std::int32_t y = 0; y < rows.size(); ++y) {
                const std::uint8_t *const upper = pairs.row(2 * y), *const lower = pairs.row(2 * y + 1);
                D *const pixels = rowsOf<D>(to).row(y);
                VECTORISE
                for (std::int32_t x = 0, width = columns.size(); x < width; ++x) {
                    const int sum = sumOfPair(upper + 2 * x) + sumOfPair(lower + 2 * x);
                    // A half goes to the even number.
                    pixels[x] = toPixel<Conversion::Clamp, D>((sum + 1 + (sum >> 2 & 1)) >> 2);
                }
            }
    });
}

// Makes each pixel of the result from several of the source.
template <class Sum>
void mixBlocks(const HostBuffer &to, const HostBuffer &from, const Axis &columns, const Axis &rows)
{
    // A block has at most that many columns, and those of the source that it needs are hardly more.
    constexpr std::int64_t most = BlockRowBytes / sizeof(Sum);
    const auto step = static_cast<std::int32_t>(std::clamp<std::int64_t>(most * columns.size() / from.sizeX, 1, most));
    struct Block {
        PixelRun results, source;
    };
    const std::int32_t count = (columns.size() + step - 1) / step;
    WorkArray<Block> blocks(count);
    std::int32_t widest = 0;
    for (std::int32_t block = 0; block < count; ++block) {
        const std::int32_t first = block * step;
        const PixelRun run{first, std::min(step, columns.size() - first)}, source = columns.sourceOf(run);
        blocks[block] = {run, source};
        widest = std::max({widest, run.size, source.size});
    }

    // Each stage goes from one half of the memory into the other.
    const std::size_t half = static_cast<std::size_t>(widest) * BlockRows * sizeof(Sum);
    const std::shared_ptr<std::byte> memory = allocatePixels(2 * half);
    std::byte *const one = memory.get(), *const other = one + half;
    for (std::int32_t y = 0; y < rows.size(); y += BlockRows) {
        const std::int32_t height = std::min(BlockRows, rows.size() - y);
        std::array<double, BlockRows> divisors;
        divisors.fill(1);
        for (std::int32_t row = 0; row < height; ++row)
            divisors[static_cast<std::size_t>(row)] = rows.divisor(y + row);
        for (std::int32_t block = 0; block < count; ++block) {
            const auto [run, source] = blocks[block];
            const HostBuffer sums = blockIn<Sum>(one, source.size, BlockRows);
            for (std::int32_t row = 0; row < height; ++row)
                addRows(rowsOf<Sum>(sums).row(row), from.part(source.first, 0, source.size, from.sizeY),
                        rows.shares(y + row));
            // Beyond the last row lies what another stage left, which may be no numbers.
            std::fill(rowsOf<Sum>(sums).row(height), rowsOf<Sum>(sums).row(BlockRows), Sum{});
            const HostBuffer turned = blockIn<Sum>(other, BlockRows, source.size);
            turn<Sum>(turned, sums);
            const HostBuffer results = blockIn<Sum>(one, BlockRows, run.size);
            addColumns(rowsOf<Sum>(results), rowsOf<Sum>(turned), source.first, columns, run, divisors);
            store<Sum>(to.part(run.first, y, run.size, height), results, other);
        }
    }
}

// The faster one of both, with sums of one type. They are functions of their own, or the loops of one would leave those
// of the other fewer registers.
template <class Sum>
void mixPixels(const HostBuffer &to, const HostBuffer &from, const Axis &columns, const Axis &rows)
{
    const bool pairs = columns.takesPairs() && rows.unit() > 0; // which tells that no sum is divided
    (pairs ? mixPairs<Sum> : mixBlocks<Sum>)(to, from, columns, rows);
}

// Makes each pixel of the result from the nearest one.
void pickPixels(const HostBuffer &to, const HostBuffer &from, const Axis &columns, const Axis &rows)
{
    // Without their weights the positions fit the cache.
    WorkArray<std::int32_t> memory(columns.size());
    const std::span nearest(memory.data(), static_cast<std::size_t>(columns.size()));
    std::ranges::transform(columns.shares({0, columns.size()}), nearest.begin(), &Share::pixel);
    const WorkPiece row = makeWorkPiece(*to.system, columns.size(), 1, from.type);
    const Conversion conversion = isBinary(to.type) ? Conversion::Wrap : Conversion::Nearest;
    for (std::int32_t y = 0, picked = -1; y < rows.size(); ++y) {
        if (const std::int32_t next = rows.shares(y).front().pixel; next != picked) {
            visitPixelBits(from.type, [&]<class T> {
                const T *const pixels = rowsOf<T>(from).row(next);
                T *result = rowsOf<T>(row.piece).row(0);
#pragma GCC unroll 8 // twice as fast
                for (const std::int32_t pixel : nearest)
                    *result++ = pixels[pixel];
            });
            picked = next;
        }
        copyPixels(to.part(0, y, columns.size(), 1), row.piece, conversion);
    }
}

} // namespace

void resizeBuffer(BufferObject &destination, BufferObject &source, double scaleX, double scaleY, Resampling resampling,
                  bool clearOutside)
{
    Axis columns(source.sizeX(), destination.sizeX(), scaleX, resampling);
    Axis rows(source.sizeY(), destination.sizeY(), scaleY, resampling);
    const ReadableSource from(source, destination, unpackedOf(source.type()), ReadableSource::Reach::WholeImage);

    // Floats do for narrow pixels, but in long sums they lose whole numbers.
    const bool narrow = isNarrow(source.type()) && isNarrow(destination.type());
    const bool shortSums = std::min(scaleX, scaleY) >= (depthOf(source.type()) == 8 ? 1.0 / 4096 : 1.0 / 64);
    auto *scale = narrow && shortSums ? mixPixels<float> : mixPixels<double>;
    if (resampling == Resampling::Nearest) {
        scale = pickPixels;
    } else if (const double unit = columns.unit();
               narrow && source.type() == PixelType::U8 && unit * rows.unit() >= 1.0 / 256) {
        // With 8 bits for the fraction all weights and their products are whole numbers.
        columns.multiplyWeights(1 / unit);
        rows.multiplyWeights(256 * unit);
        scale = columns.takesPairs() && rows.takesPairs() ? mixFours : mixPixels<std::uint16_t>;
    }

    const MemoryKeeper keeper; // what one band needs is there for the others
    for (std::int32_t band = 0; band < CommonArea{&destination, &source}.bands; ++band) {
        const HostBuffer &to = destination.band(band);
        scale(to, from.band(band), columns, rows);
        if (clearOutside) {
            fillPixels(to.part(columns.size(), 0, to.sizeX - columns.size(), to.sizeY), 0);
            fillPixels(to.part(0, rows.size(), columns.size(), to.sizeY - rows.size()), 0);
        }
    }
    destination.markModified();
}

} // namespace pelx
