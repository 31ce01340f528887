// Parts of the face pass: whether all faces are equally far away, and the depth close to the first of them.
#pragma once

#include "engine/context/context.h"
#include "engine/subject/subject_mask.h"
#include "mat/percentiles.h"

namespace tov {

/// Levels that a matching level more or less makes.
inline int levelTolerance(int disparityRange) { return static_cast<int>(255.0 / disparityRange + 0.5); }

/// The level that most of a face's pixels have; 0 without any.
int faceLevel(Plane<const uint8_t> map, const __tag_rect& face);

struct FaceDepth {
    int level = 255;  ///< of the nearest face
    bool consistent = false;
};
/// All faces within one matching level of the nearest one. Not so without faces.
FaceDepth faceDepthConsistency(Plane<const uint8_t> map, Faces faces, int disparityRange);

/// What pixels near the subject's depth, but outside its mask, were taken for.
enum CandidateLabel : uint8_t {
    kFarThin = 64,    ///< not connected to the face, and thin
    kFarSolid = 128,  ///< not connected, but solid
    kFaceThin = 192,  ///< connected and thin
    kFaceSolid = 255
};

/// The planes around a face that decide about its depth.
struct FaceEvidence {
    Plane<const uint8_t> luma;
    Plane<const ChromaPair> chroma;
    Plane<const uint8_t> person;    ///< the mask, drawn along edges
    Plane<const uint8_t> plain;     ///< the same before it was drawn along edges
    Plane<const uint8_t> texture;   ///< below 12 there was little to match
    Plane<const uint8_t> labels;    ///< CandidateLabel
    Plane<const uint8_t> softEdge;  ///< not 0 along the mask's edge; may be missing
    int chromaShift = 0;            ///< 1: the chroma has half the luma's size
};

/// Brings pixels in `area` that stand out from their surroundings back into them: outside the person from too
/// near, inside from too far. Fills holes. Does nothing where much around the face is as near as it is: then
/// the mask may be wrong.
Status correctFaceRectDisparity(QcvParallelPool* pool, const FaceEvidence& evidence, const __tag_rect& area,
                                const MatchedDepth& depth);

/// Its corrections alone. They bring nothing out of `levels`, those of the face's surroundings.
Status correctFaceLevels(QcvParallelPool* pool, const FaceEvidence& evidence, const __tag_rect& area,
                         Percentiles levels, const MatchedDepth& depth);

/// The decision about each pixel. `largest` and `smallest` are the levels around it, planes of the area's
/// size.
void correctFacePixels(const FaceEvidence& evidence, const __tag_rect& area, Percentiles levels,
                       Plane<const uint8_t> largest, Plane<const uint8_t> smallest,
                       const MatchedDepth& depth);

/// Whether little enough in `area` has a label for corrections there.
Status checkFaceRectLabels(Plane<const uint8_t> labels, const __tag_rect& area, float mostLabelled,
                           bool& good);

/// The largest, and the smallest, levels within some 24 pixels, found at half the size. In place.
Status halfResDilateErode7(QcvParallelPool* pool, Plane<uint8_t> largest, Plane<uint8_t> smallest);

}  // namespace tov
