// The part of a depth camera in matching method 4.
#pragma once

#include <cmath>

#include "engine/stereo/match_run.h"

namespace tov {

/// What a disparity costs that lies `distance` pixels from the predicted one.
inline float penaltyAt(int distance) {
    return (1 - std::exp(static_cast<float>(-distance * distance) / 18)) * 24;
}

class PriorGuide {
  public:
    /// Nothing for other methods, and without a depth camera.
    Status build(const MatchRun& run);
    bool active() const { return !depthWork_.empty(); }

    /// Draws the costs of flat pixels to the disparity that the depth predicts:
    ///
    ///     cost(i) = ((255 - w) cost(i) + w penaltyAt(i - predicted)) / 255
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
    ImageMat depthWork_;  // at the main frame's size, as all planes here
    ImageMat depthEdgeMask_, weight_, usable_;
    float offset_ = 0;
};

}  // namespace tov
