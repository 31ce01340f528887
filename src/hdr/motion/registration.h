// Takes the frames of a shot into a context: reduces, measures, orders and aligns them.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Pixels of the reduced frame between two samples of a coarse field of motion.
inline constexpr int kFlowSpacing = 128;

/// Up to three frames of a caller with every pitch of 0 replaced by what it stands for, so that no stage has
/// to know about it.
std::array<__tag_PXFR_OFFSCREEN, kHdrRoles> pitchedFrames(const __tag_PXFR_OFFSCREEN* frames, int count);

/// Throws away what an earlier shot left, and takes the sizes of two or three frames that are alike.
Status openShot(KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames, int count);

/// Of a frame of the registered shot; kReference for every other number.
HdrRole roleOf(const KmeExpContext* context, int frame);

}  // namespace tov
