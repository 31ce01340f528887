// Brings a depth camera's frames to the rectified pair and finds out whether they can guide the matcher.
#pragma once

#include "engine/context/context.h"
#include "engine/selfcalib/self_calibration.h"
#include "engine/stereo/depth_prior.h"

namespace tov {

/// What `prior` points to. It stays where it is made.
struct DepthCameraView {
    MatcherPriorRecord prior;
    ImageMat depth, confidence, infrared;
    __tag_rect regions[2];
    __tag_rect people[WorkFaceList::kMaxFaces];

    DepthCameraView() = default;
    DepthCameraView(const DepthCameraView&) = delete;
    DepthCameraView& operator=(const DepthCameraView&) = delete;
};

/// Decides which of the depth camera's frames this request may use: none unless the stereo method is 4, the
/// camera is switched on, at least a tenth of its pixels have a value, and the pair was calibrated for
/// upright pictures.
void depthCamValidRatio(TovZvkContext& context);

/// Fills the view for a pair that was turned by `degree`, with the faces turned by `imageDegree`. Takes the
/// permission back when the feature matches don't confirm the depth.
Status prepareDepthPrior(TovZvkContext& context, int imageDegree, int degree,
                         const SelfCalibration& calibration, DepthCameraView& view);

}  // namespace tov
