// First look at three exposures from a moving hand: how far the others have moved as a whole, and how much
// farther at the left and right edge, which tells of a turn.
#pragma once

#include "hdr/motion/pyramid_search.h"

namespace tov {

/// Blocks have 256 x 256 pixels, cells 32 x 32.
inline constexpr int kBlock = 256;

/// The planes with luma of frames that are alike, in the order of roles. The brightest may be missing.
struct LumaFrames {
    std::array<uint8_t*, 3> planes;
    uint32_t format;
    int width, height, pitch;

    Plane<const uint8_t> of(HdrRole role) const { return {planes[role], width, height, pitch}; }
};

/// Unsupported: not three frames, or a layout that isn't searched.
Status lumaFrames(const KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames, int count,
                  LumaFrames& out);

/// Sets the context's shifts as a whole and, block by block, what they lack, and opens its grids of weights.
/// Frames that are too far apart set `fallbackCode`.
Status alignWhole(KmeExpContext& context, const LumaFrames& frames, RoleShifts& shifts,
                  KmeProgressCallback progress, void* userData);

/// Room for the block of each frame and its smaller copies.
Status openCrops(const KmeExpContext& context, BlockSlot& slot);
Plane<uint8_t> cropOf(const BlockSlot& slot, HdrRole role);

}  // namespace tov
