/*
 * How the frames of an HDR run have moved, and what has moved in them: the search for shifts, the comparison
 * of blocks, and what lies between. For hosts that replace a step; hdr_frames.h runs them all.
 *
 * The first frame is always the reference. A shift (dx, dy) says that the other frame, moved to the right by
 * dx and down by dy, matches it. Arguments without a name aren't read. Functions return TOV_OK or a status of
 * types.h, TOV_NO_MEMORY among them.
 */
#ifndef TOVALIN_HDR_MOTION_H
#define TOVALIN_HDR_MOTION_H

#include "tovalin/hdr_frames.h"
#include "tovalin/toolkit/hdr_tools.h"

TOV_C_BEGIN

/* ---- maps that hardly change with the exposure ----
 * A level of width x height samples is every 2^shift-th pixel both ways of a plane whose rows are `pitch`
 * bytes apart. `pixelBytes`: 1; 2 with luma first; 3 with luma in the middle, rows `pitch3` apart, shift 0.
 *
 * Bitmaps have one bit a sample, the first one lowest: is it above the threshold? Gradient maps have one byte
 * a sample: bit 0, clearly brighter above than below; bit 1, on the left than on the right. Rows are `stride`
 * bytes apart. `kind` 0 covers the level; 1 to 3 gather the centres of its 4 x 4 tiles in a map of a half, a
 * quarter or an eighth of its sides.
 *
 * `scratch` may be null; else a piece of it from *scratchOffset on is used, and the offset moves on. */

/* Adds the samples; of levels larger than 1024 both ways, one in 16. */
TOV_API int32_t KME_CalHistogramChannel(uint32_t* histogram, const uint8_t* data, int32_t shift, int32_t,
                                        int32_t, int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                        int32_t pixelBytes);
TOV_API int32_t KME_CalBinary(PlatMemHandle memory, const uint8_t* data, int32_t shift, int32_t, int32_t,
                              int32_t pitch, int32_t width, int32_t height, int32_t pitch3, uint8_t* bitmap,
                              int32_t stride, int32_t threshold, int32_t pixelBytes, uint8_t* scratch,
                              int32_t* scratchOffset);
TOV_API int32_t KME_CalBinaryInterleave(PlatMemHandle memory, const uint8_t* data, int32_t shift, int32_t,
                                        int32_t, int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                        uint8_t* bitmap, int32_t bitmapWidth, int32_t bitmapHeight,
                                        int32_t stride, int32_t threshold, int32_t kind, int32_t pixelBytes,
                                        uint8_t* scratch, int32_t* scratchOffset);
TOV_API int32_t KME_CalBinary_Grad(PlatMemHandle, const uint8_t* data, int32_t shift, int32_t, int32_t,
                                   int32_t pitch, int32_t width, int32_t height, int32_t, uint8_t* map,
                                   int32_t stride, int32_t, int32_t pixelBytes);
TOV_API int32_t KME_CalBinaryInterleave_Grad(PlatMemHandle, const uint8_t* data, int32_t shift, int32_t,
                                             int32_t, int32_t pitch, int32_t width, int32_t height, int32_t,
                                             uint8_t* map, int32_t bitmapWidth, int32_t bitmapHeight,
                                             int32_t stride, int32_t, int32_t kind, int32_t pixelBytes);

/* The maps of two or three frames. Thresholds part the reference's samples into halves and the others' alike.
 * `*state` says where they come from: 0, this level's samples; 1, the frames that were registered; 2, the
 * last call, as it is set afterwards. The third image may be null. */
TOV_API int32_t KME_ComputeBitmaps2Interleave(PlatMemHandle memory, KmeExpContext* context,
                                              const uint8_t* image1, const uint8_t* image2, int32_t shift,
                                              int32_t, int32_t, int32_t pitch, int32_t width, int32_t height,
                                              int32_t pitch3, uint8_t* bitmap1, uint8_t* bitmap2,
                                              int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride,
                                              int32_t kind, int32_t pixelBytes, int32_t* state);
TOV_API int32_t KME_ComputeBitmaps3Interleave(PlatMemHandle memory, KmeExpContext* context,
                                              const uint8_t* image1, const uint8_t* image2,
                                              const uint8_t* image3, int32_t shift, int32_t, int32_t,
                                              int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                              uint8_t* bitmap1, uint8_t* bitmap2, uint8_t* bitmap3,
                                              int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride,
                                              int32_t kind, int32_t pixelBytes, int32_t* state);
/* For blocks, with one of two sets of thresholds, so that two threads can search. `*state` 0: this level's
 * samples; else the last call. It is 1 afterwards. */
TOV_API int32_t KME_ComputeBitmaps3InterleaveLocal(
    PlatMemHandle memory, KmeExpContext* context, const uint8_t* image1, const uint8_t* image2,
    const uint8_t* image3, int32_t shift, int32_t, int32_t, int32_t pitch, int32_t width, int32_t height,
    int32_t pitch3, uint8_t* bitmap1, uint8_t* bitmap2, uint8_t* bitmap3, int32_t bitmapWidth,
    int32_t bitmapHeight, int32_t stride, int32_t kind, int32_t pixelBytes, int32_t* state, uint8_t* scratch,
    int32_t* scratchOffset, int32_t thresholdSet);
TOV_API int32_t KME_ComputeBitmaps2Interleave_Grad(PlatMemHandle, KmeExpContext*, const uint8_t* image1,
                                                   const uint8_t* image2, int32_t shift, int32_t, int32_t,
                                                   int32_t pitch, int32_t width, int32_t height, int32_t,
                                                   uint8_t* map1, uint8_t* map2, int32_t bitmapWidth,
                                                   int32_t bitmapHeight, int32_t stride, int32_t kind,
                                                   int32_t pixelBytes);
TOV_API int32_t KME_ComputeBitmaps3Interleave_Grad(PlatMemHandle, KmeExpContext*, const uint8_t* image1,
                                                   const uint8_t* image2, const uint8_t* image3,
                                                   int32_t shift, int32_t, int32_t, int32_t pitch,
                                                   int32_t width, int32_t height, int32_t, uint8_t* map1,
                                                   uint8_t* map2, uint8_t* map3, int32_t bitmapWidth,
                                                   int32_t bitmapHeight, int32_t stride, int32_t kind,
                                                   int32_t pixelBytes);

/* ---- comparing maps ----
 * `table` says what each byte counts: KME_Bit_Table counts differences. Counts leave out `margin` samples (1
 * in bitmaps) at each side, and those that a shift by (wx, wy) brings in from outside; with `tiled`, in each
 * of the map's 4 x 4 windows. */

/* Moves a map. Rows and bytes that nothing is moved to keep their content; where the maps are two, those of a
 * bitmap are set first. */
TOV_API int32_t KME_Translate(PlatMemHandle memory, const uint8_t* src, uint8_t* dst, int32_t, int32_t height,
                              int32_t stride, int32_t dx, int32_t dy);
TOV_API int32_t KME_Translate_Grad(PlatMemHandle memory, const uint8_t* src, uint8_t* dst, int32_t width,
                                   int32_t height, int32_t stride, int32_t dx, int32_t dy);
TOV_API int32_t KME_XOR(const uint8_t* a, const uint8_t* b, uint8_t* out, int32_t, int32_t rows,
                        int32_t cols);
TOV_API int32_t KME_OR(const uint8_t* a, const uint8_t* b, uint8_t* out, int32_t, int32_t rows, int32_t cols);
/* `b` moved by (dx, dy), where it covers `a`. */
TOV_API int32_t KME_XOR_Grad(const uint8_t* a, const uint8_t* b, uint8_t* out, int32_t, int32_t rows,
                             int32_t cols, int32_t dx, int32_t dy);
TOV_API uint32_t KME_CountNonZero(const uint8_t* bits, int32_t width, int32_t height, int32_t stride,
                                  const uint8_t* table, int32_t wx, int32_t wy, int32_t tiled);
TOV_API uint32_t KME_CountNonZero_Grad(const uint8_t* map, int32_t width, int32_t height, int32_t stride,
                                       const uint8_t* table, int32_t wx, int32_t wy, int32_t tiled,
                                       int32_t margin);

/* ---- shifts of whole frames, from small sizes to large ones ----
 * `format` is a layout with 8-bit luma: TOV_YUYV, TOV_UYVY, TOV_I420, TOV_I422H, TOV_NV12, TOV_NV21 or
 * TOV_LPI422H. The images are luma alone (KME_CropImageToGrayImage), rows without gaps, with room for a third
 * more behind it, where smaller copies go. `levels` is how often they are halved at most; `*state` as above.
 * The callback's answer 6 ends the search with 6. */
TOV_API int32_t KME_DownSampleAlignment2Image(PlatMemHandle memory, KmeExpContext* context, uint8_t* image1,
                                              uint8_t* image2, uint32_t format, int32_t shift,
                                              int32_t fullWidth, int32_t, int32_t pitch, int32_t width,
                                              int32_t height, int32_t pitch3, int32_t* dx, int32_t* dy,
                                              int32_t* state, int32_t levels, int32_t,
                                              KmeProgressCallback progress, void* userData);
/* The third image may be null; its shift is 0 then. */
TOV_API int32_t KME_DownSampleAlignment3Image(PlatMemHandle memory, KmeExpContext* context, uint8_t* image1,
                                              uint8_t* image2, uint8_t* image3, uint32_t format,
                                              int32_t shift, int32_t fullWidth, int32_t, int32_t pitch,
                                              int32_t width, int32_t height, int32_t pitch3, int32_t* dx2,
                                              int32_t* dy2, int32_t* dx3, int32_t* dy3, int32_t* state,
                                              int32_t levels, int32_t, KmeProgressCallback progress,
                                              void* userData);
/* Blocks of frames, where they lie; two threads may search with different sets of thresholds. */
TOV_API int32_t KME_DownSampleAlignment3ImageLocal(
    PlatMemHandle memory, KmeExpContext* context, uint8_t* image1, uint8_t* image2, uint8_t* image3, uint32_t,
    int32_t shift, int32_t, int32_t, int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
    int32_t* dx2, int32_t* dy2, int32_t* dx3, int32_t* dy3, int32_t* state, int32_t levels,
    int32_t twoBytePixels, uint8_t* scratch, int32_t* scratchOffset, int32_t thresholdSet, void*, void*);

/* The luma of a part of a frame, black outside it. Other formats leave `dst` as it was. */
TOV_API int32_t KME_CropImageToGrayImage(const uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                                         uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch,
                                         int32_t left, int32_t top, uint32_t format);
/* Means of 2 x 2 samples, in rows without gaps. */
TOV_API int32_t KME_CreateDownImage(const uint8_t* src, int32_t srcPitch, int32_t, uint8_t* dst,
                                    int32_t dstWidth, int32_t dstHeight);

/* ---- one frame and the reference, by corners ----
 * Frames are registered; KME_PostProcessFrames does this for each. */

/* Takes the frame once more, moves its reduced copy onto the reference, and keeps how blocks of the frame
 * have moved. A frame that can't be aligned is marked, which RunHDR answers for. The callback hears the
 * context's progress. */
TOV_API int32_t KME_Align2ImagesByOpticalFlow(PlatMemHandle, KmeExpContext* context, int32_t frameIndex,
                                              KmeProgressCallback progress, void* userData);
/* Marks a frame whose middle, or whose face in pixels of the reduced frame, is still far off. */
TOV_API int32_t KME_LocalAlignThumb(PlatMemHandle, KmeExpContext* context, int32_t frameIndex,
                                    const __tag_rect* face, KmeProgressCallback, void*);
/* Forgets the reference's corners. */
TOV_API int32_t KME_FreeOpticalFlowMemory(PlatMemHandle, KmeExpContext* context);
/* Sets the blocks' offsets from a coarse field of motion instead, which is smoothed over the whole frame. The
 * callback's answer 6 is the status. */
TOV_API int32_t CalculateDifferenceImage(PlatMemHandle, KmeExpContext* context, int32_t frameIndex,
                                         KmeProgressCallback progress, void* userData);

/* ---- how three frames have moved ----
 * `frames` are those that were registered; two frames, and layouts that can't be searched, are left alone
 * with TOV_OK. Shifts are four numbers: dx and dy of the darkest frame, then of the brightest. The steps
 * follow each other: Global, Local1 and Local2, on two threads if need be, and Local_Post. */

TOV_API int32_t KME_AlignmentByRef_Global(PlatMemHandle memory, KmeExpContext* context,
                                          const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                          int32_t* shifts, KmeProgressCallback progress, void* userData);
/* The same with planes of luma, or of pixels that begin with or contain it. `plane3` may be null. */
TOV_API int32_t KME_Alignment3Image_Global(PlatMemHandle, KmeExpContext* context, uint8_t* refPlane,
                                           uint8_t* plane2, uint8_t* plane3, uint32_t format, int32_t width,
                                           int32_t height, int32_t pitch, int32_t* dx2, int32_t* dy2,
                                           int32_t* dx3, int32_t* dy3, KmeProgressCallback progress,
                                           void* userData);
/* Which frame the merge takes each cell from. */
TOV_API int32_t KME_AlignmentByRef_Local1(PlatMemHandle, KmeExpContext* context,
                                          const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                          const int32_t* shifts, KmeProgressCallback, void*);
TOV_API int32_t KME_AlignmentByRef_Local2(PlatMemHandle, KmeExpContext* context,
                                          const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                          const int32_t* shifts, KmeProgressCallback, void*);
TOV_API int32_t KME_AlignmentByRef_Local_Post(PlatMemHandle, KmeExpContext* context,
                                              const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                              const int32_t* shifts, KmeProgressCallback, void*);
/* The same as stages of KME_AlignHighDynamicRangeImage (hdr_frames.h), with shifts that stay in the context.
 * The first one measures the frames, which needn't be registered; the others may run side by side. */
TOV_API int32_t KME_AlignHighDynamicRangeImage_Stage1(PlatMemHandle memory, KmeExpContext* context,
                                                      const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                      int32_t frameCount, int64_t, int64_t, int64_t,
                                                      KmeProgressCallback progress, void* userData);
TOV_API int32_t KME_AlignHighDynamicRangeImage_Stage2_1(PlatMemHandle memory, KmeExpContext* context,
                                                        const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                        int32_t frameCount, int64_t, int64_t, int64_t,
                                                        KmeProgressCallback, void*);
TOV_API int32_t KME_AlignHighDynamicRangeImage_Stage2_2(PlatMemHandle memory, KmeExpContext* context,
                                                        const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                        int32_t frameCount, int64_t, int64_t, int64_t,
                                                        KmeProgressCallback, void*);
/* What the merge needs without these steps: the cells' corrections, and no weights. */
TOV_API int32_t KME_AdjustImages(PlatMemHandle, KmeExpContext* context);

/* ---- light ---- */

/* How often the longer side is halved until it is at most `limit`. */
TOV_API int32_t KME_ShiftSize(int32_t a, int32_t b, int32_t limit);
/* Points 1 to n: the level where k / n of `total` samples have been met. */
TOV_API void KME_GetPointsFromHistogram(uint32_t* points, uint32_t n, const uint32_t* histogram,
                                        uint32_t total);
/* Ascending 12-bit levels to those of a gentle curve; `keepFirst` 0 begins it at 0. Returns `out`. */
TOV_API uint32_t* KME_MatchPoints(uint32_t* out, const uint32_t* in, int32_t n, int32_t keepFirst);
/* 4096 entries through n of 17 points, times 2^shift. */
TOV_API int32_t KME_GenerateAndSetCurve(uint16_t* curve, const uint32_t* xs, const uint32_t* ys, int32_t n,
                                        int32_t shift);
/* How far the mean of a colour is from the reference's. */
TOV_API int32_t KME_GetUVTable(KmeExpContext* context, const uint32_t* histA, const uint32_t* histB,
                               const uint32_t* histRef, const void*, uint32_t* offA, uint32_t* offB,
                               uint32_t* offZero);
/* From which level of the reference on the darkest frame (second), and up to which the brightest (third)
 * counts, with the ramps between; also sets the context's tone curves. Histograms hold `count` samples. */
TOV_API int32_t KME_GetHighlightShadowY_Old(PlatMemHandle, KmeExpContext* context, const uint32_t* hist2,
                                            const uint32_t* hist3, const uint32_t* histRef, uint32_t count,
                                            int32_t* highlightLevel, int32_t* highlightStartLevel,
                                            int32_t* highlightSlope, int32_t* shadowFullLevel,
                                            int32_t* shadowLevel, int32_t* shadowSlope);
/* The same from the registered frames, and how far their colours are apart. */
TOV_API int32_t KME_CalMatchTable(PlatMemHandle, KmeExpContext* context);

/* ---- cells of 32 x 32 pixels ---- */

/* Which frames the scene needs besides the reference: 1 the darkest, 2 the brightest, 3 both. */
TOV_API int32_t KME_CheckNormalLumImage(PlatMemHandle, KmeExpContext* context, uint32_t* mode);
/* Moves means of cells by pixels; those of a frame, or of all and into what corrects the exposures. */
TOV_API int32_t TransformValueBasedGlobalShift(PlatMemHandle, KmeExpContext* context, uint16_t* cells,
                                               int32_t dx, int32_t dy);
TOV_API int32_t KME_TransformBlockLum_Low(PlatMemHandle, KmeExpContext* context, int32_t dx, int32_t dy);
TOV_API int32_t KME_TransformBlockLum_Over(PlatMemHandle, KmeExpContext* context, int32_t dx, int32_t dy);
TOV_API int32_t KME_RefineBlockImage(PlatMemHandle, KmeExpContext* context, int32_t dx2, int32_t dy2,
                                     int32_t dx3, int32_t dy3);
/* b -= a. */
TOV_API int32_t KME_UVOverChange(const uint16_t* a, uint16_t* b, int32_t width, int32_t height);
/* Fills a map of blocks, with a border of one, between column 1 and the last but two, which were measured on
 * all rows but the first and the last two; `useMiddle`: so was the middle one. Slopes may be null. */
TOV_API int32_t KME_InterplateLocalOffset(int32_t* map, int32_t mapWidth, int32_t mapHeight,
                                          int32_t useMiddle, double* leftSlope, double* rightSlope);

/* ---- comparing a block of 8 x 8 cells ----
 * `which`, 0 or 1, is the context's place for the results, so that two threads can work. Weights are 0 to
 * 256; -1 says that a frame shows something else, -2 that something has moved. Second: the darkest frame;
 * third: the brightest, which may be null. */

TOV_API int32_t KME_CalNormalBlockLum(KmeExpContext* context, int32_t cellsX, int32_t cellsY, int32_t blockX,
                                      int32_t blockY, uint32_t* brightFlag, int32_t which);
/* Whether what is brighter than a bright cell's mean is very bright; cells without such pixels keep theirs.
 */
TOV_API int32_t KME_CalAverageVariance(const int16_t* cellLum, int32_t cellsX, int32_t cellsY,
                                       const uint8_t* image, int32_t width, int32_t height, int32_t pitch,
                                       int32_t, int32_t, int32_t, uint8_t* flags);
/* Every second pixel of rows up to startRow + rows of a cell, `other` through `table`. */
TOV_API int32_t KME_CalDifference_low(const uint8_t* ref, int32_t, int32_t pitch, int32_t rows, int32_t cellX,
                                      int32_t startRow, int32_t cellWidth, const uint8_t* other,
                                      const uint8_t* table, int32_t, int32_t, int32_t dx, int32_t dy,
                                      uint32_t* count, uint32_t* sum, uint32_t* big, int32_t, int32_t,
                                      uint32_t* refSaturated);
TOV_API int32_t KME_CalDifference_over_Old(const uint8_t* ref, int32_t limitX, int32_t pitch, int32_t rows,
                                           int32_t cellX, int32_t startRow, int32_t cellWidth,
                                           const uint8_t* other, const uint8_t* table, int32_t dx, int32_t dy,
                                           uint32_t* count, uint32_t* sum, uint32_t* otherSaturated,
                                           uint32_t* big);
TOV_API int32_t KME_CalDifference_For_3_Old(KmeExpContext* context, int32_t cellsX, int32_t cellsY,
                                            const uint8_t* ref, const uint8_t* second, const uint8_t* third,
                                            int32_t, int32_t, int32_t, int32_t width, int32_t height,
                                            int32_t pitch, int32_t dx2, int32_t dy2, int32_t dx3, int32_t dy3,
                                            int32_t which);
/* Looks at one of the other frames only in each cell. */
TOV_API int32_t KME_CalDifference_For_3_fast(KmeExpContext* context, int32_t cellsX, int32_t cellsY,
                                             const uint8_t* ref, const uint8_t* second, const uint8_t* third,
                                             int32_t, int32_t, int32_t, int32_t width, int32_t height,
                                             int32_t pitch, int32_t dx2, int32_t dy2, int32_t dx3,
                                             int32_t dy3, int32_t which);
/* By the reference's level alone. */
TOV_API int32_t KME_CalDifference_For_2(KmeExpContext* context, int32_t cellsX, int32_t cellsY,
                                        const uint8_t*, const uint8_t*, int32_t, int32_t, int32_t, int32_t dx,
                                        int32_t dy, int32_t which);
/* The rule for as many frames as were registered. */
TOV_API int32_t KME_CalDifference(KmeExpContext* context, int32_t cellsX, int32_t cellsY, const uint8_t* ref,
                                  const uint8_t* second, const uint8_t* third, int32_t, int32_t, int32_t,
                                  int32_t width, int32_t height, int32_t pitch, int32_t dx2, int32_t dy2,
                                  int32_t dx3, int32_t dy3, int32_t which);

/* ---- grids of weights, with a border of one cell ---- */

TOV_API int32_t KME_SetCombineBlock(uint16_t* plane, int32_t w, int32_t h, const uint16_t* blockMap,
                                    int32_t sx, int32_t sy, int32_t bx, int32_t by);
/* What a frame that was moved by (dx, dy) pixels doesn't cover repeats what it does. */
TOV_API int32_t KME_FillEdgeCombineBlock(uint16_t* plane, int32_t w, int32_t h, int32_t blockMapCols,
                                         int32_t blockMapRows, int32_t sx, int32_t sy, int32_t dx,
                                         int32_t dy);
TOV_API int32_t KME_RemoveIsolateBlock_Old(const int16_t* in, int16_t* out, int32_t w, int32_t h);
/* Gives every cell some weight. `p2` may be null. */
TOV_API int32_t KME_CheckZeroBlock(uint16_t* p0, int16_t* p1, int16_t* p2, int32_t w, int32_t h);
/* 255 to one of three planes, 0 to the others. */
TOV_API int32_t KME_SetBlockValue(uint16_t* a, uint16_t* b, uint16_t* c, int32_t width, int32_t height,
                                  int32_t which);
TOV_API int32_t KME_SetBlockValue_MByte(uint8_t* a, uint8_t* b, uint8_t* c, int32_t width, int32_t height,
                                        int32_t which);
/* The least value around a cell where that is at most `threshold`. */
TOV_API void KME_MorphErosion(const uint16_t* in, uint16_t* out, int32_t w, int32_t h, int32_t p,
                              int32_t radius, int32_t threshold);

/* ---- what has moved ----
 * Marks in grids of weights: -1 mismatch, -2 ghost, -3 this frame takes over; 1 is clipped. Rows are `p`
 * cells apart. */

/* Settles the marks of the darkest (p1) and the brightest frame (p2, may be null) with the reference (p0).
 * `scratch` is as large. */
TOV_API int32_t KME_GhostLowExposure_Old(PlatMemHandle, KmeExpContext* context, int16_t* p1, int16_t* p0,
                                         int16_t* p2, uint16_t* scratch, int32_t w, int32_t h, int32_t p);
/* Labels all cells that are connected with the seed and, with mode 2, equal to `value`; 1, at most; 0, at
 * least. Returns their number; 0 for bad arguments and without memory. */
TOV_API int32_t KME_SegRegionGrowLabel(PlatMemHandle memory, const int16_t* map, int32_t w, int32_t h,
                                       int32_t p, uint16_t* labels, int32_t label, int32_t seedX,
                                       int32_t seedY, int32_t connectivity, int32_t value, int32_t* minX,
                                       int32_t* maxX, int32_t* minY, int32_t* maxY, int32_t mode);
/* Marked cells in a box where the reference is very bright, and whether weights enclose it. */
TOV_API int32_t KME_SetRegionGhostLight(PlatMemHandle, KmeExpContext* context, const int16_t* map, int32_t w,
                                        int32_t h, int32_t p, int32_t minX, int32_t maxX, int32_t minY,
                                        int32_t maxY, uint32_t* enclosed);
/* Mode 0: cells of a region where the reference is all but black, and other counts; mode 1: clipped cells. */
TOV_API int32_t KME_GetRegionGhostShadow(PlatMemHandle, KmeExpContext* context, const uint16_t* map,
                                         int32_t w, int32_t h, int32_t p, const uint16_t* labels,
                                         int32_t label, int32_t minX, int32_t maxX, int32_t minY,
                                         int32_t maxY, uint32_t* ones, uint32_t* ghostMarks,
                                         uint32_t* darkOutside, int32_t mode);
/* Give a region's cells in a box a value: only if it holds ghosts; or with `extend`, also cells above and
 * below columns that it mostly fills. */
TOV_API int32_t KME_SetRegionGhostLabel_Old(PlatMemHandle, int16_t* map, int32_t, int32_t, int32_t p,
                                            uint16_t* labels, int32_t label, int32_t value, int32_t x0,
                                            int32_t x1, int32_t y0, int32_t y1);
TOV_API int32_t KME_SetRegionGhostLabel(PlatMemHandle, uint16_t* map, int32_t w, int32_t h, int32_t p,
                                        uint16_t* labels, int32_t label, int32_t value, int32_t x0,
                                        int32_t x1, int32_t y0, int32_t y1, int32_t extend);
/* Close short gaps between marks under a marked row: in the darkest frame's grid, and in the brightest's.
 * Return `map`. */
TOV_API int16_t* KME_CheckLowDiff(int16_t* map, int32_t w, int32_t h, int32_t p, int32_t, int32_t);
TOV_API int16_t* KME_CheckOverDiff(int16_t* map, int32_t w, int32_t h, int32_t p, int32_t);
/* Take over what isn't marked. Mode 1 lets ghosts be replaced, too, gives `ref` its full weight where another
 * frame takes over, and adds how often that was kept out. */
TOV_API void KME_CopyLowGhostBlock(uint16_t* dst, const uint16_t* src, int32_t w, int32_t h, int32_t p);
TOV_API void KME_CopyGhostBlock(uint16_t* dst, const int16_t* src, uint16_t* ref, int32_t w, int32_t h,
                                int32_t p, int32_t mode, uint32_t* count);

TOV_C_END

#endif
