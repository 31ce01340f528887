// Where the two frames of an HDR run may be mixed, and where only one of them will do: people, blown-out
// areas and things that moved. All at working size.
#pragma once

#include "hdr/frames/two_frame_run.h"

namespace tov {

/// Finds faces in the bright frame, or takes the caller's when there are none, and the skin that belongs to
/// them. Fills faceCount, firstFace, softSkin and skinMask; without a face both masks are
/// empty. Reads nothing but `callerFaces` and both working frames, so it can run beside hdrPrepareLuma.
Status hdrFindSkin(TwoFrameRun& run);

/// Needs the aligned frames with their blocks and points, `highlightLevel` and what hdrFindSkin made. Fills
/// everything under "Masks" in TwoFrameRun, the portrait mask and both selection weights.
Status hdr2FrameBuildMasks(TwoFrameRun& run);

}  // namespace tov
