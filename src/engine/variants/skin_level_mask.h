// Another way to tell the subject from background, see engine/subject/subject_mask.h: by skin-coloured
// clothes and by the level of the face. No stage calls it.
#pragma once

#include "engine/subject/subject_mask.h"

namespace tov {

struct SkinLevelScene {
    Plane<const uint8_t> luma;     ///< of the map's size, as are all planes
    Plane<const uint8_t> texture;  ///< how much structure there was to match
    __tag_PXFR_OFFSCREEN colour;   ///< TOV_NV12 or TOV_NV21, of any size, not turned yet
    int degree;                    ///< by which the other planes have been turned clockwise
    int disparityRange;
    Faces faces;  ///< with several faces nothing happens
    RedLimits skin;
};

enum SkinLevelLabel : uint8_t { kSkinPart = 128, kThinFacePart = 255 };

/// Labels small skin-coloured parts and thin parts on the face's level, and corrects levels and weights by
/// them; also those of surfaces around the face that hardly change from top to bottom. Other labels stay.
/// Unsupported: a colour image of another format.
Status subjectMaskSkinLevel(QcvParallelPool* pool, const SkinLevelScene& scene, const MatchedDepth& depth,
                            Plane<uint8_t> labels);

}  // namespace tov
