/*
 * Parameters of the light in refocused pictures, and a mask that separates a dark foreground from its
 * surroundings. Most hosts never need them.
 */
#ifndef TOVALIN_BOKEH_BASE_H
#define TOVALIN_BOKEH_BASE_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- parameters ---- */

typedef struct _tag_KNS_BOKEHBASE_PARAM {
    int32_t RefNum;
    int32_t RealInputImgNum;
    int32_t Intensity;
    int32_t ProcessLayer;
    int32_t LightIntensity;
    int32_t Saturation;
    int32_t SceneContrast;
    int32_t DarkRegionMethod;
    int32_t BorderReduceRate;
    int32_t ReprocMethod_Y;
    int32_t ReprocIntensity_Y;
    int32_t ReprocMethod_UV;
    int32_t ReprocIntensity_UV;
    int32_t SharpenMethod;
    int32_t SharpenIntensity;
    int32_t BorderProcMethod;
    int32_t ImagePreMethod_Y;
    int32_t ImagePreKernelSize_Y;
    int32_t ImagePreMethod_UV;
    int32_t ImagePreKernelSize_UV;
    int32_t MovingProcMethod;
    int32_t InputImgNumber;
    int32_t StrongNoiseMethod;
    int64_t EnableSegment;
} _tag_KNS_BOKEHBASE_PARAM;
/* TOV_INVALID for null. */
TOV_API int32_t BOKEHBASE_KNS_GetDefaultParam(_tag_KNS_BOKEHBASE_PARAM* param);

/* A setter and a getter for each field; RealInputImgNum has no setter. Values aren't checked. Null is ignored
 * and reads as 0. */
/* clang-format off */
#define TOV_KNS_FIELDS(X)                                                                                    \
    X(BOKEHBASE_KNS_SetRefNum, BOKEHBASE_KNS_GetRefNum, RefNum)                                              \
    X(BOKEHBASE_KNS_SetIntensity, BOKEHBASE_KNS_GetIntensity, Intensity)                                     \
    X(BOKEHBASE_KNS_SetProcessLayer, BOKEHBASE_KNS_GetProcessLayer, ProcessLayer)                            \
    X(BOKEHBASE_KNS_SetLightIntensity, BOKEHBASE_KNS_GetLightIntensity, LightIntensity)                      \
    X(BOKEHBASE_KNS_SetSaturation, BOKEHBASE_KNS_GetSaturation, Saturation)                                  \
    X(BOKEHBASE_KNS_SetSceneContrast, BOKEHBASE_KNS_GetSceneContrast, SceneContrast)                         \
    X(BOKEHBASE_KNS_SetDarkRegionMethod, BOKEHBASE_KNS_GetDarkRegionMethod, DarkRegionMethod)                \
    X(BOKEHBASE_KNS_SetBorderReduceRate, BOKEHBASE_KNS_GetBorderReduceRate, BorderReduceRate)                \
    X(BOKEHBASE_KNS_SetReprocMethod_Y, BOKEHBASE_KNS_GetReprocMethod_Y, ReprocMethod_Y)                      \
    X(BOKEHBASE_KNS_SetReprocIntensity_Y, BOKEHBASE_KNS_GetReprocIntensity_Y, ReprocIntensity_Y)             \
    X(BOKEHBASE_KNS_SetReprocMethod_UV, BOKEHBASE_KNS_GetReprocMethod_UV, ReprocMethod_UV)                   \
    X(BOKEHBASE_KNS_SetReprocIntensity_UV, BOKEHBASE_KNS_GetReprocIntensity_UV, ReprocIntensity_UV)          \
    X(BOKEHBASE_KNS_SetSharpenMethod, BOKEHBASE_KNS_GetSharpenMethod, SharpenMethod)                         \
    X(BOKEHBASE_KNS_SetSharpenIntensity, BOKEHBASE_KNS_GetSharpenIntensity, SharpenIntensity)                \
    X(BOKEHBASE_KNS_SetBorderProcMethod, BOKEHBASE_KNS_GetBorderProcMethod, BorderProcMethod)                \
    X(BOKEHBASE_KNS_SetImagePreMethod_Y, BOKEHBASE_KNS_GetImagePreMethod_Y, ImagePreMethod_Y)                \
    X(BOKEHBASE_KNS_SetImagePreKernelSize_Y, BOKEHBASE_KNS_GetImagePreKernelSize_Y, ImagePreKernelSize_Y)    \
    X(BOKEHBASE_KNS_SetImagePreMethod_UV, BOKEHBASE_KNS_GetImagePreMethod_UV, ImagePreMethod_UV)             \
    X(BOKEHBASE_KNS_SetImagePreKernelSize_UV, BOKEHBASE_KNS_GetImagePreKernelSize_UV, ImagePreKernelSize_UV) \
    X(BOKEHBASE_KNS_SetMovingProcMethod, BOKEHBASE_KNS_GetMovingProcMethod, MovingProcMethod)                \
    X(BOKEHBASE_KNS_SetInputImgNumber, BOKEHBASE_KNS_GetInputImgNumber, InputImgNumber)                      \
    X(BOKEHBASE_KNS_SetStrongNoiseMethod, BOKEHBASE_KNS_GetStrongNoiseMethod, StrongNoiseMethod)
/* clang-format on */
#define TOV_KNS_DECLARE(setter, getter, field)                           \
    TOV_API void setter(_tag_KNS_BOKEHBASE_PARAM* param, int32_t value); \
    TOV_API int32_t getter(const _tag_KNS_BOKEHBASE_PARAM* param);
TOV_KNS_FIELDS(TOV_KNS_DECLARE)
TOV_API int32_t BOKEHBASE_KNS_GetRealInputImgNum(const _tag_KNS_BOKEHBASE_PARAM* param);
TOV_API void BOKEHBASE_KNS_SetEnableSegment(_tag_KNS_BOKEHBASE_PARAM* param, int64_t value);
TOV_API int64_t BOKEHBASE_KNS_GetEnableSegment(const _tag_KNS_BOKEHBASE_PARAM* param);

/* ---- the mask ---- */

typedef struct _tag_KNS_BOKEHBASE_HANDLE _tag_KNS_BOKEHBASE_HANDLE;

/* `memory` stays in use until BOKEHBASE_KNS_Uninit. */
TOV_API int32_t BOKEHBASE_KNS_Init(PlatMemHandle memory, _tag_KNS_BOKEHBASE_HANDLE** handle);
/* Sets the pointer to null. TOV_INVALID, with nothing freed, for what isn't a handle. */
TOV_API int32_t BOKEHBASE_KNS_Uninit(_tag_KNS_BOKEHBASE_HANDLE** handle);
/* Keeps what lies below the level that parts a TOV_GRAY8 image best, when it stands out and fills a good part
 * of some ninth of the image; otherwise nothing is kept, which isn't a failure. Nothing lies below that level
 * in an image of two levels, such as a mask of 0 and 255. */
TOV_API int32_t BOKEHBASE_KNS_SetForeMaskImg(_tag_KNS_BOKEHBASE_HANDLE* handle,
                                             const __tag_PXFR_OFFSCREEN* mask);

TOV_C_END

#ifdef __cplusplus
/* The level that splits an image's values into two groups that lie as far apart as possible; it belongs to
 * the lower one. Reads plane 0 as 8-bit samples. For hosts that make masks themselves. */
TOV_CXX_API int32_t otsuThreshold(const __tag_PXFR_OFFSCREEN* image);

namespace KNS_FOR_BOKEH {
/* Drops the mask that a handle keeps, back to the memory that it came from, whichever `memory` is. */
TOV_CXX_API void ReleaseForeMaskMemory(PlatMemHandle memory, _tag_KNS_BOKEHBASE_HANDLE** handle);
}  // namespace KNS_FOR_BOKEH
#endif

#endif
