/*
 * One picture with a high dynamic range from two frames with different exposures.
 *
 *     TOV_HDR_Init(&hdr, 0);
 *     TOV_HDR_GetDefaultParam(hdr, &param);
 *     TOV_HDR_Process(hdr, &param, &faces, frames, 2, &out);
 *     TOV_HDR_GetCropRect(hdr, &crop);
 *     TOV_HDR_Uninit(&hdr);
 *
 * A handle belongs to one calling thread at a time. Functions return TOV_OK, one of the codes in types.h, 21
 * for a damaged engine, or 22 for frames of another format. TOV_NV12 frames that can't be aligned give
 * TOV_UNSUPPORTED.
 *
 * A handle keeps 120 MiB to work in. That is enough for frames of 40 megapixels; much larger ones give
 * TOV_NO_MEMORY. toolkit/hdr_engine.h takes memory of any size.
 */
#ifndef TOVALIN_HDR_H
#define TOVALIN_HDR_H

#include "tovalin/refocus.h"

TOV_C_BEGIN

typedef struct TovHdr TovHdr;

/* `cameraType` is 0 or 256; others count as 0. */
TOV_API int32_t TOV_HDR_Init(TovHdr** hdr, int32_t cameraType);
/* Frees everything and sets the pointer to null. */
TOV_API int32_t TOV_HDR_Uninit(TovHdr** hdr);

/* Of these functions, and of the engine behind them once a handle has been made. */
TOV_API const TovZvkpVersion* TOV_HDR_GetVersion(void);
TOV_API const TovZvkpVersion* TOV_HDR_GetVersion_Inter(void);

typedef struct _tag_TOV_ZVKP_HDR_PARAM {
    int32_t toneLength;     /* 20 */
    int32_t brightness;     /* -10 */
    int32_t toneSaturation; /* 0 */
    int32_t curveContrast;  /* 30 */
} _tag_TOV_ZVKP_HDR_PARAM;
TOV_API int32_t TOV_HDR_GetDefaultParam(TovHdr* hdr, _tag_TOV_ZVKP_HDR_PARAM* param);

/* Rectangles in pixels of the first frame, and where each head points: 1 up, 2 left, 3 right, 4 down. Both
 * are needed. At most ten are used; a single damaged one makes the run go without faces. */
typedef struct _tag_TOV_HDR_FACEINFO {
    int32_t count;
    const __tag_rect* rects;
    const int32_t* orientations;
} _tag_TOV_HDR_FACEINFO;

/*
 * Exactly two frames of one size, from 16 x 16, both TOV_NV21 or both TOV_NV12. The brighter one, whichever
 * that is, gives the output its geometry; the other one may have been taken by a hand that moved. TOV_NV21
 * frames that can't be aligned leave the brighter one in the output. `output` has the frames' format, and may
 * be one of them. A smaller one gets the picture's middle; one that is wider or higher gets as much of the
 * middle as has its proportions, scaled up. `faces` may be null.
 */
TOV_API int32_t TOV_HDR_Process(TovHdr* hdr, const _tag_TOV_ZVKP_HDR_PARAM* param,
                                const _tag_TOV_HDR_FACEINFO* faces, const __tag_PXFR_OFFSCREEN* frames,
                                int32_t frameCount, __tag_PXFR_OFFSCREEN* output);
/* The part that both frames of the last run cover, in their pixels, whatever the output's size. */
TOV_API int32_t TOV_HDR_GetCropRect(TovHdr* hdr, __tag_rect* crop);

/* Taken, but no picture changes. */
TOV_API int32_t TOV_HDR_SetPortraitImg(TovHdr* hdr, const __tag_PXFR_OFFSCREEN* image);
TOV_API int32_t TOV_HDR_SetDepthMap(TovHdr* hdr, const __tag_PXFR_OFFSCREEN* image);

/* ---- with a refocus handle ----
 * It makes its own HDR handle when it first needs one. */

typedef struct _tag_TOV_ZVKP_EHINPUTINFO {
    int64_t count;
    const __tag_PXFR_OFFSCREEN* frames[6];
} _tag_TOV_ZVKP_EHINPUTINFO;

typedef struct _tag_TOV_ZVK_FACE_PARAM {
    const __tag_rect* rects;
    const int32_t* orientations;
    int32_t count;
} _tag_TOV_ZVK_FACE_PARAM;

TOV_API int32_t TOV_ZVKP_GetDefaultParam_HDR(_tag_TOV_ZVKP_Handle* handle, _tag_TOV_ZVKP_HDR_PARAM* param);
/* `depth` is a stored block (TOV_ZVKP_GetDisparityData), packed or not; it has to be there, but changes
 * nothing yet. `faces` and `crop` may be null. */
TOV_API int32_t TOV_ZVKP_HDRProcess(_tag_TOV_ZVKP_Handle* handle, const _tag_TOV_ZVKP_EHINPUTINFO* frames,
                                    const uint8_t* depth, int32_t depthSize,
                                    const _tag_TOV_ZVKP_HDR_PARAM* param,
                                    const _tag_TOV_ZVK_FACE_PARAM* faces, __tag_PXFR_OFFSCREEN* output,
                                    __tag_rect* crop);
TOV_API int32_t TOV_ZVKP_HDRProcess_Inter(_tag_TOV_ZVKP_Handle* handle,
                                          const _tag_TOV_ZVKP_EHINPUTINFO* frames, const uint8_t* depth,
                                          int32_t depthSize, const _tag_TOV_ZVKP_HDR_PARAM* param,
                                          const _tag_TOV_ZVK_FACE_PARAM* faces, __tag_PXFR_OFFSCREEN* output,
                                          __tag_rect* crop);

/* ---- for tuning and fault reports ---- */

typedef struct __tag_KHDR_Param {
    int64_t lToneLength;
    int64_t lBrightness;
    int64_t lToneSaturation;
    int64_t lCurveShadow;
    int64_t lCurveMid;
    int64_t lCurveHighlight;
    int64_t lCurveContrast;
    int64_t lGhostThreshold; /* 6 */
    int64_t lMode;           /* 0 or 256 */
} __tag_KHDR_Param;
TOV_API int32_t TOV_HDR_GetDefaultParam_Inter(TovHdr* hdr, __tag_KHDR_Param* param, int64_t* performance,
                                              int64_t* ghostLevel);
/* With `dump` 1 the frames, the result and the parameters are written into `folder`. Performance and ghost
 * level are only written down. */
TOV_API int32_t TOV_HDR_Process_Inter(TovHdr* hdr, const __tag_KHDR_Param* param,
                                      const _tag_TOV_HDR_FACEINFO* faces, const __tag_PXFR_OFFSCREEN* frames,
                                      int32_t frameCount, __tag_PXFR_OFFSCREEN* output, int64_t performance,
                                      int64_t ghostLevel, int32_t dump, const char* folder);
/* The timestamp in the names of dumped files, in milliseconds, and the number of the first frame. */
TOV_API int32_t TOV_HDR_SetDumpInfo(TovHdr* hdr, int64_t timestamp, uint32_t firstIndex);

TOV_C_END

#endif
