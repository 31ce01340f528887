// The part of a depth camera in matching method 4.
#pragma once

#include "engine/stereo/match_run.h"

namespace tov {

class PriorGuide {
  public:
    /// Nothing for other methods, and without a depth camera.
    Status build(const MatchRun& run);

    /// Draws the costs of flat pixels to the disparity that the depth predicts:
    ///
    ///     cost(i) = ((255 - w) cost(i) + w 24 (1 - exp(-(i - predicted)^2 / 18))) / 255
    ///
    /// where w tells how smooth the depth is around the pixel.
    void disparityWeightBanded(const MatchRun& run, const CostVolume<uint8_t>& costs) const;

    /// Compares what was found with what was predicted. True when they differ by more than 2 pixels on
    /// average: the prediction has misled the matcher.
    bool disparityMaskMean(const MatchRun& run);

    /// Before and after outliers are removed.
    Status refine(MatchRun& run) const;
    Status collapse(MatchRun& run) const;

  private:
    bool active() const { return !depthWork_.empty(); }

    ImageMat depthWork_;  // at the main frame's size, as all planes here
    ImageMat depthEdgeMask_, weight_, usable_;
    float offset_ = 0;
};

}  // namespace tov
