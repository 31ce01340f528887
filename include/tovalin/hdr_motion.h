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
#include "tovalin/hdr_tools.h"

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
 * TOV_LPI422H. Frames of a registered context are packed luma, with room for a third more behind it, where
 * smaller copies go. `levels` is how often they are halved at most; `*state` as above. The callback's answer
 * 6 ends the search with 6. `pitch` is the width of packed luma. */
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

TOV_C_END

#endif
