// The pieces of hdrFindPortrait on both sides of the segmentation.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Degrees by which the bright frame must turn clockwise for the first face to stand upright. Detectors mix
/// up left and right: the side with more white counts as up.
int hdrPortraitTurn(const HdrFrames& run, const HdrPeople& people);

/// Brings the segmentation's scores for the turned frame, a plane for the background and one for people, into
/// `mask`: their share stretched to 0 to 255, turned back and resized. Scores without contrast leave nobody
/// in it.
Status hdrPlacePortrait(QcvParallelPool* pool, const float* scores, MatSize size, int turn, ImageMat& mask);

/// From corner to corner.
Status hdrResizeMaskBilinear(Plane<const uint8_t> source, Plane<uint8_t> mask);

/// Cuts luma to `low` and `high` and brings that to 0 and `scale`.
void cutImgLumRange(Plane<int16_t> luma, int high, int low, int scale);

}  // namespace tov
