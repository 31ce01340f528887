/*
 * Rectification of a calibrated camera pair: from its parameters to maps that say, for every pixel of a
 * rectified image, where in a camera's image to look.
 *
 * Maps are planes of floats without gaps between rows, one for columns and one for rows. Positions outside
 * the camera's image are stored as they come out; whoever samples tests the range.
 */
#ifndef TOVALIN_RECTIFICATION_H
#define TOVALIN_RECTIFICATION_H

#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

/*
 * The two cameras, 0 the main one:
 *   0..3    fx, fy, cx, cy, in pixels          10..13 of the second camera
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
    int32_t verticalBaseline; /* these two only for images at any angle */
    float rollDegrees;
} _tagRecParameters;

/*
 * Fits the record to centred crops of the calibrated images, width1 x height1 and width2 x height2, scaled by
 * scale1 and scale2, and turns the second camera by three more angles (degrees). `out` may be `in`. Returns
 * 0.
 */
TOV_API int32_t KSSC_ParamTransform(const float* in, int32_t count, int32_t width1, int32_t height1,
                                    int32_t width2, int32_t height2, const float* extraAngles, float* out,
                                    float scale1, float scale2);

/* Resamples a distortion table of `count` entries for a centred crop. `out` may be `table`. Returns 0, 2 for
 * a null table or a size that can't be. */
TOV_API int32_t KSSC_DistortionTransform(const float* table, int32_t count, int32_t width, int32_t height,
                                         int32_t newWidth, int32_t newHeight, float* out, float cx, float cy);

/* Fills an 11-entry distortion table for a w x h image from the lens's polynomial. Returns 0. */
TOV_API int32_t KSSC_k2Table(int32_t w, int32_t h, float* table, float focal, float k1, float k2, float k3,
                             float o1, float o2, float o3);

/* The canvas that holds a w x h image tilted by `degrees`, and the margins on each side: two numbers each. */
TOV_API void KSSC_LargerFOV_Map(int32_t w, int32_t h, int32_t* size, int32_t* margin, float focal,
                                float degrees);

/* The canvas, in multiples of 8, that holds the main image after its rectifying rotation. Returns 0. */
TOV_API int32_t KSSC_GetRotateImageSize(const float* record, int32_t unused1, int32_t unused2, int32_t w,
                                        int32_t h, int32_t* outWidth, int32_t* outHeight);

/*
 * ---- maps ----
 *
 * in1, in2: the cameras' images; map: the maps' size. The main camera keeps its orientation, and the second
 * one is turned to it; both take the main camera's focal length. LargeFOV: the second camera's map has the
 * canvas size, the main image in its middle. UsingTable: distortion from 11-entry tables, taken as they are
 * when `complete` isn't 0, else only their outer entries. All return 0, or 4 when memory ran out.
 */
TOV_API int32_t KSSC_Gen_WTRectificationMap_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                              int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                              float* map2x, float* map2y, const float* record,
                                              _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMap_LargeFOV_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                       int32_t mapW, int32_t mapH, int32_t canvasW,
                                                       int32_t canvasH, float* map1x, float* map1y,
                                                       float* map2x, float* map2y, const float* record,
                                                       _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTRectificationMap_WUsingTable(int32_t in1W, int32_t in1H, int32_t in2W,
                                                        int32_t in2H, int32_t mapW, int32_t mapH,
                                                        float* map1x, float* map1y, float* map2x,
                                                        float* map2y, const float* record,
                                                        _tagRecParameters* found, int32_t complete,
                                                        const float* table1, const float* table2);
TOV_API int32_t KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, int32_t canvasW,
    int32_t canvasH, float* map1x, float* map1y, float* map2x, float* map2y, const float* record,
    _tagRecParameters* found, int32_t complete, const float* table1, const float* table2);
/* The polynomial first, then the table at the radius that it gives. */
TOV_API int32_t KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, float* map1x,
    float* map1y, float* map2x, float* map2y, const float* record, _tagRecParameters* found,
    const float* table1, const float* table2);

/*
 * For images at any angle: both cameras turn half way to each other and then so that the baseline lies along
 * rows or columns. `out` gives the scale. Masks are 255 where a map stays inside the camera's image.
 */
TOV_API int32_t KSSC_Gen_WTRectification_diagonal(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                  int32_t map1W, int32_t map1H, int32_t map2W, int32_t map2H,
                                                  const float* record, int32_t outW, int32_t outH,
                                                  float* map1x, float* map1y, float* map2x, float* map2y,
                                                  _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2);
TOV_API int32_t KSSC_Gen_WTRectification_diagonal_UsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t map1W, int32_t map1H, int32_t map2W,
    int32_t map2H, const float* record, int32_t outW, int32_t outH, float* map1x, float* map1y, float* map2x,
    float* map2y, _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2, int32_t complete,
    const float* table1, const float* table2);

/*
 * The main camera's map once more, in pixels of its image at the map's size: it carries results from the
 * rectified image back. `found` comes from the call above of the same distortion; so does the table.
 */
TOV_API int32_t KSSC_Gen_WTiRectTeleMap(int32_t w, int32_t h, float* mapx, float* mapy,
                                        const _tagRecParameters* found);
TOV_API int32_t KSSC_Gen_WTiRectTeleMap_UsingTable(int32_t w, int32_t h, float* mapx, float* mapy,
                                                   const _tagRecParameters* found, const float* table,
                                                   int32_t complete);
TOV_API int32_t KSSC_Gen_WTiRectTeleMap_WTUsingTableUndistortFirst(int32_t w, int32_t h, float* mapx,
                                                                   float* mapy, const float* table,
                                                                   const _tagRecParameters* found);

TOV_C_END

#endif
