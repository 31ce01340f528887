// The inputs at working size, and what is measured in them.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Scales both inputs down, measures them and picks the bright one. Sets the frames' `work`, `histogram`,
/// `meanLight` and `blocks`, and `bright`: frame 0 unless frame 1 is brighter.
Status hdrOpenFrames(HdrFrames& run);

/// An NV12 or NV21 image at an eighth of its size. Each pixel is the rounded mean of the even columns and
/// rows of its 8 x 8 luma samples, and of all 4 x 4 chroma samples.
void hdrScaleDown(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& input, Yuv444& work);

/// Measures `frame.work` into `histogram` and `blocks`, which has its size already. A block is the mean over
/// 4 x 4 working pixels of luma + (|U - 128| + |V - 128|) / 2; one that reaches outside repeats its
/// neighbour.
void hdr2FrameAnalyseFrame(HdrFrame& frame);

}  // namespace tov
