/*
 * Draws discs, ellipses, half shapes and polygons into 8-bit masks, and finds the regions that hang together;
 * part of the skin toolkit. Shapes are cut to the image.
 *
 * An ellipse is three points A, B, E: the centre lies in the middle between A and E, A and B end the two
 * semi-axes. A half shape is the half on B's side of the line from A to E.
 */
#ifndef TOVALIN_SKIN_SHAPES_H
#define TOVALIN_SKIN_SHAPES_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

TOV_API int32_t kfvideomskd_FillCircle(const MskdMyImg* image, const __tag_point* centre, int64_t radius,
                                       uint8_t value);
/* Fades to 0 at `radius` from a point, or from the farther of two. */
TOV_API int32_t kfvideomskd_FillCircle_Weaken(const MskdMyImg* image, const __tag_point* centre,
                                              __tag_point brightest, int64_t radius, uint8_t value);
TOV_API int32_t kfvideomskd_FillCircle_Weaken2(const MskdMyImg* image, const __tag_point* centre, int32_t x1,
                                               int32_t y1, int32_t x2, int32_t y2, int64_t radius,
                                               uint8_t value);
TOV_API int32_t kfvideomskd_FillEllipse(const MskdMyImg* image, const __tag_point* shape, uint8_t value);
/* Half a disc of radius |A - centre|. */
TOV_API int32_t kfvideomskd_FillCircleHalf(const MskdMyImg* image, const __tag_point* shape, uint8_t value);
TOV_API int32_t kfvideomskd_FillEllipseHalf(const MskdMyImg* image, const __tag_point* shape, uint8_t value);
/* Fade to 40 % at the rim; `covered` receives a rectangle around them. */
TOV_API int32_t kfvideomskd_FillCircleHalf_Weaken(const MskdMyImg* image, const __tag_point* shape,
                                                  uint8_t value, __tag_rect* covered);
TOV_API int32_t kfvideomskd_FillEllipseHalf_Weaken(const MskdMyImg* image, const __tag_point* shape,
                                                   uint8_t value, __tag_rect* covered);
/* Only inside `clip`, which has to lie inside the image. Where edges cross, every other part is filled. */
TOV_API int32_t kfvideomskd_FillPolyRgn(PlatMemHandle memory, uint8_t* data, int32_t pitch,
                                        const __tag_rect* clip, const __tag_point* points, int32_t count,
                                        uint8_t value);

/* ---- regions ---- */

typedef struct MskdLabelRgn {
    int32_t label; /* from 1 on */
    int32_t left;  /* the bounds are inclusive */
    int32_t top;
    int32_t right;
    int32_t bottom;
    int32_t count; /* pixels, without the last row and column */
    int32_t meanX;
    int32_t meanY;
} MskdLabelRgn;

/*
 * Labels what differs from `background` and touches, corners included, in 32-bit images without gaps between
 * rows. The first row and column belong to no region. Returns the number of regions and makes an array of
 * them, which the caller frees with PlatMemFree; 0 without any and with too many, MSKD_NO_MEMORY without
 * memory.
 */
TOV_API int64_t kfvideomskd_Connectivity_labeling2(PlatMemHandle memory, const MskdMyImg* source,
                                                   int32_t background, const MskdMyImg* labels,
                                                   MskdLabelRgn** regions);
/* For 64-bit images with tables of rows; sets the source's first row and column to the background. */
TOV_API int64_t kfvideomskd_Connectivity_labeling(PlatMemHandle memory, const MskdMyImg* source,
                                                  int64_t background, const MskdMyImg* labels,
                                                  MskdLabelRgn** regions);

/*
 * Keeps the largest region, or one nearly as large that is nearer to the face, as 255 and returns its number
 * of pixels. The rest becomes 0 in 8-bit images and 64 in 32-bit ones, which need a table of rows.
 */
TOV_API int64_t kfvideomskd_Maxregion_labeling(PlatMemHandle memory, const MskdMyImg* image,
                                               uint8_t background, __tag_rect* bounds,
                                               const __tag_rect* face);
TOV_API int64_t kfvideomskd_Maxregion_labeling2(PlatMemHandle memory, const MskdMyImg* image,
                                                int32_t background, __tag_rect* bounds,
                                                const __tag_rect* face);

/* ---- holes ---- */

/* Sets what lies in 32-bit masks inside of 255, two pixels from every edge; with `value` 0 that is every
 * region of other values. The second function only does where an 8-bit mask is 255. */
TOV_API int32_t kfvideomskd_Region_Filling(PlatMemHandle memory, const MskdMyImg* mask, int32_t value);
TOV_API int32_t kfvideomskd_Fill_FaceRegion(PlatMemHandle memory, const MskdMyImg* mask, int32_t value,
                                            const MskdMyImg* where);
/* Grows `value` by a disc of radius 3, then clears what has a 0 that near. */
TOV_API int32_t kfvideomskd_Region_Contact(PlatMemHandle memory, const MskdMyImg* mask, uint8_t value);

/* A flag for hosts that follow the matting; the library only writes it. */
extern TOV_API int64_t isforeground;
TOV_API void kfvideomskd_Set_Foreground(int64_t flag);

TOV_C_END

#endif
