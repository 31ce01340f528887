// Brings the dark frame onto the bright one.
//
// The stages take a run whose pool, sizes and `frames[].input` are set; inputs are NV12 or NV21 of one size.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Finds features of the bright frame in the dark one and moves the dark working frame by the simplest motion
/// that explains them: a shift, a turn or a perspective. Fills both working frames and the whole alignment.
///
/// `rejected` says that the model can't be trusted: too few features fit one, or it leaves more than 5 % of
/// the bright frame's width or 10 % of its height without a counterpart. That is no failure.
Status hdrAlign(HdrFrames& run, HdrAlignment& alignment);

/// Moves the dark input onto the bright one. Its arguments are all that it touches, because it runs beside
/// the stages that decide on working frames.
Status hdrWarpDark(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& dark, const HdrWarpGrid& grid,
                   HdrWarped& warped);

/// What a rejected run gives out: the bright frame alone, in the output's size. A smaller output gets the
/// frame's centre, any other the largest centred part of its shape, enlarged.
/// Unsupported: an output that isn't of the frame's format.
Status hdrBrightOnly(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& bright,
                     const __tag_PXFR_OFFSCREEN& output);

}  // namespace tov
