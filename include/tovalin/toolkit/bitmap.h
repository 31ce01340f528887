/*
 * A toolkit for small work on whole images: memory, copies, picture files, masks, blurs and shapes. Hosts
 * that want depth and pictures need none of it: refocus.h does it all.
 *
 * Functions return TOV_OK or one of the codes in types.h unless they say otherwise, and TOV_INVALID for null
 * arguments. Pools may be null; the result is the same, but for bitmapColorConvert_MT. Rectangles don't
 * include their right and bottom.
 */
#ifndef TOVALIN_BITMAP_H
#define TOVALIN_BITMAP_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- memory of images ----
 * For TOV_BGR888, RGB888, BGRA8888, ARGB8888, RGBA8888, YUYV, I420, GRAY8, NV12 and NV21, and in part for
 * TOV_PLANAR8888, whose images are allocated here, copied and cropped; else TOV_UNSUPPORTED. Planes follow
 * each other in one block, rows begin at multiples of 4 bytes. An odd height has room for its last chroma
 * row, which fills and copies leave out. */

/* Lays out and allocates the pixels of an image whose format and size are set. */
TOV_API int32_t bitmapAlloc(PlatMemHandle memory, __tag_PXFR_OFFSCREEN* image);
/* Sets the pitches, and `size` to the bytes that the image takes. */
TOV_API int32_t bitmapGetMemSize(__tag_PXFR_OFFSCREEN* image, int32_t* size);
/* Lays the image out on the caller's memory; TOV_INVALID when that is too small. */
TOV_API int32_t bitmapSetMem(__tag_PXFR_OFFSCREEN* image, uint8_t* buffer, int32_t bufferSize);
/* Frees what bitmapAlloc gave. Format and size stay; a second call does nothing. */
TOV_API void bitmapFree(PlatMemHandle memory, __tag_PXFR_OFFSCREEN* image);

TOV_API int32_t bitmapSetValue(const __tag_PXFR_OFFSCREEN* image, uint8_t value);
/* Copies the area that both images have; TOV_INVALID when their formats differ. */
TOV_API int32_t bitmapCopy(const __tag_PXFR_OFFSCREEN* destination, const __tag_PXFR_OFFSCREEN* source);
/* Describes a part of `source` without copying pixels; empty when that has none. Chroma begins at the pair
 * that holds the corner. TOV_INVALID when the rectangle isn't inside. */
TOV_API int32_t bitmapCropRect(__tag_PXFR_OFFSCREEN* view, const __tag_PXFR_OFFSCREEN* source,
                               const __tag_rect* rect);
/* Bytes from one pixel of plane 0 to the next; 3 for unknown formats. */
TOV_API int32_t getPixelFormatByteCnt(uint32_t format);

/* ---- picture files ---- */

enum { TOV_CANT_OPEN_FILE = 4104 };

/* Writes a 24-bit BMP file from a TOV_BGR888, RGB888, BGRA8888, RGBA8888, GRAY8 or NV21 image. */
TOV_API int32_t bitmapSave2File(const __tag_PXFR_OFFSCREEN* image, const char* path);
/*
 * The same from numbers, stretched so that the smallest becomes 0 and the largest 255. One channel gives
 * grey, three red, green and blue. `pitch` counts numbers from one row to the next. Equal numbers give no
 * picture: TOV_UNSUPPORTED.
 */
TOV_API int32_t bufferSave2File_Int16(const int16_t* data, int32_t width, int32_t height, int32_t pitch,
                                      int32_t channels, const char* path);
TOV_API int32_t bufferSave2File_Int(const int32_t* data, int32_t width, int32_t height, int32_t pitch,
                                    int32_t channels, const char* path);
TOV_API int32_t bufferSave2File_Float(const float* data, int32_t width, int32_t height, int32_t pitch,
                                      int32_t channels, const char* path);

/* ---- conversion and size ---- */

/* Between TOV_BGR888, NV12 and NV21 of one size; equal formats do nothing. An odd last row or column stays.
 * With a pool, NV21 gets the chroma of each 2 x 2 block's first pixel, without one the block's mean; colours
 * from NV21 come out up to 2 levels apart. */
TOV_API int32_t bitmapColorConvert_MT(PlatMemHandle memory, QcvParallelPool* pool,
                                      const __tag_PXFR_OFFSCREEN* source,
                                      const __tag_PXFR_OFFSCREEN* destination);
/* Bilinear, between two images of one format: TOV_GRAY8, BGR888, NV12 or NV21. Negative results are those of
 * resize.h. */
TOV_API int32_t bitmapResize_MT(PlatMemHandle memory, QcvParallelPool* pool,
                                const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination);

/* ---- masks and maps, TOV_GRAY8 ---- */

/*
 * Sets everything within r = kernelSize / 2 pixels of the foreground's outline to 0 (erosion) or 255
 * (dilation). The outline is the foreground pixels beside background, those at the image's edge left out.
 * Foreground is anything but 0 for the erosion, 128 and more for the dilation. `buffer` takes (width + 2 r)
 * (height + 2 r) bytes, rows rounded up to a multiple of 4. Source and destination have one size and may be
 * the same.
 */
TOV_API int32_t bitmapErosion_MT(PlatMemHandle memory, QcvParallelPool* pool,
                                 const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                                 int32_t kernelSize, uint8_t* buffer, int32_t bufferSize);
TOV_API int32_t bitmapDilation_MT(PlatMemHandle memory, QcvParallelPool* pool,
                                  const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                                  int32_t kernelSize, uint8_t* buffer, int32_t bufferSize);
/*
 * The same with a shape of the caller's, for some rows: `kernel` has (2 radius + 1)^2 bytes and is combined
 * by AND (erosion) or OR (dilation) into `padded` around each pixel of the outline. `padded` holds the source
 * with `radius` more pixels on each side. Bands write into each other's rows: run them one after the other.
 * Returns 0; the first argument isn't read.
 */
TOV_API int32_t bitmapErosion(void* unused, const __tag_PXFR_OFFSCREEN* source,
                              const __tag_PXFR_OFFSCREEN* padded, const uint8_t* kernel, int32_t startRow,
                              int32_t endRow, int32_t radius);
TOV_API int32_t bitmapDilation(void* unused, const __tag_PXFR_OFFSCREEN* source,
                               const __tag_PXFR_OFFSCREEN* padded, const uint8_t* kernel, int32_t startRow,
                               int32_t endRow, int32_t radius);
/*
 * Marks with 255 what is neither background (below 16) nor well inside (250 and more, or 16, without
 * background beside it). At the image's edge everything above 16 is marked. The rest of `destination` stays.
 */
TOV_API int32_t bitmapGetEdge(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                              const __tag_PXFR_OFFSCREEN* destination);
/* Replaces every byte v of plane 0 by table[v], in the rows [startRow, endRow) or in all. */
TOV_API int32_t bitmapAdjust_Table(const __tag_PXFR_OFFSCREEN* image, const uint8_t table[256],
                                   int32_t startRow, int32_t endRow);
TOV_API int32_t bitmapAdjust_Table_MT(PlatMemHandle memory, QcvParallelPool* pool,
                                      const __tag_PXFR_OFFSCREEN* image, const uint8_t table[256]);

/* ---- blurs of 8-bit planes; edge pixels repeat outside ---- */

/*
 * Close to a Gaussian: three means over k x k pixels, k = kernelSize or the odd number above it, sigma about
 * k / 2. `dst` may be `src`. `work` is optional; it saves an allocation when it holds (width + k)(height + k)
 * bytes, rows rounded up to a multiple of 4.
 */
TOV_API int32_t Utils_GaussianBlur(PlatMemHandle memory, QcvParallelPool* pool, const uint8_t* src,
                                   int32_t width, int32_t height, int32_t srcPitch, uint8_t* dst,
                                   int32_t dstPitch, int32_t kernelSize, uint8_t* work, int32_t workSize);
/* qcvBoxFilterU8 with its results. */
TOV_API int32_t Utils_BoxBlur_C1(PlatMemHandle memory, QcvParallelPool* pool, const uint8_t* src,
                                 int32_t width, int32_t height, int32_t srcPitch, uint8_t* dst,
                                 int32_t dstPitch, int32_t radius);

/*
 * The rows [firstRow, endRow) of a mean over (2 radius + 1)^2 pixels that is rounded down, often one level
 * too low. `sums` holds width + 2 radius + 1 numbers. Rows may be shared out among threads, each with its own
 * sums.
 */
TOV_API void ImageBoxBlur_Stripe(const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch,
                                 uint8_t* dst, int32_t dstPitch, int32_t firstRow, int32_t endRow,
                                 int32_t radius, uint32_t* sums);
/*
 * Its parts. sums[j] is the sum of the first j columns over the rows of the window, `radius` copies of the
 * edge pixels on both sides counted in. One function takes a row into the window, one exchanges the row that
 * enters for the one that leaves, and one writes the row of means: (sum of the window) x reciprocal >> 22.
 * Its second argument is ignored.
 */
TOV_API void boxBlurProcessRow_add(uint32_t* sums, const uint8_t* row, int32_t width, int32_t radius);
TOV_API void boxBlurProcessRow_add_sub(uint32_t* sums, const uint8_t* entering, const uint8_t* leaving,
                                       int32_t width, int32_t radius);
TOV_API void boxBlurProcessRow(uint8_t* dst, const uint8_t* unused, const uint32_t* sums, int32_t width,
                               int32_t radius, int32_t reciprocal);

/* ImageBoxBlur_Stripe as a task for qcvAddTask; the argument is an ImageBoxBlurStripeRec, whose result
 * becomes 0. */
typedef struct ImageBoxBlurStripeRec {
    int64_t reserved;
    int64_t result;
    int32_t width;
    int32_t height;
    const uint8_t* source;
    int32_t sourcePitch;
    uint8_t* destination;
    int32_t destinationPitch;
    int32_t firstRow;
    int32_t endRow;
    int32_t radius;
    uint32_t* sums;
} ImageBoxBlurStripeRec;
TOV_API void* thread_image_box_blur(void* record);

/* ---- shapes and numbers ---- */

/*
 * Fills a polygon inside `clip`, which lies inside the image. A row counts from below an edge's upper end
 * down to its lower end; columns from the left crossing up to, not including, the right one. `crossings`
 * holds `count` numbers. Returns 0.
 */
TOV_API int32_t Utils_PolyFill(uint8_t* image, int32_t pitch, const __tag_rect* clip,
                               const __tag_point* points, int32_t count, int32_t* crossings, uint8_t value);

/* The largest size with the proportions of width x height that fits a box. Outputs may be null. Returns 0. */
TOV_API int32_t Utils_getFitInSize(int32_t width, int32_t height, int32_t boxWidth, int32_t boxHeight,
                                   int32_t* fitWidth, int32_t* fitHeight);

/* Row by row. TOV_INVALID for a determinant below 1e-6. */
TOV_API int32_t inverseMatrix_3x3(const float matrix[9], float inverse[9]);

/* Takes 95 points from a face outline of 220. Two names for one function. */
TOV_API int32_t outlineConvert220To95(const __tag_point outline[220], __tag_point reduced[95]);
TOV_API int32_t Utils_ConvertOutline220To95(const __tag_point outline[220], __tag_point reduced[95]);

/* ---- tasks ----
 * The functions of parallel.h under the toolkit's names, and the threads and bands that it uses. */

TOV_API QcvParallelPool* kplParallelInit(PlatMemHandle memory, uint32_t workers);
TOV_API int32_t kplParallelAddTask(QcvParallelPool* pool, QcvTaskFunc run, void* argument);
TOV_API int32_t kplParallelWaitTask(QcvParallelPool* pool, int32_t id);
TOV_API int32_t kplParallelUninit(QcvParallelPool* pool);

TOV_API int32_t getThreadsCnt(void);        /* 8 workers for a picture */
TOV_API int32_t getThreadsCntPerFace(void); /* 8 bands */
TOV_API int32_t getThreadsCntFaces(void);   /* 1 */

/* ---- timing and logging ----
 * For hosts that were built against them. They measure, write and print nothing, and return 0. */

TOV_API int32_t getPerformanceCounter(uint64_t* counter);
TOV_API int32_t getPerformanceFrequency(uint64_t* frequency);
TOV_API int32_t getTickCount(void);
TOV_API int32_t logger(const char* text);

TOV_C_END

#endif
