// The receiving side of kernel-level records: what a further system does with the work that layer B sends it.
#pragma once

#include "core/call.h"

namespace pelx::pim {

void ServeKernelRecord(const CallObject &record);

// Each runs the records of its layers on the pieces that they carry, and returns false for all others.
using RecordServer = bool(const CallObject &record);
RecordServer serveArithmeticRecord, serveColourRecord, serveConvolutionRecord, serveEdgeRecord, serveFrameRecord,
    serveGeometryRecord, serveLabelRecord, serveMeasurementRecord, serveMorphologyRecord, serveRecursiveFilterRecord,
    serveSegmentationRecord, serveTransformRecord, serveTranslationRecord;

} // namespace pelx::pim
