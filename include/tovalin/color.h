/*
 * Conversions between pixel layouts. Images come as descriptors whose formats are the function's; the source
 * covers the destination. All functions return 0, -1 for a null pointer, and -2 for another format, a missing
 * plane, a size below the least one (2 x 2 unless stated) or a source that is too small; then nothing is
 * written. Where two or four pixels share chroma, the first of them gives it.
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

/* ---- one function for each pair: qcvColor<source>to<destination>u8(source, destination) ---- */

#define TOV_COLOR_PAIR(A, B)                                                   \
    TOV_API int32_t qcvColor##A##to##B##u8(const __tag_PXFR_OFFSCREEN* source, \
                                           const __tag_PXFR_OFFSCREEN* destination)

/* Colour to luma and chroma: Y = (19 R + 38 G + 7 B) / 64, U = 9/16 (B - Y) + 128, V = 91/128 (R - Y) + 128.
 * LPI422H has chroma weights of its own, and four bytes to NV21 the exact ones of full-range BT.601. */
/* clang-format off */
#define TOV_COLOR_TO_YUV(X)                                                                          \
    X(BGR888, NV21) X(BGR888, NV12) X(BGR888, I420) X(BGR888, I422H) X(BGR888, YUYV) X(BGR888, YVYU) \
    X(BGR888, UYVY) X(BGR888, VYUY)                                                                  \
    X(RGB888, NV21) X(RGB888, NV12) X(RGB888, I420) X(RGB888, I422H) X(RGB888, YV24) X(RGB888, YUYV) \
    X(RGB888, YVYU) X(RGB888, UYVY) X(RGB888, VYUY)                                                  \
    X(BGRA8888, NV21) X(BGRA8888, NV12) X(BGRA8888, I420) X(BGRA8888, LPI422H)                       \
    X(RGBA8888, NV21) X(RGBA8888, NV12) X(RGBA8888, I420) X(RGBA8888, LPI422H) X(RGBA8888, YUYV)
/* clang-format on */

/* Between luma-chroma layouts; samples are copied, left out or repeated, never mixed. */
/* clang-format off */
#define TOV_YUV_TO_YUV(X)                                                         \
    X(NV21, I420) X(NV21, YUYV) X(NV21, YUV)                                      \
    X(NV12, I420) X(NV12, YUYV) X(NV12, NV21)                                     \
    X(I420, NV21) X(I420, YUYV)                                                   \
    X(YUV, NV21)                                                                  \
    X(I422H, I420) X(I422H, NV21) X(I422H, NV12) X(I422H, YUYV) X(I422H, LPI422H) \
    X(I422V, I420) X(I422V, NV21) X(I422V, NV12) X(I422V, YUYV) X(I422V, LPI422H) \
    X(I444, I420) X(I444, NV21) X(I444, NV12) X(I444, YUYV) X(I444, LPI422H)
/* clang-format on */

/* Luma and chroma to colour, full-range BT.601 in 1/32. */
/* clang-format off */
#define TOV_YUV_TO_COLOR(X)         \
    X(NV21, BGR888) X(NV21, RGB888) \
    X(NV12, BGR888)                 \
    X(I420, BGR888) X(I420, RGB888) \
    X(YV12, BGR888) X(YV12, RGB888) \
    X(YUYV, BGR888) X(YUYV, RGB888)
/* clang-format on */

/* Reordered bytes; sizes from 1 x 1. A new fourth byte is 255. */
#define TOV_COLOR_TO_COLOR(X) X(RGBA8888, BGR888) X(BGR888, ARGB8888) X(RGB888, ARGB8888)

/* Packed into 16 bits, lower bits cut off. */
#define TOV_COLOR_TO_565(X) X(RGB888, BGR565) X(BGR888, RGB565) X(BGR888, BGR565) X(RGB888, RGB565)

#define TOV_COLOR_DECLARE(A, B) TOV_COLOR_PAIR(A, B);
TOV_COLOR_TO_YUV(TOV_COLOR_DECLARE)
TOV_YUV_TO_YUV(TOV_COLOR_DECLARE)
TOV_YUV_TO_COLOR(TOV_COLOR_DECLARE)
TOV_COLOR_TO_COLOR(TOV_COLOR_DECLARE)
TOV_COLOR_TO_565(TOV_COLOR_DECLARE)

/* To four bytes, with their alpha as a third argument. */
#define TOV_COLOR_PAIR_ALPHA(A, B)                                             \
    TOV_API int32_t qcvColor##A##to##B##u8(const __tag_PXFR_OFFSCREEN* source, \
                                           const __tag_PXFR_OFFSCREEN* destination, uint8_t alpha)
/* clang-format off */
#define TOV_YUV_TO_COLOR_ALPHA(X)             \
    X(NV21, BGRA8888) X(NV21, RGBA8888)       \
    X(NV12, BGRA8888) X(NV12, RGBA8888)       \
    X(I420, BGRA8888) X(I420, RGBA8888)       \
    X(YUYV, RGBA8888)                         \
    X(LPI422H, BGRA8888) X(LPI422H, RGBA8888)
/* clang-format on */
#define TOV_COLOR_DECLARE_ALPHA(A, B) TOV_COLOR_PAIR_ALPHA(A, B);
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
