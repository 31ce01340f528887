/*
 * The dynamic-light enhancer: brightens the dark parts of one picture and leaves the rest about as it is.
 *
 *     _tag_KDL_PARAM param;
 *     KDL_GetDefaultParam(&param);
 *     param.lightIntensity = 20;
 *     KDL_ImageDynamiclight(NULL, pool, &image, &param, NULL, NULL, NULL);
 */
#ifndef TOVALIN_LIGHT_H
#define TOVALIN_LIGHT_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* Layouts of a picture. All but the first need an even width and height. */
enum {
    KDL_BGR24 = 1,
    KDL_UYVY = 4,
    KDL_YUY2 = 5,
    KDL_Y8_PACKED = 6, /* 16 bytes for 8 pixels, luma first; measured, but never enhanced */
    KDL_NV12 = 7,      /* luma, then U, V pairs for every other row */
    KDL_NV21 = 8,      /* luma, then V, U pairs for every other row */
    KDL_NV16 = 9,      /* luma, then U, V pairs for every row */
    KDL_I420 = 10,
    KDL_I422 = 11,
    KDL_YYUV = 12 /* bytes Y0, Y1, U, V; measured, but never enhanced */
};

typedef struct _tag_KDL_OFFSCREEN {
    int64_t width; /* pixels */
    int64_t height;
    int64_t format; /* one of the layouts above */
    union {
        struct { /* KDL_BGR24 to KDL_Y8_PACKED, KDL_YYUV */
            int64_t pitch;
            uint8_t* pixels;
        } packed;
        struct { /* KDL_NV12 to KDL_I422; the fourth plane isn't used */
            int64_t pitches[4];
            uint8_t* planes[4];
        } planar;
    } data;
} _tag_KDL_OFFSCREEN;

/* Values beyond their range count as its nearest end. */
typedef struct _tag_KDL_PARAM {
    int64_t lightIntensity;   /* 0 to 200; 20 is the strength without a record, 0 brightens nothing */
    int64_t pyramidPercent;   /* 10 to 90: how much of the smaller forms counts as the light of a place; with
                                 intensities above 60, about 50 avoids dark rims around bright windows */
    int64_t saturation;       /* 16 to 48; 32 keeps it */
    int64_t sceneContrast;    /* -64 to 64; above 0: more contrast, but not in KDL_BGR24, NV16 and I422 */
    int64_t borderReduceRate; /* 0 to 100: how much less corners are brightened; KDL_NV12, KDL_NV21 only */
    int64_t targetBrightness; /* 0 to 255: a picture with this mean is bright enough */
    int64_t darkRegionMethod; /* 1, 2: brighten what is nearly black less, to hide its noise; 0: don't */
    int64_t reserved;
    int64_t faceCount;       /* 0 to 3 */
    __tag_rect faceRects[3]; /* in pixels of the picture */
} _tag_KDL_PARAM;
/* TOV_INVALID for null. */
TOV_API int32_t KDL_GetDefaultParam(_tag_KDL_PARAM* param);

typedef struct _tag_KDL_VERSION {
    int64_t numbers[4];
    const char* version; /* the texts are constants */
    const char* buildDate;
    const char* copyright;
} _tag_KDL_VERSION;
TOV_API void KDL_GetDynamiclightVersion(_tag_KDL_VERSION* version);

/* Called on the caller's thread with a percentage and 0. Any answer but 0 stops the call. */
typedef int64_t (*KdlProgress)(int64_t percent, int64_t reserved, void* user);

enum {
    KDL_STOPPED = 6,        /* by the callback; the result may be partly enhanced */
    KDL_NOTHING_TO_DO = -99 /* bright enough, or every setting neutral: the result is the source */
};

/*
 * Enhances `src` into `dst`, which has the same size and layout; a null `dst` enhances `src` in place. A null
 * `param` stands for intensity 20 and no reduction anywhere. `pool`, `progress` and `user` may be null.
 *
 * The two functions measure the scene differently: the first one by its luma, the second one by its colours,
 * with more light for dark scenes and a stretched range for dull ones.
 *
 * Returns TOV_OK, TOV_INVALID, TOV_UNSUPPORTED, TOV_NO_MEMORY or one of the two results above. Why a call was
 * refused stands in the system's log.
 */
TOV_API int32_t KDL_ImageDynamiclight(PlatMemHandle memory, QcvParallelPool* pool,
                                      const _tag_KDL_OFFSCREEN* src, const _tag_KDL_PARAM* param,
                                      const _tag_KDL_OFFSCREEN* dst, KdlProgress progress, void* user);
TOV_API int32_t KDL_ImageDynamiclightEx(PlatMemHandle memory, QcvParallelPool* pool,
                                        const _tag_KDL_OFFSCREEN* src, const _tag_KDL_PARAM* param,
                                        const _tag_KDL_OFFSCREEN* dst, KdlProgress progress, void* user);

TOV_C_END

#endif
