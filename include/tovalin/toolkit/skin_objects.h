/*
 * The records of the skin toolkit: images, masks, histograms and lists of faces, with their making and
 * release. Most hosts never need them; tovalin/skin.h finds skin in a picture with one call.
 *
 * The caller owns every record. What a create function puts into it comes from `memory` and goes back through
 * the matching release function with the same handle. Views share the pixels of their source and aren't
 * released. Masks are 255 for what belongs and 0 for the rest; soft masks use the values between.
 *
 * Functions return 0 or one of the numbers below.
 */
#ifndef TOVALIN_SKIN_OBJECTS_H
#define TOVALIN_SKIN_OBJECTS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

enum {
    MSKD_NONE = -1,  /* no region, or more than there is room for */
    MSKD_EMPTY = -2, /* nothing to work on */
    MSKD_NO_MEMORY = -201,
    MSKD_OTHER_SIZE = -202,
    MSKD_NO_SKIN = -1001,
    MSKD_BAD_BLOCK = -4000, /* a rectangle outside the image, or of the wrong size */
    MSKD_NO_SCALE = -4001,  /* something is 0 that the result is divided by */
    MSKD_INVALID = -4002,   /* sizes, pitches or formats that don't fit together */
    MSKD_NULL = -4003,
    MSKD_UNSUPPORTED = -4004, /* a format that isn't known here */
    MSKD_NO_FACE = -4005,
    MSKD_TOO_LARGE = -4007,
    MSKD_MANY_FACES = -4008,
    MSKD_BAD_MASK = -4009, /* a mask that doesn't fit the image */
    MSKD_NO_RECTANGLES = -4010,
    MSKD_TOO_SMALL = -4012
};

/* Pixel formats. Rows begin at multiples of 4 bytes; 4:2:0 chroma has height / 2 rows. */
enum {
    MSKD_BGR = 16,
    MSKD_YUV444 = 32, /* Y, U, V for every pixel */
    MSKD_YUYV = 33,
    MSKD_NV21 = 48,
    MSKD_NV12 = 49,
    MSKD_I420 = 50,
    MSKD_NV16 = 64, /* luma, then U, V pairs in every row */
    MSKD_I422 = 65
};

typedef struct MskdImg {
    int64_t format;
    int32_t width;
    int32_t height;
    uint8_t* plane[4];
    int32_t pitch[4];
} MskdImg;

/* Rows of `channels` samples of `depth` bits a pixel. `rows` has a pointer to each row; views have none. */
typedef struct MskdMyImg {
    int64_t width;
    int64_t height;
    int64_t pitch;
    int64_t size; /* height x pitch */
    int64_t channels;
    int64_t depth;
    uint8_t* data;
    uint8_t** rows;
} MskdMyImg;

typedef struct MskdMsk {
    uint8_t* data;
    int32_t pitch;
    int32_t width;
    int32_t height;
} MskdMsk;

/* A mask with the region that matters in it, without the column `right` and the row `bottom`. */
typedef struct MskdMask {
    uint8_t* data;
    int32_t pitch;
    int32_t width;
    int32_t height;
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
} MskdMask;

typedef struct MskdBlock {
    int64_t width;
    int64_t height;
    int64_t pitch;
    uint8_t* data;
    __tag_rect rect; /* the part of the plane that it was made for */
} MskdBlock;

/* Counters for colours: (i0 bins1 + i1) bins2 + i2. */
typedef struct MskdHist {
    int64_t bins0;
    int64_t bins1;
    int64_t bins2;
    int64_t peak; /* the largest counter, or the number of pixels; the function that counts says which */
    int64_t* data;
} MskdHist;

typedef struct MskdPoints {
    __tag_point* points;
    int32_t count;
} MskdPoints;

typedef struct MskdFaceInfo {
    __tag_rect* rects;
    int64_t* angles;    /* degrees, 0 to 359; may be null */
    MskdPoints* points; /* may be null */
    int64_t count;
} MskdFaceInfo;

/* ---- images ---- */

TOV_API int32_t kfvideomskd_ImgCreate(PlatMemHandle memory, MskdImg* image, int64_t format, int32_t width,
                                      int32_t height);
TOV_API void kfvideomskd_ImgRelease(PlatMemHandle memory, MskdImg* image);
/* Between images of one format and size. */
TOV_API int32_t kfvideomskd_ImgCpy(const MskdImg* source, const MskdImg* destination);

/* ---- masks, blocks, histograms ---- */

TOV_API int32_t kfvideomskd_MskCreate(PlatMemHandle memory, MskdMsk* mask, int32_t width, int32_t height);
/* Frees what the destination holds first. */
TOV_API int32_t kfvideomskd_MskCpy(PlatMemHandle memory, const MskdMsk* source, MskdMsk* destination);
TOV_API void kfvideomskd_MskRelease(PlatMemHandle memory, MskdMsk* mask);

TOV_API int32_t kfvideomskd_BlockCreate(PlatMemHandle memory, MskdBlock* block, const __tag_rect* rect);
TOV_API void kfvideomskd_BlockRelease(PlatMemHandle memory, MskdBlock* block);

/* For the numbers of bins that the record has. Counters aren't cleared. */
TOV_API int32_t kfvideomskd_HistCreate(PlatMemHandle memory, MskdHist* histogram);
TOV_API void kfvideomskd_HistRelease(PlatMemHandle memory, MskdHist* histogram);

/* ---- images with a table of rows ---- */

/* Null without memory. */
TOV_API MskdMyImg* kfvideomskd_CreateImg(PlatMemHandle memory, int64_t width, int64_t height, int64_t depth,
                                         int64_t channels);
TOV_API void kfvideomskd_ReleaseImg(PlatMemHandle memory, MskdMyImg** image);
TOV_API MskdMyImg* kfvideomskd_CopyImg(PlatMemHandle memory, const MskdMyImg* source);
/* Frees what the destination holds first. */
TOV_API int32_t kfvideomskd_CopyImg2(PlatMemHandle memory, MskdMyImg* destination, const MskdMyImg* source);

/* ---- views ---- */

TOV_API MskdMyImg kfvideomskd_MaskToMyImg(const MskdMask* mask);
TOV_API MskdMyImg kfvideomskd_MyMaskToMyImg(const MskdMsk* mask);
TOV_API MskdMask kfvideomskd_MyImgToMask(const MskdMyImg* image);
TOV_API MskdMsk kfvideomskd_MyImgToMyMask(const MskdMyImg* image);
TOV_API MskdMsk kfvideomskd_TranToMyMask(const MskdMyImg* image);

/* ---- between the kinds ---- */

/* Plane 0 of an image; both must have the same size and pitch. */
TOV_API int32_t kfvideomskd_KSE2RAWImg(const MskdImg* source, const MskdMyImg* destination);
TOV_API int32_t kfvideomskd_RAWImg2KSE(const MskdMyImg* source, const MskdImg* destination);

/* 8 to 32 bits and back; the 32-bit rows have no gaps. Nothing happens when sizes differ. The second one only
 * writes 255 where the source is above the threshold. */
TOV_API void kfvideomskd_U1to_I32(const MskdMyImg* source, const MskdMyImg* destination);
TOV_API void U1to_I32_Thres(const MskdMyImg* source, const MskdMyImg* destination, int32_t threshold);
TOV_API void kfvideomskd_I32to_U1(const MskdMyImg* source, const MskdMyImg* destination);

/* ---- faces ---- */

/* Missing angles become 0. After a failure the copy can be released. */
TOV_API int32_t kfvideomskd_FaceinfoCpy(PlatMemHandle memory, const MskdFaceInfo* source,
                                        MskdFaceInfo* destination);
TOV_API void kfvideomskd_FaceinfoRelease(PlatMemHandle memory, MskdFaceInfo* faces);

TOV_C_END

#endif
