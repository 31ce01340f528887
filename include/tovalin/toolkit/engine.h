/*
 * The refocus engine. Applications normally use refocus.h, which does the set-up and the calibration for
 * them; a host may also drive the engine directly through these functions.
 *
 * A context belongs to one calling thread at a time. Functions return TOV_OK or one of the codes in types.h.
 */
#ifndef TOVALIN_ENGINE_H
#define TOVALIN_ENGINE_H

#include <stdarg.h>
#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/types.h"

TOV_C_BEGIN

typedef struct TovZvkContext TovZvkContext;

/* ---- log, version, time budget ---- */

/* Receives a tag, a printf format and its arguments, from any thread of the engine. */
typedef int (*TovZvkLogHook)(const char* tag, const char* format, va_list arguments);

/* Installs the log hook of the whole process; null silences the engine. Set it before any work starts. Hosts
 * of refocus.h, which have no context, make one for this call alone. */
TOV_API int32_t TOVZVK_SetPrintf(TovZvkContext* context, TovZvkLogHook hook);

typedef struct TovZvkVersion {
    int32_t major;
    int32_t minor;
    int32_t build;
    int32_t revision;
    const char* version; /* the texts are constants */
    const char* buildDate;
    const char* copyright;
} TovZvkVersion;

TOV_API void TOVZVK_GetVersion(TovZvkVersion* out);

/* Lets a depth request end with TOV_OVER_TIME once it has taken `thresholdMilliseconds`. */
TOV_API int32_t TOVZVK_SetCheckTimePara(TovZvkContext* context, int64_t enable,
                                        int64_t thresholdMilliseconds);

/* ---- life of a context ---- */

/*
 * Makes a context and starts its nine threads. Mode 1 computes depth and refocuses; mode 2 only refocuses,
 * from a depth that the host supplies. Frees everything again when it fails.
 */
TOV_API int32_t TOVZVK_Init(TovZvkContext** context, int32_t mode);

/* Frees the context and sets the pointer to null. */
TOV_API int32_t TOVZVK_Uninit(TovZvkContext** context);

/* Forgets the last images and their depth; call it between pictures. Calibration and settings stay. */
TOV_API int32_t TOVZVK_Reset(TovZvkContext* context);

/* Frees what only the depth computation needs, once the depth has been read. The next depth request builds
 * the rectification maps anew. */
TOV_API int32_t TOVZVK_FreeMemAfterCalDepth(TovZvkContext* context);

/* ---- calibration ----
 * Set what is known, in any order, then let TOVZVK_CalCaliData build the maps; a depth request does it when
 * they are missing. */

/* The camera pair as TOV_GEOMKIT_DecodeF gives it: 120 bytes, or 96 in the older form. */
TOV_API int32_t TOVZVK_SetCaliData(TovZvkContext* context, const void* record, int32_t size);
/* How requests' images are cut from the calibrated ones; the values of KSSC_ParamTransform in its order. */
TOV_API int32_t TOVZVK_SetCaliTransParam(TovZvkContext* context, int32_t count, int32_t width1,
                                         int32_t height1, int32_t width2, int32_t height2,
                                         const double* extraAngles, float scale1, float scale2);
/* 11 values for each camera: percent of distortion from the centre to the corner. */
TOV_API int32_t TOVZVK_SetDistortionCoef(TovZvkContext* context, const float* mainTable,
                                         const float* auxTable);
/* The size that each table is for, the size of the crop in use, and the centre; 0 lets the centre follow from
 * the calibration. */
TOV_API int32_t TOVZVK_SetDistortionTabTransParam(TovZvkContext* context, int32_t mainWidth,
                                                  int32_t mainHeight, int32_t mainNewWidth,
                                                  int32_t mainNewHeight, int32_t auxWidth, int32_t auxHeight,
                                                  int32_t auxNewWidth, int32_t auxNewHeight, float mainCx,
                                                  float mainCy, float auxCx, float auxCy);
TOV_API int32_t TOVZVK_SetEnableDistortionCoef(TovZvkContext* context, int64_t on);
TOV_API int32_t TOVZVK_SetbEnableUnDisByTabFirst(TovZvkContext* context, int64_t on);
/* Uses the tables from these entries (0 to 11) on, and the lens polynomial before them. */
TOV_API int32_t TOVZVK_SetUseFullDistortionCoefParam(TovZvkContext* context, int64_t on, uint32_t mainFrom,
                                                     uint32_t auxFrom);
/* Distortion maps are accepted, but nothing uses them yet. Enabling them only switches the enlarged auxiliary
 * view off. */
TOV_API int32_t TOVZVK_SetDistortionMap(TovZvkContext* context, const float* mainX, const float* mainY,
                                        int32_t mainWidth, int32_t mainHeight, const float* auxX,
                                        const float* auxY, int32_t auxWidth, int32_t auxHeight);
TOV_API int32_t TOVZVK_SetEnableDistortionMap(TovZvkContext* context, int64_t on);
/* The 64 values of a depth camera's calibration. Those read are its place beside the main camera, [35] to the
 * right and [36] down in mm, and its focal lengths [13] and [14] in pixels of the main frame. */
TOV_API int32_t TOVZVK_SetDepthCamCaliData(TovZvkContext* context, const double* values, int32_t count);
/* Builds the rectification maps for images of these sizes. */
TOV_API int32_t TOVZVK_CalCaliData(TovZvkContext* context, int32_t mainWidth, int32_t mainHeight,
                                   int32_t auxWidth, int32_t auxHeight);
/*
 * The same for a module whose lenses lie neither on a row nor on a column of the images. `imageDegree` is the
 * clockwise turn that sets them upright; the lenses then lie nearly side by side, or the result is 5.
 */
TOV_API int32_t TOVZVK_CalCaliData_Diagonal(TovZvkContext* context, int32_t mainWidth, int32_t mainHeight,
                                            int32_t auxWidth, int32_t auxHeight, int32_t imageDegree);

/* ---- depth ---- */

/* Rectangles in pixels of the main image, each with a value. */
typedef struct DisparityInputList {
    const __tag_rect* rects;
    const int32_t* values;
    int32_t count;
    int32_t reserved;
} DisparityInputList;

/* What a depth request knows about its images. Start from TOVZVK_GetDefaultParam. */
typedef struct DisparityInputInfo {
    int32_t imageDegree; /* the clockwise turn that sets the images upright */
    float fieldOfView;   /* of the main camera, degrees */
    int64_t reserved1[2];
    DisparityInputList faces;  /* values: where the head points, 1 up, 2 left, 3 right, 4 down */
    DisparityInputList extras; /* further regions */
    DisparityInputList bodies;
    int64_t reserved2[5];
} DisparityInputInfo;

TOV_API int32_t TOVZVK_GetDefaultParam(DisparityInputInfo* info);

/*
 * Computes the depth of a pair, both TOV_NV12 or both TOV_NV21, for the calls below and for refocusing.
 * Each pair also tells how the cameras have moved since they were calibrated: turned by a few degrees, or
 * refocused. Without a calibration they must stand that well, with the auxiliary camera to the right. After a
 * failure the depth is flat. TOV_BAD_DISPARITY when the pair shows too little to compare, such as a blank
 * wall; TOV_OVER_TIME when the time budget runs out.
 */
TOV_API int32_t TOVZVK_CalcDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                                        const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info);
/* The same for images turned by any angle, with a calibration. It has no time budget. */
TOV_API int32_t TOVZVK_CalcDisparityMap_Diagonal(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                                                 const __tag_PXFR_OFFSCREEN* aux,
                                                 const DisparityInputInfo* info);

/*
 * The depth of the last request with all that a later refocus needs, as one block to store. Ask for the size
 * first; the block must not be written while a request runs.
 */
TOV_API int32_t TOVZVK_GetDispMapSize(TovZvkContext* context, uint32_t* size);
TOV_API int32_t TOVZVK_GetDisparityMap(TovZvkContext* context, void* blob);
/* Mirrors a stored block in place: 0 top to bottom, 1 left to right. TOV_BAD_DISPARITY for a damaged one. */
TOV_API int32_t TOVZVK_FlipDisparityMap(TovZvkContext* context, void* blob, int32_t size, int32_t flipCode);

/* ---- pictures ---- */

typedef struct _tag_REFOCUS_PARAM {
    int32_t focusX; /* the point to focus on, in source pixels */
    int32_t focusY;
    int32_t blurIntensity; /* 0 or less: no blur */
} _tag_REFOCUS_PARAM;

/*
 * Renders `source` with a shallow depth of field. Both images have one size, and may be one and the same;
 * each is TOV_NV12, TOV_NV21, TOV_BGR888 or TOV_RGB888. Mode 1 uses the depth of the last request; mode 2
 * that of `blob`, which TOVZVK_GetDisparityMap wrote, until TOVZVK_Reset. Call TOVZVK_Reset before another
 * picture.
 *
 * Whatever fails later than the arguments, the destination holds the unblurred source, if it can take it.
 * TOV_FLAT_DEPTH: there is nothing to tell apart; TOV_BAD_DISPARITY: there is no depth; TOV_UNSUPPORTED: an
 * effect that the refocus method doesn't know, or other formats.
 */
TOV_API int32_t TOVZVK_DoRefocus(TovZvkContext* context, const void* blob, int32_t blobSize,
                                 const __tag_PXFR_OFFSCREEN* source, const _tag_REFOCUS_PARAM* request,
                                 const __tag_PXFR_OFFSCREEN* destination);

/* How strongly each pixel of the last picture was blurred, and up to which value it is in focus. The mask's
 * plane 0 takes one byte for each pixel. TOV_FLAT_DEPTH when the depth says too little. */
TOV_API int32_t TOVZVK_GetDepthMaskAfterRefocus(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* mask);
TOV_API int32_t TOVZVK_GetDepthMaskSizeAfterRefocus(TovZvkContext* context, int32_t* width, int32_t* height);
/* The value itself; -1 for a null context, 2 without a picture. */
TOV_API int32_t TOVZVK_GetDepthMaskThresholdAfterRefocus(TovZvkContext* context);

/* The same mask without rendering; of `source` only the size counts. A flat depth gives 0 everywhere. */
TOV_API int32_t TOVZVK_GetDepthMask(TovZvkContext* context, const void* blob, int32_t blobSize,
                                    const __tag_PXFR_OFFSCREEN* source, const _tag_REFOCUS_PARAM* request,
                                    const __tag_PXFR_OFFSCREEN* mask, int32_t* threshold);
/* A simpler one for low light. */
TOV_API int32_t TOVZVK_GetDepthMaskForNLX(TovZvkContext* context, const void* blob, int32_t blobSize,
                                          const __tag_PXFR_OFFSCREEN* source,
                                          const _tag_REFOCUS_PARAM* request,
                                          const __tag_PXFR_OFFSCREEN* mask);

/*
 * Resizes an NV12 or NV21 image into another of the same format, luma by cubic convolution. All sides from 5;
 * TOV_UNSUPPORTED for other or unlike formats.
 */
TOV_API int32_t TOVZVK_ImageResizeCubic2X(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* source,
                                          __tag_PXFR_OFFSCREEN* destination);

/* ---- settings of the depth computation ----
 * A refused call (TOV_INVALID) changes nothing. Flags are on when they aren't 0.
 *
 * Checked, but without any effect yet: TOVZVK_SetDynamicTolerance and SetDepthCamDynamicCalibData. */

TOV_API int32_t TOVZVK_SetAntiCornerDistortionParam(TovZvkContext* context, int64_t wholeImage,
                                                    int64_t byFace);
/* For people seen from high above, whose floor rises to their heads. */
TOV_API int32_t TOVZVK_SetbAntiHighAngleShot(TovZvkContext* context, int64_t on);
/* 0 to 3: the longer side of the depth map is at most 1080, 1008, 800 or 640. */
TOV_API int32_t TOVZVK_SetPerformanceLevel(TovZvkContext* context, uint32_t level);
/* The depth map's size instead; it must have the proportions of the source. */
TOV_API int32_t TOVZVK_SetDispResolution(TovZvkContext* context, int32_t sourceWidth, int32_t sourceHeight,
                                         int32_t width, int32_t height);
/* 1 block matching, 2 local, 3 semi-global (default), 4 with a depth camera, 5 over a pyramid. */
TOV_API int32_t TOVZVK_SetStereoMatchingMethod(TovZvkContext* context, int32_t method);
/* 0 to 3, where 3 leaves pictures at any angle unsmoothed. */
TOV_API int32_t TOVZVK_SetRecPreBlurSize(TovZvkContext* context, int32_t mainSize, int32_t auxSize);
/* Whether people's depth is smoothed along their mask (on at first) or along the picture's brightness. */
TOV_API int32_t TOVZVK_SetbKeepPorDepthConsistentBySeg(TovZvkContext* context, int64_t on);
/* Segmentation 0 inline, 1 as a task, 2 in the background with the passes that need it. */
TOV_API int32_t TOVZVK_SetPortraitSegmentationParallelMode(TovZvkContext* context, uint32_t mode);
TOV_API int32_t TOVZVK_SetIsHDRInput(TovZvkContext* context, uint32_t on);
TOV_API int32_t TOVZVK_SetNLXMode(TovZvkContext* context, int64_t lowLight);
TOV_API int32_t TOVZVK_SetDynamicTolerance(TovZvkContext* context, float tolerance);

/* ---- segmentation engines ----
 *
 * Requests with faces look for the people around them and need a model; without one they fail. Models that
 * are linked in: 35 and 60. */

/* Every request then makes an engine of its own. */
TOV_API int32_t TOVZVK_SetDeepPortraitSegmentationModel(TovZvkContext* context, uint32_t model);
/* Makes the engine that requests will use; one with the same model stays. */
TOV_API int32_t TOVZVK_InitDeepPortraitSegmentationEngine(TovZvkContext* context, uint32_t model);
TOV_API int32_t TOVZVK_SetDeepHandSegmentationModel(TovZvkContext* context, uint32_t model);
TOV_API int32_t TOVZVK_SetDeepPortraitMattingModel(TovZvkContext* context, uint32_t model);
/* There are no engines for hands, matting and pets: TOV_UNSUPPORTED. */
TOV_API int32_t TOVZVK_InitDeepHandSegmentationEngine(TovZvkContext* context);
TOV_API int32_t TOVZVK_InitDeepPortraitMattingEngine(TovZvkContext* context);
TOV_API int32_t TOVZVK_InitDeepPetSegmentationEngine(TovZvkContext* context);
/* Gives nothing and returns 0. */
TOV_API int32_t TOVZVK_GetPortraitSegMask(void);

/* ---- depth camera ----
 *
 * With stereo matching method 4 and a calibration, a depth camera decides where the pair shows no structure.
 * Its frames cover the main camera's, in the same orientation, at a size of their own. Features that
 * both cameras show must confirm the depth; otherwise method 4 gives what method 3 gives.
 */

/* 0: ignore its frames; 1: use them; 2: the same, but only where both rectangles of
 * TOVZVK_SetDepthCamDepthMaskCorners meet may they take disparities back. */
TOV_API int32_t TOVZVK_SetDepthCamDepthUsageState(TovZvkContext* context, uint32_t state);
/* Images of 16-bit samples (TOV_GRAY16), copied. Depth: millimetres in the lower 13 bits, 0 where there is
 * none, and confidence in the upper 3. Infrared, as large as the depth: 255 and above is overexposed. */
TOV_API int32_t TOVZVK_SetDepthFromDepthCam(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* image);
TOV_API int32_t TOVZVK_SetIRFromDepthCam(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* image);
/* Two rectangles in pixels of the depth frame: left, top, right, bottom. `count` is 8. */
TOV_API int32_t TOVZVK_SetDepthCamDepthMaskCorners(TovZvkContext* context, const int32_t* corners,
                                                   int32_t count);
/* `count` is 2. */
TOV_API int32_t TOVZVK_SetDepthCamDynamicCalibData(TovZvkContext* context, const void* values, int32_t count);
/* Takes a depth map (TOV_GRAY8, smaller is nearer, 0 no value) in place of the present one. People and the
 * range of disparities stay as they were measured, so that a host can edit a map. */
TOV_API int32_t TOVZVK_LoadDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* map);

/* ---- settings of the refocused picture ----
 * Checked, but without any effect yet: TOVZVK_SetbAntiHDRShineZigZag, SetImproveShineSat,
 * SetSpotSharpenParam, SetFocusRect, SetDepthLowBlurIntensity and SetDepthLowFaceParma. */

/* Level 0 to 5 and brightness 0 to 255 of highlights; a negative value leaves its setting, a larger one is
 * cut. */
TOV_API int32_t TOVZVK_SetShineParma(TovZvkContext* context, int32_t level, int32_t threshold);
TOV_API int32_t TOVZVK_SetShineMode(TovZvkContext* context, uint32_t mode);
TOV_API int32_t TOVZVK_SetRemoveLargeShineArea(TovZvkContext* context, uint32_t on);
/* Which highlights stay: those in lights of at least `count` pixels (1..30) that cover less than area /
 * 100000 (5..50) of the picture. The bright spot around, with a luma above 195 + level (0..30), may be
 * `scale` times as large (1..10) and `rectangle` times as long as wide (1..5), and fills at least `shape` of
 * its bounding box (0.1..0.7). */
TOV_API int32_t TOVZVK_SetRemoveLargeShineAreaParam(TovZvkContext* context, uint32_t level, int32_t area,
                                                    float scale, float rectangle, float shape, int32_t count);
TOV_API int32_t TOVZVK_SetbAntiHDRShineZigZag(TovZvkContext* context, uint32_t on);
TOV_API int32_t TOVZVK_SetImproveShineSat(TovZvkContext* context, uint32_t level);
TOV_API int32_t TOVZVK_SetSpotSharpenParam(TovZvkContext* context, uint32_t strength,
                                           uint32_t mode); /* 0..400, 0..3 */
TOV_API int32_t TOVZVK_SetEnhanceColorSpotLevel(TovZvkContext* context, uint32_t level);
TOV_API int32_t TOVZVK_SetImproveSpotSatParam(TovZvkContext* context, uint32_t level,
                                              int32_t bias); /* 0..100, ..64 */

/* 0 discs, 2 lines, 4 the shape of the mask below. */
TOV_API int32_t TOVZVK_SetRefocusEffectMode(TovZvkContext* context, uint32_t mode);
TOV_API int32_t TOVZVK_SetRefocusMethod(TovZvkContext* context, uint32_t method); /* 0 to 2 */
TOV_API int32_t TOVZVK_SetBokehCurveParam(TovZvkContext* context, float curve);   /* 1.0 to 2.5 */
TOV_API int32_t TOVZVK_SetFocusRect(TovZvkContext* context, const __tag_rect* rect);
/* -255 to 255; a negative value stands for the depth at the focus point. */
TOV_API int32_t TOVZVK_SetFocusDepthVal(TovZvkContext* context, int32_t value);
TOV_API int32_t TOVZVK_SetForegroundBlurScale(TovZvkContext* context, int32_t sixteenths); /* 1 to 16 */
TOV_API int32_t TOVZVK_SetMaxForegroundBlurScale(TovZvkContext* context, int32_t tenths);  /* 1 to 10 */
TOV_API int32_t TOVZVK_SetMaxBlurLevel(TovZvkContext* context, int32_t level);             /* 100 to 600 */
TOV_API int32_t TOVZVK_SetbBigBokeh(TovZvkContext* context, int64_t on);
TOV_API int32_t TOVZVK_SetbRefocusNoDownScale(TovZvkContext* context, int64_t on);
TOV_API int32_t TOVZVK_SetbRemoveBokehStairArtifact(TovZvkContext* context, int64_t on);
TOV_API int32_t TOVZVK_SetAutoBlurParam(TovZvkContext* context, int32_t upper, int32_t lower,
                                        float weight); /* 5..25, 1..20, between 0 and 1 */
TOV_API int32_t TOVZVK_SetDepthLowTh(TovZvkContext* context, float first, float second);     /* 0..5, 1..6 */
TOV_API int32_t TOVZVK_SetDepthLowBlurIntensity(TovZvkContext* context, uint32_t intensity); /* 0..100 */
TOV_API int32_t TOVZVK_SetDepthLowFaceParma(TovZvkContext* context, int32_t percent,
                                            int32_t count); /* 5..15, 5..30 */
/* scale 0..100, upper 20..30, lower 5..15 */
TOV_API int32_t TOVZVK_SetDOFRangeChangePara(TovZvkContext* context, int64_t on, uint32_t scale,
                                             int32_t upper, int32_t lower);

/* 0 none, 1 the source's own detail, 2 random grain. */
TOV_API int32_t TOVZVK_SetAddNoiseMode(TovZvkContext* context, uint32_t mode);
TOV_API int32_t TOVZVK_SetAddNoiseParam(TovZvkContext* context, uint32_t threshold,
                                        uint32_t radius); /* 0..5 each */
/* intensity 0..20, threshold from 0 to below 1, grain 0..3; fullImage 0 leaves the sharp parts alone. */
TOV_API int32_t TOVZVK_SetAddRandomNoiseParam(TovZvkContext* context, int64_t fullImage, uint32_t grain,
                                              float intensity, float threshold);

/* The shape of highlights: 142 x 142 or 71 x 71 samples of 8 bits, copied. */
TOV_API int32_t TOVZVK_SetVyrBokehMask(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* mask);
TOV_API int32_t TOVZVK_SetVyrBokehDegree(TovZvkContext* context, uint32_t degree); /* 0 to 3 */
TOV_API int32_t TOVZVK_SetVyrBokehStateParam(TovZvkContext* context, uint32_t level, uint32_t area,
                                             uint32_t count); /* 0..30, 0..100, 0..5 */
/* What the last picture made of them; 2 for a null context. */
TOV_API int64_t TOVZVK_GetVyrBokehState(TovZvkContext* context);
TOV_API int32_t TOVZVK_GetVyrBokehStateValues(TovZvkContext* context, int32_t* area, int32_t* count);
/* The spread of disparities that the last picture worked with; 2.0 for a null context. */
TOV_API float TOVZVK_GetAbsDispDiffOfDepthMap(TovZvkContext* context);

TOV_C_END

#endif
