// First look at three exposures from a moving hand: how far the others have moved as a whole, and how much
// farther at the left and right edge, which tells of a turn.
#pragma once

#include "hdr/motion/pyramid_search.h"

namespace tov {

/// The planes with luma of frames that are alike, in the order of roles. The brightest may be missing.
struct LumaFrames {
    std::array<uint8_t*, 3> planes;
    uint32_t format;
    int width, height, pitch;

    Plane<const uint8_t> of(HdrRole role) const { return {planes[role], width, height, pitch}; }
};

/// Unsupported: not three frames, or a layout that isn't searched.
Status lumaFrames(const ShotExposures& exposures, const __tag_PXFR_OFFSCREEN* frames, int count,
                  LumaFrames& out);

/// Finds the shifts as a whole and, at the edges, what they lack, and opens the grids of weights. Frames that
/// are too far apart set `fallbackCode`.
Status alignWhole(KmeExpContext& c, const LumaFrames& f, const HostProgress& progress, RoleShifts& shifts);

/// Of the grids of offsets: a cell for each block of kHdrWarpCell pixels both ways, and a border of one.
void setGridSize(int width, int height, ShotShifts& shifts);

/// Room for the block of each frame and its smaller copies.
Status openCrops(BlockSlot& slot);
Plane<uint8_t> cropOf(const BlockSlot& slot, HdrRole role);

/// Crops to compare, squares that are halved up to `levels` times. The brightest frame's may be missing.
struct Crops {
    std::array<uint8_t*, 3> byRole{};
    int side, levels;
};
/// By how much the others still have to move to match that of the reference.
Status searchCrops(const Crops& crops, AlignState& align, RoleShifts& rest);

}  // namespace tov
