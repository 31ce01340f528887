/*
 * How the HDR engine brings frames onto each other, step by step. Hosts need none of it to fuse frames: hdr.h
 * and hdr_frames.h align by themselves.
 *
 *     KmeFeatureTrack* track = KME_CreateTrack(memory, &first, 5, 4, 5, 128, x1, y1);
 *     KME_GlobalMatch(track, &second, x2, y2, 0);
 *     ... keep the points with results0[i] from 0 to 44, fit a model to them, move the second frame by it ...
 *     KME__FreeTrack(memory, track);
 *
 * `memory` is a handle of memory.h; what a function hands out goes back on the same one. "Gray" images have
 * their pixels or luma in an 8-bit plane 0. Functions return TOV_OK or one of the codes in types.h, unless
 * they say otherwise.
 */
#ifndef TOVALIN_HDR_ALIGNMENT_H
#define TOVALIN_HDR_ALIGNMENT_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- small images ----
 * Pitches are the width, rounded up to a multiple of 4. The pixels of a new image aren't set, and null when
 * there was no memory for them. */

typedef struct KmeImageU8 {
    int32_t width, height, pitch;
    uint8_t* data;
} KmeImageU8;
typedef struct KmeImageS8 {
    int32_t width, height, pitch;
    int8_t* data;
} KmeImageS8;
typedef struct KmeImageS32 { /* without gaps */
    int32_t width, height;
    int32_t* data;
} KmeImageS32;

TOV_API KmeImageU8* KME_CreateImageU8(PlatMemHandle memory, int32_t width, int32_t height);
TOV_API KmeImageS8* KME_CreateImageS8(PlatMemHandle memory, int32_t width, int32_t height);
TOV_API KmeImageS32* KME_CreateImageS32(PlatMemHandle memory, int32_t width, int32_t height);
TOV_API void KME__FreeImageU8(PlatMemHandle memory, KmeImageU8* image);
TOV_API void KME__FreeImageS8(PlatMemHandle memory, KmeImageS8* image);
TOV_API void KME__FreeImageS32(PlatMemHandle memory, KmeImageS32* image);
/* The product of two images, as large as `b`. Null when `a` is smaller. */
TOV_API KmeImageS32* KME_CreateWeightImage32(PlatMemHandle memory, const KmeImageU8* a, const KmeImageU8* b);

/* Half the size: means of 3 x 3 pixels, weighted 1 2 1 both ways. Null `scratch` is refused, but it isn't
 * used. TOV_INVALID when `dst` is more than half as large as `src`. */
TOV_API int32_t KME_CalcDownSample(uint32_t* scratch, const KmeImageU8* src, KmeImageU8* dst);
TOV_API int32_t KME_CalcDownSample32(uint32_t* scratch, const KmeImageS32* src, KmeImageS32* dst);
/* An eighth of the Sobel gradients, rounded down, and `half` (may be null) as above. Does nothing without
 * `scratch`. TOV_INVALID unless `src`, `dx` and `dy` have one size and pitch. */
TOV_API int32_t KME_CalcDownSampleAndDxDy(uint32_t* scratch, const KmeImageU8* src, KmeImageS8* dx,
                                          KmeImageS8* dy, KmeImageU8* half);
TOV_API int32_t KME_CalcDownSampleAndDxDy32(uint32_t* scratch, const KmeImageS32* src, KmeImageS32* dx,
                                            KmeImageS32* dy, KmeImageS32* half);

/* ---- points ----
 * Pyramids are arrays of images, each half as large as the one before. */

/* Corners at least `minDist` pixels apart, at most `perCell` from each cell of a grid over `part` (null: the
 * whole image) and `maxPoints` in all; the strongest stay. Looks only at level 0. Returns their number, 0
 * without memory. */
TOV_API int32_t KME_CalcHarrisPoints(PlatMemHandle memory, KmeImageU8* const* levels,
                                     KmeImageS8* const* dxLevels, KmeImageS8* const* dyLevels,
                                     int32_t minDist, int32_t gridCols, int32_t gridRows, int32_t perCell,
                                     int32_t maxPoints, int32_t* xs, int32_t* ys, const __tag_rect* part);

/* 256 bits that describe the surroundings of a pixel, whatever their brightness: bit k % 8 of byte k / 8 says
 * which of two places is brighter. Edge pixels repeat outside. Returns `out`, or null for null. */
TOV_API uint8_t* KME_ExtractBriefDescriptor(const uint8_t* data, int32_t pitch, int32_t width, int32_t height,
                                            int32_t x, int32_t y, uint8_t* out);
/* How many bits differ; 256 for null. */
TOV_API int32_t KME_GetHammingDist(const uint8_t* a, const uint8_t* b);
TOV_API int32_t KME_GetBriefDist(const uint8_t* data1, int32_t pitch1, int32_t width1, int32_t height1,
                                 const uint8_t* data2, int32_t pitch2, int32_t width2, int32_t height2,
                                 int32_t x1, int32_t y1, int32_t x2, int32_t y2);
TOV_API int32_t KME_GetImageBriefDist(const __tag_PXFR_OFFSCREEN* image1, const __tag_PXFR_OFFSCREEN* image2,
                                      int32_t x1, int32_t y1, int32_t x2, int32_t y2);

/* Means of the products of the gradients around a pixel, up to `radius` away. */
typedef struct KmeGradientTensor {
    double xx, xy, yx, yy;
} KmeGradientTensor;
TOV_API KmeGradientTensor CalcGradientTensor(const KmeImageS8* dx, const KmeImageS8* dy, int32_t x, int32_t y,
                                             int32_t radius);
/* Follows a point of one picture into another, exact to 1/16 pixel, with windows of (2 radius + 1)^2 pixels.
 * Returns -1 for a lost point, which keeps its place; else how many bits of `refDescriptor` differ from the
 * descriptor found there, which goes to `newDescriptor`, or 0 when either is null. `det`, if given, says how
 * much structure the window has. */
TOV_API int32_t TrackGrayPoint(KmeImageU8* const* refLevels, KmeImageS8* const* dxLevels,
                               KmeImageS8* const* dyLevels, KmeImageU8* const* newLevels, int32_t levelCount,
                               int32_t radius, float* outX, float* outY, const uint8_t* refDescriptor,
                               uint8_t* newDescriptor, int32_t* det, float x, float y);
/* The same for many points, with 32 bytes for each descriptor. Returns how many weren't lost. */
TOV_API int32_t KME_GrayOpticalFlow(KmeImageU8* const* refLevels, KmeImageS8* const* dxLevels,
                                    KmeImageS8* const* dyLevels, KmeImageU8* const* newLevels,
                                    int32_t levelCount, int32_t radius, const float* xs, const float* ys,
                                    int32_t count, float* outX, float* outY, int32_t* results,
                                    const uint8_t* refDescriptors, uint8_t* newDescriptors);
/* The same from two gray images of one size; `results` may be null. 0 also without memory. */
TOV_API int32_t KME_BlockMatch(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image1,
                               const __tag_PXFR_OFFSCREEN* image2, const float* xs, const float* ys,
                               float* outX, float* outY, int32_t* results, int32_t* dets, int32_t count);

/* ---- features of a frame, found again in others ----
 * Calls with different thread indices may match at the same time, unless they update. */

typedef struct KmeFeatureTrack {
    KmeImageU8* levels[8];
    KmeImageU8** threadLevels0; /* fields with a 0 are those of thread 0 */
    KmeImageU8* threadLevels[8][8];
    KmeImageS8* dxLevels[8];
    KmeImageS8* dyLevels[8];
    int32_t levelCount;
    int32_t threadCount;
    int32_t gridCols, gridRows;
    int32_t perCell;
    float *refX, *refY; /* where the points are in the reference */
    float *trackedX0, *trackedY0;
    uint32_t* scratch[8];
    float *trackedX[8], *trackedY[8]; /* where they are in the last frame matched */
    int32_t* results[8];              /* -1: lost; else how many bits of the descriptors differ, 0 to 256 */
    int32_t* results0;
    uint8_t* refDescriptors; /* 32 bytes for each point */
    uint8_t* newDescriptors0;
    uint8_t* newDescriptors[8];
    int32_t maxPoints;
    int32_t pointCount;
} KmeFeatureTrack;

/* Finds corners, `perCell` in each cell of a grid whose larger count goes along the longer side, and at most
 * `maxPoints`. The outputs may be null. Null without memory, and for more than 8 threads. */
TOV_API KmeFeatureTrack* KME_CreateTrack(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                         int32_t gridA, int32_t gridB, int32_t perCell, int32_t maxPoints,
                                         float* outX, float* outY);
TOV_API KmeFeatureTrack* KME_CreateTrackMT(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                           int32_t gridA, int32_t gridB, int32_t perCell, int32_t maxPoints,
                                           int32_t threadCount, float* outX, float* outY);
/* Looks for the points in an image of the reference's size and about its brightness. Returns how many weren't
 * lost; 0 for an image of another size. With `update`, and one thread, the image becomes the reference. */
TOV_API int32_t KME_GlobalMatch(KmeFeatureTrack* track, const __tag_PXFR_OFFSCREEN* image, float* outX,
                                float* outY, int32_t update);
TOV_API int32_t KME_GlobalMatchMT(KmeFeatureTrack* track, const __tag_PXFR_OFFSCREEN* image, float* outX,
                                  float* outY, int32_t threadIndex, int32_t update);
/* Takes another reference of the same size, with the given points or, without any, with its own corners.
 * Returns their number. 0, with the track as it was, for an image of another size and more than maxPoints. */
TOV_API int32_t KME_ResetTrack(PlatMemHandle memory, KmeFeatureTrack* track,
                               const __tag_PXFR_OFFSCREEN* image, const float* xs, const float* ys,
                               int32_t count);
TOV_API int32_t KME_GetRefPoints(const KmeFeatureTrack* track, float* outX, float* outY);
TOV_API void KME__FreeTrack(PlatMemHandle memory, KmeFeatureTrack* track);

/* ---- brightness ---- */

/* 256 entries that bring the levels of one frame to those of another, by a smooth curve through the
 * twentieths of their histograms; each counts `pixelCount` pixels. All 0 when they hold too few levels for
 * one. Features are found in frames of different exposure only after this, or after KME_GetMatchTableY of
 * hdr_tools.h. */
TOV_API int32_t KME_GetMatchTableByHist(uint8_t* table, const uint32_t* srcHist, const uint32_t* refHist,
                                        int32_t pixelCount);

/* ---- models of the motion between two frames ----
 * The point (x1[i], y1[i]) of one frame was found at (x2[i], y2[i]) in the other; many may be wrong. The fits
 * look for the model that explains most, and always find the same one. `work` has 5 n words; the functions
 * that end with H get it from `memory` and answer with TOV_NO_MEMORY when there is none.
 *
 * A perspective model is `linear` {a, b, c, d}, `translation` {tx, ty} and `projective` {g, h}: it maps (x,
 * y) to ((a x + b y + tx) / w, (c x + d y + ty) / w) with w = 1 - g x - h y. */

/* For what a hand moves between two shots: frames whose scale changes by less than 5 % and that turn by less
 * than 4 degrees. 0; -1: no such model; -2: too few points, or too few agree; -3: all in one place or on a
 * line. After a failure the model is the best guess, without any the identity. */
TOV_API int32_t KME_RansacPerspective(uint32_t* work, int32_t width, int32_t height, const float* x1,
                                      const float* y1, const float* x2, const float* y2, int32_t n,
                                      double linear[4], double translation[2], double projective[2]);
TOV_API int32_t KME_RansacPerspectiveH(PlatMemHandle memory, int32_t width, int32_t height, const float* x1,
                                       const float* y1, const float* x2, const float* y2, int32_t n,
                                       double linear[4], double translation[2], double projective[2]);
/* Any affine map, without `projective`. TOV_INVALID for fewer than four points, 3 when fewer than eight, or a
 * fifth of them, agree. */
TOV_API int32_t KME_RansacAffine(uint32_t* work, int32_t width, int32_t height, const float* x1,
                                 const float* y1, const float* x2, const float* y2, int32_t n,
                                 double linear[4], double translation[2]);
TOV_API int32_t KME_RansacAffineH(PlatMemHandle memory, int32_t width, int32_t height, const float* x1,
                                  const float* y1, const float* x2, const float* y2, int32_t n,
                                  double linear[4], double translation[2]);
/* `model` {g, h, k, s} maps (x, y) to ((x - s y + tx) / w, (s x + y + ty) / w) with w = g x + h y + k.
 * `projective` repeats g and h. 0; -1: no model; -2: too few points; -3: all in one place. */
TOV_API int32_t KME_RansacSimilarPerspective(uint32_t* work, int32_t width, int32_t height, const float* x1,
                                             const float* y1, const float* x2, const float* y2, int32_t n,
                                             double model[4], double translation[2], double projective[2]);
TOV_API int32_t KME_RansacSimilarPerspectiveH(PlatMemHandle memory, int32_t width, int32_t height,
                                              const float* x1, const float* y1, const float* x2,
                                              const float* y2, int32_t n, double model[4],
                                              double translation[2], double projective[2]);
/* Marks the points on which three views from afar agree to within 1.5 pixels. 4 to 128 points, else
 * TOV_INVALID; 3 when fewer than eight, or a fifth of them, agree. */
TOV_API int32_t KME_RansacAffine3D(const float* x1, const float* y1, const float* x2, const float* y2,
                                   const float* x3, const float* y3, int32_t n, uint8_t* mask);

/* The model on a grid: node (i, j) stands at pixel ((i - 0.5) 2^k, (j - 0.5) 2^k) and holds that place less
 * its counterpart, in whole pixels. k is 1 to 30. Returns 0. */
TOV_API int32_t KME_Perspective_Grid(const double* linear, const double* translation,
                                     const double* projective, int32_t* gridX, int32_t* gridY, int32_t k,
                                     int32_t columns, int32_t rows);
/* Subtracts from each (u, v) the place where the model expects (x, y). Returns 1. */
TOV_API int32_t KME_PointOffset_Perspective(const float* x, const float* y, float* u, float* v, int32_t count,
                                            const double* linear, const double* translation,
                                            const double* projective);

/* ---- moving images ----
 * Both images have one format and size; `region` is the part of the destination that is written, null all of
 * it. A pixel whose counterpart the source doesn't show stays as it is. `validRect`, if given, becomes the
 * rectangle in which every pixel has one. */

/* Each destination pixel (x, y) shows what the source shows where the model maps (x, y). TOV_GRAY8, TOV_I444,
 * TOV_NV12, TOV_NV21, TOV_BAYER_RGGB and TOV_SIGNED16X3; of others only `validRect` is found. Return 1. */
TOV_API int32_t KME_AlignImage_Perspective(const __tag_PXFR_OFFSCREEN* source,
                                           __tag_PXFR_OFFSCREEN* destination, const double* linear,
                                           const double* translation, const double* projective,
                                           const __tag_rect* region, __tag_rect* validRect);
/* The same, but planes 1 and 2 of TOV_I444 hold the high and low bytes of one number. */
TOV_API int32_t KME_AlignImage_Perspective_Bayer(const __tag_PXFR_OFFSCREEN* source,
                                                 __tag_PXFR_OFFSCREEN* destination, const double* linear,
                                                 const double* translation, const double* projective,
                                                 const __tag_rect* region, __tag_rect* validRect);
/* The same pixel by pixel, slow and exact, for TOV_NV12 and TOV_NV21. `validRect` is the whole image. */
TOV_API int32_t KME_AlignImage_Perspective_NV21_Float(const __tag_PXFR_OFFSCREEN* source,
                                                      __tag_PXFR_OFFSCREEN* destination, const double* linear,
                                                      const double* translation, const double* projective,
                                                      const __tag_rect* region, __tag_rect* validRect);

/* By measured shifts: node (i, j) of the grids, with (width / 2^k rounded up) + 1 nodes in a row, stands at
 * pixel (i 2^k, j 2^k) and holds that place less its counterpart, in pixels. k is 0 to 14. TOV_NV12,
 * TOV_NV21, TOV_I420, TOV_I444, TOV_UYVY and TOV_VYUY. */
TOV_API int32_t KME_AlignImageWithBlock(const __tag_PXFR_OFFSCREEN* source, __tag_PXFR_OFFSCREEN* destination,
                                        const float* gridX, const float* gridY, int32_t k,
                                        const __tag_rect* region, __tag_rect* validRect);
/* Only the rectangle that it would find, which also goes to `rectOut` unless that is null. */
TOV_API __tag_rect KME_GetAlignImageCropRect(int32_t width, int32_t height, const float* gridX,
                                             const float* gridY, int32_t k, __tag_rect* rectOut);
/* Copies what lies outside the rectangle from `reference`, which has the same pitches. Not for TOV_I444. */
TOV_API int32_t KME_FillAlignedImageEdge(const __tag_PXFR_OFFSCREEN* reference, __tag_PXFR_OFFSCREEN* aligned,
                                         const __tag_rect* rect);
/* One plane of that, in bytes. */
TOV_API void KME_CopyOutsideRect(const uint8_t* fromPlane, uint8_t* toPlane, int32_t pitch, int32_t rowBytes,
                                 int32_t rows, int32_t left, int32_t top, int32_t right, int32_t bottom);
/* Moves by a grid and keeps only `crop` (null: everything), with sides rounded down to even numbers and rows
 * `align` bytes apart, a power of 2 up to 64, as far as there is room. `destination` brings a block of width
 * x height x 3 / 2 bytes in plane 0; the rest of it is set. TOV_NV12 and TOV_NV21. */
TOV_API int32_t KME_AlignAndCropImage(const __tag_PXFR_OFFSCREEN* source, __tag_PXFR_OFFSCREEN* destination,
                                      const float* gridX, const float* gridY, int32_t k,
                                      const __tag_rect* crop, int32_t align);

TOV_C_END

#endif
