/*
 * Cuts, shrinks and converts the images of the skin toolkit.
 *
 * Rectangles are cut to the image. A function that makes its destination puts a new image into the record;
 * the caller releases it, after a failure too. Formats that a function doesn't know leave the destination as
 * it is and give 0, unless it says otherwise. Sizes shrink by whole numbers or by a factor from 1 on.
 */
#ifndef TOVALIN_SKIN_IMAGES_H
#define TOVALIN_SKIN_IMAGES_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

/* ---- to the size of the destination, which has the format of the source ---- */

/* Weighs four neighbours. BGR only, and only to a smaller size. */
TOV_API int32_t kfvideomskd_ImgZoomOut(const MskdImg* source, const MskdImg* destination);
/* Takes the nearest pixel, of every format but I420 (MSKD_UNSUPPORTED) and 4:4:4. */
TOV_API int32_t kfvideomskd_ImgZoomOut_Simple(PlatMemHandle memory, const MskdImg* source,
                                              const MskdImg* destination);
TOV_API int32_t kfvideomskd_ImgZoom_BGR(const MskdImg* source, const MskdImg* destination);
TOV_API int32_t kfvideomskd_ImgZoom_YUYV(const MskdImg* source, const MskdImg* destination);
/* Takes every factorX-th pixel of every factorY-th row; 4:2:2 images use factorX for both. A destination that
 * reaches beyond the source stays as it is. */
TOV_API int32_t kfvideomskd_ImgZoomOut_SimpleIntegr(PlatMemHandle memory, const MskdImg* source,
                                                    const MskdImg* destination, int32_t factorX,
                                                    int32_t factorY);
TOV_API int32_t kfvideomskd_BlockZoomOut_Simple(const MskdBlock* source, const MskdBlock* destination);

/* ---- to a new image ---- */

/* Every factor-th pixel of an image with three bytes a pixel, as BGR. */
TOV_API int32_t kfvideomskd_ImgDownSapling(PlatMemHandle memory, int32_t factor, const MskdImg* source,
                                           MskdImg* destination);
/* A part of a BGR, 4:4:4 or YUYV image. YUYV parts begin and end at even columns. */
TOV_API int32_t kfvideomskd_ImgLocRect(PlatMemHandle memory, const MskdImg* source, const __tag_rect* rect,
                                       MskdImg* destination);
/* A part, 1 / scale as large, of every format but 4:4:4. */
TOV_API int32_t kfvideomskd_ImgLocZoom(PlatMemHandle memory, const MskdImg* source, const __tag_rect* rect,
                                       MskdImg* destination, float scale);

/* ---- contents ---- */

/*
 * Converts between images of one size: BGR from and to YUV444, YUYV (both ways) and NV21; every camera format
 * to YUYV and YUV444. Pixels that don't fill a group that shares chroma are left out.
 */
TOV_API int32_t kfvideomskd_ImgTrans(const MskdImg* source, const MskdImg* destination);

/* Copies a block out of a plane of an NV21 or NV12 image (toBlock not 0) or back into it. Planes 1 and 2 are
 * the first and second samples of the chroma pairs. The rectangle of the block says where. */
TOV_API int32_t kfvideomskd_UpdateBlock(const MskdImg* image, const MskdBlock* block, int32_t plane,
                                        int32_t toBlock);

/* ---- row-addressed images ---- */

/* Weigh four neighbours, to the size of the destination: one channel, and two ways for three channels. */
TOV_API void kfvideomskd_Resize_grey(const MskdMyImg* source, const MskdMyImg* destination);
TOV_API void kfvideomskd_Resize_BGR(const MskdMyImg* source, const MskdMyImg* destination);
TOV_API void kfvideomskd_Resize_BGR2(const MskdMyImg* source, const MskdMyImg* destination);
/* Luma of B, G, R pixels. */
TOV_API int32_t kfvideomskd_RGB2Grey(const MskdMyImg* source, const MskdMyImg* destination);
TOV_API int32_t kfvideomskd_ReverseImgClr(const MskdMyImg* source, const MskdMyImg* destination);

TOV_C_END

#endif
