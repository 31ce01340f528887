/*
 * Quarter turns, mirror images and affine warps, and the sums and maps that motion detection, alignment and
 * colour tracking take from whole images. Most hosts never need them.
 *
 * Functions that return a number give 0 when done, -1 for a null pointer and -2 for a size or format that
 * doesn't fit; then nothing is written. Sizes are pixels, pitches bytes. Source and destination don't
 * overlap.
 */
#ifndef TOVALIN_GEOMETRY_H
#define TOVALIN_GEOMETRY_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- quarter turns and flips ---- */

/*
 * Turns a plane by 90, 180 or 270 degrees clockwise; other angles and null planes do nothing. `width` and
 * `height` are the source's, the width in bytes; after a quarter turn the destination has `height` columns
 * and `width` rows. The second function moves pairs of bytes as they are, for interleaved chroma.
 */
TOV_API void qcvRotateYRestrictAngle(int64_t angle, const uint8_t* src, uint32_t srcPitch, int64_t width,
                                     int64_t height, uint8_t* dst, uint64_t dstPitch, int32_t dstWidth,
                                     uint64_t dstHeight);
TOV_API void qcvRotateUVRestrictAngle(int64_t angle, const uint8_t* src, uint32_t srcPitch, int64_t width,
                                      int64_t height, uint8_t* dst, uint64_t dstPitch, int32_t dstWidth,
                                      uint64_t dstHeight);

/* An NV21 image into another of fitting size: mode 1 turns by 90 degrees clockwise, 3 by 270, others by 180.
 */
TOV_API void qcvRotate(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst, int32_t mode);

/* Mirrors an NV21 image left to right, and top to bottom, into another of its size. */
TOV_API int32_t qcvflip_horizontal_nv21(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst);
TOV_API int32_t qcvflip_vertical_nv21(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst);

/*
 * ---- affine warps ----
 *
 * `matrix` (a, b, c, d, e, f) leads a source point to (a x + b y + c, d x + e y + f). Sampling is bilinear;
 * pixels from outside the source become 0 in every channel, chroma included. Sides from 5.
 */
TOV_API int32_t qcvWarpAffineSingleComponentu8(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight,
                                               uint32_t srcPitch, uint8_t* dst, uint32_t dstWidth,
                                               uint32_t dstHeight, uint32_t dstPitch, const float* matrix);
TOV_API int32_t qcvWarpAffineRGBA8888u8(const uint8_t* src, uint32_t srcWidth, uint32_t srcHeight,
                                        uint32_t srcPitch, uint8_t* dst, uint32_t dstWidth,
                                        uint32_t dstHeight, uint32_t dstPitch, const float* matrix);
TOV_API int32_t qcvWarpAffineNV21u8(const uint8_t* srcY, uint32_t srcYPitch, const uint8_t* srcVU,
                                    uint32_t srcVUPitch, uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                                    uint32_t dstYPitch, uint8_t* dstVU, uint32_t dstVUPitch,
                                    uint32_t dstWidth, uint32_t dstHeight, const float* matrix);
TOV_API int32_t qcvWarpAffineI420u8(const uint8_t* srcY, uint32_t srcYPitch, const uint8_t* srcU,
                                    uint32_t srcUPitch, const uint8_t* srcV, uint32_t srcVPitch,
                                    uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY, uint32_t dstYPitch,
                                    uint8_t* dstU, uint32_t dstUPitch, uint8_t* dstV, uint32_t dstVPitch,
                                    uint32_t dstWidth, uint32_t dstHeight, const float* matrix);

/*
 * ---- sums and differences ----
 *
 * Rectangles include all four sides and must lie in the image; null stands for all of it.
 */

/*
 * Integral image of (height + 1) x (width + 1) entries: entry (x + 1, y + 1) sums the samples in columns 0 to
 * x and rows 0 to y, modulo 2^32. With a rectangle only its samples count, and entries outside it are 0.
 */
TOV_API int32_t qcvIntegral(const uint8_t* src, uint32_t width, uint32_t height, uint32_t srcPitch,
                            uint32_t* dst, uint32_t dstPitch);
TOV_API int32_t qcvIntegralWithRect(const uint8_t* src, uint32_t srcPitch, uint32_t* dst, uint32_t dstPitch,
                                    uint32_t width, uint32_t height, const __tag_rect* rect);

/* out = |a - b| */
TOV_API int32_t qcvGetMotionCue(const uint8_t* a, const uint8_t* b, uint32_t width, uint32_t height,
                                uint32_t pitch, uint8_t* out);

/* out = min(|middle - after|, |middle - before|); outside the rectangle 0. */
TOV_API int32_t qcvDetectMotion3FrameDiffY(const uint8_t* before, uint32_t beforePitch, const uint8_t* after,
                                           uint32_t afterPitch, const uint8_t* middle, uint32_t middlePitch,
                                           int64_t width, int64_t height, uint8_t* out, uint32_t outPitch);
TOV_API int32_t qcvDetectMotion3FrameDiffYWithRect(const uint8_t* before, uint32_t beforePitch,
                                                   const uint8_t* after, uint32_t afterPitch,
                                                   const uint8_t* middle, uint32_t middlePitch, int64_t width,
                                                   int64_t height, uint8_t* out, uint32_t outPitch,
                                                   const __tag_rect* rect);

/*
 * Sums of one alignment step between a template and an image that has one row and column more. `gradients`
 * holds a pair (gx, gy) for each template pixel, rows `gradientStride` numbers apart; fx and fy, 0 to 256,
 * are the weights of the left column and the upper row. With e = 256 template - interpolated image, bx sums e
 * gx and by e gy; the second function adds the sums of gx gx, gx gy and gy gy. All wrap in 32 bits.
 */
TOV_API int32_t qcvICmCalc_Bx_By(const uint8_t* model, const uint8_t* image, int32_t pitch, uint32_t width,
                                 uint32_t height, const uint32_t* gradients, uint32_t gradientStride,
                                 int32_t fx, int32_t fy, uint32_t* bx, uint32_t* by);
TOV_API int32_t qcvIcmCalc_Bx_By_Gxx_Gxy_Gyy(const uint8_t* model, const uint8_t* image, int32_t pitch,
                                             uint32_t width, uint32_t height, const uint32_t* gradients,
                                             uint32_t gradientStride, int32_t fx, int32_t fy, uint32_t* bx,
                                             uint32_t* by, uint32_t* gxx, uint32_t* gxy, uint32_t* gyy);

/* The luma of a YUYV image at least 8 pixels wide. */
TOV_API int32_t qcvExtract_Y_From_YUYV(const uint8_t* src, uint8_t* dst, uint32_t width, uint32_t height,
                                       uint32_t srcPitch, uint32_t dstPitch);

/* ---- colour maps and merge weights ---- */

/*
 * Looks up every pixel of a TOV_I422H image in a colour histogram and writes the result to plane 3, whose
 * pitch is pitches[3]. `table` has 8192 entries, at (Y >> 5) 1024 + (U >> 3) 32 + (V >> 3); their low byte
 * counts. The first function looks at every second pixel and row and repeats the result, the second one at
 * every pixel of the rectangle and writes 0 elsewhere. -1 also for another format or a width of 1.
 */
TOV_API int32_t qcvCalcHistBackProject_I422H(const __tag_PXFR_OFFSCREEN* image, const uint64_t* table);
TOV_API int32_t qcvCalcHistBackProject_I422HWithRect(const __tag_PXFR_OFFSCREEN* image, const uint64_t* table,
                                                     const __tag_rect* rect);

/* An NV21 image whose chroma follows the rows of luma at once. */
typedef struct QcvSkinImage {
    int32_t width;
    int32_t height;
    int32_t lumaPitch;
    int32_t chromaPitch;
    uint8_t* luma;
} QcvSkinImage;

/*
 * Whitens skin in place. `mask` has one sample for each pixel; `lut` gives the wanted luma for each of 256
 * luma values. The mask's mean over 2 x 2 pixels blends their luma; mask and `strength` (1024 = full) raise a
 * V above neutral by up to 4 levels (9 in the second function) and a U below neutral by up to 9.
 */
TOV_API int32_t _SkinWhitenByMask_YUV420_VUVU(const QcvSkinImage* image, const uint8_t* mask,
                                              int32_t maskPitch, const int32_t* lut, int64_t strength);
TOV_API int32_t _SkinWhitenByMask_YUV420_VUVU_neon(const QcvSkinImage* image, const uint8_t* mask,
                                                   int32_t maskPitch, const int32_t* lut, int64_t strength);

/* out[i] = (w - 256) / (frames - 1), within 0 to 255, with w the first 32-bit word of the i-th of `count`
 * records of 160 bytes. Fewer than two frames: nothing. */
TOV_API void CalcMergeWeightMap_neon(const void* records, uint8_t* out, int64_t count, int64_t frames);

TOV_C_END

#endif
