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

/*
 * X(name, layout), in one plane:
 *   YUV     Y, U, V for every pixel
 *   UYVY, YUYV, Y1VY0U, YYUV  two pixels share U and V, in the order of the name
 *   Y8U4V4  eight times Y, four times U, four times V
 * and in several, Y first:
 *   YUV420LP, YUV422LP  pairs U, V;  YUV420VU  pairs V, U
 *   YUV444Planar, YUV422Planar, YUV420Planar  a plane each
 */
#define MSKD_PACKED_LAYOUTS(X) X(YUV) X(UYVY) X(YUYV) X(Y1VY0U) X(YYUV) X(Y8U4V4)
#define MSKD_PLANAR_LAYOUTS(X) \
    X(YUV420LP) X(YUV420VU) X(YUV422LP) X(YUV444Planar) X(YUV422Planar) X(YUV420Planar)

#define MSKD_BYTES_TO_BYTES(name)                                                                     \
    TOV_API void kfvideomskd_##name(const uint8_t* source, int32_t sourcePitch, uint8_t* destination, \
                                    int32_t destinationPitch, int32_t width, int32_t height)
#define MSKD_TO_PLANES(name)                                                                            \
    TOV_API void kfvideomskd_##name(const uint8_t* source, int32_t sourcePitch, uint8_t* const* planes, \
                                    const uint32_t* pitches, int32_t width, int32_t height)
#define MSKD_FROM_PLANES(name)                                                                     \
    TOV_API void kfvideomskd_##name(const uint8_t* const* planes, const uint32_t* pitches,         \
                                    uint8_t* destination, int32_t destinationPitch, int32_t width, \
                                    int32_t height)

#define MSKD_DECLARE_PACKED(layout)       \
    MSKD_BYTES_TO_BYTES(BGRIMG2##layout); \
    MSKD_BYTES_TO_BYTES(layout##IMG2BGR);
#define MSKD_DECLARE_PLANAR(layout)  \
    MSKD_TO_PLANES(BGRIMG2##layout); \
    MSKD_FROM_PLANES(layout##IMG2BGR);
MSKD_PACKED_LAYOUTS(MSKD_DECLARE_PACKED)
MSKD_PLANAR_LAYOUTS(MSKD_DECLARE_PLANAR)

/* Luma alone, 16-bit colours, and R and B exchanged. */
MSKD_BYTES_TO_BYTES(BGRIMG2Y);
MSKD_BYTES_TO_BYTES(BGRIMG2RGB565);
MSKD_BYTES_TO_BYTES(RGBIMG2RGB565);
MSKD_BYTES_TO_BYTES(RGB565IMG2BGR);
MSKD_BYTES_TO_BYTES(BGRIMG2RGB);
MSKD_BYTES_TO_BYTES(RGBIMG2BGR);

TOV_C_END

#endif
