/*
 * Conversions between B, G, R pixels and the luma and chroma layouts of cameras, for the skin toolkit.
 *
 * Pitches are bytes. Pixels that don't fill a group that shares chroma, at the right or lower edge, are left
 * out. Nothing is checked. On the way to colours, the result may begin where packed 4:2:2 rows do, with a
 * pitch at least as large.
 */
#ifndef TOVALIN_SKIN_COLOUR_H
#define TOVALIN_SKIN_COLOUR_H

#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

/* One pixel, Y or R in bits 16 to 23, then U or G, then V or B. The result is also stored. */
TOV_API uint32_t kfvideomskd_YUV2RGB(uint32_t yuv, uint32_t* rgb);
TOV_API uint32_t kfvideomskd_RGB2YUV(uint32_t rgb, uint32_t* yuv);
TOV_API void kfvideomskd_RGB2Y(int32_t r, int32_t g, int32_t b, uint8_t* luma);

typedef void MskdConvert(const uint8_t* source, int32_t sourcePitch, uint8_t* destination,
                         int32_t destinationPitch, int32_t width, int32_t height);
/* Planes come in the order Y, U, V, or Y and then both. */
typedef void MskdToPlanes(const uint8_t* source, int32_t sourcePitch, uint8_t* const* planes,
                          const uint32_t* pitches, int32_t width, int32_t height);
typedef void MskdFromPlanes(const uint8_t* const* planes, const uint32_t* pitches, uint8_t* destination,
                            int32_t destinationPitch, int32_t width, int32_t height);

/* Y, U, V for every pixel. */
TOV_API MskdConvert kfvideomskd_BGRIMG2YUV, kfvideomskd_YUVIMG2BGR;
/* Two pixels share U and V, in the order of the name. */
TOV_API MskdConvert kfvideomskd_BGRIMG2UYVY, kfvideomskd_UYVYIMG2BGR;
TOV_API MskdConvert kfvideomskd_BGRIMG2YUYV, kfvideomskd_YUYVIMG2BGR;
TOV_API MskdConvert kfvideomskd_BGRIMG2Y1VY0U, kfvideomskd_Y1VY0UIMG2BGR;
TOV_API MskdConvert kfvideomskd_BGRIMG2YYUV, kfvideomskd_YYUVIMG2BGR;
/* Eight times Y, four times U, four times V. */
TOV_API MskdConvert kfvideomskd_BGRIMG2Y8U4V4, kfvideomskd_Y8U4V4IMG2BGR;

/* Two planes: the second one has pairs U, V, or V, U for YUV420VU. */
TOV_API MskdToPlanes kfvideomskd_BGRIMG2YUV420LP, kfvideomskd_BGRIMG2YUV420VU, kfvideomskd_BGRIMG2YUV422LP;
TOV_API MskdFromPlanes kfvideomskd_YUV420LPIMG2BGR, kfvideomskd_YUV420VUIMG2BGR, kfvideomskd_YUV422LPIMG2BGR;
/* Three planes. */
TOV_API MskdToPlanes kfvideomskd_BGRIMG2YUV444Planar, kfvideomskd_BGRIMG2YUV422Planar,
    kfvideomskd_BGRIMG2YUV420Planar;
TOV_API MskdFromPlanes kfvideomskd_YUV444PlanarIMG2BGR, kfvideomskd_YUV422PlanarIMG2BGR,
    kfvideomskd_YUV420PlanarIMG2BGR;

/* Luma alone, 16-bit colours, and R and B exchanged. */
TOV_API MskdConvert kfvideomskd_BGRIMG2Y;
TOV_API MskdConvert kfvideomskd_BGRIMG2RGB565, kfvideomskd_RGBIMG2RGB565, kfvideomskd_RGB565IMG2BGR;
TOV_API MskdConvert kfvideomskd_BGRIMG2RGB, kfvideomskd_RGBIMG2BGR;

TOV_C_END

#endif
