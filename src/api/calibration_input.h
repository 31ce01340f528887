#pragma once

#include "api/handle.h"

namespace tov {

/// Takes a module's calibration in the layouts of TOV_ZVKP_SetCaliData_Inter. Data that can't be decoded
/// leaves the record as it is.
void DecodeCalibrationData(const _tagTOV_ZV_CALDATA& data, int32_t type, _tagCALIBRATIONDATA& record);

}  // namespace tov
