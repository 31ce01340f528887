// The "DBF" stage: lays the edges of the depth map onto those of the picture, removes specks and corrects the
// surroundings of a single face.
#pragma once

#include "engine/context/context.h"
#include "engine/solver/bilateral_solver.h"

namespace tov {

/// What the stage reads besides the map. All images have the map's size.
struct DisparityRefineInput {
    const BilateralSolver* solver = nullptr;  ///< of the main picture; without one the edges stay as they are
    Plane<const uint32_t> weights;            ///< how sure the matcher is of each pixel, at least 1
    Plane<const uint8_t> texture;             ///< how much structure the matcher had to go by
    int32_t numDisparities = 128;             ///< matching levels that the map's 255 levels stand for
    Faces faces;
    RectListView bodies;
    int degree = 0;       ///< by which the images are turned clockwise
    ImageMat rawSegMask;  ///< the subject as the network found it, and along the picture's edges; or empty
    ImageMat segMask;
    ImageMat subjectLabels;        ///< SubjectLabel of each pixel
    RectListView extras;           ///< regions whose thin far parts survive smoothing
    bool largeRegionFlag = false;  ///< what the region analysis found
    bool faceRegionFlag = false;
};

/// Where memory is short, the solver, the removal of specks and what is done for extra regions and a single
/// face are left out: a slightly rougher map is better than none.
Status runDisparityBilateralRefine(QcvParallelPool* pool, const DisparityRefineInput& in, ImageMat& map);

/// Removes islands of at most 64 pixels whose level is on the other side of the map's lower third than what
/// surrounds them: far specks on near surfaces. Their pixels take the median of 13 x 13 around them, or of
/// only 7 x 7 unless `wide`.
Status removeFarSpeckles(QcvParallelPool* pool, ImageMat& map, bool wide = true);

/// What the map was when the stage began, after the solver, and now.
struct FaceMaps {
    Plane<const uint8_t> before, solved;
    Plane<uint8_t> now;
};
/// Keeps what belongs to the only face in the picture on its level: the near region that is connected to the
/// face takes the solver's values, and parts of the subject that the stage has pushed back return to where
/// they came from.
Status singleFacePassDbf(const DisparityRefineInput& in, const FaceMaps& maps);

}  // namespace tov
