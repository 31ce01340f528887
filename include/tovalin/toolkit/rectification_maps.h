/*
 * The single steps of a rectification, for hosts that combine them in a way of their own: the cameras' new
 * rotations and projections, and maps from these. tovalin/toolkit/rectification.h has the functions that do
 * all at once, from the same 38-value record.
 *
 *     innerRectify(record, in1, in2, out, out, out, out, 1, &r1, &r2, lens1, lens2, p1, p2, &found);
 *     findMapMultiThread(record + 10, lens2, &r2, p2, &mapx, &mapy);
 *
 * The functions that take a record move its principal points to the images in1 and in2, which may be cut from
 * the calibrated ones, so that its cameras serve the next step. The sizes stay in the record: give each of
 * these functions a fresh copy.
 *
 * Sizes are {width, height}. A lens is k1, k2, p1, p2, k3, o1, o2, o3, a camera fx, fy, cx, cy, a projection
 * a matrix of 3 x 4. Maps are two matrices of one size, without gaps: the column and the row of the camera's
 * image that a pixel shows. A table is 11 values: the distortion in percent at tenths of the distance from
 * the principal point to the image's corner, the first one 0.
 *
 * A factor lookup holds how far a lens moves a point from the centre, entry k at sqrt(1024 k) pixels. It has
 * the entries 0 to findMaxR2 / 1024 of its map, or ends with a 0 before; points further out use the last one.
 *
 * Functions return 0, 2 for missing or impossible arguments and 4 without memory.
 */
#ifndef TOVALIN_RECTIFICATION_MAPS_H
#define TOVALIN_RECTIFICATION_MAPS_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/toolkit/rectification.h"
#include "tovalin/toolkit/smallmat.h"

TOV_C_BEGIN

/*
 * in1 and in2 are the cameras' images, out1 and out2 the maps, whose first width gives the scale. mode 0:
 * both cameras turn half way; 1: the second turns to the main one; 2: as 0, in the middle of canvas1, which
 * holds a turned image. canvas2 is of use to the functions with tables only.
 */
TOV_API int32_t innerRectify(float* record, const int32_t* in1, const int32_t* in2, const int32_t* out1,
                             const int32_t* out2, const int32_t* canvas1, const int32_t* canvas2,
                             int32_t mode, _tag_Matrix3f* rotation1, _tag_Matrix3f* rotation2, float* lens1,
                             float* lens2, tag_TovMatf* projection1, tag_TovMatf* projection2,
                             _tagRecParameters* found);

/*
 * The same for lenses by their tables. toRay1 and toRay2 lead from a pixel of the canvas to the camera's ray;
 * the tables and lookups are the results. measured1 and measured2 may be null; useMeasured takes them as they
 * are, else they only correct the polynomial towards the corners. The caller frees both lookups with
 * PlatMemFree(NULL, lookup).
 */
TOV_API int32_t innerRectify_UsingTable(float* record, const int32_t* in1, const int32_t* in2,
                                        const int32_t* out1, const int32_t* out2, const int32_t* canvas1,
                                        const int32_t* canvas2, int32_t mode, bool useMeasured,
                                        const float* measured1, const float* measured2, _tag_Matrix3f* toRay1,
                                        _tag_Matrix3f* toRay2, float* table1, float* table2, float** lookup1,
                                        float** lookup2, _tagRecParameters* found);

/* Without turning the cameras: each keeps its own view. Without measured tables, table1 and table2 count. */
TOV_API int32_t innerUndistort_UsingTable(float* record, const int32_t* in1, const int32_t* in2,
                                          const int32_t* out1, const int32_t* unused, const int32_t* canvas1,
                                          const int32_t* canvas2, const float* measured1,
                                          const float* measured2, _tag_Matrix3f* toRay1,
                                          _tag_Matrix3f* toRay2, float* table1, float* table2,
                                          float** lookup1, float** lookup2);
/* One camera, with a rotation and projection that are known. */
TOV_API int32_t innerUndistortTele_UsingTable(const float* camera, const tag_TovMatf* projection,
                                              _tag_Matrix3f rotation, int32_t w, int32_t h,
                                              const float* measured, _tag_Matrix3f* toRay, float* table,
                                              float** lookup);

/* The square of the largest radius that a canvas of w x h shows, in pixels and with some to spare. */
TOV_API void findMaxR2(const float* toRay, int32_t w, int32_t h, float fx, float fy, int32_t* out);
/* Fills entries 0 to `last` of a lookup for a principal point at (cx, cy). */
TOV_API int32_t findDisMapMultiThread(const float* table, int32_t last, float cx, float cy, float* lookup);

/* Maps. The masks are 255 where a pixel lies in the camera's image of w x h, else 0. */
TOV_API int32_t findMapMultiThread(const float* camera, const float* lens, const _tag_Matrix3f* rotation,
                                   const tag_TovMatf* projection, tag_TovMatf* mapx, tag_TovMatf* mapy);
TOV_API int32_t findDiagonalMapMultiThread(const float* camera, const float* lens,
                                           const _tag_Matrix3f* rotation, const tag_TovMatf* projection,
                                           int32_t w, int32_t h, tag_TovMatf* mapx, tag_TovMatf* mapy,
                                           uint8_t* mask);
TOV_API int32_t findUsingTableMapMultiThread(const float* camera, const float* unused,
                                             const _tag_Matrix3f* rotation, const tag_TovMatf* projection,
                                             const float* table, tag_TovMatf* mapx, tag_TovMatf* mapy);
TOV_API int32_t findUsingTableMapMultiThread_Dis(const float* camera, const float* toRay, const float* unused,
                                                 const float* lookup, tag_TovMatf* mapx, tag_TovMatf* mapy);
TOV_API int32_t findDiagonalUsingTableMapMultiThread_Dis(const float* camera, const float* toRay,
                                                         const float* unused, const float* lookup, int32_t w,
                                                         int32_t h, tag_TovMatf* mapx, tag_TovMatf* mapy,
                                                         uint8_t* mask);
/* The polynomial with its tangential part, then the lookup at the radius that it gives. A polynomial that
 * bends outwards leads further out than findMaxR2 tells, so this lookup always ends with a 0. */
TOV_API int32_t findMapMultiThread_UsingTableUndistortFirst(const float* camera, const float* lens,
                                                            const _tag_Matrix3f* rotation,
                                                            const tag_TovMatf* projection,
                                                            const float* unused, const float* lookup,
                                                            tag_TovMatf* mapx, tag_TovMatf* mapy);
/* Through another map of the lens, of `size` and with rows `pitch` bytes apart, that is scale[0] and scale[1]
 * times smaller than the camera's image. It goes on in a straight line before its first column and row, and
 * ends with its last ones. */
TOV_API int32_t findMapMultiThread_UsingMap(const float* throughX, const float* throughY, const int32_t* size,
                                            uint32_t pitch, const int32_t* scale, float unused,
                                            const float* camera, const _tag_Matrix3f* rotation,
                                            const tag_TovMatf* projection, tag_TovMatf* mapx,
                                            tag_TovMatf* mapy);
/* For a lens without distortion; `camera` is a matrix of 3 x 3. */
TOV_API int32_t InitDistortRectifyMap(const float* camera, const _tag_Matrix3f* rotation,
                                      const tag_TovMatf* projection, tag_TovMatf* mapx, tag_TovMatf* mapy);

TOV_C_END

#endif
