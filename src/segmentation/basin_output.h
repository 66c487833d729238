// What a flood leaves, and how it becomes an image: of labels, of the lines between basins, or of both.
#pragma once

#include "segmentation/flood_grid.h"

#include <vector>

namespace pelx::pim {

// What a chain of line pixels finds at a position.
enum class LineMark : std::uint8_t { None, Traced, Untraced, Wall };

struct Basins {
    // 0 where there is no basin, and on the border. Where two basins meet, the line runs along the lower ranks.
    WordGrid ranks;

    // The label of a basin is (rank ^ inverted) >> shift, as narrow as the destination.
    std::uint16_t inverted;
    int shift;

    // Of the flood by immersion: what is no basin and yet takes part in straight lines. There a pixel that is already
    // on a line makes no line beside it.
    std::vector<LineMark> marks;
};

// A straight piece of a line, from one position to another.
struct Segment {
    std::int32_t from, to;
};

// Writes what the control word of PimWatershed asks for. All memory is taken before that.
class BasinOutput {
public:
    BasinOutput(const Basins &basins, std::uint32_t control, const HostBuffer &destination);
    void write() const;

private:
    const Basins &basins_;
    const HostBuffer &destination_;
    std::uint32_t kind_; // PIM_WATERSHED_LINES, _LABELS or both
    bool straight_;
    bool corners_;               // lines also touch at corners
    std::vector<Segment> lines_; // the straight ones
    WorkPiece row_;
};

} // namespace pelx::pim
