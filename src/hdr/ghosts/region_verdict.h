// Why a region of cells differs from the darkest frame: because something moved, or because the reference
// lost there what the darkest frame shows.
#pragma once

namespace tov {

inline constexpr int kDarkFace = 17;  ///< below this luma the darkest frame doesn't show faces

/// What is in a region, in cells.
struct RegionFacts {
    int size = 0, cols = 0, rows = 0;  ///< the sides less 1
    int detail = 0;                    ///< where the darkest frame shows more
    int brightDiff = 0;                ///< the brightest frame differs as well
    int black = 0;                     ///< in the darkest frame
    int lights = 0, face = 0;
    int nearWhite = 0, white = 0;  ///< in the reference
};

struct RegionScene {
    int cells, cols, rows;  ///< of the whole grid
    bool faces, night;
    int faceLuma;  ///< of the darkest face, in the darkest frame
};

enum class RegionVerdict {
    lostByReference,  ///< the darkest frame is right, at first sight
    exposure,         ///< it is right, all things considered
    ghost,            ///< something moved
    largeGhost,       ///< so much that what is white there counts as moved, too
};

RegionVerdict judgeRegion(const RegionFacts& region, const RegionScene& scene);

}  // namespace tov
