// Labelling of whole buffers. Their pieces are labelled one after the other with a counter that runs on, so that a
// region that crosses a seam between two pieces gets a label on either side. Such labels are joined here.
#include "layers/label_across_pieces.h"

#include "core/look_up.h"
#include "core/pixel_copy.h"
#include "core/pixel_loop.h"
#include "layers/layer.h"
#include "layers/record_server.h"
#include "layers/temporary.h"
#include "measure/label_regions.h"
#include "pelxim/pelxim.h"

#include <numeric>

namespace pelx::pim {

namespace {

constexpr PieceLayer<BufferObject &, BufferObject &, BufferObject &, std::int32_t> labelPiece{
    0x801005, {{Shown::Unpacked, Shown::Own, Shown::Fixed}}, Conversion::Wrap, DispatchLabel, {1, 0, 2, 3}};

constexpr Failure TooManyRegions{30, 1, "the image has more regions than the destination's pixel type has labels"};
constexpr Failure NoTableMemory{8, 4, "there isn't enough memory to number the regions of the whole image"};

// Labels of one band, in sets that stand for one region each.
class LabelSets {
public:
    // Adds the labels below `next`, each as a set of its own.
    void add(std::int32_t next)
    {
        const std::size_t known = parents_.size();
        parents_.resize(static_cast<std::size_t>(next));
        std::iota(parents_.begin() + static_cast<std::ptrdiff_t>(known), parents_.end(), known);
    }

    // Moves the labels of b's set into a's set, which keeps its place in the order.
    void unite(std::uint32_t a, std::uint32_t b) { parents_[find(b)] = find(a); }

    // The sets are numbered from 1 in their order. Gives the number of each label's set; 0 stays 0.
    std::vector<std::uint32_t> numbers()
    {
        std::vector<std::uint32_t> result(parents_.size());
        std::uint32_t next = 0;
        for (std::uint32_t label = 0; label < result.size(); ++label)
            if (parents_[label] == label)
                result[label] = next++;
        for (std::uint32_t label = 0; label < result.size(); ++label)
            result[label] = result[find(label)];
        return result;
    }

private:
    std::uint32_t find(std::uint32_t label)
    {
        while (parents_[label] != label)
            label = parents_[label] = parents_[parents_[label]];
        return label;
    }

    std::vector<std::uint32_t> parents_{0}; // of each label another one of its set; the set's own points to itself
};

// The seams of one band, from top to bottom.
class Seams {
public:
    Seams(SystemObject &system, std::int32_t sizeX)
        : above_(makeWorkPiece(system, sizeX, 1, PixelType::U32)), own_(makeWorkPiece(system, sizeX, 1, PixelType::U32))
    {
    }

    void startBand() { sets_ = {}; }

    // Joins the next piece to those above it; `next` is the first label that isn't in use yet.
    void join(const HostBuffer &piece, bool isFirst, std::int32_t next, std::int32_t reach)
    {
        sets_.add(next);
        if (!isFirst) {
            readRow(own_, piece, 0);
            const std::uint32_t *const above = rowsOf<std::uint32_t>(above_.piece).row(0);
            const std::uint32_t *const own = rowsOf<std::uint32_t>(own_.piece).row(0);
            for (std::int32_t x = 0; x < piece.sizeX; ++x)
                for (std::int32_t other = std::max(x - reach, 0); other <= std::min(x + reach, piece.sizeX - 1);
                     ++other)
                    if (own[x] != 0 && above[other] != 0)
                        sets_.unite(own[x], above[other]);
        }
        readRow(above_, piece, piece.sizeY - 1);
    }

    // Writes the final numbers into a labelled band.
    void renumber(BufferObject &band)
    {
        const std::vector<std::uint32_t> numbers = sets_.numbers();
        BufferObject table(band.system(), 1, static_cast<std::int32_t>(numbers.size()), 1, band.type(),
                           LookUpTableKind);
        visitPixelBits(band.type(), [&]<class T> {
            std::transform(numbers.begin(), numbers.end(), rowsOf<T>(table.band(0)).row(0),
                           [](std::uint32_t number) { return static_cast<T>(number); });
        });
        mapThroughTable(band, band, table);
    }

private:
    static void readRow(const WorkPiece &row, const HostBuffer &piece, std::int32_t y)
    {
        HostBuffer labels = piece.part(0, y, piece.sizeX, 1);
        labels.type = unsignedOf(labels.type);
        copyPixels(row.piece, labels);
    }

    LabelSets sets_;
    WorkPiece above_, own_;
};

} // namespace

void LabelOverPieces(BufferObject &destination, BufferObject &source, std::int32_t control)
{
    const CommonArea area{&destination, &source};
    const auto counter = makeTemporary(destination.system(), 1, 1, 1, PixelType::S32);
    std::int32_t &next = *rowsOf<std::int32_t>(counter->band(0)).row(0);
    Seams seams(destination.system(), area.sizeX);

    // What PIM_LABEL_MARKED leaves in the destination can't be told from labels at a seam: no seams then. Neither are
    // there any where all labels look the same.
    const bool oneBit = isBinary(destination.type());
    const std::int32_t highest = oneBit ? 2 : highestLabel(destination.type());
    WalkRule rule = labelPiece.rule;
    rule.whole = oneBit || (control & PIM_LABEL_MARKED) != 0;
    BufferObject *const buffers[] = {&destination, &source, counter.get()};
    for (PieceIterator pieces(rule, buffers); pieces.next();) {
        const HostBuffer &piece = pieces[0];
        const bool isFirst = pieces.row() == 0;
        if (isFirst) {
            next = 1;
            seams.startBand();
        }
        labelPiece.onPiece(piece, pieces[1], pieces[2], control);
        pieces.store(Conversion::Wrap);
        if (next > highest)
            throw TooManyRegions;
        if (piece.sizeY == area.sizeY)
            continue;
        seams.join(piece, isFirst, next, (control & PIM_EIGHT_NEIGHBOURS) != 0 ? 1 : 0);
        if (pieces.row() + piece.sizeY == area.sizeY)
            reportingFailures(currentThread(), NoTableMemory, [&] {
                BufferObject band(destination, pieces.band(), 0, 0, area.sizeX, area.sizeY);
                seams.renumber(band);
            });
    }
}

bool serveLabelRecord(const CallObject &record) { return serveOneOf(record, labelPiece); }

} // namespace pelx::pim
