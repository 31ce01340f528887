// Which frame plays which role, and how far exposures lie apart.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Sets the three frame indices from the exposure values of two or three frames. Of three, frames that tie
/// are told apart by their number; `lastIsReference` says what becomes of frame 2 when it ties with frame 0
/// below frame 1: the reference, or the brightest.
void orderByExposure(ShotExposures& exposures, const double* values, int count, bool lastIsReference);

/// How much lighter the reference is than a frame, from places that both show. `light` is that of all 8-bit
/// levels.
double lightRatio(const ShotByRole& shot, HdrRole role, const uint16_t* light);

}  // namespace tov
