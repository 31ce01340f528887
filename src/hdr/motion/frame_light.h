// How the exposures of a shot share its light: from which level of the reference on the darkest frame, and up
// to which the brightest one has more to show.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Histograms of luma, with `count` samples each.
struct LumaCounts {
    const uint32_t *darkest, *brightest, *reference;
    uint32_t count;
};

/// Returns the thresholds between the exposures. Draws their tone curves, `frameTables`; tells the scene,
/// with `kind` as it was unless it is a dark one.
ToneThresholds analyseLight(const KmeExpSettings& tables, const LumaCounts& counts, ShotExposures& exposures,
                            ShotMatching& matching, SceneLight& scene);

/// The same from the registered frames, with how far the others' colours are off.
void matchFrames(const KmeExpSettings& tables, const ShotFrames& frames, ShotExposures& exposures,
                 ShotMatching& matching, AlignState& align);

}  // namespace tov
