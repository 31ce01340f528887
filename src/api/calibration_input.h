#pragma once

#include "api/handle.h"

namespace tov {

/// Gives the engine the camera pair and lets it build its maps for images of these sizes; nothing when that
/// has been done. Failed: sizes or calibration are missing.
int32_t handOverCalibration(_tag_TOV_ZVKP_Handle& handle, const __tag_PXFR_OFFSCREEN& main,
                            const __tag_PXFR_OFFSCREEN& aux);

}  // namespace tov
