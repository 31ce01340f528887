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
 * of tovalin/skin_geometry.h; feature points make the result better. A mask of your own has the proportions
 * of the image, at any scale. Without one, the engine makes a mask in which the largest face is about 70
 * pixels wide.
 *
 * Functions return 0 or one of the numbers of tovalin/skin_objects.h. An engine serves one thread at a time.
 */
#ifndef TOVALIN_SKIN_H
#define TOVALIN_SKIN_H

#include "tovalin/skin_objects.h"

TOV_C_BEGIN

typedef struct KseEngine KseEngine;

/* Everything the engine needs comes from `memory`. */
TOV_API int64_t KSE_Create(PlatMemHandle memory, KseEngine** engine);
TOV_API int64_t KSE_Release(KseEngine* engine);

/* The skin of every face. After a failure, the mask holds the faces that were found before. */
TOV_API int64_t KSE_Image_SkinExtract(KseEngine* engine, const MskdImg* image, const MskdFaceInfo* faces,
                                      MskdMsk* mask);
/* Whatever has the colour of skin, without faces. The pitch of a mask of your own is its width, rounded up to
 * a multiple of 4. */
TOV_API int64_t KSE_Image_AllSkinExtract(KseEngine* engine, const MskdImg* image, MskdMsk* mask);

TOV_C_END

#endif
