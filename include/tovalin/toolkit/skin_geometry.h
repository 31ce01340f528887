/*
 * Places faces in an image, and measures, moves and turns masks; part of the skin toolkit.
 *
 * Angles are whole degrees from 0 to 359. A face's angle is that of the line from its eye on the image's left
 * to the other one, counted upwards: 0 is upright, at 90 the chin points to the right.
 */
#ifndef TOVALIN_SKIN_GEOMETRY_H
#define TOVALIN_SKIN_GEOMETRY_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

/* One face. Points follow one of three layouts: 95, 16 or 4 of them; 0 when only the rectangle is known. */
typedef struct MskdFaceFeat {
    __tag_rect rect;
    int64_t angle;
    int64_t count;
    __tag_point* points;
} MskdFaceFeat;

/* ---- faces ---- */

/* A copy, 1 / scaleX as wide and 1 / scaleY as high. After a failure it can be released. */
TOV_API int32_t kfvideomskd_FaceinfoResize(PlatMemHandle memory, const MskdFaceInfo* source,
                                           MskdFaceInfo* destination, float scaleX, float scaleY);
/* Moves rectangles and points into the image, and derives angles from points where there are some. */
TOV_API int32_t kfvideomskd_FaceinfoAdjust(const MskdFaceInfo* faces, int32_t width, int32_t height);
/* (coordinate - offset) / scale, inside an image of the given size. */
TOV_API int32_t kfvideomskd_TransformRect(const __tag_rect* source, __tag_rect* destination, int32_t width,
                                          int32_t height, int32_t offsetX, int32_t offsetY, float scale);
/* Draws the rectangle green and the points red, into any format that converts to BGR and back. */
TOV_API int32_t kfvideomskd_DrawFeatures(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                                         int32_t lineWidth, int32_t radius);

/* ---- masks ---- */

/* 255 above the threshold, else 0. */
TOV_API int32_t kfvideomskd_Thres_Msk(const MskdMsk* mask, int32_t threshold);
/* The larger value of both, in the destination. */
TOV_API int32_t kfvideomskd_UnionMask(const MskdMsk* source, const MskdMsk* destination);
/* The bounds of what equals `value`, inclusive; all 0 when nothing does. */
TOV_API int32_t kfvideomskd_MskBound(const MskdMsk* mask, uint8_t value, __tag_rect* bounds);

/* A copy of `a` without what is 255 in both. Null without memory. */
TOV_API MskdMyImg* kfvideomskd_MskAbstract(PlatMemHandle memory, const MskdMyImg* a, const MskdMyImg* b);
/* The number of pixels that equal `value`. */
TOV_API int64_t kfvideomskd_GetMskArear(const MskdMyImg* image, uint8_t value);
/* The bounds of what isn't 0, inclusive; {width - 1, height - 1, 0, 0} when there is nothing. */
TOV_API int32_t kfvideomskd_Get_BoundRect(const MskdMyImg* image, __tag_rect* bounds);
/* The mean place of what equals `value`; (-1, -1) when nothing does. */
TOV_API int32_t kfvideomskd_GetMaskCenter(const MskdMyImg* image, uint8_t value, int64_t* x, int64_t* y);
/* Also the distances of edge pixels from it, summed and divided by the number of all pixels, */
TOV_API int32_t kfvideomskd_CalcuCentrRadius(const MskdMyImg* image, __tag_point* centre, int64_t* radius,
                                             uint8_t value);
/* or the root of the mean squared distance of all pixels. */
TOV_API int32_t kfvideomskd_CalcuCentrScale(const MskdMyImg* image, __tag_point* centre, int64_t* scale,
                                            uint8_t value);
/* Mode 0 writes 255 above the threshold, 1 writes 0 elsewhere, 2 does both. */
TOV_API int32_t kfvideomskd_Thresh_Proces(const MskdMyImg* source, const MskdMyImg* destination,
                                          int32_t threshold, int32_t mode);
/* Copies what fits, and fills the rest. */
TOV_API int32_t kfvideomskd_MakeSameSize(const MskdMyImg* destination, const MskdMyImg* source, uint8_t fill);
/* In place. What comes from outside is 0. */
TOV_API int32_t kfvideomskd_TranslateMsk(PlatMemHandle memory, const MskdMyImg* image, int32_t dx,
                                         int32_t dy);
TOV_API int32_t kfvideomskd_TranformMsk(PlatMemHandle memory, const MskdMyImg* image,
                                        const __tag_point* centre, int32_t dx, int32_t dy, float scale);

/* ---- turned images ---- */

/*
 * A new image replaces the one in `destination`, which may be the source. Positive angles turn clockwise.
 * RotateImg takes a right angle when it is nearer than `tolerance`. Otherwise it also makes `map`, which
 * tells for each source pixel where it went, as pairs of 32-bit x and y; ReRotateImg brings back with it what
 * was found in the turned image, and takes an empty `destination`.
 */
TOV_API int32_t kfvideomskd_rotate_clockwise_90(PlatMemHandle memory, const MskdMyImg* source,
                                                MskdMyImg** destination);
TOV_API int32_t kfvideomskd_rotate_clockwise_180(PlatMemHandle memory, const MskdMyImg* source,
                                                 MskdMyImg** destination);
TOV_API int32_t kfvideomskd_rotate_unclockwise_90(PlatMemHandle memory, const MskdMyImg* source,
                                                  MskdMyImg** destination);
TOV_API int32_t kfvideomskd_GetRolledSize(int64_t width, int64_t height, int64_t angle, int64_t* rolledWidth,
                                          int64_t* rolledHeight);
TOV_API int32_t kfvideomskd_RotateImgClockwise(PlatMemHandle memory, const MskdMyImg* source, int64_t angle,
                                               MskdMyImg** destination, MskdMyImg** map);
TOV_API int32_t kfvideomskd_ReRotateImg(PlatMemHandle memory, const MskdMyImg* map, const MskdMyImg* rotated,
                                        MskdMyImg** destination);
TOV_API int32_t kfvideomskd_RotateImg(PlatMemHandle memory, const MskdMyImg* source, int64_t angle,
                                      MskdMyImg** destination, MskdMyImg** map, int64_t tolerance);

TOV_C_END

#endif
