// Decides from the depth map alone whether the picture shows near things with many thin parts: fingers, bars,
// leaves. Smoothing eats them. The passes that save them are too bold for pictures without any.
#pragma once

#include "engine/context/context.h"

namespace tov {

struct SubjectScene {
    Faces faces;
    RectListView bodies;
    ImageMat segMask;          ///< people, or empty
    int disparityRange = 128;  ///< matching levels that the map's 255 levels stand for
    int degree = 0;            ///< by which the images are turned clockwise
    bool lowLight = false;
};

struct RegionFlags {
    bool largeRegionFlag = false;  ///< 6 to 10 thin parts around the only face, or in the middle
    bool faceRegionFlag = false;   ///< 4 to 6 along the scene's top
};

/// Both flags are false with several people in the picture.
Status subjectMaskFromDisparity(QcvParallelPool* pool, Plane<const uint8_t> map, const SubjectScene& scene,
                                RegionFlags& flags);

}  // namespace tov
