// The pieces of hdrFindSkin.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Spreads the skin that was found around faces, from likelihoods of 0 to 255 in both frames, to the regions
/// it belongs to, the body below the first face and shadows: softSkin and skinMask. Body and shadows count
/// without any skin too. Overwrites the likelihoods.
Status hdrSpreadSkin(const HdrFrames& run, HdrPeople& people, ImageMat& bright, ImageMat& dark);

}  // namespace tov
