// Reads a module's calibration in any of the layouts that hosts have it in.
#pragma once

#include "api/handle.h"

namespace tov {

namespace IQUtils_Base {

/// Takes a module's calibration in the layouts of TOV_ZVKP_SetCaliData_Inter. Data that can't be decoded
/// leaves the record as it is. `swapCameras` makes the auxiliary camera of a pair the main one; type 0
/// ignores it.
void DecodeCalibrationData(const _tagTOV_ZV_CALDATA& data, int32_t type, _tagCALIBRATIONDATA& record,
                           bool swapCameras = false);

}  // namespace IQUtils_Base

}  // namespace tov
