// An earlier repair of one depth map by another around faces. No stage calls it.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Planes of one size. `support` counts what speaks for a level of `map`; from 7 on it is trusted.
struct FaceBlend {
    Plane<const uint8_t> map, support;
    Plane<uint8_t> target;   ///< takes the map's near levels where its own are much farther
    Plane<uint8_t> blended;  ///< 255 where it has done so; the rest stays
};

/// Looks around each face that is neither very small nor very large. The target is smoothed afterwards:
/// around every face by itself, or all of it once.
Status faceRegionBlendOld(QcvParallelPool* pool, Faces faces, bool perFaceSmoothing, const FaceBlend& planes);

}  // namespace tov
