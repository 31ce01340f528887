// The parameters and versions of tovalin/light.h and tovalin/toolkit/bokeh_base.h.
#include "retinex/light_image.h"
#include "tovalin/light.h"
#include "tovalin/toolkit/bokeh_base.h"

int32_t KDL_GetDefaultParam(_tag_KDL_PARAM* param) {
    // The assignment of {} clears everything, so it has to come before the single values.
    if (!param) return code(refuseLight(tov::Status::invalid, "there are no settings to fill in"));
    *param = {};
    param->pyramidPercent = 80;
    param->saturation = 32;
    param->borderReduceRate = 80;
    param->targetBrightness = 128;
    param->darkRegionMethod = 1;
    return TOV_OK;
}

void KDL_GetDynamiclightVersion(_tag_KDL_VERSION* version) {
    if (version) *version = {{1, 0, 0, 0}, "1.0.0.0", "12/23/2026", "All rights reserved."};
}

// The light settings are taken from KDL_GetDefaultParam, so a changed default there reaches both
// structures. Its result needs no check, as the pointer is not null.
int32_t BOKEHBASE_KNS_GetDefaultParam(_tag_KNS_BOKEHBASE_PARAM* param) {
    if (!param) return TOV_INVALID;
    _tag_KDL_PARAM light;
    KDL_GetDefaultParam(&light);
    *param = {};
    param->RefNum = -10;
    param->Intensity = 4;
    param->ProcessLayer = 1;
    param->LightIntensity = static_cast<int32_t>(light.lightIntensity);
    param->Saturation = static_cast<int32_t>(light.saturation);
    param->SceneContrast = static_cast<int32_t>(light.sceneContrast);
    param->BorderReduceRate = static_cast<int32_t>(light.borderReduceRate);
    param->ImagePreKernelSize_Y = param->ImagePreKernelSize_UV = 1;
    param->MovingProcMethod = 1;
    param->EnableSegment = 1;
    return TOV_OK;
}

// Makes a setter and a getter for each 32-bit field in TOV_KNS_FIELDS. Values are stored without a
// range check. A null pointer makes the setter do nothing and the getter return 0, which looks the
// same as a stored 0.
#define TOV_KNS_DEFINE(setter, getter, field)                     \
    void setter(_tag_KNS_BOKEHBASE_PARAM* param, int32_t value) { \
        if (param) param->field = value;                          \
    }                                                             \
    int32_t getter(const _tag_KNS_BOKEHBASE_PARAM* param) { return param ? param->field : 0; }
TOV_KNS_FIELDS(TOV_KNS_DEFINE)
int32_t BOKEHBASE_KNS_GetRealInputImgNum(const _tag_KNS_BOKEHBASE_PARAM* param) {
    // This getter is written out because the macro would define a setter with it.
    return param ? param->RealInputImgNum : 0;
}
// The value has 64 bits, and the macro's functions pass 32.
void BOKEHBASE_KNS_SetEnableSegment(_tag_KNS_BOKEHBASE_PARAM* param, int64_t value) {
    if (param) param->EnableSegment = value;
}
int64_t BOKEHBASE_KNS_GetEnableSegment(const _tag_KNS_BOKEHBASE_PARAM* param) {
    return param ? param->EnableSegment : 0;
}
