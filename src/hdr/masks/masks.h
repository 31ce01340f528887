// Where the two frames of an HDR run may be mixed, and where only one of them will do: people, blown-out
// areas and things that moved. All at working size.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Finds faces in the bright frame, or takes the caller's when there are none, and the skin that belongs to
/// them. Fills all of `people` but the portrait mask; without a face both masks are empty. Reads nothing but
/// `callerFaces` and both working frames, so it can run beside hdrPrepareLuma.
Status hdrFindSkin(const HdrFrames& run, HdrPeople& people);

/// Needs the aligned frames with their blocks and points, `highlightLevel` and what hdrFindSkin made. Fills
/// the other masks, the portrait mask and both frames' selection weights. When the segmentation fails, the
/// portrait mask stays empty.
Status hdr2FrameBuildMasks(HdrFrames& run, const HdrAlignment& alignment, HdrPeople& people, HdrMasks& masks);

}  // namespace tov
