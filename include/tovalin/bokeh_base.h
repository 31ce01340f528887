/*
 * Parameters of the light in refocused pictures, and a mask that separates a dark foreground from its
 * surroundings.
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

/* BOKEHBASE_KNS_Set<field>(param, value) and BOKEHBASE_KNS_Get<field>(param) for every field; RealInputImgNum
 * has no setter. Values aren't checked. Null is ignored and reads as 0. */
#define TOV_KNS_GETTER(field, type) \
    TOV_API type BOKEHBASE_KNS_Get##field(const _tag_KNS_BOKEHBASE_PARAM* param)
#define TOV_KNS_SETTER(field, type) \
    TOV_API void BOKEHBASE_KNS_Set##field(_tag_KNS_BOKEHBASE_PARAM* param, type value)
#define TOV_KNS_FIELDS(X)             \
    X(RefNum, int32_t)                \
    X(Intensity, int32_t)             \
    X(ProcessLayer, int32_t)          \
    X(LightIntensity, int32_t)        \
    X(Saturation, int32_t)            \
    X(SceneContrast, int32_t)         \
    X(DarkRegionMethod, int32_t)      \
    X(BorderReduceRate, int32_t)      \
    X(ReprocMethod_Y, int32_t)        \
    X(ReprocIntensity_Y, int32_t)     \
    X(ReprocMethod_UV, int32_t)       \
    X(ReprocIntensity_UV, int32_t)    \
    X(SharpenMethod, int32_t)         \
    X(SharpenIntensity, int32_t)      \
    X(BorderProcMethod, int32_t)      \
    X(ImagePreMethod_Y, int32_t)      \
    X(ImagePreKernelSize_Y, int32_t)  \
    X(ImagePreMethod_UV, int32_t)     \
    X(ImagePreKernelSize_UV, int32_t) \
    X(MovingProcMethod, int32_t)      \
    X(InputImgNumber, int32_t)        \
    X(StrongNoiseMethod, int32_t)     \
    X(EnableSegment, int64_t)
#define TOV_KNS_DECLARE(field, type) \
    TOV_KNS_GETTER(field, type);     \
    TOV_KNS_SETTER(field, type);
TOV_KNS_FIELDS(TOV_KNS_DECLARE)
TOV_KNS_GETTER(RealInputImgNum, int32_t);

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
