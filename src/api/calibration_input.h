// Reads a module's calibration in any of the layouts that hosts have it in.
#pragma once

#include "api/handle.h"
#include "base/status.h"

namespace tov {

namespace IQUtils_Base {

/// Takes a module's calibration in the layouts of TOV_ZVKP_SetCaliData_Inter. Data that can't be decoded
/// leaves the record as it is, and gives false. `swapCameras` makes the auxiliary camera of a pair the main
/// one; type 0 ignores it.
bool DecodeCalibrationData(const _tagTOV_ZV_CALDATA& data, int32_t type, _tagCALIBRATIONDATA& record,
                           bool swapCameras = false);

}  // namespace IQUtils_Base

/// Tells the engine how the cameras behind these frames stand, and lets it prepare for them.
Status describeCameras(_tag_TOV_ZVKP_Handle& handle, const __tag_PXFR_OFFSCREEN& main,
                       const __tag_PXFR_OFFSCREEN& aux);

}  // namespace tov
