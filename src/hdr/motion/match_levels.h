// Brings the levels of one exposure to the reference's, from their histograms alone.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// The table for the frame of a role that isn't the reference's.
HdrLevelTable matchLevels(const ShotExposures& exposures, HdrRole role);

}  // namespace tov
