// What the search for motion and for moved things keeps in a run; hdr/motion and hdr/light fill it.
#pragma once

#include <array>
#include <cstdint>

#include "base/buf.h"
#include "tovalin/types.h"

namespace tov {

struct HdrShift {
    int32_t dx = 0, dy = 0;
};

/// Levels of the reference, 0 to 256, between which the exposures take turns. Slopes are weights, in 1/256,
/// for each level.
struct ToneThresholds {
    int32_t highlight = 0;       ///< from here on the darkest frame alone counts
    int32_t highlightStart = 0;  ///< up to here it doesn't
    int32_t highlightSlope = 0;
    int32_t shadowFull = 0;  ///< up to here the brightest frame alone counts
    int32_t shadow = 0;      ///< from here on it doesn't
    int32_t shadowSlope = 0;
};

/// What kind of scene the histograms tell of.
struct SceneLight {
    int32_t kind = 0;              ///< 0: ordinary, 1 to 3: ever more of it in the dark, 4: set from outside
    int32_t darkReference = 0;     ///< 1 or 2, for few pixels: a third of it is all but black
    int32_t clippedHighlight = 0;  ///< kind 4: white is lost in the reference
    int32_t highlightPoint = 0, shadowPoint = 0;  ///< sixteenths of the pixels where they begin and end
};

/// What one thread compares a block of the frames with: 8 x 8 cells, in rows. Arrays are in the order of
/// roles.
struct BlockSlot {
    static constexpr int kSide = 8, kCells = kSide * kSide;
    Buf<uint8_t> crops;  ///< luma of the block in all three frames
    __tag_rect valid{};  ///< pixels of the block that every frame shows
    std::array<std::array<int16_t, kCells>, 3> luma{};
    std::array<std::array<int16_t, kCells>, 2> colour{};    ///< U, V: darkest frame less reference
    std::array<std::array<uint16_t, kCells>, 3> weights{};  ///< 0 to 256, or negative marks
};

/// How a frame has moved, x and y, in samples far apart.
using CoarseFlow = std::array<Buf<float>, 2>;

struct AlignState {
    // ---- search for shifts ----
    int32_t gradientMaps = 1;  ///< compare signs of gradients, which exposure changes least, not levels
    int32_t inPlace = 0;  ///< frames are sampled where they lie; 0: packed copies, halved behind themselves
    int32_t tilingLevel = 1;   ///< the level count at which packed copies are compared in windows only
    int32_t exposureNeed = 3;  ///< frames that the scene needs: 1 the darkest, 2 the brightest
    /// Levels that part each frame into halves: reference, darkest, brightest. The second set is for blocks.
    std::array<std::array<int32_t, 3>, 2> thresholds{};
    CoarseFlow coarseFlow;  ///< for who knows a frame's motion: CalculateDifferenceImage

    // ---- light ----
    ToneThresholds tone;
    SceneLight scene;
    int32_t coloursAgree = 1;                               ///< the darkest frame's with the reference's
    std::array<std::array<uint8_t, 256>, 3> toReference{};  ///< by role: 8-bit levels to the reference's

    // ---- blocks ----
    std::array<BlockSlot, 2> slots;
    Buf<int16_t> blockLeast;  ///< the darkest cell of each block of the reference
};

}  // namespace tov
