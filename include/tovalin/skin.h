/*
 * Finds people's skin in a picture, given where their faces are.
 *
 *     KseEngine* engine;
 *     KSE_Create(memory, &engine);
 *     MskdMsk mask = {0};                  // or one of your own: data, pitch, width, height
 *     KSE_Image_SkinExtract(engine, &image, &faces, &mask);
 *     ... mask.data is 255 where skin is ...
 *     KSE_Release(engine);                 // also frees the mask, unless it was your own
 *
 * Images are YUYV, NV21, NV12, I420, NV16 or I422. Faces are rectangles in image coordinates with the angles
 * of tovalin/toolkit/skin_geometry.h; feature points make the result better, and so do rectangles that reach
 * just from ear to ear: those of tovalin/faces.h go 3/20 of their width further on each side. A mask of your
 * own has the proportions of the image, at any scale. Without one, the engine makes a mask in which the
 * largest face is about 70 pixels wide. An image's pitch of 0 means rows without gaps.
 *
 * Functions return 0 or one of the numbers of tovalin/toolkit/skin_objects.h; the system's log says why a
 * call was refused. An engine serves one thread at a time.
 */
#ifndef TOVALIN_SKIN_H
#define TOVALIN_SKIN_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

typedef struct KseEngine KseEngine;

/* Everything the engine needs comes from `memory`. */
TOV_API int64_t KSE_Create(PlatMemHandle memory, KseEngine** engine);
TOV_API int64_t KSE_Release(KseEngine* engine);

/* The skin of every face. After a failure, the mask holds the faces that were found before. */
TOV_API int64_t KSE_Image_SkinExtract(KseEngine* engine, const MskdImg* image, const MskdFaceInfo* faces,
                                      MskdMsk* mask);
/* How likely the colour of each pixel is one of skin, 0 to 255, without faces. The pitch of a mask of your
 * own is its width, rounded up to a multiple of 4. */
TOV_API int64_t KSE_Image_AllSkinExtract(KseEngine* engine, const MskdImg* image, MskdMsk* mask);

/* ---- films: one engine for all of their images, in order ---- */

/*
 * The skin of up to 20 faces, each of which starts from its mask in the image before. Faces that hardly move
 * keep their mask. The first call decides who provides the masks: without one of your own, the engine's lasts
 * until the next call. An image without faces (MSKD_NO_FACE) begins anew.
 */
TOV_API int64_t KSE_Video_SkinExtract(KseEngine* engine, const MskdImg* image, const MskdFaceInfo* faces,
                                      MskdMsk* mask);
/* One face a call instead, whose number goes before each call: 0, 1 and so on up to the last one. -1: all. */
TOV_API int64_t KSE_SetCurrentFaceNo(KseEngine* engine, int32_t faceNo);
/* KSE_Image_AllSkinExtract; what appears grows slowly, what vanishes goes fast. */
TOV_API int64_t KSE_Video_AllSkinExtract(KseEngine* engine, const MskdImg* image, MskdMsk* mask);

/* ---- steps for hosts that spread a film's faces or rows over threads of their own ---- */

/* Faces `first` to `last` of an image. The list and the masks hold these faces alone; the masks are cleared,
 * have one size and receive the skin. */
typedef struct KseDealFaceParam {
    PlatMemHandle memory;
    KseEngine* engine;
    const MskdFaceInfo* faces;
    const MskdMask* const* masks;
    const MskdImg* image;
    int64_t first;
    int64_t last;
    int64_t status;
} KseDealFaceParam;
TOV_API int64_t _DealFace_Thread(KseDealFaceParam* param);

/* Takes the nearest pixel, `scale` apart, for the columns and rows from `start` to before `end`. Pixels that
 * would come from the source's last column or row stay. */
typedef struct KseResizeParam {
    uint8_t* destination;
    int64_t destinationPitch;
    __tag_point start;
    __tag_point end;
    const uint8_t* source;
    int64_t sourceWidth;
    int64_t sourceHeight;
    int64_t sourcePitch;
    float scale;
    int64_t status;
} KseResizeParam;
TOV_API int64_t _ResizeGraySimple_Thread(KseResizeParam* param);
TOV_API int64_t _ResizeGraySimple(uint8_t* destination, int64_t destinationPitch, __tag_point start,
                                  __tag_point end, const uint8_t* source, int64_t sourceWidth,
                                  int64_t sourceHeight, int64_t sourcePitch, float scale);

TOV_C_END

#endif
