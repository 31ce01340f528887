// Brings one frame onto the reference: corners are found again in the reduced frame, one motion is fitted to
// them, and where blocks move differently, the frames themselves tell by how much.
#pragma once

#include "hdr/align/fit_motion.h"
#include "hdr/many/context.h"

namespace tov {

/// Moves the reduced frame of a role onto the reference, and keeps how the frame has moved. One that can't be
/// aligned is marked in `misaligned`; that is no failure. The callback may end the last part, which only
/// refines.
Status alignFrame(KmeExpContext& context, HdrRole role, KmeProgressCallback progress, void* userData);

/// Moves a registered mosaic itself onto the reference: mosaics are merged where they lie. A rim that the
/// frame doesn't show for sure stays as it was, and outside of `cropBox`.
Status moveMosaic(KmeExpContext& context, HdrRole role);

/// Marks the frame when the middle of the moved reduced frame, or a face in it, is still far off.
Status checkMiddle(KmeExpContext& context, HdrRole role, const __tag_rect* face);

/// A feature's place in the reference, and what the fitted motion lacks there, in pixels of reduced frames.
struct MotionRest {
    float x, y, dx, dy;
};

/// Corrects the nodes of the offset grids around which the features still move together.
Status refineOffsets(KmeExpContext& context, HdrRole role, std::span<const MotionRest> rests,
                     KmeProgressCallback progress, void* userData);

}  // namespace tov
