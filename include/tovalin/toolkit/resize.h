/*
 * Resizing of whole 8-bit images and of row ranges of them. Most hosts never need it.
 *
 * Every function returns 0 when done, -1 for a null pointer and -2 for a size, format or scratch block that
 * doesn't fit. Nothing is written unless it returns 0. Pitches are bytes from one row to the next. Source and
 * destination don't overlap.
 *
 * The functions allocate nothing: `scratch` is a block of `scratchBytes` bytes, aligned to 4, that is free
 * again afterwards. Its least size is a number of bytes for each destination column.
 *
 * 4:2:0 images have height / 2 chroma rows of width / 2 samples, both rounded down; the luma of an odd last
 * row or column is resized like any other.
 */
#ifndef TOVALIN_RESIZE_H
#define TOVALIN_RESIZE_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- pixel centres: source position = (x + 0.5) srcWidth / dstWidth - 0.5, weights in 1/256 ---- */

enum QcvResizeMethod { QCV_RESIZE_BILINEAR = 1, QCV_RESIZE_NEAREST = 2 };

/*
 * Resizes into the destination rows [startRow, endRow), for TOV_GRAY8 and TOV_NV21 images of one format.
 * Any method but QCV_RESIZE_NEAREST is bilinear. Row ranges give the bytes of one call over all rows. With a
 * null scratch the function allocates its own (-1 when it can't); otherwise 12 bytes a column. Refuses
 * destination sides and source heights of 2 or less.
 */
TOV_API int32_t qcvResize(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                          __tag_PXFR_OFFSCREEN* dst, int32_t method, int32_t startRow, int32_t endRow);

typedef struct QcvResizeThreadRecord QcvResizeThreadRecord;

/* Prepares qcvResize on the workers of `pool`, or of a pool of its own when that is null. Null on failure. */
TOV_API QcvResizeThreadRecord* qcvResizeMultiThreadsInit(QcvParallelPool* pool);

/* Resizes a whole image. All four sides must be above 2. */
TOV_API int32_t qcvResizeMultiThreadsProcess(QcvResizeThreadRecord* record, const __tag_PXFR_OFFSCREEN* src,
                                             __tag_PXFR_OFFSCREEN* dst, int32_t method);

/* `pool` is what Init was given; a pool that Init made ends here. -6, with the record still valid, when it
 * can't be stopped. */
TOV_API int32_t qcvResizeMultiThreadsUninit(QcvParallelPool* pool, QcvResizeThreadRecord* record);

/* One plane; 10 bytes a column. Sides up to 65536. */
TOV_API int32_t qcvResizeSingleComponentNearest(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                                int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                                uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                                int32_t dstPitch);
TOV_API int32_t qcvResizeSingleComponentBilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                                 int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                                 uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                                 int32_t dstPitch);

/* Plane 0 of a descriptor, rows [startRow, endRow) of the destination; 10 bytes a column. */
TOV_API int32_t qcvResizeSingleComponentNearestByRows(void* scratch, int32_t scratchBytes,
                                                      const __tag_PXFR_OFFSCREEN* src,
                                                      __tag_PXFR_OFFSCREEN* dst, int32_t startRow,
                                                      int32_t endRow);
TOV_API int32_t qcvResizeSingleComponentBilinearByRows(void* scratch, int32_t scratchBytes,
                                                       const __tag_PXFR_OFFSCREEN* src,
                                                       __tag_PXFR_OFFSCREEN* dst, int32_t startRow,
                                                       int32_t endRow);

/*
 * 4:2:0 images, whatever the format code says; 12 bytes a column. A chroma sample is copied from the source
 * sample at or before its position. A row range includes the chroma rows of its even rows.
 */
TOV_API int32_t qcvResizeNV21Nearest(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                     __tag_PXFR_OFFSCREEN* dst);
TOV_API int32_t qcvResizeNV21Bilinear(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                      __tag_PXFR_OFFSCREEN* dst);
TOV_API int32_t qcvResizeNV21NearestByRows(void* scratch, int32_t scratchBytes,
                                           const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                           int32_t startRow, int32_t endRow);
TOV_API int32_t qcvResizeNV21BilinearByRows(void* scratch, int32_t scratchBytes,
                                            const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                            int32_t startRow, int32_t endRow);
TOV_API int32_t qcvResizeI420Bilinear(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                      __tag_PXFR_OFFSCREEN* dst);

/* NV21, or luma with full-height U, V pairs, into I420. All sides above 2; 11 and 10 bytes a column. */
TOV_API int32_t qcvResizeNV21ToI420Bilinear(void* scratch, uint32_t scratchBytes, const uint8_t* srcY,
                                            uint32_t srcYPitch, const uint8_t* srcVU, uint32_t srcVUPitch,
                                            uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                                            uint32_t dstYPitch, uint8_t* dstU, uint32_t dstUPitch,
                                            uint8_t* dstV, uint32_t dstVPitch, uint32_t dstWidth,
                                            uint32_t dstHeight);
TOV_API int32_t qcvResizeLPI422HToI420Bilinear(void* scratch, uint32_t scratchBytes, const uint8_t* srcY,
                                               uint32_t srcYPitch, const uint8_t* srcUV, uint32_t srcUVPitch,
                                               uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                                               uint32_t dstYPitch, uint8_t* dstU, uint32_t dstUPitch,
                                               uint8_t* dstV, uint32_t dstVPitch, uint32_t dstWidth,
                                               uint32_t dstHeight);

/*
 * ---- corner-aligned, fixed point: source position = x srcWidth / dstWidth ----
 *
 * Positions advance in 1/65536 of a pixel. One that reaches the last column or row goes back to the one
 * before and continues from there, so that the last column and row only ever act as right and lower
 * neighbours. Chroma is copied from the pair at or before the position.
 */

/* Packed pixels, every channel interpolated; 16 and 20 bytes a column. The four-byte forms need all sides,
 * the rectangle's too, above 2; the rectangle (x, y, width, height) is the part of the source to resize. */
TOV_API int32_t qcvResizeRGB888Bilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                        int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                        int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
TOV_API int32_t qcvResizeRGBA8888Bilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                          int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                          int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
TOV_API int32_t qcvResizeRGBA8888BilinearFromRegion(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                                    int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                                    uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                                    int32_t dstPitch, int32_t x, int32_t y, int32_t width,
                                                    int32_t height);
/* Copies the pixel at or before each position; 2 bytes a column. Only the rectangle is checked. */
TOV_API int32_t qcvResizeRGBA8888NearestFromRegion(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                                   int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                                   uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                                   int32_t dstPitch, int32_t x, int32_t y, int32_t width,
                                                   int32_t height);

/* NV12 and NV21 whose chroma follows the luma plane at once, with the same pitch; 9 bytes a column. The NV21
 * form counts positions in 1/256, for sources wider than 32767. */
TOV_API int32_t qcvResizeNV12Bilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                      int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                      int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
TOV_API int32_t qcvResizeNV21Bilinear_v1(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                         int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                         int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
/* Into luma and full-height U, V pairs; 9 bytes a column. */
TOV_API int32_t qcvResizeNV21ToLPI422HBilinear(void* scratch, int32_t scratchBytes,
                                               const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst);

/* YUYV into YUYV (16 bytes a column), its luma alone (12), luma and full-height U, V pairs (10; both format
 * codes are checked), and three planes with chroma in every row or every second one (9). */
TOV_API int32_t qcvResizeYUYVToYUYVBilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                            int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                            uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                            int32_t dstPitch);
TOV_API int32_t qcvResizeYUYVToYBilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                         int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                         int32_t dstWidth, int32_t dstHeight, int32_t dstPitch);
TOV_API int32_t qcvResizeYUYVToLPI422HBilinear(void* scratch, int32_t scratchBytes,
                                               const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst);
TOV_API int32_t qcvResizeYUYVToI422HBilinearY(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                              int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                              uint8_t* dstY, uint8_t* dstU, uint8_t* dstV, int32_t dstWidth,
                                              int32_t dstHeight, int32_t dstYPitch, int32_t dstUPitch,
                                              int32_t dstVPitch);
/* Refuses sides below 3. */
TOV_API int32_t qcvResizeYUYVToI420BilinearY(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                             int32_t srcWidth, int32_t srcHeight, int32_t srcPitch,
                                             uint8_t* dstY, uint8_t* dstU, uint8_t* dstV, int32_t dstWidth,
                                             int32_t dstHeight, int32_t dstYPitch, int32_t dstUPitch,
                                             int32_t dstVPitch);
/* Source sides must be even; 9 bytes a column. */
TOV_API int32_t qcvResizeNV21toYUYVBilinear(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                            void* scratch, int32_t scratchBytes);

/*
 * Halves a YUYV image into three planes without gaps between rows, chroma in every row, by leaving out
 * pixels: `groups` groups of four source pixels give two luma samples, one U and one V each. Groups beyond
 * the source row are refused.
 */
TOV_API int32_t qcvResizeYUYVtoI422HDownSampleby2(const uint8_t* src, int64_t srcPitch, int64_t srcWidth,
                                                  int64_t srcHeight, uint8_t* dstY, int64_t unused,
                                                  uint8_t* dstU, int64_t groups, uint8_t* dstV);

/*
 * Takes one luma, U and V sample of every fourth pixel and second row. `rect` selects output columns and
 * rows, all four sides included, `left` rounded down to even; null takes the whole image. The planes receive
 * the samples at their places in the whole output.
 */
TOV_API int32_t qcvResizeYUYVtoI422HDownSampleby2WithRect(const uint8_t* src, int64_t srcPitch,
                                                          int64_t srcWidth, int64_t srcHeight, uint8_t* dstY,
                                                          int64_t dstYPitch, uint8_t* dstU, int64_t dstUPitch,
                                                          uint8_t* dstV, int64_t dstVPitch,
                                                          const __tag_rect* rect);

/*
 * ---- bicubic: source position = x srcWidth / dstWidth, cubic convolution with a = -0.5 ----
 *
 * All sides above 4; 24 bytes a column. Images of equal size are copied, whatever their sides, without
 * scratch. Flat areas may come out one level brighter. Chroma is copied from a sample nearby.
 */
TOV_API int32_t qcvResizeSingleComponentBicubicu8(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                                  uint32_t srcWidth, uint32_t srcHeight, uint32_t srcPitch,
                                                  uint8_t* dst, uint32_t dstWidth, uint32_t dstHeight,
                                                  uint32_t dstPitch);
TOV_API int32_t qcvResizeNV21Bicubicu8(void* scratch, int32_t scratchBytes, const uint8_t* srcY,
                                       uint32_t srcYPitch, const uint8_t* srcVU, uint32_t srcVUPitch,
                                       uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                                       uint32_t dstYPitch, uint8_t* dstVU, uint32_t dstVUPitch,
                                       uint32_t dstWidth, uint32_t dstHeight);
TOV_API int32_t qcvResizeI420Bicubicu8(void* scratch, int32_t scratchBytes, const uint8_t* srcY,
                                       uint32_t srcYPitch, const uint8_t* srcU, uint32_t srcUPitch,
                                       const uint8_t* srcV, uint32_t srcVPitch, uint32_t srcWidth,
                                       uint32_t srcHeight, uint8_t* dstY, uint32_t dstYPitch, uint8_t* dstU,
                                       uint32_t dstUPitch, uint8_t* dstV, uint32_t dstVPitch,
                                       uint32_t dstWidth, uint32_t dstHeight);

/*
 * Shrinks an NV21 image to a sixteenth of both sides, which must divide exactly. A luma sample is the mean of
 * 32 samples near the middle of its 16 x 16 block, a chroma pair that of 8 pairs. `mode` is 1.
 */
TOV_API int32_t qcvResizeMeanX16(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst, int32_t mode);

TOV_C_END

#endif
