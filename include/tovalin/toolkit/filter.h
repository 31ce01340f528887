/*
 * Filters of whole 8-bit planes, and the few for 16-bit and float planes that go with them. Most hosts never
 * need them.
 *
 * Every function returns 0 when done, -1 for a null pointer and -2 for a size or parameter out of range; then
 * nothing is written. Sizes are pixels, pitches bytes; without a pitch argument rows follow each other
 * without a gap. Source and destination don't overlap unless a function says so.
 */
#ifndef TOVALIN_FILTER_H
#define TOVALIN_FILTER_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/parallel.h"

TOV_C_BEGIN

/* ---- means; windows repeat the edge pixels outside the image ---- */

/*
 * dst(x, y) = (S R + 2^21) >> 22 with S the sum over the (2 radius + 1)^2 window around (x, y) and
 * R = 2^22 / (2 radius + 1)^2 rounded down: the rounded mean, now and then one lower for radii above 4. A
 * radius above the width becomes the largest odd number up to the width. Runs in row bands on `pool` (may be
 * null) with the same result. Returns -5 when memory is exhausted.
 */
TOV_API int32_t qcvBoxFilterU8(QcvParallelPool* pool, const uint8_t* src, uint8_t* dst, int32_t width,
                               int32_t height, int32_t srcPitch, int32_t dstPitch, int32_t radius);

/*
 * Mean over k x k pixels, k odd: (S R) >> 23 with R = 2^23 / k^2 rounded down, which takes one level from
 * most areas. A k above the width becomes the largest odd number up to the width. `scratch` holds (4 + 2 k)
 * width bytes, aligned to 4. `dst` may be `src`. Sides from 4, k from 3 to 257.
 */
TOV_API int32_t qcvFilterBoxu8(const uint8_t* src, uint8_t* dst, void* scratch, uint32_t k, uint32_t width,
                               uint32_t height, uint32_t pitch);

/* The same in place on the luma of a YUYV image of even width. A k above the width becomes width - 1. */
TOV_API int32_t qcvFilterBoxYUYVInplaceLuma(uint8_t* image, void* scratch, uint32_t k, uint32_t width,
                                            uint32_t height, uint32_t pitch);

/*
 * Rounded mean of all channels of a YUYV image over 2^n x 2^n pixels, in place, n from 2. The outermost
 * 2^(n-1) pixels on each side keep their values. The caller gives room for three integral images of
 * height + 1 rows: (width + 4) & ~3 entries a row for luma, (width / 2 + 4) & ~3 for U and for V.
 */
TOV_API int32_t qcvFilterBoxYUYV(uint8_t* image, uint32_t* integralY, uint32_t* integralU,
                                 uint32_t* integralV, int32_t pitch, int32_t width, int32_t height,
                                 int32_t n);

/* 3 x 3 mean in two passes, each (a + b + c) 85 >> 8, through the plane `tmp`. The outermost rows and columns
 * see one pass only. `dst` may be `src`. Sides from 2. */
TOV_API int32_t qcvFilterBox3x3u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width,
                                  int32_t height);

/* 3 x 3 mean, S 28 >> 8; the outermost rows and columns are copied. Sides from 2. */
TOV_API int32_t qcvFilterBox3x3u8_2D(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height,
                                     int32_t srcPitch, int32_t dstPitch);

/* ---- Gaussians ---- */

/*
 * Two passes, down the columns into `tmp` and along the rows into `dst`, which may be `src`. The outermost
 * two (5 x 5) or three (7 x 7) rows and columns see one pass only. The 5 x 5 filter has the weights 1 4 6 4 1
 * over 16, truncated; the 7 x 7 filters a sigma of 7 / 6. Sides from 2 and from 6.
 */
TOV_API int32_t qcvFilterGaussian5x5u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width,
                                       int32_t height);
TOV_API int32_t qcvFilterGaussian7x7f32(const float* src, float* dst, float* tmp, int32_t width,
                                        int32_t height);
TOV_API int32_t qcvFilterGaussian7x7u16(const uint16_t* src, uint16_t* dst, uint16_t* tmp, int32_t width,
                                        int32_t height);

/* In one pass; the outermost three rows and columns are copied. Sides from 6. */
TOV_API int32_t qcvFilterGaussian7x7f32_2D(const float* src, float* dst, int32_t width, int32_t height);
TOV_API int32_t qcvFilterGaussian7x7u16_2D(const uint16_t* src, uint16_t* dst, int32_t width, int32_t height);

/*
 * One level of a Gaussian pyramid: 1 4 6 4 1 over 16 both ways, rounded, at every second pixel. The output
 * has (width + 1) / 2 x (height + 1) / 2 pixels. `scratch` holds 4 srcPitch + (width + 1) / 2 bytes. Sides
 * from 5.
 */
TOV_API int32_t qcvPyrDownGauss5x5u8c1(uint8_t* scratch, const uint8_t* src, int32_t width, int32_t height,
                                       int32_t srcPitch, uint8_t* dst, int32_t dstPitch);

/* ---- 3 x 3 neighbourhoods; sides from 2 ---- */

/* 255 where src > threshold (0 to 255), else 0, for all `pitch` bytes of every row. `dst` may be `src`. */
TOV_API int32_t qcvFilterThresholdu8(const uint8_t* src, uint8_t* dst, int32_t threshold, int32_t width,
                                     int32_t height, int32_t pitch);

/* Largest and smallest value of the neighbourhood, as far as it lies in the image. `dst` may be `src`; `tmp`
 * is a plane of its own. */
TOV_API int32_t qcvFilterDilate3x3u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width,
                                     int32_t height);
TOV_API int32_t qcvFilterErode3x3u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width,
                                    int32_t height);

/* Median, and gradient min((|Gx| + |Gy|) / 2, 255). The outermost rows and columns are copied from `src`. */
TOV_API int32_t qcvFilterMedian3x3u8(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height);
TOV_API int32_t qcvFilterSobel3x3u8(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height);

/* ---- convolutions ---- */

/*
 * dst(x, y) += floor(sum of src(x + j, y + i) kernel[5 i + j] / 1024), where the 5 x 5 kernel lies inside the
 * square input: 32 x 32 values give 28 x 28, 14 x 14 give 10 x 10. Arithmetic wraps in 32 bits.
 */
TOV_API int32_t qcvConv_32_5_i32(const int32_t* src, int32_t* dst, const int32_t* kernel);
TOV_API int32_t qcvConv_14_5_i32(const int32_t* src, int32_t* dst, const int32_t* kernel);

TOV_C_END

#endif
