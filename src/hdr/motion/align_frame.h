// Brings one frame onto the reference: corners are found again in the reduced frame, one motion is fitted to
// them, and where blocks move differently, the frames themselves tell by how much.
#pragma once

#include <span>

#include "hdr/motion/global_shift.h"

namespace tov {

/// Moves the reduced frame of a role onto the reference, and keeps how the frame has moved. One that can't be
/// aligned is marked in `misaligned`; that is no failure. The host hears of it at the end.
Status alignFrame(KmeExpContext& context, HdrRole role, const HostProgress& progress);

/// Moves a registered mosaic itself by `motion`, that of its reduced frame: mosaics are merged where they
/// lie. `shown` is what the reduced frame shows of the reference; a rim of that stays as it was, and outside
/// of `cropBox`.
Status moveMosaic(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& mosaic, const Perspective& motion,
                  const __tag_rect& shown, __tag_rect& cropBox);

/// Marks the frame when the middle of the moved reduced frame, or a face in it, is still far off.
Status checkMiddle(const ShotByRole& shot, HdrRole role, const __tag_rect* face, AlignState& align,
                   int32_t& misaligned);

/// The luma of a registered shot.
LumaFrames registeredLuma(const ShotFrames& frames, const ShotExposures& exposures);

/// A feature's place in the reference, and what the fitted motion lacks there, in pixels of reduced frames.
struct MotionRest {
    float x, y, dx, dy;
};

/// Corrects the nodes of the offset grids around which the features still move together.
Status refineOffsets(const LumaFrames& frames, HdrRole role, std::span<const MotionRest> rests,
                     AlignState& align, ShotShifts& shifts);

}  // namespace tov
