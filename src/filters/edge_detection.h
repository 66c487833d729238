// Edge detection: how much an image changes at each pixel, and in which direction.
#pragma once

#include "filters/edge_angles.h"
#include "filters/edge_stages.h"

#include <optional>

namespace pelx::pim {

// One edge detection of whole images: all pieces are computed in the same way, which the control word of PimEdgeDetect
// chooses.
class EdgeDetection {
public:
    // The pieces stand for the images: they tell types, system and the whole width. Null: not wanted; one of both is.
    EdgeDetection(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source, std::int32_t control,
                  std::int32_t threshold);

    // Computes every pixel of the results. The source must be readable one pixel around, and share no memory with them.
    void operator()(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source) const;

    // What all angles without an edge hold, when something does.
    std::optional<double> marker() const;

    // Whether some pixels of the results stay as they are.
    bool leavesPixels() const;

private:
    template <class Real>
    void detect(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source) const;

    bool fastMagnitude_;
    EdgeAngles angles_{};
    WeakEdges weak_{};
};

// Runs it on single pieces, as other systems are asked to.
void DispatchEdgeDetect(const HostBuffer *magnitude, const HostBuffer *angle, const HostBuffer &source,
                        std::int32_t control, std::int32_t threshold);

} // namespace pelx::pim
