// Matching costs of smaller versions of the pair, for method 5. Where a small window shows nothing but noise,
// a larger one still tells the disparity.
#pragma once

#include "engine/stereo/match_run.h"

namespace tov {

/// How many smaller versions of the pair are matched, and how much smaller than the frame the first one is:
/// 2^firstShift.
struct LevelPlan {
    int count, firstShift;
};
LevelPlan planLevels(const MatcherParams& params, MatSize frame);

class CoarseLevels {
  public:
    /// Matches every level on its own. Nothing for other methods.
    Status build(const MatchRun& run);

    /// Mixes the levels' costs into a row of the full size's, each with its weight.
    template <class Sum>
    void fuseRow(const MatchRun& run, int y, const CostVolume<Sum>& sums) const;

  private:
    static constexpr int kMost = 4;
    struct Level {
        int width, height, dispCount;
        int shift;          // 2^shift: how much smaller it is
        Buf<int16_t> sums;  // dispCount for each pixel
    };
    Status match(const MatchRun& run, const ImageMat& main, const ImageMat& colour, const ImageMat& aux,
                 Level& level) const;

    Level levels_[kMost];
    int count_ = 0;
};

}  // namespace tov
