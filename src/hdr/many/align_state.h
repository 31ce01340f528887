// What the search for motion and moved things keeps in a run. Arrays [2] count by frame other than the
// reference: the darkest, the brightest.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

struct HdrShift {
    int32_t dx = 0, dy = 0;
};

/// What the scene needs besides the reference, as bits.
enum ExposureNeed { kNeedsDark = 1, kNeedsBright = 2 };

struct AlignState {
    // ---- search for shifts ----
    int32_t gradientMaps = 1;  ///< compare signs of gradients, which exposure changes least, not levels
    int32_t inPlace = 0;  ///< frames are sampled where they lie; 0: packed copies, halved behind themselves
    int32_t tilingLevel = 1;  ///< the level count at which packed copies are compared in windows only
    int32_t exposureNeed = kNeedsDark | kNeedsBright;
    /// Levels that part each frame into halves: reference, darkest, brightest. The second set is for blocks.
    std::array<std::array<int32_t, 3>, 2> thresholds{};
    std::array<std::array<HdrShift, 2>, 2> windowOffsets{};  ///< [set]: what else isn't compared, in pixels
};

}  // namespace tov
