/*
 * Rectification of a calibrated camera pair: from its parameters to maps that say, for every pixel of a
 * rectified image, where in a camera's image to look, and to images drawn through them. refocus.h does this
 * by itself; most hosts never need it.
 *
 * Maps are planes of floats without gaps between rows, one for columns and one for rows. Positions outside
 * the camera's image are stored as they come out; whoever samples tests the range.
 *
 * Functions that return a number return 0, 2 for arguments that can't be, 3 for an image format that isn't
 * supported and 4 when memory ran out, unless they say otherwise.
 */
#ifndef TOVALIN_RECTIFICATION_H
#define TOVALIN_RECTIFICATION_H

#include <stdbool.h>
#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/toolkit/smallmat.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/*
 * The two cameras, 0 the main one:
 *   0..3    fx, fy, cx, cy, in pixels          10..13 of the second camera
 *   4       skew                                14
 *   5..7    k1, k2, k3                          15..17
 *   8, 9    100 width + p1, 100 height + p2     18, 19
 *   20..22  rotation of the second camera, axis times angle in radians
 *   23..25  the same as three angles in degrees, or 0
 *   26..28  its translation
 *   32..34  o1, o2, o3                          35..37
 */
typedef struct _tagRecCalibParam {
    float v[38];
} _tagRecCalibParam;

/* What a rectification found out about the main camera, for the inverse map. */
typedef struct _tagRecParameters {
    float camera[4]; /* fx, fy, cx, cy at the map's scale */
    float reserved1;
    float projection[4]; /* the same of the rectified image */
    float reserved2;
    float distortion[8]; /* k1, k2, k3, p1, p2, o1, o2, o3 */
    float rotation[9];
    int32_t width, height;
    int32_t verticalBaseline; /* these two only when both cameras turn */
    float rollDegrees;
} _tagRecParameters;

/*
 * ---- camera parameters ----
 */

/*
 * Fits the record to centred crops of the calibrated images, width1 x height1 and width2 x height2, scaled by
 * scale1 and scale2, and turns the second camera by three more angles (degrees). `count` values are copied,
 * from 29, which is all up to the translation, to 38; those behind them stay as they are in `out`, which may
 * be `in`.
 */
TOV_API int32_t KSSC_ParamTransform(const float* in, int32_t count, int32_t width1, int32_t height1,
                                    int32_t width2, int32_t height2, const float* extraAngles, float* out,
                                    float scale1, float scale2);

/* Resamples a distortion table of `count` entries for a centred crop. `out` may be `table`. */
TOV_API int32_t KSSC_DistortionTransform(const float* table, int32_t count, int32_t width, int32_t height,
                                         int32_t newWidth, int32_t newHeight, float* out, float cx, float cy);

/* Fills an 11-entry distortion table for a w x h image from the lens's polynomial. */
TOV_API int32_t KSSC_k2Table(int32_t w, int32_t h, float* table, float focal, float k1, float k2, float k3,
                             float o1, float o2, float o3);

/* The canvas that holds a w x h image tilted by `degrees`, and the margins on each side: two numbers each. */
TOV_API void KSSC_LargerFOV_Map(int32_t w, int32_t h, int32_t* size, int32_t* margin, float focal,
                                float degrees);

/* The canvas, in multiples of 8, that holds the main image after its rectifying rotation. */
TOV_API int32_t KSSC_GetRotateImageSize(const float* record, int32_t unused1, int32_t unused2, int32_t w,
                                        int32_t h, int32_t* outWidth, int32_t* outHeight);

/* Three angles in degrees into a rotation vector, and back. */
TOV_API int32_t KSSC_Angle2Rad(const float* degrees, float* vector);
TOV_API int32_t KSSC_Rad2Angle(const float* vector, float* degrees);

/*
 * Where the lens puts an ideal pixel, and back. `distortion` holds k1, k2, p1, p2, k3, o1, o2, o3, of which
 * p1 and p2 don't count; the others are pairs of x and y.
 */
TOV_API int32_t KSSC_distortedPoints(const float* distortion, const void* unused, const float* focal,
                                     const float* centre, const float* point, float* out);
TOV_API int32_t KSSC_undistortedPoints(const float* distortion, const void* unused, const float* focal,
                                       const float* centre, const float* point, float* out);

/* A lens as above, and the camera in whose pixels the ideal points are given. */
typedef struct _undistPoints {
    double fx, fy, cx, cy, skew;
    double k1, k2, k3, p1, p2, o1, o2, o3;
    double idealFx, idealFy, idealCx, idealCy;
} _undistPoints;

/* The ideal places of `count` pixels: x and y of each, one after the other. `to` may be `from`. */
TOV_API void undistortionPoints(const float* from, float* to, int32_t count, const _undistPoints* camera);

/* Pixel homographies (3 x 3, by rows) that turn the second image to the main one, without distortion. Both
 * images are w x h, and the record's principal points are moved to them: give it a fresh copy. */
TOV_API void KSSC_WTGetHMatrix_W(int32_t w, int32_t h, float* record, float* first, float* second);

/* Where the main image's corners, far away, lie in the second image: 4 points, clockwise from the first. */
TOV_API void KSSC_teleMap2WideBlock(const float* record, const void* unused, float* corners);

/*
 * ---- maps ----
 *
 * in1, in2: the cameras' images; map: the maps' size, which also gives their scale. Both rectified images
 * have the main camera's focal length.
 *
 *   _W, _WT    the main camera keeps its orientation, and the second one is turned to it
 *   diagonal   for images at any angle: both cameras turn half way to each other and then so that the
 *              baseline lies along rows or columns, in the middle of the map; `out` gives the scale, and the
 *              masks are 255 where a map stays inside the camera's image
 *   others     the same turns, the main image's corners in the middle
 *   LargeFOV   the second camera's map has the canvas size, the main image in its middle
 *   UsingTable distortion from 11-entry tables, taken as they are when `complete` is set, else only their
 *              outer entries
 *   UsingTableUndistortFirst  the polynomial, then the table at the radius that it gives
 *   UsingMap   no maps; only `found` is filled
 */
TOV_API int32_t KSSC_Gen_WTRectificationMap(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                            int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                            float* map2x, float* map2y, const float* record,
                                            _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMap_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                              int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                              float* map2x, float* map2y, const float* record,
                                              _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectification_LargeFOV_Map(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                      int32_t mapW, int32_t mapH, int32_t canvasW,
                                                      int32_t canvasH, float* map1x, float* map1y,
                                                      float* map2x, float* map2y, const float* record,
                                                      _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMap_LargeFOV_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                       int32_t mapW, int32_t mapH, int32_t canvasW,
                                                       int32_t canvasH, float* map1x, float* map1y,
                                                       float* map2x, float* map2y, const float* record,
                                                       _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMapUsingTable(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                      int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                      float* map2x, float* map2y, const float* record,
                                                      _tagRecParameters* found, bool complete,
                                                      const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_WUsingTable(int32_t in1W, int32_t in1H, int32_t in2W,
                                                        int32_t in2H, int32_t mapW, int32_t mapH,
                                                        float* map1x, float* map1y, float* map2x,
                                                        float* map2y, const float* record,
                                                        _tagRecParameters* found, bool complete,
                                                        const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_LargeFOV_UsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, int32_t canvasW,
    int32_t canvasH, float* map1x, float* map1y, float* map2x, float* map2y, const float* record,
    _tagRecParameters* found, bool complete, const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, int32_t canvasW,
    int32_t canvasH, float* map1x, float* map1y, float* map2x, float* map2y, const float* record,
    _tagRecParameters* found, bool complete, const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, float* map1x,
    float* map1y, float* map2x, float* map2y, const float* record, _tagRecParameters* found,
    const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_WTUsingMap(
    const void* unused1, const void* unused2, const void* unused3, const void* unused4, const void* unused5,
    const void* unused6, int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH,
    const float* record, _tagRecParameters* found, float* const* maps1, float* const* maps2);

TOV_API int32_t KSSC_Gen_WTRectification_diagonal(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                  int32_t map1W, int32_t map1H, int32_t map2W, int32_t map2H,
                                                  const float* record, int32_t outW, int32_t outH,
                                                  float* map1x, float* map1y, float* map2x, float* map2y,
                                                  _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2);
TOV_API int32_t KSSC_Gen_WTRectification_diagonal_UsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t map1W, int32_t map1H, int32_t map2W,
    int32_t map2H, const float* record, int32_t outW, int32_t outH, float* map1x, float* map1y, float* map2x,
    float* map2y, _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2, bool complete,
    const float* table1, const float* table2);

/*
 * The main camera's map once more, in pixels of its image at the map's size: it carries results from the
 * rectified image back. `found` comes from the call above of the same distortion; so does the table.
 */
TOV_API int32_t KSSC_Gen_WTiRectTeleMap(int32_t w, int32_t h, float* mapx, float* mapy,
                                        const _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTiRectTeleMap_UsingTable(int32_t w, int32_t h, float* mapx, float* mapy,
                                                   const _tagRecParameters* found, const float* table,
                                                   bool complete);
TOV_API int32_t KSSC_Gen_WTiRectTeleMap_WTUsingTableUndistortFirst(int32_t w, int32_t h, float* mapx,
                                                                   float* mapy, const float* table,
                                                                   const _tagRecParameters* found);
/* There is no inverse for UsingMap: writes nothing and returns 3. */
TOV_API int32_t KSSC_Gen_WTiRectTeleMap_WTUsingMap(int32_t w, int32_t h, float* mapx, float* mapy,
                                                   const void* unused1, const void* unused2,
                                                   const void* unused3, const _tagRecParameters* found);

/*
 * ---- images ----
 *
 * Both images of a pair, drawn through the maps of the function above with the same ending; the destinations'
 * sizes are the maps'. Sources and destinations have one format: BGR888, RGB888, GRAY8 or NV21. What lies
 * outside a source is black. Colours come from 2 x 2 means where the name says UsingTable or diagonal, else
 * they are interpolated, and NV21 keeps what was there outside the source.
 */
TOV_API int32_t KSSC_WTRectification(const __tag_PXFR_OFFSCREEN* src1, const __tag_PXFR_OFFSCREEN* src2,
                                     const float* record, __tag_PXFR_OFFSCREEN* dst1,
                                     __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found);
TOV_API int32_t KSSC_WTRectification_W(const __tag_PXFR_OFFSCREEN* src1, const __tag_PXFR_OFFSCREEN* src2,
                                       const float* record, __tag_PXFR_OFFSCREEN* dst1,
                                       __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found);
TOV_API int32_t KSSC_WTRectificationUsingTable(const __tag_PXFR_OFFSCREEN* src1,
                                               const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                               __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2,
                                               _tagRecParameters* found, bool complete, const float* table1,
                                               const float* table2);
TOV_API int32_t KSSC_WTRectification_WUsingTable(const __tag_PXFR_OFFSCREEN* src1,
                                                 const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                                 __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2,
                                                 _tagRecParameters* found, bool complete, const float* table1,
                                                 const float* table2);
TOV_API int32_t KSSC_WTRectification_WTUsingTableUndistortFirst(
    const __tag_PXFR_OFFSCREEN* src1, const __tag_PXFR_OFFSCREEN* src2, const float* record,
    __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found, const float* table1,
    const float* table2);
/* Draws nothing; only `found` is filled. */
TOV_API int32_t KSSC_WTRectification_WTUsingMap(const __tag_PXFR_OFFSCREEN* src1,
                                                const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                                const void* unused1, const void* unused2, const void* unused3,
                                                const void* unused4, const void* unused5, const void* unused6,
                                                __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2,
                                                _tagRecParameters* found);
TOV_API int32_t KSSC_WTRectification_diagonal(const __tag_PXFR_OFFSCREEN* src1,
                                              const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                              int32_t outW, int32_t outH, __tag_PXFR_OFFSCREEN* dst1,
                                              __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found,
                                              uint8_t* mask1, uint8_t* mask2);
TOV_API int32_t KSSC_WTRectification_diagonal_UsingTable(
    const __tag_PXFR_OFFSCREEN* src1, const __tag_PXFR_OFFSCREEN* src2, const float* record, int32_t outW,
    int32_t outH, __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found,
    uint8_t* mask1, uint8_t* mask2, bool complete, const float* table1, const float* table2);

/* Draws one image through a map, by 2 x 2 means. */
TOV_API void WarpLocalRectImage(const __tag_PXFR_OFFSCREEN* src, const tag_TovMatf* mapx,
                                const tag_TovMatf* mapy, __tag_PXFR_OFFSCREEN* dst);

/* Turns the second camera's image about its optical centre by three angles in degrees. */
TOV_API int32_t KSSC_RotateImage(const __tag_PXFR_OFFSCREEN* src, const float* record, const float* degrees,
                                 __tag_PXFR_OFFSCREEN* dst);

/*
 * Carries a rectified gray image back into the main camera's view: pixels add up where they land, and places
 * without any are 0. The first one takes the places from two planes of the source's size, the others from
 * what the rectification found.
 */
TOV_API int32_t tovRemapBack_Gray(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                  const float* columns, const float* rows);
TOV_API int32_t KSSC_WTiRectTele(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                 const _tagRecParameters* found);
TOV_API int32_t KSSC_WTiRectTele_UsingTable(const __tag_PXFR_OFFSCREEN* src, const float* table,
                                            bool complete, __tag_PXFR_OFFSCREEN* dst,
                                            const _tagRecParameters* found);
TOV_API int32_t KSSC_WTiRectTele_WTUsingTableUndistortFirst(const __tag_PXFR_OFFSCREEN* src,
                                                            __tag_PXFR_OFFSCREEN* dst, const float* table,
                                                            const _tagRecParameters* found);
/* There is no inverse for UsingMap: draws nothing and returns 3. */
TOV_API int32_t KSSC_WTiRectTele_WTUsingMap(const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                            const void* unused1, const void* unused2, const void* unused3,
                                            const _tagRecParameters* found);

/* An image with its pixels: BGR888, RGB888, GRAY8 (black) or NV21. Null for other formats and without memory.
 */
TOV_API __tag_PXFR_OFFSCREEN* createK3DImg(int32_t w, int32_t h, uint32_t format);
TOV_API void FreeK3DImage(__tag_PXFR_OFFSCREEN* image);

/*
 * ---- earlier rules ----
 *
 * The functions without `_ori` as they were in earlier versions. Where both cameras turn, both images take
 * the longer of the focal lengths and the principal point of the camera that has it. Those with tables need
 * both and return 49152 when one is missing or its last entry is beyond 100 percent.
 */
TOV_API int32_t KSSC_Gen_WTRectificationMap_ori(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                float* map2x, float* map2y, const float* record,
                                                _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMap_W_ori(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                  int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                  float* map2x, float* map2y, const float* record,
                                                  _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMapUsingTable_ori(int32_t in1W, int32_t in1H, int32_t in2W,
                                                          int32_t in2H, int32_t mapW, int32_t mapH,
                                                          float* map1x, float* map1y, float* map2x,
                                                          float* map2y, const float* record,
                                                          _tagRecParameters* found, bool complete,
                                                          const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_WUsingTable_ori(int32_t in1W, int32_t in1H, int32_t in2W,
                                                            int32_t in2H, int32_t mapW, int32_t mapH,
                                                            float* map1x, float* map1y, float* map2x,
                                                            float* map2y, const float* record,
                                                            _tagRecParameters* found, bool complete,
                                                            const float* table1, const float* table2);
TOV_API int32_t KSSC_WTRectification_ori(const __tag_PXFR_OFFSCREEN* src1, const __tag_PXFR_OFFSCREEN* src2,
                                         const float* record, __tag_PXFR_OFFSCREEN* dst1,
                                         __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found);
TOV_API int32_t KSSC_WTRectification_W_ori(const __tag_PXFR_OFFSCREEN* src1, const __tag_PXFR_OFFSCREEN* src2,
                                           const float* record, __tag_PXFR_OFFSCREEN* dst1,
                                           __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found);
TOV_API int32_t KSSC_WTRectificationUsingTable_ori(const __tag_PXFR_OFFSCREEN* src1,
                                                   const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                                   __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2,
                                                   _tagRecParameters* found, bool complete,
                                                   const float* table1, const float* table2);
TOV_API int32_t KSSC_WTRectification_WUsingTable_ori(const __tag_PXFR_OFFSCREEN* src1,
                                                     const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                                     __tag_PXFR_OFFSCREEN* dst1, __tag_PXFR_OFFSCREEN* dst2,
                                                     _tagRecParameters* found, bool complete,
                                                     const float* table1, const float* table2);
TOV_API int32_t KSSC_WTRectification_diagonal_ori(const __tag_PXFR_OFFSCREEN* src1,
                                                  const __tag_PXFR_OFFSCREEN* src2, const float* record,
                                                  int32_t outW, int32_t outH, __tag_PXFR_OFFSCREEN* dst1,
                                                  __tag_PXFR_OFFSCREEN* dst2, _tagRecParameters* found,
                                                  uint8_t* mask1, uint8_t* mask2);

/*
 * ---- least squares ----
 *
 * Finds the m parameters p for which a model's n values come nearest to x. The model writes its values for p
 * into `values`; `data` is the caller's own.
 *
 * options (or null): start of the damping, thresholds of the gradient, the step and the squared error, step
 * of the differences; {1e-3, 1e-17, 1e-17, 1e-17, 1e-6} without.
 * info (or null) receives ten numbers: the squared error before and after, the largest gradient, the last
 * step's square, damping / largest diagonal of J^T J, iterations, why it ended, and how often the model, its
 * derivatives and a linear system were worked out. It ended because 1 the gradient or 2 the step is small,
 * 3 maxIterations were made, 4 the problem is singular, 5 the damping grew without end, 6 the error is small,
 * 7 the error isn't finite, 8 memory ran out.
 * work (or null): 4 n + 4 m + n m + m m doubles. covariance isn't looked at.
 *
 * Returns the number of iterations, -1 for reasons 4, 7 and 8, for n < m and without memory.
 */
typedef void (*TovModelFunction)(double* p, double* values, int32_t m, int32_t n, void* data);
TOV_API int32_t KSSCmy_LEVMAR_DIF(int32_t m, int32_t n, int32_t maxIterations, TovModelFunction model,
                                  double* p, const double* x, const double* options, double* info,
                                  double* work, double* covariance, void* data);

/* The model that undistorts points: where the lens in `data`, an _undistPoints, shows n / 2 ideal points p.
 * Its tangential part counts as 0. */
TOV_API void undistortPointFunc(double* p, double* values, int32_t m, int32_t n, void* data);

TOV_C_END

#endif
