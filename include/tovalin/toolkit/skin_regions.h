/*
 * Cleans masks of skin and heads: closes gaps, smooths edges, drops lines, far regions and foreign colours;
 * part of the skin toolkit. Masks have 8 bits and one channel, 255 is what belongs to them, and everything
 * happens in place unless there is another image for the result. Windows reach `radius` pixels each way;
 * where they would leave the image, pixels stay as they are unless a function says otherwise.
 */
#ifndef TOVALIN_SKIN_REGIONS_H
#define TOVALIN_SKIN_REGIONS_H

#include "tovalin/toolkit/skin_geometry.h"

TOV_C_BEGIN

/* ---- edges and gaps ---- */

/* Fills with the mean of the bright pixels around, then darkens with that of the dark ones. */
TOV_API int32_t kfvideomskd_CloseOperation(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius,
                                           int32_t threshold);
/* Grows along a cross, then shrinks along one half as large. */
TOV_API int32_t kfvideomskd_CloseOperation2(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius);
/* Grows and shrinks by squares, up to the edges. */
TOV_API int32_t kfvideomskd_CloseOperation3(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius);
TOV_API int32_t kfvideomskd_Erosion_cross(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius);
TOV_API int32_t kfvideomskd_Dilate_cross(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius);
/* Pixels below the threshold become four fifths of the brightest one around, again and again. */
TOV_API int32_t kfvideomskd_Dilate(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius,
                                   int32_t iterations, int32_t threshold);
/* Darkens what has darker pixels `step` away, in levels - 1 steps. */
TOV_API int32_t kfvideomskd_WeakenEdge(PlatMemHandle memory, const MskdMyImg* mask, int32_t step,
                                       int32_t levels);
/* Means over squares, for one channel and for three. */
TOV_API int32_t kfvideomskd_AverageFilter_Fast(PlatMemHandle memory, const MskdMyImg* image, int32_t radius);
TOV_API int32_t kfvideomskd_AverageFilterClr_Fast(PlatMemHandle memory, const MskdMyImg* image,
                                                  int32_t radius);
/* 255 where the mean is above `high`, 0 where it is below `low`. */
TOV_API int32_t kfvideomskd_SmoothBinaryImg(PlatMemHandle memory, const MskdMyImg* mask, int32_t radius,
                                            int32_t iterations, int32_t low, int32_t high);
/* Steps across and down to the edge of what equals `value`, negative inside, into a 32-bit image. */
TOV_API int32_t kfvideomskd_CalcSignedDistance(const MskdMyImg* mask, const MskdMyImg* distance,
                                               uint8_t value);

/* ---- two images into a third ---- */

TOV_API int32_t kfvideomskd_ImgAbstract(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* difference);
TOV_API int32_t kfvideomskd_ImgAdd(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* sum);
TOV_API int32_t kfvideomskd_ImgIntersect(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* smaller);

/* ---- lines: runs of 255 in rows, then in columns ---- */

/* Drops runs shorter than minLength, except in the band {x0, y0, x1}: columns x0 to x1, from row y0 on. Runs
 * that reach the end of a row or column stay. */
TOV_API int32_t kfvideomskd_Line_Erase(const MskdMyImg* mask, const int32_t* band, int32_t minLength);
/* Drops runs of up to maxLength. */
TOV_API int32_t kfvideomskd_Line_Erase2(const MskdMyImg* mask, int32_t maxLength);
/* Drops runs in rows alone, those at the end too. */
TOV_API int32_t kfvideomskd_Line_Erase_X(const MskdMyImg* mask, const __tag_rect* face, int32_t minLength);
/* Drops short runs but keeps hair and ears. Mode 0 goes by the rectangle, 1 by 16 points, 2 by 95. */
TOV_API int32_t kfvideomskd_LineFilterByFeaturePts(const MskdMyImg* source, const __tag_rect* face,
                                                   int32_t mode, const __tag_point* points,
                                                   const MskdMyImg* destination);

/* ---- regions ---- */

/* Keeps the region that covers the face best. Mode 1 also keeps what continues it below the chin, 2 what lies
 * above or below it; with 16 or 95 points small regions between them stay too. featureMode is the mode of the
 * line filter, which runs first. */
TOV_API int32_t kfvideomskd_Region_Filter(PlatMemHandle memory, const MskdMyImg* mask, int32_t mode,
                                          int32_t featureMode, const MskdFaceFeat* face);
/* Drops regions beside or above the face, and parts the others by their luma where they leave it. */
TOV_API int32_t kfvideomskd_Face_Region_Filter(PlatMemHandle memory, const MskdMyImg* mask,
                                               const MskdMyImg* grey, const __tag_rect* face,
                                               const MskdMyImg* out, int32_t bandLeft, int32_t bandRight);
/* Keeps what can belong to a head; `left` and `right` receive the columns of its largest region. */
TOV_API int32_t kfvideomskd_Head_Region_Filter(PlatMemHandle memory, const MskdMyImg* mask,
                                               const __tag_rect* face, const MskdMyImg* out, int32_t* left,
                                               int32_t* right);
/* Fills dark gaps in the columns of a face, such as eyes, from their lower to their upper end. */
TOV_API int32_t kfvideomskd_Hollow_Fill(const MskdMyImg* image, const __tag_rect* face);
/* Drops what is wider than a head above the face. */
TOV_API int32_t kfvideomskd_Shape_filter(const MskdMyImg* source, const __tag_rect* face,
                                         const MskdMyImg* destination);

/* ---- by colours: `image` has three channels ---- */

/* By how often a colour occurs under the mask. A higher level, up to 2, drops more; the local function only
 * works up to column bandLeft and from bandRight on. */
TOV_API int32_t kfvideomskd_RemoveRegion_ByHistgram(PlatMemHandle memory, const MskdMyImg* image,
                                                    const MskdMyImg* mask, int32_t level);
TOV_API int32_t kfvideomskd_RemoveLocalRegion_ByHistgram(PlatMemHandle memory, const MskdMyImg* image,
                                                         const MskdMyImg* mask, int32_t bandLeft,
                                                         int32_t bandRight, int32_t level);
TOV_API int32_t kfvideomskd_ExtendRegion_ByHistgram(PlatMemHandle memory, const MskdMyImg* image,
                                                    const MskdMyImg* mask);
/* By the distance from the mean colour. Levels 1 to 4 drop more and more of B, G, R images, 0 to 3 of Y, U, V
 * ones, whose mask is cleared at any other level. */
TOV_API int32_t kfvideomskd_RemoveRegion_ByGauss(const MskdMyImg* image, const MskdMyImg* mask,
                                                 int32_t level);
TOV_API int32_t kfvideomskd_RemoveReg_byGauss_YUV(const MskdMyImg* image, const MskdMyImg* mask,
                                                  int32_t level);
TOV_API int32_t kfvideomskd_RemoveReg_byGauss_BGR(const MskdMyImg* image, const MskdMyImg* mask);
/* Adds what has the colours of the mask below the face. */
TOV_API int32_t kfvideomskd_ExtendRegionLocal_ByGauss(const MskdMyImg* image, const MskdMyImg* mask,
                                                      int32_t spread, const __tag_rect* face);

/* ---- turned faces ---- */

/* Points of an image of the given size, once it is turned upright by the nearest right angle. */
TOV_API int32_t kfvideomskd_RotatePts(int64_t angle, int32_t width, int32_t height, __tag_point* points,
                                      int32_t count);
/* A square around the middle, `scale` times as wide. */
TOV_API __tag_rect ResizeRectangle(__tag_rect rect, float scale);

TOV_C_END

#endif
