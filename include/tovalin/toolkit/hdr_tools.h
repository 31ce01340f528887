/*
 * The toolkit below the HDR engine. Most hosts need none of it: hdr.h fuses two frames, hdr_frames.h more.
 *
 * `memory` is a handle of memory.h; what a function hands out goes back on the same one. Functions return
 * TOV_OK, or one of the codes in types.h. An image belongs to one thread at a time.
 */
#ifndef TOVALIN_HDR_TOOLS_H
#define TOVALIN_HDR_TOOLS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- images with pixels of their own ----
 * All planes lie in one block that begins at plane 0, with pitches that are multiples of 4. Half sides are
 * rounded down. Besides the formats of types.h these functions take 0x301 to 0x304 and 0x401 to 0x404 (3 or 4
 * bytes a pixel), 0x501 to 0x508, 0x601 to 0x608, 0xC00 to 0xDFF (2 bytes) and 0xE00 to 0xEFF (6 bytes).
 * A null rectangle is the whole image. */

typedef __tag_PXFR_OFFSCREEN KmeImageAOD;

/* `*image` is null after a failure. All pixels are 0. */
TOV_API int32_t KME_CreateImage_AOD(KmeImageAOD** image, int32_t width, int32_t height, uint32_t format,
                                    PlatMemHandle memory);
/* Gives a record of the caller's its pixels; KME_FreeImageData_AOD takes them back. */
TOV_API int32_t KME_CreateImage_AOD1(__tag_PXFR_OFFSCREEN* image, int32_t width, int32_t height,
                                     uint32_t format, PlatMemHandle memory);
/* Describes the caller's pixels. Writes as many planes and pitches as the format has, and checks nothing. */
TOV_API int32_t KME_SetImage_AOD(__tag_PXFR_OFFSCREEN* image, int32_t width, int32_t height, uint32_t format,
                                 uint8_t* const* planes, const int32_t* pitches);
TOV_API void KME_FreeImage_AOD(KmeImageAOD** image, PlatMemHandle memory);
TOV_API void KME_FreeImageData_AOD(__tag_PXFR_OFFSCREEN* image, PlatMemHandle memory);

TOV_API int32_t KME_CloneImage_AOD(KmeImageAOD** clone, const __tag_PXFR_OFFSCREEN* source,
                                   PlatMemHandle memory);
TOV_API int32_t KME_CloneImageROI_AOD(KmeImageAOD** clone, const __tag_PXFR_OFFSCREEN* source,
                                      const __tag_rect* part, PlatMemHandle memory);
TOV_API int32_t KME_CopyImage_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_PXFR_OFFSCREEN* source);
/* Between parts of equal size in images of one format. Corners should lie on whole chroma samples. 0xCxx and
 * 0xExx are refused with TOV_UNSUPPORTED. */
TOV_API int32_t KME_CopyImageROI_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_rect* to,
                                     const __tag_PXFR_OFFSCREEN* source, const __tag_rect* from);
/* The same from and to any corner: chroma goes to the samples that begin inside the part. */
TOV_API int32_t KME_CopyImageROIOddRect_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_rect* to,
                                            const __tag_PXFR_OFFSCREEN* source, const __tag_rect* from);
/* Keeps only the part, in the same block. */
TOV_API int32_t KME_CropImage_AOD(KmeImageAOD* image, const __tag_rect* part);
/* 1 when both have the same sides and format. Pixels aren't compared. */
TOV_API int32_t KME_IsImageEqual_AOD(const __tag_PXFR_OFFSCREEN* a, const __tag_PXFR_OFFSCREEN* b);

/* Y, U and V of a frame at an eighth of its size, into a 0x604 image: the body of a thread for one frame. */
typedef struct KmeDownSample {
    const __tag_PXFR_OFFSCREEN* source;
    KmeImageAOD* destination;
} KmeDownSample;
TOV_API int32_t KME_ThreadDownSamlple(const KmeDownSample* images);

/* ---- fusing planes by weights ----
 * Three exposures i1 to i3 and the part w1 to w3 of each, all of one size; where all weights are 0 the third
 * counts. Pitches are in elements. Arguments without a name aren't read. What can't get its memory leaves the
 * output as it was. */

TOV_API void KME_DirectFusion(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2, const uint8_t* i3,
                              uint8_t* out, int32_t width, int32_t height, int32_t pitch, const uint8_t* w1,
                              const uint8_t* w2, const uint8_t* w3, int32_t weightPitch);
/* The mean in 10 bits, as high and low bytes. */
TOV_API void KME_DirectFusionBayer(PlatMemHandle, const uint8_t* i1, const uint8_t* i2, const uint8_t* i3,
                                   uint8_t* outHigh, uint8_t* outLow, int32_t width, int32_t height,
                                   int32_t pitch, const uint8_t* w1, const uint8_t* w2, const uint8_t* w3,
                                   int32_t weightPitch);
/* Through Laplacian pyramids, without seams. Mode 1 mixes pixel by pixel. With mode 0, `contrast` other than
 * 0 raises dark levels and lowers bright ones a little. */
TOV_API void KME_MultiResolutionFusion(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2,
                                       const uint8_t* i3, uint8_t* out, int32_t width, int32_t height,
                                       int32_t pitch, const uint8_t* w1, const uint8_t* w2, const uint8_t* w3,
                                       int32_t, int32_t mode, int32_t contrast);
/* The same with four more bits inside. `levelDrop` 1 mixes pixel by pixel, more leaves out that many of the
 * coarsest levels. */
TOV_API void MultiResolutionFusion_MInt16(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2,
                                          const uint8_t* i3, uint8_t* out, int32_t width, int32_t height,
                                          int32_t pitch, const uint8_t* w1, const uint8_t* w2,
                                          const uint8_t* w3, int32_t, int32_t levelDrop);
/* Stretched over 12 bits; `outPitch` is in bytes. Mode 0: all levels, 1: pixel by pixel, 2: down to some ten
 * pixels. `params`, if given, has 11 numbers; 7 to 10 are shadows, midtones, highlights and contrast. Under
 * `mask`, if given, the mean becomes that of the third exposure. */
TOV_API void MultiResolutionFusion_MInt16_SHORT(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2,
                                                const uint8_t* i3, uint16_t* out, int32_t outPitch,
                                                int32_t width, int32_t height, int32_t inPitch,
                                                const uint8_t* w1, const uint8_t* w2, const uint8_t* w3,
                                                int32_t, int32_t mode, int32_t, int32_t,
                                                const int32_t* params, int32_t, const uint8_t* mask);

/* One step of those pyramids: to (width + 1) / 2 x (height + 1) / 2 pixels, and back. Expanding returns
 * `dst`. */
TOV_API void Reduce_2D(const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight,
                       uint8_t* dst, int32_t dstPitch);
TOV_API void Reduce_2D_MInt16(const int16_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight,
                              int16_t* dst, int32_t dstPitch);
TOV_API uint8_t* Expand_2D(uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                           const uint8_t* src, int32_t srcPitch);
TOV_API int16_t* Expand_2D_MInt16(int16_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                                  const int16_t* src, int32_t srcPitch);

/* Scales chroma for a luma that has gone from `oldY` to `newY`. */
TOV_API int32_t KME_AdjustUV(uint8_t* u, uint8_t* v, const uint8_t* oldY, const uint8_t* newY, int32_t width,
                             int32_t height, int32_t pitch);
/* Does nothing. */
TOV_API void KME_ReduceUV(void);

/* Weights where the exposures disagree: the one with the most votes dominates. Votes come as masks of the
 * weights' size, or as grids with a cell for 4 x 4 pixels; mind their order. No votes leave the weights. */
TOV_API int32_t KME_GhostPreMask8(PlatMemHandle memory, uint8_t* w1, uint8_t* w2, uint8_t* w3, int32_t width,
                                  int32_t height, int32_t weightPitch, const uint8_t* m1, const uint8_t* m3,
                                  const uint8_t* m2, int32_t maskPitch);
TOV_API int32_t KME_GhostPreMask(PlatMemHandle memory, uint8_t* w1, uint8_t* w2, uint8_t* w3, int32_t width,
                                 int32_t height, int32_t pitch, const uint8_t* q1, const uint8_t* q3,
                                 const uint8_t* q2, int32_t gridWidth, int32_t gridHeight, int32_t gridPitch);
/* Then gives faces, where plane 0 of `face` isn't 0, to the third exposure. Without `face` nothing happens.
 */
TOV_API int32_t KME_GhostPreMaskFace(PlatMemHandle memory, uint8_t* w1, uint8_t* w2, uint8_t* w3,
                                     int32_t width, int32_t height, int32_t pitch, const uint8_t* q1,
                                     const uint8_t* q3, const uint8_t* q2, const __tag_PXFR_OFFSCREEN* face,
                                     int32_t gridWidth, int32_t gridHeight, int32_t gridPitch);
/* Only spreads the grids over the pixels. */
TOV_API int32_t KME_FinalFusionMask(PlatMemHandle memory, uint8_t* out1, uint8_t* out2, uint8_t* out3,
                                    int32_t width, int32_t height, int32_t pitch, const uint8_t* q1,
                                    const uint8_t* q2, const uint8_t* q3, int32_t gridWidth,
                                    int32_t gridHeight, int32_t gridPitch);

/* ---- sharpening in place ----
 * By the difference to the mean over (2 radius + 1)^2 pixels. Pitches are in elements. */

/* Raises clear details by `strength` times some 4 %; faint ones less, edges not at all. */
TOV_API int32_t SharpnessImage8(PlatMemHandle memory, uint8_t* plane, int32_t width, int32_t height,
                                int32_t pitch, int32_t radius, int32_t strength);
/* Raises every difference alike; values may wrap around. */
TOV_API int32_t SharpnessImage16(PlatMemHandle memory, int16_t* plane, int32_t width, int32_t height,
                                 int32_t pitch, int32_t radius, int32_t strength);
/* `guide` has a factor for each pixel, without gaps: 512 keeps it, more sharpens, less smooths. */
TOV_API int32_t SharpnessImage8WithGuideMask(PlatMemHandle memory, uint8_t* plane, const int16_t* guide,
                                             int32_t width, int32_t height, int32_t pitch, int32_t radius);
/* Every second column of a half-wide chroma row, read from moved places; steps are in 1/2^(subShift + 4). */
TOV_API void KMF_BlendingImage422_P_UV_Line_256_x(int32_t limitX, int32_t limitY, int32_t dispX,
                                                  int32_t dispY, int32_t stepX, int32_t stepY, int32_t x0,
                                                  int32_t y, int32_t x1, int32_t pitch, const uint8_t* src,
                                                  uint8_t* out, int32_t subShift);

/* ---- planes ----
 * In place. Pitches are in elements; functions without one take packed planes. */

/* Means over (2 radius + 1)^2 pixels, edge pixels repeated outside. Mode 0 and 1: the mean, where 0 leaves
 * negative values as they are; 2: twice the mean, at most 255, or 256 with 16 bits; 3, for bytes only: the
 * larger of pixel and mean. Other modes change nothing, except that with 32 bits all but 0 are 1. */
TOV_API int32_t KME_BoxBlur_Byte(PlatMemHandle memory, uint8_t* plane, int32_t width, int32_t height,
                                 int32_t pitch, int32_t radius, uint32_t mode);
TOV_API int32_t KME_BoxBlur_Int8(PlatMemHandle memory, int8_t* plane, int32_t width, int32_t height,
                                 int32_t pitch, int32_t radius, uint32_t mode);
TOV_API int32_t KME_BoxBlur_Int16(PlatMemHandle memory, int16_t* plane, int32_t width, int32_t height,
                                  int32_t pitch, int32_t radius, uint32_t mode);
TOV_API int32_t KME_BoxBlur_Int32(PlatMemHandle memory, int32_t* plane, int32_t width, int32_t height,
                                  int32_t pitch, int32_t radius, uint32_t mode);

/* Shrinks and grows what isn't 0 by `n` steps along rows and columns, 1 to 253; the result is 0 or 255. */
TOV_API void KME_Erode_N(uint8_t* mask, int32_t pitch, int32_t width, int32_t height, int32_t n);
TOV_API void KME_Dilate_N(uint8_t* mask, int32_t pitch, int32_t width, int32_t height, int32_t n);

/* Copies into a plane with one more pixel on every side, which repeats the nearest one. */
TOV_API int32_t KME_ExtendSize_Int16(const int16_t* src, int16_t* dst, int32_t width, int32_t height);
TOV_API int32_t KME_ExtendSize_Int32(const int32_t* src, int32_t* dst, int32_t width, int32_t height);
/* Overwrite the border with the nearest pixels inside, or with white: 1 or `border` pixels on the left and at
 * the top, one more on the right and at the bottom; or all outside a rectangle. */
TOV_API int32_t SetExtendEdge_16(int16_t* plane, int32_t width, int32_t height);
TOV_API int32_t KME_SetExtendEdge_UInt8(uint8_t* plane, int32_t width, int32_t height);
TOV_API int32_t KME_SetExtendEdge_UInt8_size(uint8_t* plane, int32_t width, int32_t height, int32_t border);
TOV_API int32_t SetExtendEdgeWhite_UInt8(uint8_t* plane, int32_t width, int32_t height);
TOV_API int32_t KME_SetExtendEdgeByRect_UInt8(uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                                              int32_t left, int32_t right, int32_t top, int32_t bottom);
/* Values from 255 on become 255. */
TOV_API void KME_Convert16To8(const int16_t* src, uint8_t* dst, int32_t width, int32_t height,
                              int32_t srcPitch, int32_t dstPitch);

/* ---- threads and events ----
 * As in parallel.h. Events answer with 0, -1 for a failed system call, -2 for null. */

typedef struct KmeEvent KmeEvent;
TOV_API KmeEvent* KME_MEventCreate(void);
TOV_API int64_t KME_MEventDestroy(PlatMemHandle memory, KmeEvent* event);
TOV_API int64_t KME_MEventSignal(KmeEvent* event);
TOV_API int64_t KME_MEventWait(KmeEvent* event, int32_t timeout);
/* 0 when no thread can be had. Each is waited for exactly once, by either function; then forgotten. */
TOV_API uint64_t KME_MThreadCreate(void* (*start)(void*), void* argument);
TOV_API int64_t MWaitForSingleThread(uint64_t thread, uint32_t timeout);
TOV_API int64_t KME_MThreadExit(uint64_t thread);
TOV_API int64_t KME_MThreadDestory(uint64_t thread);

/* ---- levels ---- */

/* Linear light, 0 to 4095, of 8, 10 and 12-bit levels, which are encoded as in sRGB, and back to 8 bits. */
TOV_API extern const uint16_t KME_Degamma_Table[256];
TOV_API extern const uint16_t Test_Degamma_Table[256];
TOV_API extern const uint16_t KME_Degamma_Table10[1024];
TOV_API extern const uint16_t KME_Degamma_Table12[4096];
TOV_API extern const uint8_t KME_Gamma_Table8[4096];
/* 65536 / (i - 15); 256 up to i = 128, then falling to 35; the number of bits set in i. */
TOV_API extern const int32_t KME_1Y_16[255];
TOV_API extern const uint16_t KME_Ratio_Table[256];
TOV_API extern const uint8_t KME_Bit_Table[256];

/* 2^bits entries, bits up to 16, of x^(1/gamma) and of x^gamma, with a gentle foot. */
TOV_API void GammaEncode(uint16_t* table, uint32_t bits, float gamma);
TOV_API void DegammaEncode(uint16_t* table, uint32_t bits, float gamma);
/* 256 entries that bring the lower quartile of `hist` to that of `refHist`; `image` says how many pixels they
 * count. Mode 0; 1: one and a half times the level instead of brightening by a curve; 3: brightens clearly or
 * not at all; 256: leaves all levels. A `strength` below 1 exaggerates. */
TOV_API void KME_CalGammaTable(uint16_t* table, const uint32_t* refHist, const uint32_t* hist,
                               const __tag_PXFR_OFFSCREEN* image, int32_t mode, float strength);
/* 256 entries that bring the levels of one frame to those of another, by the deciles of their histograms.
 * `curveMode` 0 takes them as found, others limit the slope: 2 from the bright end, the rest from the dark
 * one. `brightToIdentity` bends the highlights to where they were. */
TOV_API int32_t KME_GetMatchTableY(uint8_t* table, const uint32_t* srcHist, const uint32_t* refHist,
                                   int32_t pixelCount, int32_t curveMode, int32_t brightToIdentity);
TOV_API int32_t KME_CorrectCurveY(int32_t* src, int32_t* ref, int32_t mode);

/* ---- local gain ----
 * Natural logarithms times 1024. Planes are packed. */

/* How much brighter or darker each place should become so that details show equally well everywhere. `lum` is
 * linear light, 0 to 16383, and holds its logarithm afterwards. `work` may be null. */
TOV_API int32_t KME_GenerateRetinexLogGain(PlatMemHandle memory, void* work, int16_t* lum, int32_t width,
                                           int32_t height, int16_t* gain);
/* What a gain g multiplies light with, at entry (uint16_t)g of 65536; `unity` stands for 1. */
TOV_API void KME_GenerateFillLighrGainLUT(uint16_t* table, int32_t strength, int32_t unity);
TOV_API void KME_GenerateFillLighrGainLUTForBayer(uint16_t* table, int32_t strength, int32_t unity);
TOV_API int32_t KME_TonemapGainLUT_test(PlatMemHandle memory, uint16_t* table, int32_t strength);

/* Its steps. `stats`: mean, minimum and maximum of a small copy. `scratch` may be null. */
TOV_API void KME_PyramidFilter(PlatMemHandle memory, int32_t* stats, const int16_t* src, int32_t width,
                               int32_t height, int16_t* dst, int32_t dstWidth, int32_t dstHeight,
                               int16_t* scratch, int32_t scratchCount);
TOV_API void KME_Downscale2x2(const int16_t* src, int32_t width, int32_t height, int16_t* dst,
                              int32_t dstWidth, int32_t dstHeight, double* mean);
TOV_API void KME_SmoothDoubleBlend(const int16_t* coarse, int32_t coarseWidth, int32_t coarseHeight,
                                   const int16_t* fineIn, int16_t* fineOut, int32_t fineWidth,
                                   int32_t fineHeight, int16_t* scratch, double coarseWeight,
                                   double fineWeight);
TOV_API int32_t KME_ImageMean(const int16_t* data, int32_t width, int32_t height, int32_t* low,
                              int32_t* high);
TOV_API int32_t KME_ImageMeanNoMax(const int16_t* data, int32_t width, int32_t height);
TOV_API int32_t KME_LogTable_mageMean(const int16_t* src, int16_t* dst, const int32_t* table, int32_t width,
                                      int32_t height);
TOV_API int32_t KME_LogTable_mageMean2(int16_t* data, const int32_t* table, int32_t width, int32_t height);
TOV_API void KME_Adjust_meanLogLum(int16_t* data, int32_t value, int32_t width, int32_t height);
TOV_API void KME_Generate_Score(const int16_t* log, const int16_t* smooth, int16_t* gain,
                                const int16_t* sigma, const int32_t* recip, int32_t width, int32_t height,
                                int32_t k);
TOV_API void KME_Downscale2x2_lines(const int16_t* row0, const int16_t* row1, int32_t count, int16_t* dst,
                                    int32_t* sum);
TOV_API void KME_Downscale2x2_lines_modified(const int16_t* row0, const int16_t* row1, int32_t count,
                                             int16_t* dst, int32_t* sum, int32_t offset);

TOV_C_END

#endif
