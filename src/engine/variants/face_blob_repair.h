// Another earlier way to correct the depth close to a single face. No stage calls it.
#pragma once

#include "engine/subject/face_candidates.h"

namespace tov {

/// Looks for background in `area` that has the face's levels. Blobs without structure to match by, and holes,
/// take the farthest level beside them; the rest counts less, the less structure it has. Does nothing where
/// much around the face is as near as it is.
Status faceRectBlobRepair(const FaceEvidence& evidence, const __tag_rect& area, int disparityRange,
                          const MatchedDepth& depth);

}  // namespace tov
