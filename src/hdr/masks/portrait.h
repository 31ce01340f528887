// The pieces of hdrFindPortrait on both sides of the segmentation.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Degrees by which the bright frame must turn clockwise for the first face to stand upright. Detectors mix
/// up left and right: the side with more white counts as up.
int hdrPortraitTurn(const HdrFrames& run, const HdrPeople& people);

/// Brings the segmentation's answer for the turned frame back into `mask`: stretched to 0 to 255, turned back
/// and resized. An answer without contrast leaves nobody in the mask.
Status hdrPlacePortrait(QcvParallelPool* pool, ImageMat& answer, int turn, ImageMat& mask);

}  // namespace tov
