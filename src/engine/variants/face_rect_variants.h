// Earlier ways to correct the depth close to a face, to compare the present one with. No stage calls them.
#pragma once

#include "engine/subject/face_candidates.h"

namespace tov {

/// correctFaceRectDisparity without regard to the mask's soft edge; chroma may have half the luma's size.
Status correctFaceRectDisparityMid(QcvParallelPool* pool, const FaceEvidence& evidence,
                                   const __tag_rect& area, const MatchedDepth& depth);

/// The same, and the area's whole range of levels counts, not only that of the person.
Status correctFaceRectDisparityAlt(QcvParallelPool* pool, const FaceEvidence& evidence,
                                   const __tag_rect& area, const MatchedDepth& depth);

/// The same without labels: whether other things are as near as the face is seen from the map alone.
Status correctFaceRectDisparityOld(QcvParallelPool* pool, const FaceEvidence& evidence,
                                   const __tag_rect& area, const MatchedDepth& depth);

/// The decision about each pixel as all three make it, with chroma of the luma's size and of half of it. See
/// correctFacePixels.
void faceRectPixelRulesFull(const FaceEvidence& evidence, const __tag_rect& area, Percentiles levels,
                            Plane<const uint8_t> largest, Plane<const uint8_t> smallest,
                            const MatchedDepth& depth);
void faceRectPixelRulesHalf(const FaceEvidence& evidence, const __tag_rect& area, Percentiles levels,
                            Plane<const uint8_t> largest, Plane<const uint8_t> smallest,
                            const MatchedDepth& depth);

}  // namespace tov
