/*
 * Depth and refocused pictures from a pair of cameras.
 *
 *     TOV_ZVKP_Init(&handle, 1);
 *     TOV_ZVKP_SetCameraImageInfo(handle, &sizes);
 *     TOV_ZVKP_SetCaliData(handle, &calibration);
 *     TOV_ZVKP_CalcDisparityData(handle, &main, &auxiliary, &metadata);
 *     TOV_ZVKP_GetDisparityDataSize(handle, &size);
 *     TOV_ZVKP_GetDisparityData(handle, depth);                      (`size` bytes)
 *     TOV_ZVKP_Process(handle, depth, size, &main, &request, &out);  (as often as wanted)
 *     TOV_ZVKP_Reset(handle);                                        (before the next picture)
 *     TOV_ZVKP_Uninit(&handle);
 *
 * A handle belongs to one calling thread at a time; handles don't disturb each other. Functions return TOV_OK
 * or one of the codes in types.h; TOV_INVALID for null arguments, which change nothing. Why a call was
 * refused, a request failed, or gave an unblurred picture, stands in one line of Android's log, and goes to
 * the hook that TOVZVK_SetPrintf of toolkit/engine.h installs for the whole process.
 *
 * Private photos: where there is a folder /sdcard that can be written, TOV_ZVKP_GetDisparityData also leaves
 * the depth that it hands out in /sdcard/dm.data, in place of the last one. Nothing switches that off. A host
 * that may write there and wants no copy takes the depth from TOV_ZVKP_GetGDepthData, which writes no file,
 * or removes the file after each call.
 */
#ifndef TOVALIN_REFOCUS_H
#define TOVALIN_REFOCUS_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/types.h"

TOV_C_BEGIN

typedef struct _tag_TOV_ZVKP_Handle _tag_TOV_ZVKP_Handle;

typedef struct TovZvkpVersion {
    int64_t numbers[4];
    const char* version; /* the texts are constants */
    const char* buildDate;
    const char* copyright;
} TovZvkpVersion;
TOV_API const TovZvkpVersion* TOV_ZVKP_GetVersion(void);

/* Reserved; all zero. */
typedef struct _tag_TOV_ZVKP_PARAM {
    int32_t reserved[7];
} _tag_TOV_ZVKP_PARAM;
TOV_API int32_t TOV_ZVKP_GetDefaultParam(_tag_TOV_ZVKP_PARAM* param);

/* ---- life of a handle ---- */

/* Mode 1 computes depth and refocuses; mode 2 (or 17) only refocuses, with depth data from an earlier run. */
TOV_API int32_t TOV_ZVKP_Init(_tag_TOV_ZVKP_Handle** handle, int32_t mode);
/* Frees everything and sets the pointer to null. Always TOV_OK. */
TOV_API int32_t TOV_ZVKP_Uninit(_tag_TOV_ZVKP_Handle** handle);
/* Forgets the last picture; call it between pictures. Calibration and settings stay. */
TOV_API int32_t TOV_ZVKP_Reset(_tag_TOV_ZVKP_Handle* handle);

/* ---- the camera pair ---- */

/* Sizes of the cameras' images before they were scaled to those of the requests. Needed for depth. Like the
 * calibration, they count from the next depth request on. */
typedef struct _tagTOV_REFOCUSCAMERAIMAGE_PARAM {
    int32_t mainWidth;
    int32_t mainHeight;
    int32_t auxWidth;
    int32_t auxHeight;
} _tagTOV_REFOCUSCAMERAIMAGE_PARAM;
TOV_API int32_t TOV_ZVKP_SetCameraImageInfo(_tag_TOV_ZVKP_Handle* handle,
                                            const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info);

typedef struct _tagTOV_ZV_CALDATA {
    const void* data;
    int32_t size; /* bytes */
} _tagTOV_ZV_CALDATA;
/* The module's calibration as TOV_GEOMKIT_Encode4... packs it. What can't be decoded changes nothing, with
 * TOV_OK; TOV_GEOMKIT_Decode of calibration.h tells whether it can. */
TOV_API int32_t TOV_ZVKP_SetCaliData(_tag_TOV_ZVKP_Handle* handle, const _tagTOV_ZV_CALDATA* calibration);
/* The same in other layouts: 0 as above, 1 and 4 what TOV_GEOMKIT_Encode4OEM of calibration.h packs as its
 * layouts 4 and 3, 2 the 512-byte module record, 3 a record of 4112 bytes, and 5 all that TOV_GEOMKIT_DecodeF
 * takes. Other types change nothing. */
TOV_API int32_t TOV_ZVKP_SetCaliData_Inter(_tag_TOV_ZVKP_Handle* handle,
                                           const _tagTOV_ZV_CALDATA* calibration, int32_t type);
/* 11 values for each camera: percent of distortion from the centre to the corner. */
TOV_API int32_t TOV_ZVKP_SetDistortionCoef(_tag_TOV_ZVKP_Handle* handle, const float* mainTable,
                                           const float* auxTable);
/* The sizes that the calibration was made for, times 100 and with a distortion coefficient added, as it holds
 * them. Outputs may be null. */
TOV_API int32_t TOV_ZVKP_GetImageSizeInCalibration(_tag_TOV_ZVKP_Handle* handle, int32_t* mainWidth,
                                                   int32_t* mainHeight, int32_t* auxWidth,
                                                   int32_t* auxHeight);

/* ---- depth ---- */

/* What is known about a pair. */
typedef struct _tag_TOV_ZVKP_METADATA {
    /* The clockwise turn that sets the images upright: 0, 90, 180 or 270. Other angles are for modules whose
     * lenses lie askew to the images: the turn that brings them onto a row. */
    int32_t imageDegree;
    const __tag_rect* faces; /* these three aren't used: the library finds faces itself */
    const int32_t* orientations;
    int32_t faceCount;
} _tag_TOV_ZVKP_METADATA;

/* Both images TOV_NV12 or both TOV_NV21, and lying as the cameras were calibrated, however the phone was
 * held: a host that turns them has to turn the sizes and the calibration, too. Otherwise the depth is wrong,
 * often without a failure.
 *
 * TOV_FAILED while the camera images' sizes or the calibration are missing, or when it doesn't fit the
 * images; TOV_BAD_DISPARITY for a pair that shows too little to compare, or can't be brought onto equal rows.
 * After a failure the depth is flat: the next picture comes back unblurred. With the frames exchanged or
 * turned by 180 degrees, or the wrong sign in the calibration's translation, near and far are exchanged, with
 * TOV_OK; the log mostly says so. */
TOV_API int32_t TOV_ZVKP_CalcDisparityData(_tag_TOV_ZVKP_Handle* handle, const __tag_PXFR_OFFSCREEN* main,
                                           const __tag_PXFR_OFFSCREEN* aux,
                                           const _tag_TOV_ZVKP_METADATA* metadata);
/* Helps to find people in turned images: their `imageDegree` in quarters, 0 to 3, which has to be given here,
 * too. Other codes change nothing. */
TOV_API int32_t TOV_ZVKP_SetCameraRoll(_tag_TOV_ZVKP_Handle* handle, uint32_t code);
/* For tuning.h only: TOV_ZVKP_CalcDisparityData takes the angle of its metadata. */
TOV_API int32_t TOV_ZVKP_SetImageDegree(_tag_TOV_ZVKP_Handle* handle, int32_t degree);

/* The last depth as one block to store; ask for the size after every depth request. The block's last three
 * bytes aren't written: they stay as the host's memory had them. The size is told without a depth as well;
 * TOV_ZVKP_GetDisparityData then gives TOV_BAD_DISPARITY, and also for depth of less than 50 KiB, from very
 * small images. After a depth request that failed, both give TOV_OK and a flat depth. */
TOV_API int32_t TOV_ZVKP_GetDisparityDataSize(_tag_TOV_ZVKP_Handle* handle, uint32_t* size);
TOV_API int32_t TOV_ZVKP_GetDisparityData(_tag_TOV_ZVKP_Handle* handle, uint8_t* data);

/* Unpacks such a block. What isn't one comes back as it is, with `owned` 0; else the caller frees `blob` with
 * free(). -1 for null arguments and damaged data. */
TOV_API int32_t TOV_ZVKP_DecodeDepthmap(const uint8_t* data, int32_t size, uint8_t** blob, int32_t* blobSize,
                                        int64_t* owned);
/* Returns where the depth plane begins in an unpacked block, in bytes, and describes it in `image`; -1 for a
 * damaged one. */
TOV_API int32_t TOV_ZVKP_GetDepthmapPXFR(uint8_t* blob, int32_t size, __tag_PXFR_OFFSCREEN* image);
/* The same for a block that is known to be whole. */
TOV_API int32_t TOV_ZVKP_GetHeaderSize(const uint8_t* blob, int32_t* width, int32_t* height, int32_t* pitch);

/* ---- refocused pictures ---- */

typedef struct _tag_TOV_ZVKP_REFOCUS_PARAM {
    int32_t focusX; /* the point to focus on, in source pixels */
    int32_t focusY;
    int32_t blurIntensity; /* 0 (none) to 100 */
} _tag_TOV_ZVKP_REFOCUS_PARAM;

/*
 * Renders `source`, TOV_NV12, TOV_NV21, TOV_BGR888 or TOV_RGB888, with a shallow depth of field. It may be
 * the destination, too. `depth` is a stored block, packed or not.
 *
 * A handle of mode 1 uses the depth that it has measured last, whatever `depth` holds; but null, a size of 0
 * and a damaged packed block are refused there, too. For stored depth take one of mode 2; it keeps the first
 * block until TOV_ZVKP_Reset.
 *
 * A destination of another size gets the picture, or the crop rectangle, scaled; both images are then
 * TOV_NV12 or both TOV_NV21, with sides from 5. With a flat depth the source comes back as it is, with
 * TOV_OK. TOV_UNSUPPORTED for other formats, TOV_BAD_DISPARITY without a depth or for a damaged block. A
 * request that fails for lack of memory may have changed the destination.
 */
TOV_API int32_t TOV_ZVKP_Process(_tag_TOV_ZVKP_Handle* handle, const uint8_t* depth, int32_t depthSize,
                                 const __tag_PXFR_OFFSCREEN* source,
                                 const _tag_TOV_ZVKP_REFOCUS_PARAM* request,
                                 const __tag_PXFR_OFFSCREEN* destination);
/* For the next picture only, in source pixels; right and bottom belong to it. It is cut to the source's
 * proportions and then fills the destination, which should have them, too: others stretch the picture. */
TOV_API int32_t TOV_ZVKP_SetCropRect(_tag_TOV_ZVKP_Handle* handle, const __tag_rect* rect);
/* Above 50 the rendering is kinder to noise. */
TOV_API int32_t TOV_ZVKP_SetCurrentISO(_tag_TOV_ZVKP_Handle* handle, int32_t iso);

/* ---- effects: they hold for all pictures that follow ---- */

/* A colour look for the whole picture, and how much of it, in percent; 100 at first. The destination is
 * TOV_NV12 or TOV_NV21. To spare what surrounds a person, call TOV_ZVKP_Process_Inter of
 * tuning.h with faces in its metadata.
 *
 *     0 none    2 film     4 rose     6 teal     8 cool    10 golden    12 stage
 *     1 clear   3 fresh    5 vivid    7 airy     9 matte   11 berry
 */
TOV_API int32_t TOV_ZVKP_SetFilterMode(_tag_TOV_ZVKP_Handle* handle, uint32_t look);
TOV_API int32_t TOV_ZVKP_SetFilterIntensity(_tag_TOV_ZVKP_Handle* handle, int32_t percent);
/* Random grain, off at first. Level 1, as at first, is finer than 2; there are no others. */
TOV_API int32_t TOV_ZVKP_SetNoiseOnOff(_tag_TOV_ZVKP_Handle* handle, uint32_t on);
TOV_API int32_t TOV_ZVKP_SetNoiseLevel(_tag_TOV_ZVKP_Handle* handle, uint32_t level);
/* Level 0 to 5 of highlights, and their brightness, 0 to 255. */
TOV_API int32_t TOV_ZVKP_SetShineParam(_tag_TOV_ZVKP_Handle* handle, uint32_t level, uint32_t brightness);

/* The shape of highlights: 142 x 142 or 71 x 71 samples (TOV_GRAY8), copied; and how it is turned, 0 to 3. */
TOV_API int32_t TOV_ZVKP_SetVyrBokehMask(_tag_TOV_ZVKP_Handle* handle, const __tag_PXFR_OFFSCREEN* mask);
TOV_API int32_t TOV_ZVKP_SetVyrBokehDegree(_tag_TOV_ZVKP_Handle* handle, uint32_t degree);
/* The same shape, 142 x 142, from a file that toolkit/crypto.h's cipher 0 has made with the key of masks.
 * What a shorter one leaves out is dark. -1 without data; TOV_INVALID for too much. */
TOV_API int32_t TOV_ZVKP_SetEncodedVyrBokehMask(_tag_TOV_ZVKP_Handle* handle, const uint8_t* data,
                                                uint32_t length);
/* The key of masks, exactly 16 characters, for files that were made with one of your own. A wrong one isn't
 * noticed: the shape comes out as noise. */
TOV_API int32_t TOV_ZVKP_SetVyrBokehMaskKey(_tag_TOV_ZVKP_Handle* handle, const char* key);
/* Modes above 100 make TOV_ZVKP_Process fail; the others change nothing. */
TOV_API int32_t TOV_ZVKP_SetRefocusEffectMode(_tag_TOV_ZVKP_Handle* handle, uint32_t mode);

/* Taken, but no picture changes. Levels are 0 to 4. */
TOV_API int32_t TOV_ZVKP_SetFullWeakBlur(_tag_TOV_ZVKP_Handle* handle, uint32_t level);
TOV_API int32_t TOV_ZVKP_SetCameraID(_tag_TOV_ZVKP_Handle* handle, uint32_t id);
/* Reserved. The first always returns TOV_INVALID; the second looks at its arguments only. */
TOV_API int32_t TOV_ZVKP_SetVyrBokehParams(void);
TOV_API int32_t TOV_ZVKP_Enhancement(_tag_TOV_ZVKP_Handle* handle, const void* first, const void* second,
                                     const void* third, const uint8_t* depth, int32_t depthSize);

/* ---- depth inside a photo file ---- */

/* The depth as a gray image, which a photo file can carry, and apart from it what else a refocus needs. */
typedef struct _tagTOV_ZVK_GDepthData {
    __tag_PXFR_OFFSCREEN image; /* TOV_GRAY8, smaller is nearer */
    uint8_t* header;
    int32_t headerSize; /* bytes, at least 512 */
} _tagTOV_ZVK_GDepthData;

/* The last depth. Both parts belong to the handle, until the next call or TOV_ZVKP_Uninit. Without a depth
 * the image stays as it was. */
TOV_API int32_t TOV_ZVKP_GetGDepthData(_tag_TOV_ZVKP_Handle* handle, _tagTOV_ZVK_GDepthData* depth);
/* TOV_ZVKP_Process with such a record. A handle of mode 2 uses its pixels, also changed ones; a handle of
 * mode 1 uses the depth that it has computed. TOV_FAILED for an empty image, TOV_BAD_DISPARITY for one of
 * another size than it had and for a damaged header. `metadata` isn't read. */
TOV_API int32_t TOV_ZVKP_ProcessWithGDepth(_tag_TOV_ZVKP_Handle* handle, const __tag_PXFR_OFFSCREEN* source,
                                           const _tagTOV_ZVK_GDepthData* depth,
                                           const _tag_TOV_ZVKP_REFOCUS_PARAM* request,
                                           const _tag_TOV_ZVKP_METADATA* metadata,
                                           const __tag_PXFR_OFFSCREEN* destination);

TOV_C_END

#endif
