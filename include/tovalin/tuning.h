/*
 * The functions of refocus.h once more, for tuning and fault reports: they take every parameter from the
 * caller, read tuning files, and write what went into a request and what came out into a folder.
 *
 * Dumps: with `dump` 1 and a `folder`, a request writes its input and its result there; with any other number
 * but 0 the result only. What can't be written is left out.
 */
#ifndef TOVALIN_TUNING_H
#define TOVALIN_TUNING_H

#include "tovalin/refocus.h"

TOV_C_BEGIN

/* The parameters of a request: 76 numbers of 32 bits, with the values that refocus.h uses. Fields without a
 * remark are only written into files. */
typedef struct Zorvane_Param_Image {
    int32_t reserved1[16];
    int32_t bAntiCornerDistortion;         /* 0 */
    int32_t bAntiCornerDistortionByFace;   /* 0 */
    int32_t i32BlurIntensity;              /* 70; 0 (none) to 100 */
    int32_t fBokehCurveParam;              /* 1400; thousandths, at most 2500 */
    int32_t nForegroundBlurScale;          /* 13; sixteenths, 1 to 16 */
    int32_t bInputWeakBlurSize;            /* 0 */
    int32_t bRemoveBokehStairArtifact;     /* -1 */
    int32_t fAutoBlurScale;                /* 100 */
    int32_t nAutoBlurMaxDisp;              /* 21 */
    int32_t nAutoBlurMinDisp;              /* 7 */
    int32_t nShineThres;                   /* 3; how many highlights, 0 to 5 */
    int32_t nShineLevel;                   /* 35; how bright they are drawn, 0 to 255 */
    int32_t bRemoveLargeShineArea;         /* 1 */
    int32_t bRemoveLargeShineShineTh;      /* 5 */
    int32_t bRemoveLargeShineMaxAreaRatio; /* 15 */
    int32_t nRemoveLargeShineMinAreaTh;    /* 20 */
    int32_t fRemoveLargeShineMaxAreaScale; /* 3000 */
    int32_t fRemoveLargeShineRectRadioTh;  /* 3000 */
    int32_t fRemoveLargeShineAreaRadioTh;  /* 450 */
    int32_t nAddNoiseMode;                 /* 0 none, 1 the source's own detail, 2 random grain */
    float fRandomNoiseIntensity;           /* 1500; for grain 0 to 20, others leave the engine's */
    float fRandomNoiseAcceptTh;            /* 100; for grain from 0 to below 1 */
    int32_t bAddedToFullImg;               /* 1 */
    int32_t nRandomNoiseMode;              /* 0; 0 to 3 */
    int32_t fSetDepthLowTh1;               /* 3200 */
    int32_t fSetDepthLowTh2;               /* 4000 */
    int32_t bImproveShineSat;              /* 0 */
    int32_t nImproveShineSatPlusParam;     /* 0 */
    int32_t nSpotSharpenAmount;            /* 0 */
    int32_t nSpotSharpenRadius;            /* 0 */
    int32_t nIntensityDepthLow1;           /* 15 */
    int32_t nStereoMatchingMethod;         /* 0 */
    int32_t nRefocusMethod;                /* -1 */
    int32_t addNoise;                      /* 1; 0 switches noise off whatever the mode */
    int32_t noiseLevel;                    /* 1; grain 1 fine, 2 coarse, others as set above */
    int32_t reserved2;                     /* 1 */
    int32_t noiseThreshold;                /* 3; for noise mode 1, 0 to 5 */
    int32_t noiseRadius;                   /* 2; for noise mode 1, 0 to 5 */
    int32_t filterMode;                    /* 0; portrait look, 1 to 12 */
    int32_t reserved3;                     /* 1 */
    float filterIntensity;                 /* 1; 0 to 1 */
    int32_t reserved4[7];
    int32_t cameraRoll;             /* 0; degrees by quarters */
    int32_t maxForegroundBlurScale; /* 6; tenths, 1 to 10 */
    int32_t largeShineLevel;        /* 2; these six as for TOVZVK_SetRemoveLargeShineAreaParam */
    int32_t largeShineArea;         /* 15 */
    int32_t largeShineCount;        /* 20 */
    float largeShineScale;          /* 3 */
    float largeShineRectangle;      /* 3 */
    float largeShineShape;          /* 0.45 */
    int32_t reserved5[3];
    int32_t iso; /* 0; above 50 the rendering is kinder to noise */
} Zorvane_Param_Image;

/* Rectangles with a value for each. */
typedef struct TovZvkRegions {
    __tag_rect rects[16];
    int32_t values[16];
    int32_t count;
} TovZvkRegions;

/* What is known about a picture beside its pixels. */
typedef struct _tag_TOV_ZVK_METADATA_INTER {
    __tag_point focus;
    int64_t focusRectValid; /* not 0: focus on the middle of the rectangle instead */
    __tag_rect focusRect;
    int32_t sceneMode;    /* only written into dumps; 2: from the HDR path, 3: low light */
    TovZvkRegions faces;  /* values: where the head points, 1 up, 2 left, 3 right, 4 down */
    TovZvkRegions extras; /* further regions that matter to the depth */
    int32_t imageDegree;
} _tag_TOV_ZVK_METADATA_INTER;

/* What a new handle reads from files. Flags are on when they aren't 0. A file that can't be used changes
 * nothing. */
typedef struct Zorvane_Image_IQTuning {
    int32_t useCalibrationFile;
    int32_t calibrationType; /* as for TOV_ZVKP_SetCaliData_Inter */
    char calibrationFile[4096];
    /* 11 numbers with commas between them. Distortion stays off until TOV_ZVKP_SetDistortionCoef brings its
     * own tables. */
    int32_t useDistortionFiles;
    char mainDistortionFile[4096];
    char auxDistortionFile[4096];
    int32_t useCropSizeFile; /* the sizes of TOV_ZVKP_SetCameraImageInfo */
    char cropSizeFile[4096];
    int32_t overrideEffects; /* the last six fields count, and not what the host sets */
    int32_t reserved;
    int32_t useDisparitySize; /* of the depth map; it has the proportions of the images */
    int32_t disparityWidth;
    int32_t disparityHeight;
    int32_t effectMode; /* above 100 pictures are refused */
    int32_t vyrBokehDegree;
    int32_t maskWidth; /* the shape of highlights: samples of 8 bits, read by TOV_ZVKP_SetVyrBokehMask */
    int32_t maskHeight;
    char maskFile[4096];
} Zorvane_Image_IQTuning;

TOV_API int32_t TOV_ZVKP_Init_Inter(_tag_TOV_ZVKP_Handle** handle, int32_t mode,
                                    const Zorvane_Image_IQTuning* tuning);
TOV_API int32_t TOV_ZVKP_Uninit_Inter(_tag_TOV_ZVKP_Handle** handle);

/* ---- depth ---- */

/* With `dump` 1 the sizes are written, too. */
TOV_API int32_t TOV_ZVKP_SetCameraImageInfo_Inter(_tag_TOV_ZVKP_Handle* handle,
                                                  const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info, int32_t dump,
                                                  const char* folder);
/* What a depth request does with the calibration, ahead of time. TOV_FAILED without the camera
 * images' sizes. */
TOV_API int32_t TOV_ZVKP_SetCaliTransParam(_tag_TOV_ZVKP_Handle* handle, const __tag_PXFR_OFFSCREEN* main,
                                           const __tag_PXFR_OFFSCREEN* aux);
/* How far the images are turned comes from TOV_ZVKP_SetImageDegree, and how far the camera is from
 * TOV_ZVKP_SetCameraRoll: `params` has no effect, but mustn't be null. Faces that aren't inside the main
 * image are taken out of the metadata. Dumps only the input. */
TOV_API int32_t TOV_ZVKP_CalcDisparityData_Inter(_tag_TOV_ZVKP_Handle* handle,
                                                 const __tag_PXFR_OFFSCREEN* main,
                                                 const __tag_PXFR_OFFSCREEN* aux,
                                                 const Zorvane_Param_Image* params,
                                                 _tag_TOV_ZVK_METADATA_INTER* metadata, int32_t dump,
                                                 const char* folder);
TOV_API int32_t TOV_ZVKP_GetDisparityData_Inter(_tag_TOV_ZVKP_Handle* handle, uint8_t* data);
/* The timestamp in the names of dumped files, in milliseconds. Every depth request sets it to its own time.
 */
TOV_API int32_t TOV_ZVKP_SetDumpInfo(_tag_TOV_ZVKP_Handle* handle, int64_t timestamp, int32_t reserved);

/* ---- refocused pictures ---- */

/* The focus rectangle is cut to the source. With faces in the metadata, a portrait look goes over the people
 * that `depth` outlines only, if it does. */
TOV_API int32_t TOV_ZVKP_Process_Inter(_tag_TOV_ZVKP_Handle* handle, const __tag_PXFR_OFFSCREEN* source,
                                       const uint8_t* depth, int32_t depthSize,
                                       const Zorvane_Param_Image* params,
                                       _tag_TOV_ZVK_METADATA_INTER* metadata,
                                       const __tag_PXFR_OFFSCREEN* destination, int32_t dump,
                                       const char* folder);
/* Dumps the record as well. */
TOV_API int32_t TOV_ZVKP_ProcessWithGDepth_Inter(
    _tag_TOV_ZVKP_Handle* handle, const __tag_PXFR_OFFSCREEN* source, const _tagTOV_ZVK_GDepthData* depth,
    const Zorvane_Param_Image* params, _tag_TOV_ZVK_METADATA_INTER* metadata,
    const __tag_PXFR_OFFSCREEN* destination, int32_t dump, const char* folder);
/* For low light: how strongly each pixel would be blurred, without rendering. `mask` takes one byte for each
 * of its pixels. */
TOV_API int32_t TOV_ZVKP_GetDepthMaskForNLX(_tag_TOV_ZVKP_Handle* handle, const uint8_t* depth,
                                            int32_t depthSize, const __tag_PXFR_OFFSCREEN* source,
                                            const Zorvane_Param_Image* params,
                                            const _tag_TOV_ZVK_METADATA_INTER* metadata,
                                            const __tag_PXFR_OFFSCREEN* mask);

TOV_C_END

#endif
