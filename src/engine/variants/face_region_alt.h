// An earlier form of the face pass, which trusts a near thing beside a face only if two depth maps agree
// about it. No stage calls it.
#pragma once

#include "engine/subject/face_region.h"

namespace tov {

/// A map of matching levels before it was scaled to 255; 0 is no level. `offset` is where the range begins.
struct MatchingLevels {
    Plane<const uint8_t> levels;  ///< of any size
    int offset;
};

/// Reads pictures, texture, faces and range of `evidence`. Needs a face.
Status faceRegionMaskCorrectionAlt(QcvParallelPool* pool, const PeopleEvidence& evidence,
                                   const MatchingLevels& matched, const MatchedDepth& depth);

}  // namespace tov
