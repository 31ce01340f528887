/*
 * Tools beside the light enhancer of light.h, for C++: tone curves, image records, colours, blurs and a
 * resize. Hosts prepare pictures with them; the enhancer itself needs only the weights of the corners.
 *
 * Statuses are those of types.h. Pools may be null; the result is the same.
 */
#ifndef TOVALIN_LIGHT_TOOLS_H
#define TOVALIN_LIGHT_TOOLS_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

#ifdef __cplusplus

struct _tag_KNSENHANCE;

namespace KNS_FOR_BOKEH {

/* ---- tone curves ----
 * A gain for each level, in 16384ths: level x gain is the curve. */

/// The inverse of a sigmoid between a and b, which differ: raises contrast at both ends.
TOV_CXX_API void kdlGetWISCurve(double a, double b, int64_t table[256]);
/// A logarithm that lifts shadows the more the larger `g` is, and ends at level `m`. 1 changes nothing.
TOV_CXX_API void kdlMCurve(double g, double m, int64_t table[256]);
/// The levels themselves: 255 (k / 255)^(1 / gamma).
TOV_CXX_API void kdlGetGammaTable(double gamma, uint8_t* table, int64_t count);

/* ---- measures ---- */

/// Weights in 1024ths for a quarter of a picture, 64 x 64 with the picture's middle last, and behind them the
/// columns and rows that one weight stands for. Within `radius` of the middle nothing is reduced; the corner
/// loses `strength`. `memory` and `ratio` aren't used. Returns 0.
TOV_CXX_API int32_t compute_the_position_reduce(PlatMemHandle memory, int32_t width, int32_t height,
                                                const int32_t* ratio, int32_t table[4098], float radius,
                                                float strength, int64_t enable);
/// 4, 3 or 16, 9: whichever is nearer.
TOV_CXX_API void imSize_W_H_rate(int32_t width, int32_t height, int32_t ratio[2]);
/// 2 for a mean luma below 35, 1 below 60, else 0. The record isn't read.
TOV_CXX_API int32_t Img_Deep_Dark_Illum_Check(const _tag_KNSENHANCE* unused, const int64_t histogram[256]);

/* ---- image records ----
 * TOV_YUYV, UYVY, I420, I422H, GRAY8, NV12, NV21, LPI422H and LPI422H_VU, with sizes cut to even ones. */

/// Lays an image out on `buffer`, with the pitches of `reference` if there is one. Without a buffer the
/// planes are offsets from the start of a block.
TOV_CXX_API int32_t SetOffscreenMemory(uint8_t* buffer, int32_t width, int32_t height, int32_t format,
                                       __tag_PXFR_OFFSCREEN* image, const __tag_PXFR_OFFSCREEN* reference);
/// `grayPitch` counts for TOV_GRAY8 when it isn't 0.
TOV_CXX_API int32_t AllocOffscreenMemory(PlatMemHandle memory, int32_t width, int32_t height, int32_t format,
                                         __tag_PXFR_OFFSCREEN* image, int32_t grayPitch, int32_t unused);
TOV_CXX_API void FreeOffscreenMemory(PlatMemHandle memory, __tag_PXFR_OFFSCREEN* image);
/// Between images of one format and size; TOV_GRAY8 is unsupported.
TOV_CXX_API int32_t CopyImageData(const __tag_PXFR_OFFSCREEN* destination,
                                  const __tag_PXFR_OFFSCREEN* source);
/// Exchanges U and V where they are interleaved; other formats stay.
TOV_CXX_API void UVImage_Swap(const __tag_PXFR_OFFSCREEN* image);
/// Turns such chroma around 128 into signed chroma, and back.
TOV_CXX_API void UVImage_Adjust(const __tag_PXFR_OFFSCREEN* image);

/* ---- pixels ---- */

/// Hue (0 to 180), saturation and value.
TOV_CXX_API int32_t BGR2HSV(PlatMemHandle memory, const uint8_t* src, int64_t width, int64_t height,
                            int64_t pitch, uint8_t* dst);
/// The median of ksize x ksize pixels, for an odd size and 1, 3 or 4 channels. 3 x 3 of one channel is the
/// median of the columns' medians, which is quicker and seldom differs. Not in place.
TOV_CXX_API int32_t MedianBlur_8u(QcvParallelPool* pool, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                                  int32_t dstPitch, int32_t width, int32_t height, int32_t ksize,
                                  int32_t channels);
/// The rows [first, end) of the quick way. `medians` holds `width` bytes; the rows beside it aren't used.
TOV_CXX_API void LocalRowsMedianBlur_8u(const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch,
                                        int32_t height, int32_t width, uint8_t* minima, uint8_t* medians,
                                        uint8_t* maxima, int32_t first, int32_t end);
/// The mean of a window that reaches that far from each pixel and ends at the image's edge, often one level
/// too low. TOV_BGR888 has three channels, every other format one. In place if wanted.
TOV_CXX_API int32_t ImageBoxBlur(PlatMemHandle memory, const uint8_t* src, int64_t width, int64_t height,
                                 int64_t pitch, int64_t format, uint8_t* dst, int64_t left, int64_t top,
                                 int64_t right, int64_t bottom);
/// Scales TOV_YUYV or UYVY to TOV_BGR888. An odd last column of the result stays.
TOV_CXX_API int32_t ImageResize_BL(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* src, uint8_t* dst,
                                   int64_t dstWidth, int64_t dstHeight, int64_t dstPitch);

/* ---- threads ---- */

/// 0 when there is no function or no thread.
TOV_CXX_API uint64_t MThreadCreate(void* (*run)(void*), void* argument);
/// Both wait for the thread to end. Each thread takes one of them, once.
TOV_CXX_API int32_t MThreadExit(uint64_t thread);
TOV_CXX_API int32_t MThreadDestory(uint64_t thread);

}  // namespace KNS_FOR_BOKEH

#endif

#endif
