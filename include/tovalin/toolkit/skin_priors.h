/*
 * Guesses where the skin of a face lies, from its points, its rectangle or the mask of the image before; part
 * of the skin toolkit. Masks have 8 bits, one channel and the size of their image, 255 is skin. Images have
 * three channels.
 */
#ifndef TOVALIN_SKIN_PRIORS_H
#define TOVALIN_SKIN_PRIORS_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

typedef struct MskdRGBHist {
    uint8_t* first; /* 32768 bytes each */
    uint8_t* second;
} MskdRGBHist;

TOV_API int32_t kfvideomskd_Create_RGBHist(PlatMemHandle memory, MskdRGBHist* histogram);
TOV_API void kfvideomskd_Release_RGBHist(PlatMemHandle memory, MskdRGBHist* histogram);

/*
 * Sixteen points out of 95, inside an image of the given size: 0 to 3 outer corner, brow, brow, inner corner
 * of one eye; 4 to 7 inner corner, brow, brow, outer corner of the other; 8 to 11 the mouth; 12 and 13 the
 * sides of the face; 14 the chin; 15 the nose.
 */
TOV_API int32_t kfvideomskd_Trans95ptsTo16pts(const __tag_point* points95, __tag_point* points16,
                                              int32_t width, int32_t height);

/* ---- bands ---- */

/* Marks crosses with arms of length `reach` around the edge of what equals `value`; the second function
 * inside a rectangle, without clearing the destination. */
TOV_API int32_t kfvideomskd_MskBandRegion(const MskdMsk* source, const MskdMsk* destination, int64_t reach,
                                          uint8_t value, uint8_t band);
TOV_API int32_t kfvideomskd_MskBandRegion_loc(const MskdMsk* source, const MskdMsk* destination,
                                              const __tag_rect* rect, int64_t reach, uint8_t value,
                                              uint8_t band);

/* ---- face shapes: wide above, a parabola below; `used` receives the bounds ---- */

TOV_API void kfvideomskd_Parabola(int32_t top, int32_t bottom, int32_t left, int32_t right,
                                  const MskdMyImg* mask, __tag_rect* used);
/* From a face rectangle, */
TOV_API int32_t kfvideomskd_Generate_Prior_Map5(const __tag_rect* face, const MskdMyImg* mask,
                                                __tag_rect* used);
/* and from a rough mask of a head, whose corner lies at `origin`. */
TOV_API int32_t kfvideomskd_Generate_Prior_Map4(const __tag_point* origin, const MskdMyImg* head,
                                                const MskdMyImg* mask, __tag_rect* used);

/* ---- first regions ---- */

/* From points: the middle of the face, without foreign colours. Add to the region. */
TOV_API int32_t kfvideomskd_InitRegion_By16pts(const MskdMyImg* image, const MskdMyImg* region,
                                               const __tag_rect* rect, const __tag_point* points,
                                               __tag_rect* used);
/* Moves the caller's contour, points 0 to 18, a little inwards. */
TOV_API int32_t kfvideomskd_InitRegion_By95pts(PlatMemHandle memory, const MskdMyImg* image,
                                               const MskdMyImg* region, const __tag_rect* rect,
                                               __tag_point* points, __tag_rect* used);
/* Grows a region below and above `box` by its colours; 0, 16 or 95 points. */
TOV_API int32_t kfvideomskd_Extend_InitRegion(const MskdMyImg* image, const MskdMyImg* region,
                                              const __tag_rect* face, const __tag_rect* box, int64_t count,
                                              const __tag_point* points);

/* ---- from the image before ---- */

/* Its mask, moved over the current one; 128 where only its inner part had the face. The caller releases it.
 * Null without memory. */
TOV_API MskdMyImg* kfvideomskd__GetProbalMask_byPre(PlatMemHandle memory, const __tag_rect* rect,
                                                    const MskdMyImg* before, const MskdMyImg* now);
/* Fills small holes that it didn't have. */
TOV_API int32_t kfvideomskd_ModifyMaskByPreMask(PlatMemHandle memory, const MskdMyImg* before,
                                                const MskdMyImg* now);
/* What is left of it by the colours of a B, G, R image. */
TOV_API int32_t kfvideomskd_GetInitRegionByPre(PlatMemHandle memory, const MskdMyImg* image,
                                               const MskdMyImg* before, const MskdMyImg* region);

TOV_C_END

#endif
