/*
 * One picture with a high dynamic range from two or three frames with different exposures, in many layouts.
 *
 *     KME_EXP_Init(memory, 0, &hdr);
 *     KmeExpSettings* settings = (KmeExpSettings*)hdr;             // optional: tone, tables
 *     KME_PostProcessFrames(memory, hdr, frames, 3, NULL);         // measures, orders, aligns
 *     RunHDR(memory, hdr, frames, 0, 3, frames, 0, 0, 0, NULL, NULL);
 *     KME_EXP_Uninit(memory, hdr);
 *
 * The frame with the middle exposure is the reference: it gives the picture its geometry and receives it.
 * All frames have the same pitches, one size from 64 x 64 pixels, and one of the formats TOV_NV21, TOV_NV12,
 * TOV_I420, TOV_YV12, TOV_LPI422H, TOV_I422H or TOV_YUYV, or TOV_BAYER_RGGB to TOV_BAYER_BGGR with 10 bits of
 * light. They stay valid until the run has ended, and the host leaves them as they are.
 *
 * `memory` is the same in every call. A context belongs to one calling thread at a time; it works on threads
 * of its own, which may call the progress callback.
 *
 * Statuses: TOV_OK; TOV_INVALID; TOV_UNSUPPORTED for another format; TOV_NO_MEMORY, also when a table or a
 * plane for merged light is missing; 5 when the frames can't be merged, and 23 when the reference is too
 * plain to align others to it, which both leave them as they were; 6 when the callback ended the run; 21 for
 * a damaged engine. The system's log says which argument can't be used.
 */
#ifndef TOVALIN_HDR_FRAMES_H
#define TOVALIN_HDR_FRAMES_H

#include "tovalin/hdr.h"
#include "tovalin/memory.h"

TOV_C_BEGIN

typedef struct KmeExpContext KmeExpContext;

/* How bright, contrasty and colourful the picture becomes; all 0 is neutral. */
typedef struct KmeToneParams {
    int32_t unused0[3];
    int32_t saturationOffset;
    int32_t unused4;
    int32_t toneLevel;       /* 0 to 100: how far shadows are lifted; from 26 on colours can gain too */
    int32_t brightnessLevel; /* -100 to 100 */
    int32_t shadowLevel;
    int32_t midtoneLevel;
    int32_t highlightLevel;
    int32_t contrastLevel;
} KmeToneParams;

/* Every context begins with this record. KME_EXP_Init fills it; a host may change it before it registers
 * frames. Tables that it puts in place of the built-in ones stay valid until KME_EXP_Uninit. */
typedef struct KmeExpSettings {
    const uint16_t* lumWeightTable;    /* 256: linear light, 0 to 4095, of an 8-bit level */
    const uint16_t* lumWeightTable10;  /* 1024: of a 10-bit level */
    const uint16_t* lumWeightTableAlt; /* 4096: of a 12-bit level */
    const uint8_t* gammaTable8;        /* 4096: the 8-bit level of linear light */
    const uint16_t* mergeWeightTable;  /* 256: how far a level is trusted, at most 256 */
    const int32_t* weightRecipTable;   /* 1024: 32768 / n, 0 for 0 */
    const uint8_t* levelTableA;        /* 256: what the darkest frame shows where the reference has a level */
    const uint8_t* levelTableB;        /* the same of the brightest; both null: measured. For mosaics only */
    KmeToneParams toneParams;
    int32_t sceneValueA;                   /* added to the saturation; above 10 the contrast grows as well */
    int32_t sceneValueB;                   /* added to the contrast; for NV21 and NV12 see KME_EXP_Init */
    int32_t matchSwitch;                   /* not 0: colours beside moving things are checked once more */
    const _tag_TOV_HDR_FACEINFO* faceList; /* in pixels of frames an eighth as large; null: no faces */
    int32_t detectFaces;                   /* 1: find the faces of the reference instead */
} KmeExpSettings;

/* Called as (progress, 0, userData), progress from 0 to 100. The answer 6 ends the run. */
typedef int32_t (*KmeProgressCallback)(int32_t progress, int32_t zero, void* userData);

/* `mode` is 0, 1024 for scenes at night, or 256 to give RunHDR's pictures more contrast in NV21 and NV12,
 * too; other layouts always have it. */
TOV_API int32_t KME_EXP_Init(PlatMemHandle memory, int64_t mode, KmeExpContext** context);
TOV_API int32_t KME_EXP_Uninit(PlatMemHandle memory, KmeExpContext* context);
/* Gives back all that registered frames take, for a shot that isn't run after all. */
TOV_API int32_t KME_EXP_FreeBuffer(PlatMemHandle memory, KmeExpContext* context);

/* ---- before the frames are registered ---- */

/* How eagerly the two-frame engine (KME_RunAlignHighDynamicRangeImage) removes ghosts; 6 as delivered. */
TOV_API int32_t KME_SetGhostSuppressionLevel(PlatMemHandle memory, KmeExpContext* context, int32_t level);
/* The value of black in Bayer frames. */
TOV_API int32_t KME_SetRawBlack(KmeExpContext* context, int32_t level);
/* 4 keeps pale colours of people as they are. */
TOV_API int32_t KME_SetSceneMode(PlatMemHandle memory, KmeExpContext* context, uint16_t mode);
/* Kept, but nothing depends on it yet. */
TOV_API int32_t KME_SetBacklightPortrait(PlatMemHandle memory, KmeExpContext* context, int32_t value);
/* Do nothing. */
TOV_API int32_t KME_GetCropRect(void);
TOV_API int32_t KME_ProcessFrames(void);

/* ---- a shot ---- */

/* Measures two or three frames, finds out which is the reference and aligns the others to it. `frames` stays
 * in use until the run has ended. The callback, if given, hears of each aligned frame; its answer changes
 * nothing. Frames that can't be aligned are no failure here: RunHDR answers with 5. Bayer frames are moved
 * onto the reference in place, each colour within its own samples; the others stay as they are. */
TOV_API int32_t KME_PostProcessFrames(PlatMemHandle memory, KmeExpContext* context,
                                      const __tag_PXFR_OFFSCREEN* frames, int64_t frameCount,
                                      KmeProgressCallback progress);

/* Makes the picture from the frames that were registered last, of what all of them cover. It ends up in the
 * reference among them and in the brightest other one; only there when a dark face before white surroundings
 * speaks against changing the reference. Mosaics aren't cropped and change the reference alone. After it the
 * context keeps nothing of the shot, whatever the answer, unless frames are refused as others than those.
 * Arguments without a name aren't read. */
TOV_API int32_t RunHDR(PlatMemHandle memory, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                       int64_t, int32_t frameCount, const __tag_PXFR_OFFSCREEN*, int32_t, int64_t, int64_t,
                       KmeProgressCallback progress, void* userData);

/* For hosts that want to set the tone themselves, again and again if need be: aligns the frames, which
 * needn't be registered, and merges them into one picture of linear light. KME_TonemapHighDynamicRangeImage
 * (toolkit/hdr_steps.h) makes pictures of it, and KME_EXP_FreeBuffer forgets it. Of frames that don't go
 * together it shows the reference alone. Nothing is cropped: where another frame doesn't reach, the reference
 * is seen, and a flat strip where it is burnt out. Bayer frames are refused.
 *
 * The light stays in the context when `rows` is null. Otherwise it lies there in 16 bits, in the planes of
 * the frames' layout, without gaps whatever the pitches: whole in rows[0], or with `rowOption` 2 the even
 * rows of each plane in rows[0] and the odd ones in rows[1]. Then both may be the frames themselves, which
 * are lost. TOV_INVALID when they have no room for it: planes without gaps need an even number of rows. Black
 * is 0 and white 16380, colours lie around 8192. Above 9000 light grows ever more slowly where the scene is
 * brighter than the reference can show. A scene without white is lifted towards it. Arguments without a name
 * aren't read. */
TOV_API int32_t KME_AlignHighDynamicRangeImage(PlatMemHandle, KmeExpContext* context,
                                               const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                               int32_t frameCount, const __tag_PXFR_OFFSCREEN* rows,
                                               int32_t rowOption, int64_t, int64_t,
                                               KmeProgressCallback progress, void* userData);

/* The engine of hdr.h on two frames, into outFrames[outIndex], with the settings that this context has for
 * it. When it fails, a TOV_NV21 output shows the first frame. */
TOV_API int32_t KME_RunAlignHighDynamicRangeImage(PlatMemHandle, KmeExpContext* context,
                                                  const __tag_PXFR_OFFSCREEN* inFrames, int32_t inCount,
                                                  __tag_PXFR_OFFSCREEN* outFrames, int32_t outIndex,
                                                  const __tag_KHDR_Param* param, int64_t, KmeProgressCallback,
                                                  void*, const _tag_TOV_HDR_FACEINFO* faceList,
                                                  int32_t faceCount);

TOV_C_END

#endif
