/*
 * Conversions between pixel layouts. The library converts by itself what it is given; most hosts never need
 * them. Images come as descriptors whose formats are the function's; the source covers the destination. All
 * functions return 0, -1 for a null pointer, and -2 for another format, a missing plane, a size below the
 * least one (2 x 2 unless stated) or a source that is too small; then nothing is written. Where two or four
 * pixels share chroma, the first of them gives it.
 *
 * With odd sides, shared chroma has (width + 1) / 2 samples in (height + 1) / 2 rows. Some conversions leave
 * an odd last column as it was: those from I420, I422H, I422V, I444 and LPI422H, those from NV12 and NV21
 * except to YUV and YUYV, and YUYV to I420. Of these, only the ones from I422H and LPI422H, and I444 to
 * LPI422H, write an odd last row. All others convert the whole picture.
 */
#ifndef TOVALIN_COLOR_H
#define TOVALIN_COLOR_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- any pair ---- */

/* Converts by the formats of both images; -2 for a pair without a conversion below. `alpha` fills the fourth
 * byte of BGRA8888 and RGBA8888. */
TOV_API int32_t qcvColorCvt(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                            uint8_t alpha);

/* The same on a pool of worker threads, for the pairs that qcvColorCvtFunc knows: it returns their number, 0
 * to 45, or -1. A null `alpha` is 255. One image at a time. */
typedef struct QcvColorCvtThreadRecord QcvColorCvtThreadRecord;
TOV_API int32_t qcvColorCvtFunc(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination);
TOV_API QcvColorCvtThreadRecord* qcvColorCvtInit_MultiThreads(PlatMemHandle memory);
TOV_API int32_t qcvColorCvtProcess_MultiThreads(QcvColorCvtThreadRecord* record,
                                                const __tag_PXFR_OFFSCREEN* source,
                                                const __tag_PXFR_OFFSCREEN* destination,
                                                const uint8_t* alpha);
/* `memory` is that of the record. */
TOV_API int32_t qcvColorCvtUnInit_MultiThreads(PlatMemHandle memory, QcvColorCvtThreadRecord* record);

/* ---- one function for each pair, taking (source, destination) of the two formats beside its name ---- */

/* Colour to luma and chroma: Y = (19 R + 38 G + 7 B) / 64, U = 9/16 (B - Y) + 128, V = 91/128 (R - Y) + 128.
 * LPI422H has chroma weights of its own, and four bytes to NV21 the exact ones of full-range BT.601. Each
 * step rounds down: a picture that goes to NV21 and back ends about a level greener, but for its greys. */
/* clang-format off */
#define TOV_COLOR_TO_YUV(X)                                   \
    X(qcvColorBGR888toNV21u8, TOV_BGR888, TOV_NV21)           \
    X(qcvColorBGR888toNV12u8, TOV_BGR888, TOV_NV12)           \
    X(qcvColorBGR888toI420u8, TOV_BGR888, TOV_I420)           \
    X(qcvColorBGR888toI422Hu8, TOV_BGR888, TOV_I422H)         \
    X(qcvColorBGR888toYUYVu8, TOV_BGR888, TOV_YUYV)           \
    X(qcvColorBGR888toYVYUu8, TOV_BGR888, TOV_YVYU)           \
    X(qcvColorBGR888toUYVYu8, TOV_BGR888, TOV_UYVY)           \
    X(qcvColorBGR888toVYUYu8, TOV_BGR888, TOV_VYUY)           \
    X(qcvColorRGB888toNV21u8, TOV_RGB888, TOV_NV21)           \
    X(qcvColorRGB888toNV12u8, TOV_RGB888, TOV_NV12)           \
    X(qcvColorRGB888toI420u8, TOV_RGB888, TOV_I420)           \
    X(qcvColorRGB888toI422Hu8, TOV_RGB888, TOV_I422H)         \
    X(qcvColorRGB888toYV24u8, TOV_RGB888, TOV_YV24)           \
    X(qcvColorRGB888toYUYVu8, TOV_RGB888, TOV_YUYV)           \
    X(qcvColorRGB888toYVYUu8, TOV_RGB888, TOV_YVYU)           \
    X(qcvColorRGB888toUYVYu8, TOV_RGB888, TOV_UYVY)           \
    X(qcvColorRGB888toVYUYu8, TOV_RGB888, TOV_VYUY)           \
    X(qcvColorBGRA8888toNV21u8, TOV_BGRA8888, TOV_NV21)       \
    X(qcvColorBGRA8888toNV12u8, TOV_BGRA8888, TOV_NV12)       \
    X(qcvColorBGRA8888toI420u8, TOV_BGRA8888, TOV_I420)       \
    X(qcvColorBGRA8888toLPI422Hu8, TOV_BGRA8888, TOV_LPI422H) \
    X(qcvColorRGBA8888toNV21u8, TOV_RGBA8888, TOV_NV21)       \
    X(qcvColorRGBA8888toNV12u8, TOV_RGBA8888, TOV_NV12)       \
    X(qcvColorRGBA8888toI420u8, TOV_RGBA8888, TOV_I420)       \
    X(qcvColorRGBA8888toLPI422Hu8, TOV_RGBA8888, TOV_LPI422H) \
    X(qcvColorRGBA8888toYUYVu8, TOV_RGBA8888, TOV_YUYV)
/* clang-format on */

/* Between luma-chroma layouts; samples are copied, left out or repeated, never mixed. */
/* clang-format off */
#define TOV_YUV_TO_YUV(X)                               \
    X(qcvColorNV21toI420u8, TOV_NV21, TOV_I420)         \
    X(qcvColorNV21toYUYVu8, TOV_NV21, TOV_YUYV)         \
    X(qcvColorNV21toYUVu8, TOV_NV21, TOV_YUV)           \
    X(qcvColorNV12toI420u8, TOV_NV12, TOV_I420)         \
    X(qcvColorNV12toYUYVu8, TOV_NV12, TOV_YUYV)         \
    X(qcvColorNV12toNV21u8, TOV_NV12, TOV_NV21)         \
    X(qcvColorI420toNV21u8, TOV_I420, TOV_NV21)         \
    X(qcvColorI420toYUYVu8, TOV_I420, TOV_YUYV)         \
    X(qcvColorYUVtoNV21u8, TOV_YUV, TOV_NV21)           \
    X(qcvColorI422HtoI420u8, TOV_I422H, TOV_I420)       \
    X(qcvColorI422HtoNV21u8, TOV_I422H, TOV_NV21)       \
    X(qcvColorI422HtoNV12u8, TOV_I422H, TOV_NV12)       \
    X(qcvColorI422HtoYUYVu8, TOV_I422H, TOV_YUYV)       \
    X(qcvColorI422HtoLPI422Hu8, TOV_I422H, TOV_LPI422H) \
    X(qcvColorI422VtoI420u8, TOV_I422V, TOV_I420)       \
    X(qcvColorI422VtoNV21u8, TOV_I422V, TOV_NV21)       \
    X(qcvColorI422VtoNV12u8, TOV_I422V, TOV_NV12)       \
    X(qcvColorI422VtoYUYVu8, TOV_I422V, TOV_YUYV)       \
    X(qcvColorI422VtoLPI422Hu8, TOV_I422V, TOV_LPI422H) \
    X(qcvColorI444toI420u8, TOV_I444, TOV_I420)         \
    X(qcvColorI444toNV21u8, TOV_I444, TOV_NV21)         \
    X(qcvColorI444toNV12u8, TOV_I444, TOV_NV12)         \
    X(qcvColorI444toYUYVu8, TOV_I444, TOV_YUYV)         \
    X(qcvColorI444toLPI422Hu8, TOV_I444, TOV_LPI422H)
/* clang-format on */

/* Luma and chroma to colour, full-range BT.601 in 1/32. */
/* clang-format off */
#define TOV_YUV_TO_COLOR(X)                         \
    X(qcvColorNV21toBGR888u8, TOV_NV21, TOV_BGR888) \
    X(qcvColorNV21toRGB888u8, TOV_NV21, TOV_RGB888) \
    X(qcvColorNV12toBGR888u8, TOV_NV12, TOV_BGR888) \
    X(qcvColorI420toBGR888u8, TOV_I420, TOV_BGR888) \
    X(qcvColorI420toRGB888u8, TOV_I420, TOV_RGB888) \
    X(qcvColorYV12toBGR888u8, TOV_YV12, TOV_BGR888) \
    X(qcvColorYV12toRGB888u8, TOV_YV12, TOV_RGB888) \
    X(qcvColorYUYVtoBGR888u8, TOV_YUYV, TOV_BGR888) \
    X(qcvColorYUYVtoRGB888u8, TOV_YUYV, TOV_RGB888)
/* clang-format on */

/* Reordered bytes; sizes from 1 x 1. A new fourth byte is 255. */
/* clang-format off */
#define TOV_COLOR_TO_COLOR(X)                               \
    X(qcvColorRGBA8888toBGR888u8, TOV_RGBA8888, TOV_BGR888) \
    X(qcvColorBGR888toARGB8888u8, TOV_BGR888, TOV_ARGB8888) \
    X(qcvColorRGB888toARGB8888u8, TOV_RGB888, TOV_ARGB8888)
/* clang-format on */

/* Packed into 16 bits, lower bits cut off. */
/* clang-format off */
#define TOV_COLOR_TO_565(X)                             \
    X(qcvColorRGB888toBGR565u8, TOV_RGB888, TOV_BGR565) \
    X(qcvColorBGR888toRGB565u8, TOV_BGR888, TOV_RGB565) \
    X(qcvColorBGR888toBGR565u8, TOV_BGR888, TOV_BGR565) \
    X(qcvColorRGB888toRGB565u8, TOV_RGB888, TOV_RGB565)
/* clang-format on */

#define TOV_COLOR_DECLARE(name, from, to) \
    TOV_API int32_t name(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination);
TOV_COLOR_TO_YUV(TOV_COLOR_DECLARE)
TOV_YUV_TO_YUV(TOV_COLOR_DECLARE)
TOV_YUV_TO_COLOR(TOV_COLOR_DECLARE)
TOV_COLOR_TO_COLOR(TOV_COLOR_DECLARE)
TOV_COLOR_TO_565(TOV_COLOR_DECLARE)

/* To four bytes, with their alpha as a third argument. */
/* clang-format off */
#define TOV_YUV_TO_COLOR_ALPHA(X)                             \
    X(qcvColorNV21toBGRA8888u8, TOV_NV21, TOV_BGRA8888)       \
    X(qcvColorNV21toRGBA8888u8, TOV_NV21, TOV_RGBA8888)       \
    X(qcvColorNV12toBGRA8888u8, TOV_NV12, TOV_BGRA8888)       \
    X(qcvColorNV12toRGBA8888u8, TOV_NV12, TOV_RGBA8888)       \
    X(qcvColorI420toBGRA8888u8, TOV_I420, TOV_BGRA8888)       \
    X(qcvColorI420toRGBA8888u8, TOV_I420, TOV_RGBA8888)       \
    X(qcvColorYUYVtoRGBA8888u8, TOV_YUYV, TOV_RGBA8888)       \
    X(qcvColorLPI422HtoBGRA8888u8, TOV_LPI422H, TOV_BGRA8888) \
    X(qcvColorLPI422HtoRGBA8888u8, TOV_LPI422H, TOV_RGBA8888)
/* clang-format on */
#define TOV_COLOR_DECLARE_ALPHA(name, from, to)                                                       \
    TOV_API int32_t name(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination, \
                         uint8_t alpha);
TOV_YUV_TO_COLOR_ALPHA(TOV_COLOR_DECLARE_ALPHA)

/* ---- with names of their own ---- */

/* Look at the sizes only, whatever the formats say. */
TOV_API int32_t qcvColorRGB888toBGR888u8_2(
    const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination); /* and back; from 1 x 1 */
TOV_API int32_t qcvColorYUYVtoNV21u8_v2(const __tag_PXFR_OFFSCREEN* source,
                                        const __tag_PXFR_OFFSCREEN* destination);
TOV_API int32_t qcvColorYUYVtoI420u8_2(const __tag_PXFR_OFFSCREEN* source,
                                       const __tag_PXFR_OFFSCREEN* destination);
TOV_API int32_t qcvColorYV12toNV21u8_2(const __tag_PXFR_OFFSCREEN* source,
                                       const __tag_PXFR_OFFSCREEN* destination);
TOV_API int32_t qcvColorYUYVtoNV12u8_v2(const __tag_PXFR_OFFSCREEN* source,
                                        const __tag_PXFR_OFFSCREEN* destination);

/* Images in one block each, planes and rows without gaps. The width is even; NV12 and NV21 have
 * (height + 1) / 2 rows of chroma, I420 and YV12 height / 2. */
TOV_API int32_t qcvColorYUYVtoNV21u8(const uint8_t* source, uint8_t* destination, int32_t width,
                                     int32_t height);
TOV_API int32_t qcvColorYUYVtoNV12u8(const uint8_t* source, uint8_t* destination, int32_t width,
                                     int32_t height);
TOV_API int32_t qcvColorYUYVtoI420u8(const uint8_t* source, uint8_t* destination, int32_t width,
                                     int32_t height);
TOV_API int32_t qcvColorYV12toNV21u8(const uint8_t* source, uint8_t* destination, int64_t width,
                                     int64_t height);
TOV_API int32_t qcvColorRGB888toBGR888u8(const uint8_t* source, uint8_t* destination, int64_t width,
                                         int64_t height); /* and back */

/*
 * TOV_NV41 has one chroma pair for 4 x 4 pixels, in a plane as large as NV21's. Sides are multiples of 4.
 * Going down takes means, going up interpolates. The forms with _2 also work in place, and going down they
 * clear what NV41 leaves of the plane; the others put the samples half a pair further right and down on the
 * way up. 4: no memory, with only the luma written.
 */
TOV_API int32_t qcvColorNV21toNV41(const __tag_PXFR_OFFSCREEN* source,
                                   const __tag_PXFR_OFFSCREEN* destination);
TOV_API int32_t qcvColorNV21toNV41_2(const __tag_PXFR_OFFSCREEN* source,
                                     const __tag_PXFR_OFFSCREEN* destination);
TOV_API int32_t qcvColorNV41toNV21(const __tag_PXFR_OFFSCREEN* source,
                                   const __tag_PXFR_OFFSCREEN* destination);
TOV_API int32_t qcvColorNV41toNV21_2(const __tag_PXFR_OFFSCREEN* source,
                                     const __tag_PXFR_OFFSCREEN* destination);

/*
 * ---- hue, saturation, lightness ----
 * Three bytes for each pixel, 0 to 255. Hue: red 0, yellow 43, green 85, cyan 127, blue 170; from there to
 * red it falls back to 0, and gray has 170. Sides from 3, pitches in bytes. In the 16-bit forms, the first
 * colour named lies in the lowest bits.
 */
TOV_API int32_t qcvColorBGR888toHSL888u8(const uint8_t* source, uint8_t* destination, uint32_t height,
                                         uint32_t width, uint32_t sourcePitch, uint32_t destinationPitch);
TOV_API int32_t qcvColorBGR565toHSL888u8(const uint16_t* source, uint8_t* destination, uint32_t height,
                                         uint32_t width, uint32_t sourcePitch, uint32_t destinationPitch);
TOV_API int32_t qcvColorRGB565toHSL888u8(const uint16_t* source, uint8_t* destination, uint32_t height,
                                         uint32_t width, uint32_t sourcePitch, uint32_t destinationPitch);
TOV_API int32_t qcvColorI420toHSL888u8(const uint8_t* luma, const uint8_t* u, const uint8_t* v,
                                       uint32_t width, uint32_t height, uint8_t* destination,
                                       uint32_t lumaPitch, uint32_t chromaPitch, uint32_t destinationPitch);

TOV_C_END

#endif
