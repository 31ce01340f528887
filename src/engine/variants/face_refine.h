// An earlier refinement of depth maps face by face: what a strong closing changes around a face is taken for
// holes, unless it has the colour of the face. No stage calls it.
#pragma once

#include "engine/variants/skin_copy.h"

namespace tov {

struct RefineScene {
    SkinPicture picture;
    Faces faces;
    int nearest, farthest;  ///< the range of the map's levels
};

/// `mask` tells people: a large part of a difference that lies inside stays as it is.
Status faceRegionRefineOld(QcvParallelPool* pool, const RefineScene& scene, Plane<const uint8_t> mask,
                           Plane<uint8_t> map);
/// With another mask, in which a large part is treated like a small one.
Status faceRegionRefineOld2(QcvParallelPool* pool, const RefineScene& scene, Plane<const uint8_t> mask,
                            Plane<const uint8_t> holes, Plane<uint8_t> map);

/// The head and shoulders of a face, and the same with up to 20 pixels around it, inside the image.
struct FaceRegion {
    MatRect box, padded;
};
FaceRegion faceRegionRects(const Face& face, MatSize image);

/// Whether a map has at most one near thing, and that doesn't fill it.
Status singleBlobTest(QcvParallelPool* pool, Plane<const uint8_t> map, bool& single);

/// Regions of 255 with more than `area` pixels. Uses up the mask.
Status countLargeComponents(Plane<uint8_t> mask, uint32_t area, int& count);

}  // namespace tov
