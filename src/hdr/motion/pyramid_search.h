// How far two frames have moved as a whole from the reference: found at a small size, then refined level by
// level. A shift of a level is twice that of the smaller one, give or take a sample.
#pragma once

#include "hdr/motion/frame_maps.h"
#include "hdr/motion/progress.h"
#include "hdr/motion/scratch.h"
#include "hdr/shot/context.h"
#include "imgproc/image/layout.h"

namespace tov {

/// What the scene needs besides the reference, as bits.
enum ExposureNeed { kNeedsDark = 1, kNeedsBright = 2 };

struct ShiftPyramid {
    /// Frames sampled where they lie need no copies. Of packed ones, the half-size copy of each level is
    /// written behind it: there is room for 4/3 of their size. Blocks are sampled in place, too, by two
    /// threads at a time if need be.
    enum class Frames { inPlace, packed, blocks };

    AlignState& align;  ///< how to search, and the thresholds that it sets
    Scratch& scratch;
    Frames frames;
    bool pair;              ///< one other frame; it is judged and refined differently at some levels
    int pixelBytes;         ///< 1, or 2 with luma first
    int fullWidth;          ///< of the first level in place, which isn't refined when there are many
    int32_t& state;         ///< of the thresholds, as for KME_ComputeBitmaps3Interleave
    int blockSet = 0;       ///< of thresholds, for blocks
    FrameLumas lumas = {};  ///< of the registered frames, where `state` wants them
    const HostProgress* progress = nullptr;  ///< of searches in place
};

/// Width and height in samples, pitch in bytes. Frames are in the order of roles; null: there's none.
struct PyramidLevel {
    std::array<uint8_t*, 3> frames;
    int shift, pitch, width, height, pitch3, levels;
};

using RoleShifts = std::array<HdrShift, 3>;

/// Shifts in samples of this level. They are set when all went well; overTime when the callback ended it.
Status searchPyramid(const ShiftPyramid& pyramid, const PyramidLevel& level, RoleShifts& shifts);

/// Luma of the layouts that can be searched in place, or cropped. Null for others.
const Samples* searchedLuma(uint32_t format);

/// The luma of a part of a frame; what lies outside the frame is black.
void cropLuma(Plane<const uint8_t> frame, const Samples& luma, int left, int top, Plane<uint8_t> part);

}  // namespace tov
