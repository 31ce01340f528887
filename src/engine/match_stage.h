// The "CSD" stage: corrects a calibration that drifted, matches the pair, and carries the results back to the
// main frame.
#pragma once

#include <functional>

#include "engine/context/context.h"
#include "engine/stereo/matcher.h"

namespace tov {

/// The result's maps have the geometry and the orientation of the context's main image. overTime when the
/// request's time has run out. `waitForPeople` returns when the context's faces are known, which only
/// matching with a depth camera needs; like FindPeople, it comes from std::ref.
Status zvkCorrectAndMatch(TovZvkContext& context, const DisparityInputInfo& info, int imageDegree,
                          const std::function<Status()>& waitForPeople, MatchingStageOutput& result);

}  // namespace tov
